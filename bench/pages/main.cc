// How the catalogue's page behaves with 6,400 projects, beside a plain page in the same kind of window: the frames a
// second at three speeds of scrolling, and how long a search takes until its result is painted. Needs a screen:
//
//   ninja -C build page-benchmarks && xvfb-run build/page-benchmarks build/frontend
#include "../scrolling.h"
#include "shell/configuration.h"
#include "shell_gtk/view.h"
#include "support/folder.h"
#include <cstdio>
#include <filesystem>
#include <fmt/format.h>
#include <sstream>

namespace {

// Set by main before the first page is opened, since serve reads each file from here.
std::filesystem::path pages;

// Stands in for the core: a player without games, and each project of the real catalogue many times over.
constexpr char core[] = R"js(
    const settings = {homeShelves: [], offline: false, view: 'grid', sort: 'title', density: 'comfortable'};
    const answers = {
        native_auth_status: {phase: 'signed-in', displayName: 'Robin'},
        snapshot: {entries: [], running: [], downloads: [], releases: {}, preparations: [], webGaming: {pinnedGames: []},
                   notifications: {items: [], enabled: {}}, automaticProgress: {unlocked: {}, sources: {}, status: {}},
                   preferences: {games: {}, collections: [], activity: {}, settings, wishlistOrder: []}},
    };
    const files = window.fetch;
    window.fetch = async (address, options) => {
        if (address.startsWith('/ipc/')) return Response.json(answers[address.slice(5)] ?? null);
        const answer = await files(address, options);
        if (address !== '/data/projects.json') return answer;
        const few = await answer.json(), many = [];
        for (let copy = 1; many.length < 6400; ++copy)
            many.push(...few.map(one => ({...one, id: `${one.id}-${copy}`, title: `${one.title} ${copy}`})));
        return Response.json(many.slice(0, 6400).sort((a, b) => a.title < b.title ? -1 : 1));
    };)js";

// 6,400 lines of 40 px make 256,000 px to scroll. The box has the class `scroller`, which open
// looks for in both pages.
constexpr char plain[] = R"(<!doctype html><style>
    body { margin: 0; height: 100vh } div { height: 100%; overflow-y: scroll } p { height: 40px; margin: 0 }
    </style><div class="scroller"></div><script>
    document.querySelector('div').innerHTML = Array.from({length: 6400}, (_, at) => `<p>Line ${at} of a plain page</p>`).join('');
    </script>)";

// Setting a field's value from a script fires no event, so the input event is sent by hand. An
// animation frame's callback runs before the painting, and the timeout set after it is there to
// let the painting come first. The empty query at the end of a round brings the whole list back
// for the next. Five rounds of six queries give 30 times, and the answer is the sixteenth in
// order.
constexpr char search[] = R"js(
    const field = document.querySelector('.search input'), times = [];
    for (let round = 0; round < 5; ++round)
        for (const query of ['d', 'do', 'doo', 'doom', 'open', '']) {
            const start = performance.now();
            field.value = query;
            field.dispatchEvent(new Event('input', {bubbles: true}));
            await new Promise(requestAnimationFrame);
            await new Promise(painted => setTimeout(painted));
            times.push(performance.now() - start);
        }
    return times.sort((a, b) => a - b)[times.length / 2];)js";

// Answers each `app:` address from the folder of pages, except the plain page, which comes from
// memory.
void serve(WebKitURISchemeRequest* request, gpointer) {
    const std::string path = webkit_uri_scheme_request_get_path(request);
    // The leading slash has to go: joined with an absolute path, `pages` would be dropped and the
    // file sought from the root. `/index.html` becomes `index.html` within the folder.
    const std::string content = path == "/plain.html" ? plain : text_in(pages / path.substr(1));
    // The type matters, since a browser refuses a module script that is not served as JavaScript.
    const char* type = path.ends_with(".html") ? "text/html" : path.ends_with(".js") ? "text/javascript"
                     : path.ends_with(".css") ? "text/css" : path.ends_with(".svg") ? "image/svg+xml" : "application/octet-stream";
    // The stream is read after this function has returned, when `content` is gone, so it gets a
    // copy of its own that g_free releases.
    GInputStream* stream = g_memory_input_stream_new_from_data(g_memdup2(content.data(), content.size()), gssize(content.size()), g_free);
    webkit_uri_scheme_request_finish(request, stream, gint64(content.size()), type);
    // The request holds its own reference to the stream; this gives up ours.
    g_object_unref(stream);
}

// Opens the address in a window of the launcher's size and returns once the page has at least ten
// rows. The window owns the view, so whoever wants to be rid of it destroys the window, as
// rates_of does.
WebKitWebView* open(const char* address) {
    GtkWidget* window = gtk_window_new(GTK_WINDOW_TOPLEVEL);
    auto* view = WEBKIT_WEB_VIEW(webkit_web_view_new());
    // Injected at the start of the document, so that fetch is replaced before the page's own
    // scripts call it. The plain page gets it too, but fetches nothing.
    WebKitUserScript* script = webkit_user_script_new(core, WEBKIT_USER_CONTENT_INJECT_TOP_FRAME,
                                                      WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, nullptr, nullptr);
    webkit_user_content_manager_add_script(webkit_web_view_get_user_content_manager(view), script);
    gtk_container_add(GTK_CONTAINER(window), GTK_WIDGET(view));
    gtk_window_set_default_size(GTK_WINDOW(window), shell::main_window.width, shell::main_window.height);
    webkit_web_view_load_uri(view, address);
    gtk_widget_show_all(window);
    comes([&] { return run_script(view, "return document.querySelectorAll('.scroller a, .scroller p').length > 9") == "true"; });
    return view;
}

std::array<double, 3> rates_of(const char* address) {
    std::array<double, 3> rates{};
    WebKitWebView* view = open(address);
    // The script answers with three numbers parted by spaces, in the order of the printed columns:
    // 12, 60 and 400 px a frame.
    std::istringstream(run_script(view, scroll)) >> rates[0] >> rates[1] >> rates[2];
    // The window goes before the next one opens, so that two pages do not compete for the
    // processor.
    gtk_widget_destroy(gtk_widget_get_toplevel(GTK_WIDGET(view)));
    return rates;
}

}

int main(int count, char** arguments) {
    if (count != 2) return fmt::print(stderr, "Usage: page-benchmarks FOLDER_OF_PAGES\n"), 2;
    pages = arguments[1];
    // The last 0 keeps a value that the caller has set. It has to come before WebKit starts its
    // processes, which inherit the environment.
    setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", 0);         // as the launcher does without a graphics card
    gtk_init(nullptr, nullptr);
    WebKitWebContext* context = webkit_web_context_get_default();
    webkit_web_context_register_uri_scheme(context, "app", serve, nullptr, nullptr);
    // Fetches and module scripts are held to the cross-origin rules, which a scheme of one's own
    // does not take part in until it is registered for them.
    webkit_security_manager_register_uri_scheme_as_cors_enabled(webkit_web_context_get_security_manager(context), "app");

    const auto bare = rates_of("app://launcher/plain.html"), catalogue = rates_of("app://launcher/index.html#/catalogue");
    fmt::print("Scrolling, frames a second        12 px   60 px  400 px a frame\n");
    fmt::print("A plain page                   {:>8.0f}{:>8.0f}{:>8.0f}\n", bare[0], bare[1], bare[2]);
    fmt::print("The catalogue of 6,400 projects{:>8.0f}{:>8.0f}{:>8.0f}\n", catalogue[0], catalogue[1], catalogue[2]);
    // A new window, so the search starts from an unscrolled page. It stays open until the process
    // ends.
    const std::string time = run_script(open("app://launcher/index.html#/catalogue"), search);
    fmt::print("A search until it is painted   {:>8.0f} ms\n", std::stod(time));
}
