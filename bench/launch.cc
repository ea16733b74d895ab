/*
 * Times two things: the way from Play to a started game, and one look at fifty games that are
 * running. The first half builds everything that play::play needs around a temporary profile,
 * imports a large program and plays it repeatedly. The second tracks fifty sleeping processes in
 * the same store and stops them at the end.
 */
#include "launch/state.h"
#include "launch/tracking.h"
#include "library/launch_target.h"
#include "measure.h"
#include "play/play.h"
#include "support/desktop.h"
#include "support/profile.h"
#include "support/program.h"

void launch_benchmarks() {
    Profile player;
    net::Client client(std::make_shared<const net::Endpoints>());
    account::Connection connection;
    account::Account account{player.store, connection, std::make_shared<const net::Endpoints>(),
                             {player.folder.path, platform::Vault(player.folder / "key")}, [](auto, auto) {}};
    saves::CloudSavesLock cloud_saves{Rank::feature, "Cloud saves are busy."};
    mods::ChangeLock mod_changes;
    engines::openmw::ModOperationsLock mod_operations{Rank::feature, "Mod profiles are busy."};
    Desktop desktop;
    overlay::Overlay overlay(*desktop.shell, player.store, account, player.folder.path);
    upscaler::Upscaler upscaler(desktop.shell->desktop(), overlay, client, player.folder.path, player.folder.path);
    const play::Player playing{player.store, client, account, cloud_saves, mod_changes, mod_operations, upscaler};
    // The runner ends at once, so no game's own start is in the figure.
    write_text(player.folder / "runner.json", R"({"command":["/bin/true"]})");
    const auto program = write_program(player.folder / "game.exe");
    // Done before the check below, so that the program is validated at its full size. The added
    // part reads as zeros.
    std::filesystem::resize_file(program, 500'000'000);
    {
        auto core = player.store.lock().value();
        core->launch->configuration_folder = player.folder.path;
        auto checked = files::validate_windows_executable(program).value();
        import_executable(*core->library, "openttd", "OpenTTD", std::move(checked)).value();
        std::this_thread::sleep_for(std::chrono::milliseconds(150));
    }
    // Forgets the started game afterwards, so that the next call finds no game running, as the
    // first did.
    const auto play = [&] {
        play::play(playing, "openttd", account::Account::PlayMode::online, {}).value();
        player.store.lock().value()->launch->games.clear();
    };
    play();                                                   // reads the program once
    measure("Launch: from Play to the started game", 0, play);

    // Taken only now, because play() locks the store itself. It is held to the end.
    auto core = player.store.lock().value();
    for (int i = 0; i < 50; ++i)
        launch::track(*core, fmt::format("game-{}", i), platform::Process::start({"/bin/sleep", {"60"}}).value()).value();
    measure("Launch: a look at fifty running games", 0, [&] { launch::watch_tracked_games(*core); });
    // The processes would otherwise sleep on for the rest of their minute.
    for (auto& [game, tracked] : core->launch->games) tracked.process.stop();
}
