#pragma once
#include "marketplace/previews/records.h"
#include "marketplace/previews/work.h"

// Carries saves over from an earlier preview to a newer one. Nothing that is there is replaced, and the earlier one
// keeps its own.
namespace previews {

Result<std::vector<SaveSource>> list_save_sources(service::PageCall& call, const Target& target);
Result<std::vector<Save>> plan_save_copy(service::PageCall& call, PreviewsLock& lock, const Target& target,
                                         const std::string& source, std::stop_token stop);
// Only what still is as the plan told it.
Result<CopyResult> copy_saves(service::PageCall& call, PreviewsLock& lock, const Target& target,
                              const std::string& source, const std::vector<Selection>& selection, std::stop_token stop);
inline constexpr char copy_interrupted[] = "The save copy was interrupted.",
                      review_interrupted[] = "The selected saves could not be reviewed.";

}
