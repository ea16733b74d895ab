/*
 * Plays a pattern of light and sound, and measures from a film of it how well both were kept. The
 * player counts time in pieces of sound, and the window is painted from the same count. The
 * measuring side has ffmpeg turn the film into raw samples and tiny pictures, then pairs each
 * flash with the nearest tone.
 */
#include "flashes.h"
#include <algorithm>
#include <cmath>
#include <fmt/format.h>
#include <fstream>
#include <utility>
#include <pulse/simple.h>
#include <xcb/xcb.h>

namespace {

constexpr int rate = 48'000, piece = rate / 200;              // 5 ms of sound

struct Window {
    xcb_connection_t* const screen = xcb_connect(nullptr, nullptr);
    const xcb_screen_t* const root = xcb_setup_roots_iterator(xcb_get_setup(screen)).data;
    const std::uint32_t id = xcb_generate_id(screen), brush = xcb_generate_id(screen);

    Window() {
        xcb_create_window(screen, XCB_COPY_FROM_PARENT, id, root->root, 0, 0, 1280, 720, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, root->root_visual, 0, nullptr);
        xcb_create_gc(screen, brush, id, 0, nullptr);
        xcb_map_window(screen, id);
        xcb_flush(screen);
    }
    // The factor repeats the grey in all three color bytes: 40, or 0x28, becomes 0x282828. Without
    // the flush the requests could stay in xcb's buffer.
    void paint(int half, std::uint32_t grey) {
        const std::uint32_t color = grey * 0x010101;
        const xcb_rectangle_t place = {std::int16_t(640 * half), 0, 640, 720};
        xcb_change_gc(screen, brush, XCB_GC_FOREGROUND, &color);
        xcb_poly_fill_rectangle(screen, id, brush, 1, &place);
        xcb_flush(screen);
    }
};

template <class Sample> std::vector<Sample> decode(const std::filesystem::path& film, std::string_view how) {
    const auto command = fmt::format("ffmpeg -v error -i '{}' {} -", film.native(), how);
    std::vector<Sample> all, more(65'536);
    FILE* const pipe = ::popen(command.c_str(), "r");
    for (std::size_t count; (count = std::fread(more.data(), sizeof(Sample), more.size(), pipe)) > 0;)
        all.insert(all.end(), more.begin(), more.begin() + std::ptrdiff_t(count));
    ::pclose(pipe);
    return all;
}

// When each tone begins, in seconds.
std::vector<double> find_tones(const std::filesystem::path& film) {
    // A gap between two pieces counts for the time that it lasts, however short it is.
    const auto samples = decode<std::int16_t>(
        film, "-map 0:a -af aresample=async=1:min_hard_comp=0.005:first_pts=0 -ac 1 -ar 48000 -f s16le");
    std::vector<double> tones;
    // Starts as a full second, so that a tone at the very first sample counts too.
    int quiet = rate;
    for (std::size_t at = 0; at < samples.size(); ++at) {
        // The tone swings to 8'000, so 2'500 tells it from silence. Only a loud sample after more
        // than 12'000 quiet ones, a quarter of a second, begins a new tone.
        if (std::abs(samples[at]) < 2'500) ++quiet;
        else if (std::exchange(quiet, 0) > rate / 4) tones.push_back(double(at) / rate);
    }
    return tones;
}

}

void play_flashes(const std::filesystem::path& file) {
    Window window;
    const pa_sample_spec format{PA_SAMPLE_S16LE, rate, 1};
    // 960 bytes are 480 samples, or 10 ms: the sound must not queue for long, or it would lag
    // behind the painting.
    const pa_buffer_attr little{-1u, 4 * piece, -1u, -1u, -1u};
    pa_simple* const speaker =
        pa_simple_new(nullptr, "Flashes", PA_STREAM_PLAYBACK, nullptr, "Tones", &format, nullptr, &little, nullptr);
    if (!speaker) return;
    std::vector<std::int16_t> silence(piece), tone(piece);
    // The sign changes every 24 samples, which makes 1'000 Hz. A piece holds five whole waves, so
    // pieces join without a jump.
    for (int at = 0; at < piece; ++at) tone[at] = at / 24 % 2 ? 8'000 : -8'000;
    // The speaker keeps the time. With the benchmark ends its sound server, and so this game.
    for (int time = 0;; ++time) {
        const bool is_lit = time % 200 < 20;
        if (pa_simple_write(speaker, (is_lit ? tone : silence).data(), piece * sizeof(std::int16_t), nullptr) < 0)
            return;
        if (time % 200 == 0 || time % 200 == 20) window.paint(0, is_lit ? 255 : 0);
        // Every 50 ms the grey steps through 40, 100, 160 and 220, always further than the 20 that
        // look_at takes for stillness.
        if (time % 10 == 0) window.paint(1, 40 + time / 10 % 4 * 60);
        if (time == 200) std::ofstream(file) << window.id;    // a server that plays into nothing stops at first
    }
}

Film look_at(const std::filesystem::path& file) {
    constexpr int rate = 200;                                 // pictures a second, each as two points
    const auto points = decode<std::uint8_t>(file, "-map 0:v -vf scale=2:1:flags=area,format=gray -r 200 -f rawvideo");
    const auto tones = find_tones(file);
    Film film;
    for (std::size_t at = 2, still = 0; at < points.size(); at += 2) {
        // The second point is the changing half. Ten equal pictures leave still at 9, which gives
        // 10 * 5 = 50 ms.
        still = std::abs(points[at + 1] - points[at - 1]) < 20 ? still + 1 : 0;
        film.longest_stillness = std::max(film.longest_stillness, double(still + 1) * 1e3 / rate);
        // Only the step from dark to light counts as a flash.
        if (points[at] < 128 || points[at - 2] >= 128) continue;
        const double flash = double(at / 2) / rate;
        const auto distance = [&](double tone) { return std::abs(tone - flash); };
        const auto nearest = std::ranges::min_element(tones, {}, distance);
        // Positive when the tone comes after the flash: 2.035 s against 2.000 s gives 35. Without
        // any tone the delay counts as a full second.
        film.delays.push_back(nearest == tones.end() ? 1e3 : (*nearest - flash) * 1e3);
    }
    return film;
}
