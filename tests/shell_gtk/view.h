#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <webkit2/webkit2.h>

// Ways to look into real windows, on the window thread.

// Lets the window thread work until something holds; false after half a minute.
inline bool comes(const std::function<bool()>& holds) {
    const gint64 end = g_get_monotonic_time() + 30 * G_USEC_PER_SEC;
    const guint wake = g_timeout_add(10, [](gpointer) -> gboolean { return G_SOURCE_CONTINUE; }, nullptr);
    bool held;
    while (!(held = holds()) && g_get_monotonic_time() < end) g_main_context_iteration(nullptr, TRUE);
    g_source_remove(wake);
    return held;
}

// Lets it work for so long, to see that something does not happen.
inline void let_pass(guint milliseconds) {
    bool is_over = false;
    auto end = [](gpointer over) -> gboolean { return *static_cast<bool*>(over) = true, G_SOURCE_REMOVE; };
    g_timeout_add(milliseconds, end, &is_over);
    while (!is_over) g_main_context_iteration(nullptr, TRUE);
}

inline void find_view_below(GtkWidget* widget, gpointer found) {
    if (WEBKIT_IS_WEB_VIEW(widget)) *static_cast<WebKitWebView**>(found) = WEBKIT_WEB_VIEW(widget);
    else if (GTK_IS_CONTAINER(widget)) gtk_container_forall(GTK_CONTAINER(widget), find_view_below, found);
}

// The web view of the window with that title.
inline WebKitWebView* find_view(std::string_view title) {
    WebKitWebView* found = nullptr;
    GList* windows = gtk_window_list_toplevels();
    for (GList* window = windows; window; window = window->next)
        if (auto* its = gtk_window_get_title(GTK_WINDOW(window->data)); its && title == its) find_view_below(GTK_WIDGET(window->data), &found);
    g_list_free(windows);
    return found;
}

// What the script, the body of an asynchronous function, answers as a text.
inline std::string run_script(WebKitWebView* view, std::string_view script) {
    auto answer = std::make_shared<std::string>();
    auto done = [](GObject* view, GAsyncResult* result, gpointer data) {
        std::unique_ptr<std::shared_ptr<std::string>> answer(static_cast<std::shared_ptr<std::string>*>(data));
        GError* error = nullptr;
        JSCValue* value = webkit_web_view_call_async_javascript_function_finish(WEBKIT_WEB_VIEW(view), result, &error);
        g_autofree char* text = value ? jsc_value_to_string(value) : nullptr;
        **answer = text ? std::string("=") + text : std::string("! ") + error->message;
        if (value) g_object_unref(value);
        g_clear_error(&error);
    };
    webkit_web_view_call_async_javascript_function(view, script.data(), static_cast<gssize>(script.size()), nullptr, nullptr, nullptr, nullptr,
                                                   done, new std::shared_ptr(answer));
    if (!comes([&] { return !answer->empty(); })) return "! no answer";
    return answer->starts_with('=') ? answer->substr(1) : *answer;
}
