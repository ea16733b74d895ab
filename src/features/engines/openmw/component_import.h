#pragma once
#include "engines/openmw/preparation.h"
#include "engines/openmw/unpacking.h"

namespace engines::openmw {

// Makes a package of the chosen components of a pending import, which stays for the caller to remove. Of files that
// several bring, those of the later component count.
Result<Package> finish_pending_import(const Path& storage, const std::string& token,
                                      const std::vector<std::string>& components, const ImportTarget& target,
                                      const Progress& progress = unheard);

// Where the components of the package with this digest are remembered.
Path choice_file(const Path& storage, std::string_view package);
// The components, in their order, of which the package with this digest was made. None when nobody remembers it, or when
// it came from another archive.
std::vector<std::string> components_taken(const Path& storage, const Pending& pending, const std::string& package);

}
