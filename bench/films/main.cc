// How soon a film of 100 MB shows its first picture on a game's page, how soon it is there after a jump, and what the
// launcher needs for it, with a service that takes 60 ms for each 2 MiB. The film is made with gstreamer1.0-tools and
// gstreamer1.0-plugins-bad. Needs a screen:
//
//   ninja -C build film-benchmarks && xvfb-run build/film-benchmarks
#include "app/run.h"
#include "base/digest.h"
#include "json/read.h"
#include "shell/configuration.h"
#include "shell_gtk/gtk_shell.h"
#include "shell_gtk/view.h"
#include "support/galleries.h"
#include "support/player.h"
#include <algorithm>
#include <fmt/format.h>
#include <sstream>
#include <thread>
#include <unistd.h>

namespace {

// 1,500 frames at 25 a second make the 60 seconds that publish() enters as the duration. With
// faststart the index stands at the front, so a player need not fetch the end first. The braces
// take the path of the file.
constexpr const char* make_film =
    "gst-launch-1.0 -q mp4mux name=m faststart=true ! filesink location='{}' "
    "videotestsrc num-buffers=1500 pattern=snow ! video/x-raw,format=I420,width=640,height=360,framerate=25/1 ! "
    "openh264enc gop-size=50 bitrate=8000000 rate-control=bitrate ! h264parse ! m. "
    "audiotestsrc num-buffers=2584 wave=ticks ! audioconvert ! avenc_aac ! aacparse ! queue ! m. 2>&1";

// Has to run before `jump`, which uses the `until` that is left on the window here. The time runs
// from the click until the film has moved past its first moment.
constexpr char start_film[] = R"(
    const until = async holds => { while (!holds()) await new Promise(requestAnimationFrame); };
    window.until = until;
    location.hash = '#/game/paper-boats';
    await until(() => document.querySelector('.gallery li button'));
    const start = performance.now();
    document.querySelector('.gallery li button').click();
    await until(() => document.querySelector('video')?.currentTime > 0);
    return performance.now() - start)";

// The last 3 seconds are left out, so a film of 60 seconds is entered somewhere from 0 to 57. The
// jump counts as done only when playback has gone on beyond the chosen place, not when the seeking
// alone has ended.
constexpr char jump[] = R"(
    const video = document.querySelector('video'), place = Math.random() * (video.duration - 3);
    const start = performance.now();
    video.currentTime = place;
    await until(() => !video.seeking && video.currentTime > place && video.currentTime < place + 3);
    return performance.now() - start)";

// An answer that begins with "! " is taken as a failure: its text goes to stderr and the process
// ends with 1, which main() passes on.
double figure(WebKitWebView* view, const char* script) {
    const std::string answer = run_script(view, script);
    if (!answer.starts_with("! ")) return std::stod(answer);
    fmt::print(stderr, "The film gives no figure: {}\n", answer.substr(2));
    _exit(1);
}

// Counts anonymous memory only, so mapped files such as libraries are left out. The number follows
// the 8 characters of the label and is in KiB: 204800 gives 200.
double private_megabytes() {
    const std::string status = text_in("/proc/self/status");
    return std::stod(status.substr(status.find("RssAnon:") + 8)) / 1024;
}

// In a process of its own, with the player's home.
int watch_film() {
    // Looks again every half second until the page has its main element. After that the callback
    // never returns, but ends the process.
    g_timeout_add(500, [](gpointer) -> gboolean {
        WebKitWebView* view = find_view(shell::main_window.title);
        if (!view || run_script(view, "return !!document.querySelector('main')") != "true") return G_SOURCE_CONTINUE;
        // The memory is read first, since the declarations are worked out from left to right; the
        // film has not been opened by then.
        const double before = private_megabytes(), first = figure(view, start_film);
        double most = 0;
        std::vector<double> jumps;
        for (int i = 0; i < 100; ++i) {
            jumps.push_back(figure(view, jump));
            most = std::max(most, private_megabytes());
        }
        // Sorted, the entry at 50 of the 100 stands for the middle and the last one is the
        // slowest.
        std::ranges::sort(jumps);
        fmt::print("The first picture                {:>8.0f} ms\n", first);
        fmt::print("A jump: half of them, the slowest{:>8.0f} ms{:>8.0f} ms\n", jumps[jumps.size() / 2], jumps.back());
        fmt::print("More memory for the launcher     {:>8.1f} MB\n", most - before);
        // _exit does not flush stdio, so without this the figures could be lost when the output is
        // a pipe.
        std::fflush(stdout);
        _exit(0);
    }, nullptr);
    return app::run({}, shell::make_gtk_shell);
}

// The sample game's gallery, with this film in the place of its own.
void publish(support::LocalService& service, const std::string& film) {
    // The digest ties the parts together: the gallery names it, the page asks for the asset by it,
    // and it is the ETag.
    const std::string digest = sha256_hex(film);
    const support::Asked asked{.path = "/api/project-media/gallery", .query = "projectId=paper-boats"};
    auto page = json::read<json::Value>(support::gallery_answer(asked)->body).value();
    auto& asset = std::get<json::Object>(const_cast<json::Value&>(*page.at("/galleries/0/assets/0")));
    asset["sha256"] = digest;
    asset["sizeBytes"] = std::uint64_t{film.size()};
    std::get<json::Object>(asset["metadata"])["duration"] = 60.0;
    service.script("GET " + asked.path, {200, json::compact(page), {{"Content-Type", "application/json"}}});

    // The replies refer to the caller's film instead of copying it, so it has to outlive the
    // service's last answer.
    for (std::string method : {"HEAD", "GET"})
        service.script(method + " /api/project-media/asset", [&film, digest](const support::Asked& asked) {
            support::Reply reply{.headers = {{"ETag", '"' + digest + '"'}, {"Content-Type", "video/mp4"}}};
            std::size_t first = 0, last = 0;
            if (asked.field("hash") != digest) return *support::gallery_answer(asked);
            if (std::sscanf(asked.header("range").c_str(), "bytes=%zu-%zu", &first, &last) == 2) {
                reply.status = 206;
                // Both ends of a range are included: bytes=0-2097151 is 2,097,152 bytes, for which
                // the next delay is 60 ms. Half of that waits 30 ms.
                reply.body = film.substr(first, last - first + 1);
                reply.headers.emplace_back("Content-Range", fmt::format("bytes {}-{}/{}", first, last, film.size()));
                std::this_thread::sleep_for(std::chrono::microseconds(reply.body.size() * 60'000 / 2'097'152));
            } else reply.headers.emplace_back("Content-Length", std::to_string(film.size()));
            return reply;
        });
}

}

// With one argument this is the child that shows the film. Without any it makes the film,
// publishes it and starts itself again; film and service live here until the child has ended.
int main(int count, char** arguments) {
    if (count == 2) return watch_film();
    Player player;
    player.launcher.reset();
    const auto file = player.home / "film.mp4";
    if (std::system(fmt::format(fmt::runtime(make_film), file.native()).c_str()))
        return fmt::print(stderr, "The film could not be made.\n"), 1;
    const std::string film = text_in(file);
    publish(player.service, film);
    // The child inherits these. They name the folders above the launcher's own, hence
    // parent_path().
    setenv("XDG_DATA_HOME", Launcher::data(player.home).parent_path().c_str(), 1);
    setenv("XDG_CONFIG_HOME", Launcher::configuration(player.home).parent_path().c_str(), 1);
    setenv("XDG_CACHE_HOME", player.home.path.c_str(), 1);
    return std::system(fmt::format("'{}' watch", arguments[0]).c_str()) ? 1 : 0;
}
