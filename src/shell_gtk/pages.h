#pragma once
#include "shell/shell.h"
#include "shell/window_thread.h"
#include "shell_gtk/media_port.h"
#include "shell_gtk/ref.h"
#include <future>
#include <webkit2/webkit2.h>

namespace shell {

// Whether web pages can be shut off from the player's files and programs here. Some containers and administrators do
// not allow what that takes. It is being found out while this value waits to be asked.
std::future<bool> allows_sandbox();

// What is behind the web views: the pages come from inside the program, and their calls go back into it.
class Pages {
public:
    Pages(WindowThread& thread, std::future<bool> sandbox, std::function<void(Call)> called);

    void serve(const std::string& scheme, MediaHandler handler);
    WebKitWebView* open(const WindowOptions& window);         // a view that shows the window's page
    void prepare(const WindowOptions& window);                // the same, for `open` to hand out
    void forget_prepared() { prepared.clear(); }
    static void send(WebKitWebView* view, std::string_view event, std::string_view payload);
    void end() { port.end(); }                                // the handlers are not called again

private:
    WebKitWebView* make_view(const WindowOptions& window);
    void handle(const std::string& scheme);
    void requested(WebKitURISchemeRequest* request);

    WindowThread& thread;
    const std::function<void(Call)> called;
    const std::string key;                                    // our own pages show it with each call; foreign frames never see it
    const Ref<WebKitWebContext> context;
    std::future<bool> sandbox;                                // until the first view is made
    std::map<std::string, MediaHandler, std::less<>> media;
    std::map<std::uint64_t, Ref<WebKitURISchemeRequest>> open_requests;     // answers carry numbers: GLib's objects stay here
    std::uint64_t last_request = 0;
    MediaPort port;
    std::map<std::string, Ref<WebKitWebView>> prepared;       // by the window's label
};

}
