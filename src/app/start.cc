#include "app/start.h"
#include "app/commands.h"
#include "app/folders.h"
#include "catalogue/recipes.h"
#include "catalogue/releases.h"
#include "commands/dispatcher.h"
#include "community/account.h"
#include "community/library_pages.h"
#include "core/core.h"
#include "launch/shortcut_requests.h"
#include "net/client.h"
#include "preferences/document.h"
#include "shell/configuration.h"
#include "store/state_files.h"
#include "website/website.h"
#include "windows/tray.h"
#include <fmt/format.h>

namespace app {
namespace {

// A file that cannot be used is named to the player, who may want to look after it.
template <class T> Result<T> from(const files::Path& file, Result<T> loaded) {
    if (!loaded) loaded.error().text += fmt::format(" ({})", file.native());
    return loaded;
}

// What the features remember, read in this order. The first file that cannot be read ends the start.
Result<Core> load(const Folders& folders) {
    catalogue::read_documents();
    TRY(catalogue::validate_installer_registry());
    Core core;
    core.data_folder = folders.data;
    const auto preferences = folders.data / store::preferences_file.name;
    const bool first_start = files::kind_of(preferences) == files::Kind::missing;
    core.preferences = TRY(from(preferences, preferences::load(folders.data)));
    core.releases = Owned<catalogue::ReleaseCache>::make(catalogue::load_release_cache(folders.data / store::releases_file.name));
    core.sessions = Owned<community::Sessions>::make();
    if (first_start) TRY(core.preferences->change([](auto&) {}));
    return core;
}

std::optional<community::LibraryTarget> target_of(const Arguments& arguments) {
    return arguments.size() == 1 ? community::parse_deep_link(arguments[0]) : std::nullopt;
}

// Every state that commands can ask for, made in this order and ended in the opposite one.
class Launcher : public Program {
public:
    Launcher(shell::Shell& shell, const Folders& folders, std::shared_ptr<const net::Endpoints> endpoints,
             const Arguments& arguments, Core core)
        : shell(shell),
          store(Rank::core, "Library busy.", std::move(core)),
          client(endpoints),
          account(store, connection, endpoints, {folders.data, platform::Vault(folders.configuration / "sealing.key")},
                  [&shell](auto event, auto payload) { shell.emit(event, payload); }),
          site{shell, endpoints->site},
          pages(shell, target_of(arguments)) {
        if (auto token = launch::parse_shortcut_arguments(arguments)) shortcuts.add(*token);
        states.add(shell, store, client, connection, account, site, pages, shortcuts, tray);
        states.add<commands::Account>(account);
        account.start_watching();
    }
    ~Launcher() override { client.end(); }                    // nothing that still runs waits for an answer

    void called(shell::Call call) override { dispatcher.call(std::move(call)); }
    // The pages decide what the main window's button does.
    bool may_close(const std::string& window) override { return window != shell::main_window.label; }
    void destroyed(const std::string&) override { shell.emit("tolvu-window-lifecycle"); }
    void started_again(const Arguments& arguments) override;

private:
    shell::Shell& shell;
    Store store;
    net::Client client;
    community::Connection connection;
    community::Account account;
    website::Website site;
    community::LibraryPages pages;
    launch::ShortcutRequests shortcuts;
    windows::Tray tray;
    commands::States states;
    commands::Dispatcher dispatcher{states, all_commands()};
};

void Launcher::started_again(const Arguments& arguments) {
    const std::string& main = shell::main_window.label;
    if (auto target = target_of(arguments)) {
        (void)pages.open(std::move(target));
    } else if (auto token = launch::parse_shortcut_arguments(arguments)) {
        shortcuts.add(*token);
        (void)pages.open();
        shell.emit("tolvu-library-shortcut", "null", main);
    } else if (shell.window(main)) {
        shell.show(main);
        shell.minimise(main, false);
        shell.focus(main);
    } else {
        (void)pages.open();
    }
}

}

Result<std::unique_ptr<Program>> start(shell::Shell& shell, const Folders& folders, const Arguments& arguments) {
    auto endpoints = TRY(net::Endpoints::load(folders.configuration));
    auto launcher = std::make_unique<Launcher>(shell, folders, std::move(endpoints), arguments, TRY(load(folders)));
    shell.listen(*launcher);
    TRY(shell.open_window(shell::main_window));
    return launcher;
}

}
