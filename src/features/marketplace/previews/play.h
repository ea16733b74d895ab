#pragma once
#include "launch/state.h"
#include "marketplace/previews/records.h"
#include "marketplace/previews/work.h"

// Playing a preview: only exactly what was reviewed starts, for the account that may play it, and it learns nothing of
// the launcher.
namespace previews {

Result<> play_preview(service::PageCall& call, PreviewsLock& lock, const Target& target, std::stop_token stop);
inline constexpr char launch_interrupted[] = "The private preview launch was interrupted.";
Result<> stop_preview(Core& core, const Target& target, bool now = false);                // as `launch::stop_game`
Result<bool> is_preview_running(const Core& core, const Target& target);
Result<LocalStatus> preview_status(service::PageCall& call, const Target& target);

// Nothing when it does not run.
launch::TrackedGame* running_preview(const Core& core, std::string_view publication_id);
Result<> ensure_not_running(const Core& core, std::string_view publication_id);           // for a repair

// What a preview is told of the launcher's environment, which answers by a variable's name.
std::map<std::string, std::optional<std::string>> preview_environment(
    const std::function<const char*(const char*)>& variable);

}
