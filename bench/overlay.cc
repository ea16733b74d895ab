/*
 * Times the question whose game a window belongs to, in a library of 500 custom games with a
 * program file each. A scripted desktop shows one window that belongs to this very process, and
 * confirm_game_window makes it the attached target before the timing starts.
 */
#include "library/document.h"
#include "measure.h"
#include "overlay/game_target.h"
#include "shell_headless/scripted_desktop.h"
#include "support/profile.h"
#include "support/program.h"
#include <unistd.h>

// Whoever films a game asks whose its window is every 80 ms, under the library lock.
void overlay_benchmarks() {
    constexpr int count = 500;                                 // as many as a library may have
    Profile player;
    std::vector<std::shared_ptr<const library::Entry>> games;
    for (int i = 0; i < count; ++i) {
        const auto id = fmt::format("custom-{:032x}", i);
        const auto program = write_program(player.folder / "Games" / id / "game.exe");
        games.push_back(std::make_shared<library::Entry>(library::Entry{
            .game_id = id, .title = id, .custom = true,
            .now = {.executable = program, .sha256 = std::string(64, '0')}}));
    }
    // Held until the function ends, so the measured time has no waiting for the lock in it.
    auto core = player.store.lock().value();
    library::add_library_entries(*core->library, games).value();

    shell::ScriptedDesktop desktop{[] {}};
    const auto own = std::uint32_t(::getpid());
    desktop.show({.front = 1, .windows = {{.id = 1, .pid = own}}});
    std::optional<overlay::GameTarget> attached = overlay::confirm_game_window(desktop, 1, own).value();
    // Made outside the measured work, so all runs share it and the median is that of a repeated
    // question.
    overlay::RecognisedPrograms recognised;
    const auto window = *desktop.front();
    // Zero bytes makes measure leave out the speed. An empty answer throws, so a failed lookup is
    // never timed as a quick one.
    measure("Overlay: whose an attached window is", 0, [&] {
        if (!identify_window_game(*core, window, attached, recognised)) throw std::runtime_error("It is nobody's.");
    });
}
