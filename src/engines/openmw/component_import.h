#pragma once
#include "engines/openmw/preparation.h"

namespace engines::openmw {

// Makes a package of the chosen components of a pending import, which stays for the caller to remove. Of files that
// several bring, those of the later component count.
Result<Package> finish_pending_import(const Path& storage, const std::string& token,
                                      const std::vector<std::string>& components, const ImportTarget& target,
                                      const files::GoOn& go_on = files::always);

}
