/*
 * Brings the launcher up, joins its parts and takes them down again. `start` loads the endpoints
 * and the library, builds a `Launcher` around them, makes it the shell's listener and opens the
 * main window. The `Launcher` owns the store, the client and the feature states, registers states
 * for the command dispatcher and hands long-running loops to `background`. Pages reach it through
 * `called` for commands and through two served address groups for pictures and setup logs. Its
 * threads share the library through `store.lock()`, which can come back empty. Construction
 * follows the order of the members, and the destructor has a stopping order of its own.
 */
#include "app/start.h"
#include "account/account.h"
#include "achievements/check.h"
#include "app/commands.h"
#include "app/folders.h"
#include "app/load.h"
#include "base/background.h"
#include "capture/state.h"
#include "charts/cache.h"
#include "commands/dispatcher.h"
#include "commands/gate.h"
#include "community/chat_window.h"
#include "community/library_pages.h"
#include "core/core.h"
#include "desktop_api/service.h"
#include "downloads/queue.h"
#include "downloads/remote_installs.h"
#include "downloads/update_checks.h"
#include "downloads/worker.h"
#include "engines/openmw/registry.h"
#include "enhancer/one_at_a_time.h"
#include "launch/original_data.h"
#include "launch/shortcut_requests.h"
#include "launch/state.h"
#include "launch/tracking.h"
#include "layout_sync/layout_sync.h"
#include "marketplace/previews/work.h"
#include "marketplace/publishing/builds.h"
#include "marketplace/publishing/changes.h"
#include "media/schemes.h"
#include "mods/schedule.h"
#include "net/client.h"
#include "notifications/refresh.h"
#include "overlay/pinned_note.h"
#include "platform/private_folder.h"
#include "platform/processes.h"
#include "play/play.h"
#include "preferences/own_pictures.h"
#include "saves/automatic_sync.h"
#include "self_update/activation.h"
#include "self_update/restart.h"
#include "shell/configuration.h"
#include "storage/unfinished.h"
#include "store/state_files.h"
#include "tray/menu.h"
#include "uploads/uploads.h"
#include "upscaler/upscaler.h"
#include "web_gaming/player.h"
#include "web_gaming/settings.h"
#include "website/website.h"
#include "windows/main_window.h"
#include "workshop/worker.h"

namespace app {
namespace {

// Just a single argument counts as a link to a page. With none, or with two or more, no page is
// wanted.
std::optional<community::LibraryTarget> target_of(const Arguments& arguments) {
    return arguments.size() == 1 ? community::parse_deep_link(arguments[0]) : std::nullopt;
}

// Every state that commands can ask for, made in this order and ended in the opposite one.
class Launcher : public Program {
public:
    // Members are made in the order of their declarations, so `connection` and `vault` exist
    // before `account` takes them. The callback given to `updates` reaches `tray_menu`, which is
    // made later: it may run only when all members exist, and so the loop of `updates` is started
    // in the body.
    Launcher(shell::Shell& shell, const Folders& folders, std::shared_ptr<const net::Endpoints> endpoints,
             const Arguments& arguments, Core core)
        : shell(shell),
          store(Rank::core, "Library busy.", std::move(core)),
          client(endpoints),
          vault(folders.configuration / "sealing.key"),
          account(store, connection, endpoints, {folders.data, vault},
                  [&shell](auto event, auto payload) { shell.emit(event, payload); }),
          charts(folders.data, endpoints),
          uploads(store, client, folders.data),
          build_uploads(store, client, shell, folders.data),
          marketplace_changes(folders.data, vault),
          site{shell, endpoints->site},
          pages(shell, target_of(arguments)),
          chat(shell, folders.data / store::friends_chat_window_file.name),
          overlay(shell, store, account, folders.data),
          pinned_note(shell, store, overlay),
          captures(shell, store, account, overlay, client, folders.data),
          upscaler(shell.desktop(), overlay, client, folders.data, folders.configuration),
          updates({shell, store, client, uploads, build_uploads, platform::own_program(),
                   [this] { tray_menu.refresh(); }}, folders.data) {
        // A shortcut that started the launcher waits here from the beginning; one that comes while
        // it runs takes the same way through `started_again`.
        if (auto token = launch::parse_shortcut_arguments(arguments)) shortcuts.add(*token);
        // The dispatcher was already made from `states` when this body begins. That works because
        // `start` makes the launcher the shell's listener only after the constructor has returned.
        states.add(shell, store, client, vault, connection, account, site);
        states.add(pages, chat, shortcuts, tray_menu, overlay, pinned_note, captures);
        states.add(background, charts, media, uploads, sync, remote_installs, cloud_saves,
                   pack_reports, mod_changes, mod_operations, previews, player, enhancer_work);
        states.add(upscaler, tools, updates, restart, build_uploads, marketplace_changes);
        // The type is spelled out, because what would be deduced here is the type of the member
        // itself.
        states.add<commands::Account>(account);
        states.add<enhancer::Sdk>(upscaler);
        // Gives the upscaler the stored profile while the store is locked. If the lock is refused,
        // it starts without one.
        if (auto core = store.lock()) upscaler.push_profile((*core)->web_gaming->stored->profile);
        // The work goes to the `pictures` workers, so whoever calls this handler does not wait for
        // the store or the disk. `asked` comes as a reference and is captured as a copy, since the
        // handler has returned by the time a worker gets to it.
        shell.serve(std::string(preferences::picture_addresses), [this](auto& asked, auto answer) {
            pictures.run([this, asked, answer] { answer(show_picture(asked)); });
        });
        shell.serve(std::string(launch::setup_log_addresses), [this](auto& asked, auto answer) {
            pictures.run([this, asked, answer] { answer(show_setup_log(asked)); });
        });
        // From here on other threads use the members, so this and the loops below must stay behind
        // everything that sets the states up.
        account.start_watching();
        // Each loop gets a stop token and has to return soon after it is triggered, or the end of
        // the launcher is held up.
        background.keep("tolvu-downloads", [this](std::stop_token stop) { downloader.work(stop); });
        background.keep("tolvu-games", [this](std::stop_token stop) { watch_games(stop); });
        background.keep("tolvu-updates", [this](std::stop_token stop) { update_checks.work(stop); });
        background.keep("tolvu-updater", [this](std::stop_token stop) { updates.work(stop); });
        background.keep("tolvu-remote-install", [this](std::stop_token stop) { remote_installs.work(stop); });
        background.keep("tolvu-progress", [this](std::stop_token stop) {
            achievements::watch_progress(store, client, stop);
        });
        background.keep("tolvu-saves", [this](std::stop_token stop) {
            saves::automatic_sync_loop(store, client, cloud_saves, stop);
        });
        background.keep("tolvu-workshop", [this](std::stop_token stop) {
            workshop::keep_packs_current(store, client, pack_reports, stop);
        });
        background.keep("tolvu-mods", [this](std::stop_token stop) {
            // The bell is local and nobody rings it: it serves as a pause that a stop can cut
            // short. The wait comes before the work, so the first look happens about ten seconds
            // after the start.
            for (Bell bell; bell.wait(stop, std::chrono::seconds(10));)          // soon after an install
                mods::update_due_mods(store, client, mod_changes, stop);
        });
        // Runs once instead of in a loop. It has a thread so that the window need not wait for the
        // clearing up; only the last step is given the stop token.
        background.keep("tolvu-unfinished", [this](std::stop_token stop) {
            platform::remove_abandoned_private_folders();
            self_update::remove_next_program(platform::own_program());
            storage::finish_leftovers(store, stop);
        });
    }
    // The order matters. Workers are asked to stop before the client ends, so that they can tell a
    // broken connection from a real failure. The dispatcher goes before the overlay's upkeep,
    // since a command could start that again. The library is settled at the very end, when the
    // calls that stop the workers are done.
    ~Launcher() override {
        background.ask_to_stop();                             // first: a download that breaks off now has not failed
        uploads.pause_all();
        client.end();                                         // nothing that still runs waits for an answer
        account.end();
        dispatcher.reset();
        overlay.upkeep.stop();                                // a last command may have switched it on
        background.stop();
        if (auto core = store.lock()) {
            launch::end_sessions(**core);
            downloads::pause_unfinished_downloads(*(*core)->downloads);
        }
    }

    void show_tray_icon() { tray_menu.show_icon(); }
    // Needs the dispatcher, which the destructor takes away early. No call may come in once the
    // launcher is being destroyed.
    void called(shell::Call call) override { dispatcher->call(std::move(call)); }
    bool may_close(const std::string& window) override;
    void destroyed(const std::string& window) override {
        chat.destroyed(window);
        shell.emit("tolvu-window-lifecycle");
    }
    void placed(const shell::WindowState& window) override { chat.placed(window); }
    void screen_lost() override { if (auto core = store.lock()) launch::end_sessions(**core); }
    void focused(const std::string& window, bool has_focus) override {
        if (window == tray::Menu::window && !has_focus) tray_menu.lost_focus();
        if (window == overlay::Overlay::window) overlay.focused(has_focus);
    }
    void tray_clicked(shell::TrayClick click) override { tray_menu.clicked(click); }
    void started_again(const Arguments& arguments) override;

private:
    // Pictures and logs are asked for by address and not as commands, so the dispatcher does not
    // check them. They borrow the permission of a command instead: a window that may not call it
    // gets a 403.
    bool may_call(std::string_view window, std::string_view command) {
        return commands::command_allowed(window, command_named(command), &account);
    }
    // For whoever may ask for all of them, or for the games that can be played offline.
    shell::MediaAnswer show_picture(const shell::MediaRequest& asked) {
        if (!may_call(asked.window, "local_covers") && !may_call(asked.window, "native_offline_library"))
            return {.status = 403};
        return preferences::show_picture(store, asked.address);
    }
    shell::MediaAnswer show_setup_log(const shell::MediaRequest& asked) {
        if (!may_call(asked.window, "prepare_original_data")) return {.status = 403};
        return launch::show_setup_log(store, asked.address);
    }
    void watch_games(std::stop_token stop) {
        notifications::refresh_notification_history(store);   // what there is now is no news
        Bell bell;
        while (bell.wait(stop, std::chrono::seconds(1))) {
            auto core = store.lock();
            if (!core) return;                                // nothing works any more until the next start
            launch::watch_tracked_games(**core);
            // Gives the lock back before the next two calls. They begin from the store or the
            // menu, not from the locked core, and others need not wait for them.
            core->release();
            notifications::refresh_notification_history(store);
            tray_menu.refresh();
        }
    }

    // What a member is given must stand above it here, or it would be used before it is made and
    // after it is gone.
    shell::Shell& shell;
    Store store;
    net::Client client;
    platform::Vault vault;
    account::Connection connection;
    account::Account account;                                 // whoever asks the service may need a new session from it
    enhancer::OneAtATime enhancer_work{Rank::feature, "Library busy."};
    charts::Cache charts;
    media::State media{store, client};
    media::Schemes media_schemes{shell, media, store, client};
    downloads::Downloader downloader{store, client};
    downloads::UpdateChecks update_checks{store, client};
    downloads::RemoteInstalls remote_installs{store, client};
    layout_sync::SyncLock sync;
    uploads::Uploads uploads;
    publishing::BuildUploads build_uploads;
    publishing::Changes marketplace_changes;
    saves::CloudSavesLock cloud_saves{Rank::feature, "Cloud saves are busy."};
    workshop::Reports pack_reports;
    mods::ChangeLock mod_changes;
    engines::openmw::ModOperationsLock mod_operations{Rank::feature, "Mod profiles are busy."};
    previews::PreviewsLock previews{Rank::feature, "Library busy."};
    website::Website site;
    community::LibraryPages pages;
    community::ChatWindow chat;
    overlay::Overlay overlay;
    overlay::PinnedNote pinned_note;
    capture::State captures;
    upscaler::Upscaler upscaler;
    // Asks the overlay at the moment the game is needed, so the answer is not fixed at
    // construction.
    desktop_api::Service tools{store, [this] { return overlay.game_in_view(); }};
    self_update::LauncherUpdates updates;
    self_update::Restart restart{shell, store, updates, chat, uploads, build_uploads, overlay, captures};
    play::Player player{store, client, account, cloud_saves, mod_changes, mod_operations, upscaler};
    launch::ShortcutRequests shortcuts;
    tray::Menu tray_menu{{shell, store, pages, chat, &restart, &account}};
    commands::States states;
    // Optional so that the destructor can end it while the states that its commands use are still
    // alive.
    std::optional<commands::Dispatcher> dispatcher{std::in_place, states, all_commands()};
    // Below the store and `account`, which its jobs use, and so destroyed before them.
    // `background` follows for the same reason.
    Workers pictures{4};
    Background background;
};

// Says no for the tray menu, the main window and the chat window, and yes for any other. The tray
// menu is closed by its own method, and the false keeps the shell from destroying the window.
bool Launcher::may_close(const std::string& window) {
    if (window == tray::Menu::window) return tray_menu.close(), false;      // it is kept for the next time
    // The pages of these decide what their buttons do.
    return window != shell::main_window.label && window != community::ChatWindow::label;
}

// With a wanted page, `pages` opens it and the main window is not revealed here. Without one the
// main window is revealed, and `pages` is asked only if that fails. A shortcut is stored first and
// announced last, so a page that reacts to the event finds it waiting.
void Launcher::started_again(const Arguments& arguments) {
    auto target = target_of(arguments);
    const auto shortcut = launch::parse_shortcut_arguments(arguments);
    if (shortcut) shortcuts.add(*shortcut);
    // The pages are told to look for a wanted page only when there is one: offline they are refused it.
    if (target || !windows::reveal_main_window(shell)) (void)pages.open(std::move(target));
    if (shortcut) shell.emit("tolvu-library-shortcut", "null", shell::main_window.label);
}

}

// Each `TRY` leaves with the error at once. The endpoints and the library are loaded before any
// worker exists, so a failure there has nothing to stop.
Result<std::unique_ptr<Program>> start(shell::Shell& shell, const Folders& folders, const Arguments& arguments) {
    shell.prepare_window(shell::main_window);                 // its process starts while the library loads
    auto endpoints = TRY(net::Endpoints::load(folders.configuration));
    Core core = TRY(load(folders.data));
    // The core is still owned by this function alone, so it can be changed without a lock. The
    // playground needs the endpoints and must be worked out before they are moved into the
    // launcher.
    core.launch->configuration_folder = folders.configuration;
    core.web_gaming->playground = web_gaming::playground(*endpoints);
    auto launcher = std::make_unique<Launcher>(shell, folders, std::move(endpoints), arguments, std::move(core));
    // Listening comes before the window opens, so that the first events and calls of its page find
    // the launcher.
    shell.listen(*launcher);
    TRY(shell.open_window(shell::main_window));
    launcher->show_tray_icon();                               // while the page gets ready
    return launcher;
}

}
