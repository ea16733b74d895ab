/*
 * Starts, stops and reports on installed previews. A launch first proves the program: the
 * service's recipe, the record and the files must agree, and the executable must look the same
 * each time it is looked at. The process is then tracked under the publication's key with its
 * owner, and stopping or asking about it later finds it there and compares that owner with the
 * session. The status comes from the record and the tracked process, without reading the game's
 * files.
 */
#include "marketplace/previews/play.h"
#include "files/look.h"
#include "launch/tracking.h"
#include "marketplace/previews/checks.h"
#include "marketplace/previews/installed.h"
#include "marketplace/previews/service.h"
#include "platform/runner.h"
#include "store/state_files.h"

namespace previews {

namespace {

// Nothing when it does not run. Only whoever started it may stop it.
Result<launch::TrackedGame*> own_running_preview(const Core& core, const Target& target) {
    auto* tracked = running_preview(core, target.publication_id);
    if (!tracked) return nullptr;
    const auto& owner = tracked->launch.owner;
    // The account alone does not suffice, the session's identity must match too. After signing out
    // and in again the owner is refused until preview_status has stored the new identity.
    const bool is_his = owner && owner->account_key == target.account_key && core.sessions->signed_in() &&
                        owner->identity == core.sessions->identity;
    if (!is_his) return std::unexpected(account::account_changed_listing_error());
    return tracked;
}

// Nothing keeps others from changing it here. So its look tells, up to the start, whether it still is what was read.
struct Program {
    Path path;                                                // canonical
    files::Look look;
    bool operator==(const Program&) const = default;
};

Result<Program> find_program(const Path& preview, const Recipe& recipe) {
    // An unreadable record is no refusal here; program_path then gets an empty list of files.
    const auto installed = load_installation(preview).value_or(Installation());
    const Path path = TRY(files::join_archive_entry(preview / files_folder, program_path(installed.files, recipe)));
    // Must come before canonical(), which resolves links and would hide that there was one.
    if (files::is_link(path)) return fail("The reviewed executable cannot be a link.");
    files::Failure failure;
    Path real = std::filesystem::canonical(path, failure);
    if (failure) return fail("The reviewed executable is missing.");
    const auto file = files::open(real);
    const auto look = file ? files::look_of(*file) : std::nullopt;
    if (!look) return fail("The reviewed executable is unavailable for launch.");
    return Program{std::move(real), *look};
}

// Asks the service twice, before and after the files are read: that takes a while.
Result<Program> prove_program(service::PageCall& call, const Target& target, const files::GoOn& go_on) {
    const Path data_folder = TRY(call.store.lock())->data_folder;
    const Recipe recipe = TRY(fetch_reviewed_recipe(call, target));
    const Path preview = TRY(preview_folder(data_folder, target));
    // Found before the files are verified and once more afterwards, so an executable exchanged
    // during the long reading shows up as a different path or look.
    Program program = TRY(find_program(preview, recipe));
    TRY(verify_installed_preview(preview, recipe, PlayersFiles::may_be_gone, go_on));
    if (TRY(fetch_reviewed_recipe(call, target)) != recipe)
        return fail("The private preview changed while checking access.");
    // An error from the second search compares as unequal, so a program that has vanished is
    // refused as well.
    if (find_program(TRY(preview_folder(data_folder, target)), recipe) != program)
        return fail("The reviewed executable changed before launch.");
    return program;
}

// Compares records only: a changed game file still counts as installed here and is found by
// verification. An unreadable record or another recipe counts as damaged.
LocalStatus status_of(const Path& preview, const Recipe& recipe) {
    const auto& [name, limit] = store::preview_installation;
    const auto installed = store::read_state_file<Installation>(preview / name, limit);
    return installed && installed->recipe == recipe ? LocalStatus::installed : LocalStatus::damaged;
}

}

launch::TrackedGame* running_preview(const Core& core, std::string_view publication_id) {
    auto* tracked = launch::running_game(core, key_of(publication_id));
    // An entry may still be tracked after its process has ended, and such a one counts as not
    // running.
    return tracked && !tracked->process.has_ended() ? tracked : nullptr;
}

// The answer holds only while the caller keeps the core locked.
Result<> ensure_not_running(const Core& core, std::string_view publication_id) {
    if (running_preview(core, publication_id)) return fail("Stop this private preview before repairing it.");
    return {};
}

std::map<std::string, std::optional<std::string>> preview_environment(
    const std::function<const char*(const char*)>& variable) {
    std::map<std::string, std::optional<std::string>> told;
    // Only these names are passed on. One that is not set is left out, not given as empty.
    for (const char* name : {"SystemRoot", "WINDIR", "USERPROFILE", "APPDATA", "LOCALAPPDATA", "PROGRAMDATA",
                             "ProgramFiles", "ProgramFiles(x86)", "ProgramW6432", "CommonProgramFiles",
                             "CommonProgramFiles(x86)", "CommonProgramW6432", "HOMEDRIVE", "HOMEPATH", "TEMP", "TMP"})
        if (const char* value = variable(name)) told[name] = value;

    const char* system = variable("SystemRoot");
    // A quote within the folder could not be put into a quoted entry, so no PATH is told at all
    // then, nor without a SystemRoot.
    if (!system || std::string_view(system).contains('"')) return told;
    // A semicolon separates the entries of PATH, so a folder containing one is quoted. C:\Windows
    // gives C:\Windows\System32;C:\Windows, while D:\a;b gives "D:\a;b\System32";"D:\a;b".
    const auto entry = [](const std::string& folder) { return folder.contains(';') ? '"' + folder + '"' : folder; };
    told["PATH"] = entry(std::string(system) + "\\System32") + ';' + entry(system);
    return told;
}

Result<> play_preview(service::PageCall& call, PreviewsLock& lock, const Target& target, std::stop_token stop) {
    TRY(check_target(target));
    const auto alone = TRY(begin_work(lock));
    // Refuses before the long proof begins. The lock is not kept, since the proof asks the service
    // and takes it again itself.
    if (running_preview(*TRY(call.store.lock()), target.publication_id))
        return fail("This private preview is already running.");
    const auto go_on = while_signed_in(call, std::move(stop), launch_interrupted);
    const Program program = TRY(prove_program(call, target, go_on));

    // Held from here to the end, so that the account, the last look, the start and the tracking
    // belong together. Nobody who takes this lock finds a started preview that is not yet tracked.
    const auto core = TRY(call.store.lock());
    TRY(ensure_signed_in(*core, call.caller));
    if (files::look_of(program.path) != program.look) return fail("The reviewed executable changed before launch.");
    // Runs in the program's own folder, with the environment chosen above in place of the
    // launcher's.
    const platform::Command command{.program = program.path,
                                    .folder = program.path.parent_path(),
                                    .environment = preview_environment(std::getenv),
                                    .has_own_environment = true};
    auto process = platform::Runner::find(core->launch->configuration_folder).start(command);
    if (!process) return fail("Windows could not start the reviewed preview.", std::move(process.error().code));
    // The owner noted here is what own_running_preview later compares, so without it nobody could
    // stop the preview from a page.
    launch::Launch launch{.kind = launch::Launch::Kind::preview,
                          .command = command,
                          .owner = launch::PreviewOwner{target.account_key, core->sessions->identity}};
    TRY(launch::track(*core, key_of(target.publication_id), std::move(*process), std::move(launch)));
    return {};
}

// A preview that does not run counts as stopped, so asking twice does no harm. `now` ends the
// process, otherwise it is asked to end by itself.
Result<> stop_preview(Core& core, const Target& target, bool now) {
    TRY(check_target(target));
    auto* tracked = TRY(own_running_preview(core, target));
    if (!tracked || (now ? tracked->process.stop() : tracked->process.ask_to_end())) return {};
    return fail("Could not stop the tracked preview. Close its window instead.");
}

// False means that it does not run. When it runs for another account or session, the answer is an
// error.
Result<bool> is_preview_running(const Core& core, const Target& target) {
    TRY(check_target(target));
    return TRY(own_running_preview(core, target)) != nullptr;
}

// Takes the lock briefly for the data folder, asks the service and the disk without it, then locks
// again to look at the process.
Result<LocalStatus> preview_status(service::PageCall& call, const Target& target) {
    const Path data_folder = TRY(call.store.lock())->data_folder;
    const Recipe recipe = TRY(fetch_reviewed_recipe(call, target));
    const Path preview = TRY(preview_folder(data_folder, target));
    const auto kind = files::kind_of(preview);
    if (kind != files::Kind::missing && kind != files::Kind::folder)
        return fail("The local private preview could not be checked.");
    const auto status = kind == files::Kind::missing ? LocalStatus::available : status_of(preview, recipe);

    const auto core = TRY(call.store.lock());
    // The account may have changed while the service was asked.
    TRY(ensure_signed_in(*core, call.caller));
    auto* tracked = running_preview(*core, target.publication_id);
    // When it runs for another account, the caller gets only the status from the disk and does not
    // learn that it runs.
    if (!tracked || !tracked->launch.owner || tracked->launch.owner->account_key != target.account_key) return status;
    tracked->launch.owner->identity = core->sessions->identity;           // he signed out and in again meanwhile
    return LocalStatus::running;
}

}
