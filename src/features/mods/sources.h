#pragma once
#include "mods/reviewed.h"

namespace mods {

// The page of a reviewed mod, or with `evidence` the one that documents its review.
Result<std::string> reviewed_mod_source(const Reviewed& reviewed, std::string_view id, bool evidence);

// The mods that one for OpenMW needs; none for those that nobody reviewed.
Result<std::vector<std::string>> reviewed_mod_requirements(const Reviewed& reviewed, std::string_view id,
                                                           std::string_view game);

}
