/*
 * Builds the program's whole state from the data folder at the start. Documents that can fail to
 * load go through `from`, which adds the file's name to the error, and the first failure ends the
 * load. The order matters: preferences get a pointer to the library, and the steps that work
 * across features receive the core only after the parts they may need have been set. State that
 * lasts only for the run is made fresh.
 */
#include "app/load.h"
#include "account/session.h"
#include "achievements/progress.h"
#include "catalogue/recipes.h"
#include "catalogue/releases.h"
#include "downloads/queue.h"
#include "engines/openttd/channels.h"
#include "enhancer/settings.h"
#include "launch/left_running.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "media/running_copies.h"
#include "notifications/history.h"
#include "preferences/document.h"
#include "saves/state.h"
#include "storage/moved_data.h"
#include "storage/state.h"
#include "store/state_files.h"
#include "web_gaming/settings.h"
#include <fmt/format.h>
#include <future>

namespace app {
namespace {

// A file that cannot be used is named to the player, who may want to look after it.
template <class T> Result<T> from(const files::Path& file, Result<T> loaded) {
    // Only the text grows, by the path in brackets; the error otherwise stays as it was.
    if (!loaded) loaded.error().text += fmt::format(" ({})", file.native());
    return loaded;
}

}

Result<Core> load(const files::Path& data_folder) {
    catalogue::read_documents();
    TRY(catalogue::validate_installer_registry());
    Core core;
    core.data_folder = data_folder;
    const auto preferences = data_folder / store::preferences_file.name;
    // Asked before anything is loaded, since the answer decides about the last step below.
    const bool first_start = files::kind_of(preferences) == files::Kind::missing;
    // The two largest files, after some years: they are read side by side, as the window waits.
    auto loading = std::async(preferences::load, data_folder);
    // If this fails, the function returns at once, but the future's destructor still waits for a
    // preferences load that is already running. The library's error is then the one reported.
    core.library = TRY(from(data_folder / store::library_file.name, library::load_local_library(data_folder)));
    // get() waits for the other thread, or does the loading here if std::async had put it off.
    core.preferences = TRY(from(preferences, loading.get()));
    // Points at the library itself, which therefore has to be loaded by now and must live as long
    // as the preferences use it.
    core.preferences->library = &*core.library;
    core.releases = Owned<catalogue::ReleaseCache>::make(data_folder / store::releases_file.name);
    core.downloads = TRY(from(data_folder / store::downloads_file.name, downloads::load_download_queue(data_folder)));
    core.sessions = Owned<account::Sessions>::make();
    core.storage = Owned<storage::State>::make(storage::load_locations(data_folder));
    // Through these functions storage asks launch and downloads about games and moved folders.
    // They are set before follow_moved_libraries runs.
    core.storage->neighbours = {.is_running = [](const Core& core, std::string_view game) {
                                    return launch::running_game(core, game) != nullptr;
                                },
                                .download_of = downloads::download_of,
                                .follow_moved_folders = downloads::follow_moved_folders};
    core.storage->leftovers = storage::load_leftovers(data_folder);
    storage::follow_moved_libraries(core);
    core.launch = Owned<launch::State>::make();
    core.launch->testing = {engines::openttd::testing_entry, engines::openttd::read_testing_ahead};
    core.web_gaming =
        TRY(from(data_folder / store::web_gaming_file.name, web_gaming::load_web_gaming_settings(data_folder)));
    core.enhancer =
        TRY(from(data_folder / store::exe_rtx_file.name, enhancer::load_enhancer_settings(data_folder)));
    core.progress = TRY(from(data_folder / store::automatic_progress_file.name, achievements::load_progress(data_folder)));
    core.notifications = notifications::load_notification_history(data_folder);
    core.saves = Owned<saves::State>::make();
    core.media_copies = Owned<media::RunningCopies>::make();
    // Takes the whole core, so it comes after every part has been filled.
    launch::take_up_running_games(core);
    // A change that alters nothing, made only when the preferences file was missing. If it fails,
    // the start fails too.
    if (first_start) TRY(core.preferences->change([](auto&) {}));
    return core;
}

}
