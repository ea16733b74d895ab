// How soon the overlay is painted above a game after its key, and what it costs to listen for the key. Needs a screen
// with a window manager:
//
//   ninja -C build overlay-benchmarks && xvfb-run sh -c 'openbox & build/overlay-benchmarks'
#include "base/text.h"
#include "platform/desktop.h"
#include "shell_gtk/programs.h"
#include "support/player.h"
#include <algorithm>
#include <fmt/format.h>
#include <span>
#include <thread>
#include <xcb/xcb.h>

namespace {

using Clock = std::chrono::steady_clock;

double milliseconds_until(const std::function<bool()>& holds) {
    const auto start = Clock::now();
    while (!holds()) {
        if (Clock::now() - start > std::chrono::seconds(20)) fmt::print(stderr, "It does not happen.\n"), std::exit(1);
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Whether light and dark meet in the place: the game has one colour there, and so has the overlay until its page shows.
bool has_text(const Rectangle& place) {
    static xcb_connection_t* const screen = xcb_connect(nullptr, nullptr);
    const auto root = xcb_setup_roots_iterator(xcb_get_setup(screen)).data->root;
    const auto asked =
        xcb_get_image(screen, XCB_IMAGE_FORMAT_Z_PIXMAP, root, std::int16_t(place.x), std::int16_t(place.y),
                      std::uint16_t(place.width), std::uint16_t(place.height), ~0u);
    const std::unique_ptr<xcb_get_image_reply_t, decltype(&std::free)> picture(
        xcb_get_image_reply(screen, asked, nullptr), std::free);
    if (!picture) return false;
    const std::span bytes(xcb_get_image_data(picture.get()), std::size_t(xcb_get_image_data_length(picture.get())));
    bool is_light = false, is_dark = false;
    for (std::size_t at = 0; at < bytes.size(); at += 4) (bytes[at] > 180 ? is_light : is_dark) = true;
    return is_light && is_dark;
}

// What the launcher's threads take that hear the keys and follow the player, in per cent of a core.
void print_cost(const char* meanwhile, std::uint32_t launcher, const std::function<void()>& work) {
    const auto taken = [&] {                                  // in seconds
        double sum = 0;
        for (auto& thread : std::filesystem::directory_iterator(fmt::format("/proc/{}/task", launcher))) {
            const auto name = text_in(thread.path() / "comm");
            if (is_one_of(name, {"tolvu-keys\n", "tolvu-windows\n", "tolvu-overlay\n"}))
                sum += std::stod(text_in(thread.path() / "schedstat")) / 1e9;
        }
        return sum;
    };
    const double before = taken();
    const auto start = Clock::now();
    work();
    const double passed = std::chrono::duration<double>(Clock::now() - start).count();
    fmt::print("{:<37}{:>8.3f} % of a core\n", meanwhile, (taken() - before) / passed * 100);
}

// Somebody who has a game and wants the overlay. Answers the game's program.
std::string prepare(Player& player) {
    if (!player.install_sample()) fmt::print(stderr, "This build has no sample game.\n"), std::exit(1);
    player("overlay_configure", R"({"config":{"enabled":true}})");
    const auto now = player.wait_for([](auto&) { return true; });
    player.launcher->finish();
    return *now.find<json::Array>("entries")->at(0).find<std::string>("executable");
}

}

int main() {
    Player player;
    const std::string program = prepare(player);
    const auto desktop = platform::x11_desktop();
    const auto is_in_front = [&](std::string_view title) {
        const auto front = desktop->front();
        return front && front->title.contains(title);
    };
    auto launcher = platform::Process::start({
        .program = Launcher::built().replace_filename("quellspire-rarozuv"), .folder = "/",
        .environment = {{"HOME", player.home.path.native()}, {"XDG_DATA_HOME", (player.home / "data").native()},
                        {"XDG_CONFIG_HOME", (player.home / "config").native()},
                        {"XDG_CACHE_HOME", (player.home / "cache").native()}}}).value();
    milliseconds_until([&] { return is_in_front("Tolvu"); });
    std::this_thread::sleep_for(std::chrono::seconds(4));     // it signs in, and its first page is painted

    const auto wait = [] { std::this_thread::sleep_for(std::chrono::seconds(10)); };
    print_cost("Switched on, without a game", launcher.id().pid, wait);

    const Program game = open_window("Game", "", program);    // the launcher knows it by this word
    milliseconds_until([&] { return is_in_front("Game"); });
    std::this_thread::sleep_for(std::chrono::seconds(1));
    const Rectangle inside = desktop->front()->place, title = {inside.x + 16, inside.y + 8, 90, 24};

    std::vector<double> times;
    for (int i = 0; i < 12; ++i) {
        type({"key", "ctrl+shift+k"});
        times.push_back(milliseconds_until([&] { return has_text(title); }));
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
        type({"key", "ctrl+shift+k"});
        milliseconds_until([&] { return is_in_front("Game"); });
        std::this_thread::sleep_for(std::chrono::milliseconds(500));
    }
    fmt::print("The overlay, for the first time      {:>8.0f} ms\n", times[0]);
    std::ranges::nth_element(times, times.begin() + 6);
    fmt::print("The overlay, later                   {:>8.0f} ms\n", times[6]);

    print_cost("With a game in front", launcher.id().pid, wait);
    print_cost("While the player types", launcher.id().pid, [] {
        for (int i = 0; i < 100; ++i) type({"key", "w"}), std::this_thread::sleep_for(std::chrono::milliseconds(100));
    });
    launcher.stop();
}
