/*
 * Exposes the work with private previews as commands that pages can call. The rows at the end bind
 * the functions to a command's name, its argument names and what is said when it is interrupted.
 * The functions settle the caller's account and the optional arguments, then hand over to the code
 * that installs, plays or copies saves. Stopping and asking whether a preview runs work on the
 * core directly and leave the question of whose it is to play.cc.
 */
#include "marketplace/previews/checks.h"
#include "marketplace/previews/install.h"
#include "marketplace/previews/play.h"
#include "marketplace/previews/save_copy.h"

using namespace commands;

namespace previews {
namespace {

// Looks only at the token the call came with. Whether the same account is still signed in after
// long work is asked again later, under the store's lock.
Result<> check_signed_in(const service::PageCall& call) {
    return call.caller.token ? Result<>() : std::unexpected(account::account_changed_listing_error());
}

// A flag that is left out counts as false, so no flags mean a plain installation and `repair`
// alone means Mode::repair. The target is checked by install_preview.
Result<InstallResult> install(service::PageCall& call, shell::Shell& shell, PreviewsLock& lock, std::stop_token stop,
                              Target target, std::optional<bool> verify_only, std::optional<bool> repair) {
    TRY(check_signed_in(call));
    const bool verifies = verify_only.value_or(false), repairs = repair.value_or(false);
    if (verifies && repairs) return fail("Choose either verification or repair.");
    const Mode mode = verifies ? Mode::verify : repairs ? Mode::repair : Mode::install;
    return install_preview(call, shell, lock, mode, target, std::move(stop));
}

Result<> play(service::PageCall& call, PreviewsLock& lock, std::stop_token stop, Target target) {
    TRY(check_signed_in(call));
    return play_preview(call, lock, target, std::move(stop));
}
Result<> stop(Core& core, Target target, std::optional<bool> now) {
    return stop_preview(core, target, now.value_or(false));
}
Result<bool> running(Core& core, Target target) { return is_preview_running(core, target); }

// An unsupported architecture is an answer, not an error, and comes before the target and the
// account are looked at, so somebody signed out gets it too.
Result<LocalStatus> local_status(net::Client& client, Store& store, Target target) {
    if (!is_supported(target.architecture)) return LocalStatus::unsupported;
    TRY(check_target(target));
    service::PageCall call{client, store, TRY(account::community_caller(store))};
    TRY(check_signed_in(call));
    return preview_status(call, target);
}

// ---- saves

Result<> check_save_request(const service::PageCall& call, const Target& target) {
    // The target comes first: a malformed one is refused as such even when nobody is signed in.
    TRY(check_target(target));
    return check_signed_in(call);
}

Result<std::vector<SaveSource>> save_sources(service::PageCall& call, Target target) {
    TRY(check_save_request(call, target));
    return list_save_sources(call, target);
}
Result<std::vector<Save>> save_plan(service::PageCall& call, PreviewsLock& lock, std::stop_token stop, Target target,
                                    std::string source) {
    TRY(check_save_request(call, target));
    return plan_save_copy(call, lock, target, source, std::move(stop));
}
Result<CopyResult> copy_chosen_saves(service::PageCall& call, PreviewsLock& lock, std::stop_token stop,
                                     Target target, std::string source, std::vector<Selection> selection) {
    TRY(check_save_request(call, target));
    return copy_saves(call, lock, target, source, selection, std::move(stop));
}

// The argument names stand in the order of the function's last parameters, after those the
// launcher supplies: `target`, `verifyOnly`, `repair` for install. Reordering the parameters means
// reordering the names.
constexpr Command rows[] = {
    command<install>("install_marketplace_preview", Run::task, "target", "verifyOnly", "repair").in_chat()
        .when_interrupted(interrupted),
    command<copy_chosen_saves>("marketplace_preview_copy_saves", Run::task, "target", "source", "selection").in_chat()
        .when_interrupted(copy_interrupted),
    command<local_status>("marketplace_preview_local_status", Run::task, "target").in_chat()
        .when_interrupted("The private preview status check was interrupted."),
    command<play>("marketplace_preview_play", Run::task, "target").in_chat()
        .when_interrupted(launch_interrupted),
    command<running>("marketplace_preview_running", Run::at_once, "target").in_chat(),
    command<save_plan>("marketplace_preview_save_plan", Run::task, "target", "source").in_chat()
        .when_interrupted(review_interrupted),
    command<save_sources>("marketplace_preview_save_sources", Run::task, "target").in_chat()
        .when_interrupted("The earlier versions could not be read."),
    command<stop>("marketplace_preview_stop", Run::task, "target", "now").in_chat()
        .when_interrupted("The private preview stop was interrupted."),
};

}
}

// A const at namespace scope is visible only in its own file unless it was declared extern before.
extern const std::span<const Command> preview_commands;
constinit const std::span<const Command> preview_commands = previews::rows;
