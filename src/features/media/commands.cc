/*
 * Offers the media service as two commands, one for a gallery page and one for copies of files.
 * media_cache_request() checks that action and hash go together, lets the service act and answers
 * with the state that results. A save also sends its progress as events while it runs.
 */
#include "base/text.h"
#include "json/named.h"
#include "media/service.h"

namespace media {
// The spellings below stand in the same order, so a new action needs its name in the same place.
enum class CacheAction : std::uint8_t { save, status, cancel, remove, unkeep, clear, summary };
}

template <> inline constexpr json::Spelling json::names<media::CacheAction>[] = {
    "save", "status", "cancel", "remove", "unkeep", "clear", "summary"};

namespace media {
namespace {

using std::optional, std::string;

Result<LoadedPage> public_media_request(State& media, string project, optional<string> after) {
    return TRY(media.service())->load_gallery_page(project, after);
}

struct Released { bool released = true; static const json::Record table; };
constinit const json::Record Released::table = {"Released", json::strict, {
    json::required("released", &Released::released)}};

// The inherited constructors let each return statement hand over its own kind of answer.
struct CacheAnswer : std::variant<CopyStatus, CacheSummary, Released> {
    using variant::variant;
    static const json::Choice table;
};
constinit const json::Choice CacheAnswer::table = {"CacheAnswer", "", "", {}};

Result<CacheAnswer> media_cache_request(shell::Shell& shell, State& media, json::Named<CacheAction> action,
                                        optional<string> hash) {
    using enum CacheAction;
    Service& service = *TRY(media.service());
    const bool is_about_all = action == clear || action == summary;
    if (is_about_all && hash) return fail("This cache action does not accept a file path or hash.");
    // Stands before the test for a missing hash, so that an unknown action without one is told
    // about the action.
    if (!action) return fail("Choose an available public media cache action.");
    if (!is_about_all && !(hash && is_sha256_text(*hash))) return fail("Choose a reviewed public media file.");

    // Returns only when the download has ended, with the last status as the answer.
    if (action == save)
        return service.save_media_copy(*hash, [&](const CopyStatus& status) {
            shell.emit("project-media-progress", json::compact(status));
        });
    // TRY leaves at the first error, so the answers below are given only for an action that
    // succeeded.
    if (action == unkeep) TRY(service.release_media_copy(*hash));
    if (action == cancel) TRY(service.cancel_media_download(*hash));
    if (action == remove) TRY(service.remove_media_copy(*hash));
    if (action == clear) TRY(service.clear_media_cache());
    if (action == unkeep) return Released();
    // After a clear, this is the summary of the emptied cache.
    if (is_about_all) return service.media_cache_summary();
    return service.media_copy_status(*hash);
}

// The texts name the parameters that follow the shell and the state, in the same order.
constexpr commands::Command rows[] = {
    commands::command<media_cache_request>("media_cache_request", commands::Run::task, "action", "hash").in_chat()
        .when_interrupted("The media cache action was interrupted."),
    commands::command<public_media_request>("public_media_request", commands::Run::task, "projectId", "after").in_chat()
        .when_interrupted("The gallery request was interrupted."),
};

}
}

// A const object at namespace scope is local to its file unless it was declared extern.
extern const std::span<const commands::Command> media_commands;
constinit const std::span<const commands::Command> media_commands = media::rows;
