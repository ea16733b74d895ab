// How soon the launcher's page can be used, beside an empty page in a bare window; how long a call from the page to the
// core and back takes; and how much memory the process has for itself. Needs a screen:
//
//   ninja -C build window-benchmarks && xvfb-run build/window-benchmarks
#include "app/run.h"
#include "shell/configuration.h"
#include "shell_gtk/gtk_shell.h"
#include "shell_gtk/pages.h"
#include "shell_gtk/view.h"
#include "support/folder.h"
#include <algorithm>
#include <array>
#include <fmt/format.h>
#include <sstream>
#include <unistd.h>

namespace {

// Whether the button is there for which the page is; and when it was drawn, in milliseconds of the wall clock.
constexpr char is_usable[] = "return !!document.querySelector('main button:not(:disabled)')",
               next_frame[] = R"(
    await new Promise(drawn => requestAnimationFrame(() => setTimeout(drawn)));
    return performance.timeOrigin + performance.now())";

constexpr char time_calls[] = R"(
    const call = () => fetch('/ipc/plugin%3Aapp%7Cversion', {method: 'POST', headers: {'x-tolvu-key': __tolvu.key}, body: '{}'}).then(a => a.json());
    const times = [];
    for (let round = 0; round < 50; ++round) {
        const start = performance.now();
        for (let i = 0; i < 20; ++i) await call();
        times.push((performance.now() - start) / 20);
    }
    return times.sort((a, b) => a - b)[25])";

double private_megabytes() {
    std::istringstream status(text_in("/proc/self/status"));
    for (std::string line; std::getline(status, line);) if (line.starts_with("RssAnon:")) return std::stod(line.substr(8)) / 1024;
    return 0;
}

// In a process of its own: waits for the page and tells how long it took from the start.
void report(WebKitWebView* view, double start, bool is_launcher) {
    comes([&] { return run_script(view, is_usable) == "true"; });
    const double usable = std::stod(run_script(view, next_frame)) - start;
    fmt::print("{} {} {}\n", usable, is_launcher ? run_script(view, time_calls) : "0", private_megabytes());
    std::fflush(stdout);
    _exit(0);
}

int open_launcher(double start) {
    static double started = start;
    g_timeout_add(5, [](gpointer) -> gboolean {
        if (WebKitWebView* view = find_view(shell::main_window.title)) report(view, started, true);
        return G_SOURCE_CONTINUE;
    }, nullptr);
    return app::run({}, shell::make_gtk_shell);
}

int open_bare_window(double start) {
    gtk_init(nullptr, nullptr);
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    GtkWidget* view = webkit_web_view_new();
    gtk_container_add(GTK_CONTAINER(window), view);
    gtk_window_set_default_size(GTK_WINDOW(window), shell::main_window.width, shell::main_window.height);
    webkit_web_view_load_html(WEBKIT_WEB_VIEW(view), "<main><button>Play</button></main>", nullptr);
    gtk_widget_show_all(window);
    report(WEBKIT_WEB_VIEW(view), start, false);
    return 0;
}

using Figures = std::array<double, 3>;                        // milliseconds until usable and for a call, megabytes

std::optional<Figures> start(const char* program, const char* which) {
    FILE* child = popen(fmt::format("'{}' {} {}", program, which, double(g_get_real_time()) / 1e3).c_str(), "r");
    Figures figures;
    const bool is_whole = std::fscanf(child, "%lf %lf %lf", &figures[0], &figures[1], &figures[2]) == 3;
    pclose(child);
    return is_whole ? std::optional(figures) : std::nullopt;
}

Figures median(const std::vector<Figures>& all) {
    Figures middle;
    for (int i = 0; i < 3; ++i) {
        std::vector<double> values;
        for (auto& figures : all) values.push_back(figures[i]);
        std::ranges::nth_element(values, values.begin() + values.size() / 2);
        middle[i] = values[values.size() / 2];
    }
    return middle;
}

}

int main(int count, char** arguments) {
    if (count == 3) return (arguments[1] == std::string("bare") ? open_bare_window : open_launcher)(std::stod(arguments[2]));
    TemporaryFolder home;
    for (auto name : {"XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_CACHE_HOME"}) setenv(name, home.path.c_str(), 1);
    setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", 0);         // as the launcher does without a graphics card
    if (shell::allows_sandbox().get()) setenv("WEBKIT_FORCE_SANDBOX", "1", 0);      // in the bare window too
    std::vector<Figures> bare_windows, launchers;
    for (int run = 0; run < 11; ++run) {                      // in turns, so that both see the same machine
        if (auto figures = start(arguments[0], "bare")) bare_windows.push_back(*figures);
        if (auto figures = start(arguments[0], "launcher")) launchers.push_back(*figures);
    }
    if (bare_windows.empty() || launchers.empty()) return fmt::print(stderr, "No window came up.\n"), 1;
    auto [bare, no_calls, bare_memory] = median(bare_windows);
    auto [usable, call, memory] = median(launchers);
    fmt::print("An empty page in a bare window   {:>8.0f} ms{:>8.1f} MB\n", bare, bare_memory);
    fmt::print("The launcher's page              {:>8.0f} ms{:>8.1f} MB{:>8.2f} times as long\n", usable, memory, usable / bare);
    fmt::print("A call to the core and back      {:>8.3f} ms\n", call);
}
