#include "app/start.h"
#include "app/commands.h"
#include "app/folders.h"
#include "commands/dispatcher.h"
#include "core/core.h"
#include "shell/configuration.h"

namespace app {
namespace {

// What the features remember, read in this order. The first file that cannot be read ends the start.
Result<Core> load(const Folders& folders) {
    Core core;
    core.data_folder = folders.data;
    return core;
}

// Every state that commands can ask for, made in this order and ended in the opposite one.
class Launcher : public Program {
public:
    Launcher(shell::Shell& shell, Core core) : shell(shell), store(Rank::core, "Library busy.", std::move(core)) {
        states.add(shell);
        states.add(store);
    }

    void called(shell::Call call) override { dispatcher.call(std::move(call)); }
    // The pages decide what the main window's button does.
    bool may_close(const std::string& window) override { return window != shell::main_window.label; }
    void destroyed(const std::string&) override { shell.emit("tolvu-window-lifecycle"); }
    void started_again(const std::vector<std::string>&) override {
        const auto& main = shell::main_window.label;
        shell.show(main);
        shell.minimise(main, false);
        shell.focus(main);
    }

private:
    shell::Shell& shell;
    Store store;
    commands::States states;
    commands::Dispatcher dispatcher{states, all_commands()};
};

}

Result<std::unique_ptr<Program>> start(shell::Shell& shell, const Folders& folders, const std::vector<std::string>&) {
    auto launcher = std::make_unique<Launcher>(shell, TRY(load(folders)));
    shell.listen(*launcher);
    TRY(shell.open_window(shell::main_window));
    return launcher;
}

}
