/*
 * Connects the launcher's interface to the OpenTTD work: language, release channel and the OpenMSX
 * add-on. The functions do little themselves: they fetch the entry, mark work as busy where that
 * is their part, and pass on the result of the function that does the job. The table at the end
 * binds them to the names by which they are called, to the window that may call them and, for
 * tasks, to the message for an interrupted run.
 */
#include "engines/openttd/channels.h"
#include "engines/openttd/installation.h"
#include "engines/openttd/language.h"
#include "engines/openttd/music.h"
#include "engines/openttd/testing_install.h"
#include "library/document.h"
#include "library/launch_profiles.h"
#include "storage/game_work.h"

using namespace commands;

namespace engines::openttd {

enum class ChannelAction : std::uint8_t { install_testing, use_testing, use_stable, remove_testing };

}

// Spelled in the order of `ChannelAction`: the first string belongs to `install_testing`, the last
// to `remove_testing`. The specialization has to stand before `rows`, whose commands would
// otherwise use the primary template.
template <>
inline constexpr json::Spelling json::names<engines::openttd::ChannelAction>[] = {
    "install-testing", "use-testing", "use-stable", "remove-testing"};

namespace engines::openttd {
namespace {

using Text = std::string;

// With the launch profile, which may name another settings file.
Result<library::Entry> entry_to_play(Store& store, std::string_view game) {
    auto core = TRY(store.lock());
    const library::Entry* entry = core->library->find(game);
    if (!entry) return fail("Add an executable for this game first.");
    // `find` gives a pointer into the locked library, so the profile is applied while the lock is
    // still held.
    return library::apply_launch_profile(core->data_folder, *entry);
}

Result<Languages> game_language(Store& store, Text game) { return read_languages(TRY(entry_to_play(store, game))); }

Result<Languages> set_game_language(Store& store, Text game, Text expected, Text language) {
    // Marked before the entry is read and held until the change is done, so other work that heeds
    // the mark cannot alter the game in between.
    const auto changing = TRY(storage::BusyGame::begin(store, game));
    return change_language(store, TRY(entry_to_play(store, game)), language, expected);
}

// Under a name of its own: the game itself is not busy.
Result<Text> begin_testing(Store& store, net::Client& client, shell::Shell& shell, std::stop_token ending) {
    const Text name = "openttd-testing";
    auto core = TRY(store.lock());
    // The check, the offered size and the busy mark share one lock, so of two requests at the same
    // time the second finds the name taken.
    if (core->storage->operations.contains(name)) return fail("OpenTTD Testing is already downloading.");
    const std::uint64_t bytes = TRY(offered_testing_release(*core)).download_bytes;
    storage::GameWork work(store, *core, shell, storage::WorkKind::testing, Text(game_id),
                           std::make_unique<storage::BusyGame>(store, *core, name, std::move(ending)));
    // The installation is long and gets the store, not this lock, so other commands can lock the
    // store meanwhile.
    core.release();
    return work.end(install_testing(store, client, work.progress().cancel.get_token(),
                                    work.count(bytes, "Installing Testing was stopped.")));
}

Result<Text> change_openttd_channel(Store& store, net::Client& client, shell::Shell& shell, std::stop_token ending,
                                    ChannelAction action) {
    switch (action) {
        case ChannelAction::install_testing: return begin_testing(store, client, shell, std::move(ending));
        case ChannelAction::use_testing: return use_testing(store);
        case ChannelAction::use_stable: return use_stable(store);
        case ChannelAction::remove_testing: return remove_testing(store);
    }
    // All four actions return above. A new enumerator needs its own case, since reaching this line
    // is undefined behaviour.
    std::unreachable();
}

Result<TestingRelease> openttd_testing_release(Core& core) { return offered_testing_release(core); }

Result<MusicState> openmsx_status(Store& store) { return music_state(store); }

Result<MusicState> set_openmsx(Store& store, net::Client& client, std::stop_token stop, bool install) {
    return install ? install_music(store, client, std::move(stop)) : remove_music(store);
}

// The strings after `Run` name the arguments that come from the interface, in parameter order. The
// store, client, shell and stop token before them are not named. For `set_game_language` they
// stand for `game`, `expected` and `language`.
constexpr Command rows[] = {
    command<game_language>("game_language", Run::task, "gameId")
        .only("main", "Open the main Tolvu library to check the game language.")
        .when_interrupted("The game language check was interrupted."),
    command<set_game_language>("set_game_language", Run::task, "gameId", "expected", "language")
        .only("main", "Open the main Tolvu library to set the game language.")
        .when_interrupted("The language change was interrupted."),
    command<change_openttd_channel>("change_openttd_channel", Run::task, "action")
        .only("main", "Open the main library to change the OpenTTD release channel.")
        .when_interrupted("The OpenTTD channel change was interrupted."),
    command<openttd_testing_release>("openttd_testing_release", Run::at_once)
        .only("main", "Open the main library to check the OpenTTD release channel."),
    command<openmsx_status>("openmsx_status", Run::task)
        .only("main", "Open the main Tolvu library to check add-ons.")
        .when_interrupted("The OpenMSX check was interrupted."),
    command<set_openmsx>("set_openmsx", Run::task, "install")
        .only("main", "Open the main Tolvu library to manage add-ons.")
        .when_interrupted("The OpenMSX change was interrupted."),
};

}
}

// A `const` object at namespace scope has internal linkage by default; this declaration lets other
// translation units link to the table.
extern const std::span<const Command> openttd_commands;
constinit const std::span<const Command> openttd_commands = engines::openttd::rows;
