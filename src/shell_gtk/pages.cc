/*
 * Makes the web views of the windows and answers what their pages ask for. Each view carries
 * strings and marks as object data, such as its own address and its window's label; the signal
 * handlers and the request path read them there, so they are set before the page loads. A request
 * goes to a handler in `media`, to the page files, to the film mark or to `called`. Answers of
 * handlers and calls may come later: the request waits under a number in `open_requests`, and
 * `thread` brings the answer back to it.
 */
#include "shell_gtk/pages.h"
#include "base/address.h"
#include "base/digest.h"
#include "base/freed_by.h"
#include "base/text.h"
#include "json/read.h"
#include "shell/assets.h"
#include "shell/configuration.h"
#include <fmt/format.h>
#include <sys/wait.h>

namespace shell {

namespace {

Ref<WebKitWebContext> make_context() {
    auto folder = [](const char* parent) { return fmt::format("{}/{}/pages", parent, identity.identifier); };
    Ref<WebKitWebsiteDataManager> data(webkit_website_data_manager_new(
        "base-data-directory", folder(g_get_user_data_dir()).c_str(), "base-cache-directory", folder(g_get_user_cache_dir()).c_str(), nullptr));
    return Ref<WebKitWebContext>(webkit_web_context_new_with_website_data_manager(data.get()));
}

// Gives an empty text for a null stream, as with a request that has no body. A read error ends the
// loop just as the end does, so the caller gets what came until then and is not told. The calling
// thread waits for each piece.
std::string read_all(GInputStream* stream) {
    std::string text;
    for (std::array<char, 65536> piece; stream;) {
        gssize size = g_input_stream_read(stream, piece.data(), piece.size(), nullptr, nullptr);
        if (size <= 0) break;
        text.append(piece.data(), static_cast<std::size_t>(size));
    }
    return text;
}

// Names are put in lower case, so look them up that way. Of several headers with one name the
// first stays, since `emplace` does not replace.
std::map<std::string, std::string> headers_of(WebKitURISchemeRequest* request) {
    std::map<std::string, std::string> headers;
    if (SoupMessageHeaders* sent = webkit_uri_scheme_request_get_http_headers(request))
        soup_message_headers_foreach(sent, [](const char* name, const char* value, gpointer into) {
            static_cast<decltype(headers)*>(into)->emplace(ascii_lower(name), value);
        }, &headers);
    return headers;
}

void respond(WebKitURISchemeRequest* request, MediaAnswer answer) {
    // The stream does not copy these bytes and may be read after this function has returned. So
    // the text lives on the heap and belongs to the stream, which deletes it at its own end.
    auto* body = new std::string(std::move(answer.body));
    Ref<GInputStream> stream(g_memory_input_stream_new_from_data(body->data(), static_cast<gssize>(body->size()), nullptr));
    g_object_set_data_full(G_OBJECT(stream.get()), "body", body, [](gpointer text) { delete static_cast<std::string*>(text); });
    Ref<WebKitURISchemeResponse> response(webkit_uri_scheme_response_new(stream.get(), static_cast<gint64>(body->size())));
    webkit_uri_scheme_response_set_status(response.get(), static_cast<guint>(answer.status), nullptr);
    SoupMessageHeaders* headers = soup_message_headers_new(SOUP_MESSAGE_HEADERS_RESPONSE);
    for (auto& [name, value] : answer.headers) soup_message_headers_append(headers, name.c_str(), value.c_str());
    if (auto type = answer.headers.find("content-type"); type != answer.headers.end())
        webkit_uri_scheme_response_set_content_type(response.get(), type->second.c_str());
    // The response takes the headers over, so they are not freed here.
    webkit_uri_scheme_response_set_http_headers(response.get(), headers);
    webkit_uri_scheme_request_finish_with_response(request, response.get());
}

// A refusal becomes status 400, with its code and its subject in headers and its text as a JSON
// string in the body. A success is 200, and its type tells the page whether to read bytes or JSON.
MediaAnswer answer_call(Result<Reply> result) {
    if (!result) {
        // A header cannot carry any byte, so all but plain characters, "/" and ":" are escaped: "a
        // b/ü" goes out as "a%20b/%C3%BC", and the page has to decode it.
        const auto header = [](const std::string& text) {     // files have names of any bytes
            return std::string(std::unique_ptr<char, FreedBy<g_free>>(
                g_uri_escape_string(valid_utf8(text).c_str(), "/:", false)).get());
        };
        const Error& refusal = result.error();
        return {400, {{"content-type", "application/json"}, {"x-tolvu-code", header(refusal.code)},
                      {"x-tolvu-about", header(refusal.about)}}, json::compact(refusal.text)};
    }
    return {200, {{"content-type", result->bytes ? "application/octet-stream" : "application/json"}}, std::move(result->content)};
}

// A window shows its own page and nothing else; links go to the player's browser by a call. A foreign address is
// refused before it is asked, for that would tell it things. Frames ask here too and cannot be told from the window:
// their site passes, until its answer turns out to be for the window.
gboolean decide(WebKitWebView* view, WebKitPolicyDecision* decision, WebKitPolicyDecisionType type, gpointer) {
    WebKitURIRequest* request = nullptr;
    bool may_be_frame = false;
    // Other kinds, such as a wish for a new window, leave `request` null. Their address is then
    // empty, equals no page and is refused at the end.
    if (type == WEBKIT_POLICY_DECISION_TYPE_NAVIGATION_ACTION) {
        auto* navigation =
            webkit_navigation_policy_decision_get_navigation_action(WEBKIT_NAVIGATION_POLICY_DECISION(decision));
        request = webkit_navigation_action_get_request(navigation);
        may_be_frame = true;
    } else if (type == WEBKIT_POLICY_DECISION_TYPE_RESPONSE) {
        auto* response = WEBKIT_RESPONSE_POLICY_DECISION(decision);
        // FALSE leaves the decision to WebKit. Here only the answer for the window itself matters;
        // this is where a framed site that was let through as a navigation is stopped if it would
        // replace the page.
        if (!webkit_response_policy_decision_is_main_frame_main_resource(response)) return FALSE;
        request = webkit_response_policy_decision_get_request(response);
    }
    const std::string_view address = request ? webkit_uri_request_get_uri(request) : "";
    auto* own = static_cast<const char*>(g_object_get_data(G_OBJECT(view), "page"));
    const bool has_places = g_object_get_data(G_OBJECT(view), "places");
    // With places, what follows the first "?" or "#" is cut off before comparing: for the own
    // address P, both P?a=1 and P#b pass. The own address of such a page must therefore contain
    // neither sign. Without places the whole address must be equal.
    if (address.substr(0, has_places ? address.find_first_of("?#") : address.npos) == own) return FALSE;
    // The slash is added so that a longer address which merely begins like the site does not pass.
    if (may_be_frame && (address.starts_with(std::string(framed_site) + "/") || address.starts_with("about:")))
        return FALSE;
    return webkit_policy_decision_ignore(decision), TRUE;
}

// alert() and confirm() are boxes of the desktop.
gboolean ask(WebKitWebView* view, WebKitScriptDialog* question, gpointer) {
    bool is_confirm = webkit_script_dialog_get_dialog_type(question) == WEBKIT_SCRIPT_DIALOG_CONFIRM;
    if (!is_confirm && webkit_script_dialog_get_dialog_type(question) != WEBKIT_SCRIPT_DIALOG_ALERT) return FALSE;
    // The message goes in as an argument of "%s", because a page's text may itself contain percent
    // signs.
    GtkWidget* box = gtk_message_dialog_new(
        GTK_WINDOW(gtk_widget_get_toplevel(GTK_WIDGET(view))), GtkDialogFlags(GTK_DIALOG_MODAL | GTK_DIALOG_DESTROY_WITH_PARENT),
        is_confirm ? GTK_MESSAGE_QUESTION : GTK_MESSAGE_INFO, is_confirm ? GTK_BUTTONS_OK_CANCEL : GTK_BUTTONS_OK, "%s",
        webkit_script_dialog_get_message(question));
    // The answer is set before the box is destroyed, for its end takes the handler away, and
    // `gone` then closes the question.
    auto answered = +[](GtkWidget* box, int response, WebKitScriptDialog* question) {
        if (webkit_script_dialog_get_dialog_type(question) == WEBKIT_SCRIPT_DIALOG_CONFIRM)
            webkit_script_dialog_confirm_set_confirmed(question, response == GTK_RESPONSE_OK);
        gtk_widget_destroy(box);
    };
    auto gone = +[](gpointer question, GClosure*) {           // the page waits until then, however the box went
        webkit_script_dialog_close(static_cast<WebKitScriptDialog*>(question));
        webkit_script_dialog_unref(static_cast<WebKitScriptDialog*>(question));
    };
    // The question is needed after this function has returned, so the handler holds a reference,
    // which `gone` gives back. TRUE tells WebKit that the question is taken care of.
    g_signal_connect_data(box, "response", G_CALLBACK(answered), webkit_script_dialog_ref(question), gone, GConnectFlags());
    gtk_widget_show(box);
    return TRUE;
}

constexpr const char* shows_film = "shows-film";              // what a view's page told last of itself

// A page whose process died comes back by itself. One that dies again and again, say of a broken driver, takes its time.
void revive(WebKitWebView* view, WebKitWebProcessTerminationReason, gpointer) {
    // One time for all views, so the death of one page also slows the return of another. The start
    // value lies so far back that the first death counts as a lone one.
    static gint64 last_death = -G_MAXINT;
    // The new process has told nothing of films yet, and `end_stuck_film` must not go by what the
    // old one said.
    g_object_set_data(G_OBJECT(view), shows_film, nullptr);
    const gint64 now = g_get_monotonic_time() / G_USEC_PER_SEC;
    // Deaths at second 100 and 103 are 3 apart, so the second reload waits 3000 milliseconds. One
    // at 110 comes 7 after that and is reloaded with no delay, though still from the main loop and
    // not from within this signal.
    const guint milliseconds = now - last_death < 5 ? 3000 : 0;
    last_death = now;
    auto reload = [](gpointer view) -> gboolean { return webkit_web_view_reload(WEBKIT_WEB_VIEW(view)), G_SOURCE_REMOVE; };
    // The timer holds a reference to the view, which may be closed while it waits, and drops it
    // when it is done.
    g_timeout_add_full(G_PRIORITY_DEFAULT, milliseconds, reload, g_object_ref(view), g_object_unref);
}

// Without a graphics card a page that jumps in its film and the view's thread that draws it can come to wait for each
// other for ever. The view notices when somebody clicks or types and the page does not hear it for three seconds; it does
// not count one that asked something and waits for the answer. Such a page is ended, and comes back. One without a film is
// given all the time that a busy computer may need.
void end_stuck_film(WebKitWebView* view, GParamSpec*, gpointer) {
    constexpr guint more_seconds = 5;
    static constexpr const char* watch = "watch";
    GObject* object = G_OBJECT(view);
    // Replacing the data calls `stop` on the old timer. This happens at each change, so a page
    // that answers again within the five seconds is left alone.
    g_object_set_data(object, watch, nullptr);                // ends the one before
    if (webkit_web_view_get_is_web_process_responsive(view) || !g_object_get_data(object, shows_film)) return;
    auto end = [](gpointer view) -> gboolean {
        // Stolen and not set to null: `stop` would otherwise remove the very source that is
        // running now and that ends itself by its return value. Ending the process then leads to
        // `revive`.
        g_object_steal_data(G_OBJECT(view), watch);
        return webkit_web_view_terminate_web_process(WEBKIT_WEB_VIEW(view)), G_SOURCE_REMOVE;
    };
    auto stop = [](gpointer source) { g_source_remove(GPOINTER_TO_UINT(source)); };
    // The timer's number is kept in the view's own data. When the view goes, `stop` removes the
    // timer with it, so the bare pointer given to `end` needs no reference.
    g_object_set_data_full(object, watch, GUINT_TO_POINTER(g_timeout_add_seconds(more_seconds, end, view)), stop);
}

// The view's own menu speaks of reloading and going back, which is nothing for an application.
gboolean hide_menu(WebKitWebView*, WebKitContextMenu*, GdkEvent*, WebKitHitTestResult* target, gpointer) {
    // TRUE keeps the menu away. It stays for text fields and selected text, where it offers things
    // like copying and pasting.
    return !webkit_hit_test_result_context_is_editable(target) && !webkit_hit_test_result_context_is_selection(target);
}

// A mouse's buttons for going back and forward, 8 and 9 here, are 3 and 4 to a page. WebKit does not tell it of them.
gboolean tell_of_side_button(WebKitWebView* view, GdkEventButton* event, gpointer) {
    if (event->button != 8 && event->button != 9) return FALSE;
    // Doubled braces come out as single ones. The page gets its "mouseup" as soon as the button is
    // pressed, and no "mousedown" before it.
    const std::string script = fmt::format("dispatchEvent(new MouseEvent('mouseup', {{button: {}}}))", event->button - 5);
    webkit_web_view_evaluate_javascript(view, script.data(), static_cast<gssize>(script.size()), nullptr, nullptr, nullptr, nullptr, nullptr);
    return TRUE;
}

}

// Asks the program that the web view starts for it, and for the same things.
std::future<bool> allows_sandbox() {
    const char* words[] = {"bwrap", "--unshare-pid", "--unshare-net", "--unshare-uts", "--ro-bind", "/", "/",
                           "--proc", "/proc", "--dev", "/dev", "true", nullptr};
    // The child must not be reaped by GLib, or `waitpid` below would find no status to read.
    constexpr auto quietly = GSpawnFlags(G_SPAWN_SEARCH_PATH | G_SPAWN_STDOUT_TO_DEV_NULL | G_SPAWN_STDERR_TO_DEV_NULL |
                                         G_SPAWN_DO_NOT_REAP_CHILD);
    GPid asked = 0;
    const bool runs = g_spawn_async(nullptr, const_cast<char**>(words), nullptr, quietly, nullptr, nullptr, &asked, nullptr);
    // The program runs from now on, but it is waited for only when somebody calls `get`. The
    // answer is false when it could not be started, and also when waiting fails, since `status`
    // starts at 1.
    return std::async(std::launch::deferred, [runs, asked] {
        int status = 1;
        while (runs && ::waitpid(asked, &status, 0) < 0 && errno == EINTR) {}
        return runs && status == 0;
    });
}

Pages::Pages(WindowThread& thread, std::future<bool> sandbox, std::function<void(Call)> called)
    : thread(thread), called(std::move(called)), key(random_hex_token()), context(make_context()), sandbox(std::move(sandbox)),
      port([this](const MediaRequest& asked, auto answer) {
          // The port calls this from its own threads, and `media` is read without a lock. So all
          // handlers should be given to `serve` before the first view is made, for only then does
          // a player have a key to ask with.
          const auto handler = media.find(asked.address.substr(0, asked.address.find(':')));
          handler == media.end() ? answer({.status = 404}) : handler->second(asked, std::move(answer));
      }) {
    auto* security = webkit_web_context_get_security_manager(context.get());
    const std::string own(page_scheme);
    webkit_security_manager_register_uri_scheme_as_secure(security, own.c_str());
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, own.c_str());
    // Only pages of the same scheme may show addresses of this one. `serve` leaves this out for
    // the other schemes, because the pages, which have another scheme, must be able to show what
    // comes from them.
    webkit_security_manager_register_uri_scheme_as_display_isolated(security, own.c_str());
    handle(own);
}

void Pages::serve(const std::string& scheme, MediaHandler handler) {
    // The first handler given for a name stays; a second one is not stored.
    media.emplace(scheme, std::move(handler));
    // A name with a slash in front is no scheme that could be registered. It is only kept in
    // `media`, where `requested` looks it up for requests that come by a scheme already known.
    if (scheme.starts_with('/')) return;
    auto* security = webkit_web_context_get_security_manager(context.get());
    webkit_security_manager_register_uri_scheme_as_secure(security, scheme.c_str());
    webkit_security_manager_register_uri_scheme_as_cors_enabled(security, scheme.c_str());
    handle(scheme);
}

void Pages::handle(const std::string& scheme) {
    auto requested = [](WebKitURISchemeRequest* request, gpointer self) { static_cast<Pages*>(self)->requested(request); };
    // WebKit keeps `this` as a bare pointer, so this object must stay where it is for as long as
    // requests can come.
    webkit_web_context_register_uri_scheme(context.get(), scheme.c_str(), requested, this, nullptr);
}

void Pages::prepare(const WindowOptions& window) {
    // A new widget's reference is floating, owned by nobody. Sinking it makes it the map's, so the
    // view can load its page before it has a window.
    prepared.emplace(window.label, WEBKIT_WEB_VIEW(g_object_ref_sink(make_view(window))));
}

WebKitWebView* Pages::open(const WindowOptions& window) {
    // Taken out of the map, so a second window with this label gets a new view. For a prepared
    // view the options given to `prepare` count, not these.
    const auto ready = prepared.extract(window.label);
    if (!ready) return make_view(window);
    WebKitWebView* view = ready.mapped().release();
    // `release` keeps the count as it is, and the mark lets the window take over that one
    // reference. Without it the window would add its own, and the view would never be freed.
    g_object_force_floating(G_OBJECT(view));                  // the window takes it as it takes a new one
    return view;
}

WebKitWebView* Pages::make_view(const WindowOptions& window) {
    if (sandbox.valid()) {                                    // the first one: the web view takes no such wish later
        // This waits for the test program to end if it still runs. Afterwards the future is no
        // longer valid, so later views skip the block.
        const bool is_confined = sandbox.get();
        webkit_web_context_set_sandbox_enabled(context.get(), is_confined);
        if (!is_confined) fmt::print(stderr, "This system allows no sandbox. The pages run without one.\n");
    }
    Ref<WebKitUserContentManager> content(webkit_user_content_manager_new());
    // What the page's scripts find: the key that `requested` wants with each call, the window's
    // label, where players ask for videos, how events from `send` arrive, and how to tell of
    // films. The label is quoted as JSON since it may hold any character; the key and the address
    // are made by the program and hold no quote.
    std::string bridge = fmt::format(
        "window.__tolvu = {{key: '{}', window: {}, media: '{}', event: (name, payload) => "
        "window.dispatchEvent(new CustomEvent('tolvu:' + name, {{detail: payload}})), "
        "showsFilms: count => fetch('/films/' + count, {{method: 'POST'}})}}",
        key, json::compact(window.label), port.admit(window.label));
    // With the restriction to the top frame, this keeps the key from foreign pages, those in
    // frames included.
    const char* own_pages[] = {"app://launcher/*", nullptr};
    WebKitUserScript* script = webkit_user_script_new(
        bridge.c_str(), WEBKIT_USER_CONTENT_INJECT_TOP_FRAME, WEBKIT_USER_SCRIPT_INJECT_AT_DOCUMENT_START, own_pages, nullptr);
    webkit_user_content_manager_add_script(content.get(), script);
    webkit_user_script_unref(script);

    // A film that the player asked for may come long after the click.
    Ref<WebKitWebsitePolicies> policies(
        webkit_website_policies_new_with_policies("autoplay", WEBKIT_AUTOPLAY_ALLOW, nullptr));
    auto* view = WEBKIT_WEB_VIEW(g_object_new(WEBKIT_TYPE_WEB_VIEW, "web-context", context.get(), "user-content-manager",
                                              content.get(), "website-policies", policies.get(), nullptr));
    // Without a graphics card the web view shows a film that fills the screen black: it gets no button for that.
    const bool shows_full_screen = !g_getenv("WEBKIT_DISABLE_DMABUF_RENDERER");
    webkit_settings_set_enable_fullscreen(webkit_web_view_get_settings(view), shows_full_screen);
    std::string address = fmt::format("{}{}", page_origin, window.page);
    g_object_set_data_full(G_OBJECT(view), "page", g_strdup(address.c_str()), g_free);
    // False is stored as a null pointer, which `decide` reads just like data that was never set.
    g_object_set_data(G_OBJECT(view), "places", GINT_TO_POINTER(window.has_places));
    g_object_set_data_full(G_OBJECT(view), "window", g_strdup(window.label.c_str()), g_free);
    g_signal_connect(view, "decide-policy", G_CALLBACK(decide), nullptr);
    g_signal_connect(view, "script-dialog", G_CALLBACK(ask), nullptr);
    g_signal_connect(view, "context-menu", G_CALLBACK(hide_menu), nullptr);
    g_signal_connect(view, "button-press-event", G_CALLBACK(tell_of_side_button), nullptr);
    g_signal_connect(view, "web-process-terminated", G_CALLBACK(revive), nullptr);
    g_signal_connect(view, "notify::is-web-process-responsive", G_CALLBACK(end_stuck_film), nullptr);
    // "destroy" comes before the object's data are cleared, so the label can still be read.
    // `forget` goes by label and drops every key that was given out under it.
    auto gone = +[](GtkWidget* view, MediaPort* port) {
        port->forget(static_cast<const char*>(g_object_get_data(G_OBJECT(view), "window")));
    };
    g_signal_connect(view, "destroy", G_CALLBACK(gone), &port);
    // Last, because loading already asks `decide`, which compares with the "page" data set above.
    webkit_web_view_load_uri(view, address.c_str());
    return view;
}

// The event's name is quoted here, but the payload goes into the script as it stands and must
// already be valid JSON. Where the bridge is not there yet, "?." makes the call do nothing, and
// the event is lost.
void Pages::send(WebKitWebView* view, std::string_view event, std::string_view payload) {
    std::string script = fmt::format("window.__tolvu?.event({}, {})", json::compact(std::string(event)), payload);
    webkit_web_view_evaluate_javascript(view, script.data(), static_cast<gssize>(script.size()), nullptr, nullptr, nullptr, nullptr, nullptr);
}

void Pages::requested(WebKitURISchemeRequest* request) {
    constexpr std::string_view calls = "/ipc/", films = "/films/";
    std::string_view path = webkit_uri_scheme_request_get_path(request);
    // Handlers come first, so one registered for a path wins over calls, films and page files.
    // What fits none of these is a page file, which needs no view to be answered.
    auto handler = media.find(handler_name(webkit_uri_scheme_request_get_scheme(request), path));
    const bool tells_films = handler == media.end() && path.starts_with(films);
    if (handler == media.end() && !path.starts_with(calls) && !tells_films) return respond(request, serve_page(path));

    WebKitWebView* view = webkit_uri_scheme_request_get_web_view(request);
    if (!view) return respond(request, {.status = 403});      // its window is gone
    if (tells_films) {
        // "/films/0" stores null, which means no film; "/films/2" stores a mark. `end_stuck_film`
        // ends only pages that have it.
        g_object_set_data(G_OBJECT(view), shows_film, GINT_TO_POINTER(path.substr(films.size()) != "0"));
        return respond(request, {.status = 204});
    }
    std::string window = static_cast<const char*>(g_object_get_data(G_OBJECT(view), "window"));
    auto headers = headers_of(request);
    // May be called from another thread and after the window has gone: it carries just a number,
    // and the request itself is touched only where `thread` runs the task. The first answer takes
    // the request out of the map, so a second one finds nothing and is dropped.
    auto finish = [this, number = ++last_request](MediaAnswer answer) {
        thread.tell([this, number, answer = std::move(answer)]() mutable {
            if (auto found = open_requests.extract(number)) respond(found.mapped().get(), std::move(answer));
        });
    };
    // Must stand before anybody is asked. An answer that finds no entry under its number is
    // dropped, and the page would wait for ever. The reference keeps the request alive until then.
    open_requests.emplace(last_request, WEBKIT_URI_SCHEME_REQUEST(g_object_ref(request)));

    if (handler != media.end()) {
        std::string_view address = webkit_uri_scheme_request_get_uri(request);
        // Handlers of paths under the program's own pages get the address without its origin;
        // those of other schemes get it whole.
        if (address.starts_with(page_origin)) address.remove_prefix(page_origin.size());
        return handler->second({std::move(window), webkit_uri_scheme_request_get_http_method(request),
                                std::string(address), std::move(headers)}, std::move(finish));
    }
    // The name is in lower case because `headers_of` made it so. Refusals go through `finish` as
    // well, so that the entry leaves the map.
    if (!same_secret(headers["x-tolvu-key"], key))
        return finish({403, {{"content-type", "text/plain"}}, "This page may not call the launcher."});
    Ref<GInputStream> body(webkit_uri_scheme_request_get_http_body(request));
    // Everything else has returned by now, so the path begins with "/ipc/": "/ipc/some%20call" is
    // passed on as "some call". Whoever takes the call has to answer it once, or its request stays
    // in the map.
    called({std::move(window), percent_decode(path.substr(calls.size())), read_all(body.get()),
            [finish](Result<Reply> result) { finish(answer_call(std::move(result))); }});
}

}
