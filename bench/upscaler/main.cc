// What it costs to draw a game's picture anew on a computer without a graphics card. Needs a screen with a window
// manager:
//
//   ninja -C build upscaler-benchmarks
//   xvfb-run -s '-screen 0 1400x900x24' sh -c 'openbox & build/upscaler-benchmarks'
#include "account/account.h"
#include "shell_gtk/programs.h"
#include "support/desktop.h"
#include "support/profile.h"
#include "upscaler/upscaler.h"
#include <fmt/format.h>
#include <sys/resource.h>

namespace {

constexpr int frames = 100;

// Adds user and system time in milliseconds: 1 s and 500,000 µs give 1,500. RUSAGE_SELF counts all
// threads of this process, RUSAGE_CHILDREN only children that have ended and been waited for.
double processor_ms(int whose) {
    rusage used;
    getrusage(whose, &used);
    const auto ms = [](const timeval& time) { return double(time.tv_sec) * 1e3 + double(time.tv_usec) / 1e3; };
    return ms(used.ru_utime) + ms(used.ru_stime);
}

// Takes processor time, not time on the clock: sleeping in `work` costs nothing, but with
// RUSAGE_SELF whatever other threads do meanwhile is counted too.
template <class F> double cost(int whose, F&& work) {
    const double before = processor_ms(whose);
    work();
    return processor_ms(whose) - before;
}

void compare_frames(platform::Desktop& desktop, std::uint64_t window) {
    const images::Look look = {.sharpness = 0.75f};
    const auto redrawing = desktop.redraw(window, false).value();
    // Drawn once before the count, so that what only a first draw costs stays out of the mean.
    redrawing->draw(look);
    const double ours = cost(RUSAGE_SELF, [&] { for (int i = 0; i < frames; ++i) redrawing->draw(look); }) / frames;
    const auto filter = fmt::format("ffmpeg -v error -f x11grab -framerate 1000 -draw_mouse 0 -window_id {} "
                                    "-i $DISPLAY -frames:v {} -vf format=gbrp,cas -f null -", window, frames);
    // std::system returns once the shell has ended, so by then ffmpeg's time is among that of the
    // waited-for children.
    const double its = cost(RUSAGE_CHILDREN, [&] { (void)!std::system(filter.c_str()); }) / frames;
    fmt::print("A frame, 1280 × 800                  {:>8.1f} ms of a core, {:.1f} times ffmpeg's ({:.1f} ms)\n",
               ours, ours / its, its);
}

void watch_still_picture(shell::Shell& shell, platform::Desktop& desktop, const platform::ForeignWindow& game) {
    Profile player;
    net::Client client(std::make_shared<const net::Endpoints>());
    account::Connection connection;
    account::Account account{player.store, connection, std::make_shared<const net::Endpoints>(),
                             {player.folder.path, platform::Vault(player.folder / "key")}, [](auto, auto) {}};
    overlay::Overlay overlay(shell, player.store, account, player.folder.path);
    // Made last, so it is destroyed first, while the overlay and the client that it was given
    // still live.
    upscaler::Upscaler upscaler(desktop, overlay, client, player.folder.path, player.folder.path);
    // Read before the session starts, so it tells whether merely making these objects has mapped
    // an OpenGL library.
    const std::string loaded = text_in("/proc/self/maps");
    fmt::print("OpenGL at the start                  {:>8}\n",
               loaded.contains("libGLX_") || loaded.contains("_dri.so") ? "loaded" : "none");

    const upscaler::Target target = {"game", "Game", *platform::find_program(game.pid)};
    upscaler.start_session(target, game, {upscaler::QualityPreset::quality, 75, false}).value();
    const auto drawn = [&] { return upscaler.upscaler_status().value().active->frames_upscaled; };
    while (!drawn()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    std::this_thread::sleep_for(std::chrono::seconds(2));
    const auto before = drawn();
    // Ten seconds are 10,000 ms, so a hundredth of the milliseconds used is the percentage: 250 ms
    // give 2.50 %.
    const double used = cost(RUSAGE_SELF, [] { std::this_thread::sleep_for(std::chrono::seconds(10)); });
    fmt::print("A still picture                      {:>8.2f} % of a core, {} frames\n", used / 100, drawn() - before);
}

}

int main() {
    const auto desktop = platform::x11_desktop();
    const Program program = open_window("Game", "gtk.gtk_window_resize(window, 1280, 800)");
    // The window in front may be none, or not yet resized. Only a width of 1280 ends the wait.
    std::optional<platform::ForeignWindow> game;
    while (!game || game->place.width != 1280) game = desktop->front();

    Desktop screen;                                           // the overlay asks its window thread
    // Runs beside the window loop, which holds the main thread until the quit() at the end. As the
    // last object declared it is joined first, before the desktop and the windows that it uses go.
    std::jthread work([&] {
        watch_still_picture(*screen.shell, *desktop, *game);
        compare_frames(*desktop, game->id);
        screen.shell->quit();
    });
    screen.shell->run();
}
