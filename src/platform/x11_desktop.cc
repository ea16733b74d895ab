/*
 * Tells of other programs' windows and acts on them, by way of the X server and the properties
 * that window managers keep on the root window. `front` and `windows` take window numbers from the
 * root and have `look_up` gather the details of each; our own windows are left out. A listening
 * thread passes changes of the active window to the followers. It shares them and the table of
 * atoms with the callers, under one mutex.
 */
#include "platform/x11_keys.h"
#include "platform/x11_redrawing.h"
#include "base/text.h"
#include <algorithm>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/res.h>

namespace platform {
namespace {

bool is_ours(const ForeignWindow& window) { return window.pid == std::uint32_t(::getpid()); }

class X11Desktop final : public Desktop {
public:
    explicit X11Desktop(Sessions sessions) : keys(sessions), x(sessions) {
        // Client ids, which `pid_of` asks for, came with version 1.2 of this extension, so that
        // version is announced first.
        if (knows_programs)
            Answer<xcb_res_query_version_reply_t>(
                xcb_res_query_version_reply(x, xcb_res_query_version(x, 1, 2), nullptr));
        // Started last, when all members exist, because the thread uses the atoms and the
        // followers at once.
        x.hear("tolvu-windows", [this](auto& event) {
            if ((event.response_type & 0x7f) == XCB_PROPERTY_NOTIFY)
                noticed(reinterpret_cast<const xcb_property_notify_event_t&>(event));
        });
    }

    // Without a server, or where programs hear nothing of each other, this is false and the
    // questions come back empty.
    bool is_available() const override { return x.is_heard() && keys.is_available(); }
    std::optional<ForeignWindow> front() override;
    std::vector<ForeignWindow> windows() override;
    void focus(std::uint64_t window) override;
    void when_front_changes(std::function<void()> changed) override;
    std::shared_ptr<void> keep_whole(std::uint64_t window) override;
    bool can_redraw() override;
    Result<std::unique_ptr<Redrawing>> redraw(std::uint64_t window, bool in_step) override {
        return redraw_x11_window(window, keep_whole(window), in_step);
    }
    bool listen_for(std::string_view combination, Use use, std::function<void()> pressed) override {
        return keys.listen_for(combination, use, std::move(pressed));
    }
    void forget(std::string_view combination) override { keys.forget(combination); }

private:
    std::optional<ForeignWindow> look_up(std::uint64_t window) override;
    std::vector<std::uint32_t> numbers(xcb_window_t window, std::string_view property);
    std::string text(xcb_window_t window, std::string_view property);
    Answer<xcb_get_property_reply_t> read(xcb_window_t window, std::string_view property);
    xcb_atom_t atom(std::string_view name);
    std::uint32_t pid_of(xcb_window_t window);
    ForeignWindow::Kind kind_of(xcb_window_t window);

    void noticed(const xcb_property_notify_event_t& change);

    X11Keys keys;
    std::mutex mutex;                                         // over the two that follow
    std::map<std::string, xcb_atom_t, std::less<>> atoms;
    std::vector<std::function<void()>> followers;             // of the window in front
    X11Connection x;                                          // ends first: its thread uses both
    // Must stay below `x`, which it asks while the members are being set up.
    const bool knows_programs = x.has(xcb_res_id);            // the server tells whose windows are whose
};

xcb_atom_t X11Desktop::atom(std::string_view name) {
    // Held while the server is asked too, so no caller may have the mutex already: it cannot be
    // locked twice by one thread.
    std::lock_guard lock(mutex);
    if (const auto known = atoms.find(name); known != atoms.end()) return known->second;
    const xcb_atom_t found = x.atom(name);
    // A failure, 0, is not remembered, so the next call asks again.
    return found ? atoms[std::string(name)] = found : found;
}

Answer<xcb_get_property_reply_t> X11Desktop::read(xcb_window_t window, std::string_view property) {
    // The length counts units of four bytes: at most 65,536 bytes come back, and a longer property
    // is cut there.
    const auto asked = xcb_get_property(x, false, window, atom(property), XCB_GET_PROPERTY_TYPE_ANY, 0, 16'384);
    return Answer<xcb_get_property_reply_t>(xcb_get_property_reply(x, asked, nullptr));
}

std::vector<std::uint32_t> X11Desktop::numbers(xcb_window_t window, std::string_view property) {
    const auto answer = read(window, property);
    // A missing property has format 0 and so gives an empty list, just as a vanished window does.
    if (!answer || answer->format != 32) return {};
    const auto* first = static_cast<const std::uint32_t*>(xcb_get_property_value(answer.get()));
    return {first, first + answer->value_len};
}

std::string X11Desktop::text(xcb_window_t window, std::string_view property) {
    const auto answer = read(window, property);
    // Only with format 8 does the length below count bytes. Another program may have written
    // anything, hence the pass through `valid_utf8`.
    if (!answer || answer->format != 8) return {};
    return valid_utf8({static_cast<const char*>(xcb_get_property_value(answer.get())), answer->value_len});
}

// The server knows it of every program on this computer. What a window says itself may be wrong.
std::uint32_t X11Desktop::pid_of(xcb_window_t window) {
    // Any window number serves to name the client that made it.
    const xcb_res_client_id_spec_t wanted = {window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    Answer<xcb_res_query_client_ids_reply_t> answer;
    if (knows_programs)
        answer.reset(xcb_res_query_client_ids_reply(x, xcb_res_query_client_ids(x, 1, &wanted), nullptr));
    if (answer)
        for (auto id = xcb_res_query_client_ids_ids_iterator(answer.get()); id.rem; xcb_res_client_id_value_next(&id))
            if (xcb_res_client_id_value_value_length(id.data)) return *xcb_res_client_id_value_value(id.data);
    // Reached when the server lacks the extension or gave no number. A result of 0 means that the
    // program is unknown.
    const auto said = numbers(window, "_NET_WM_PID");
    return said.empty() ? 0 : said[0];
}

ForeignWindow::Kind X11Desktop::kind_of(xcb_window_t window) {
    using enum ForeignWindow::Kind;
    constexpr std::pair<std::string_view, ForeignWindow::Kind> kinds[] = {
        {"_NET_WM_WINDOW_TYPE_DIALOG", dialog},
        {"_NET_WM_WINDOW_TYPE_SPLASH", splash},
        {"_NET_WM_WINDOW_TYPE_DOCK", panel},
        {"_NET_WM_WINDOW_TYPE_DESKTOP", desktop}};
    const auto types = numbers(window, "_NET_WM_WINDOW_TYPE");
    // A window may state several types. The order of the table decides then, not the window's own:
    // one that is both dock and dialog counts as a dialog.
    for (auto& [name, kind] : kinds) if (std::ranges::count(types, atom(name))) return kind;
    return ordinary;
}

std::optional<ForeignWindow> X11Desktop::look_up(std::uint64_t id) {
    const auto window = xcb_window_t(id);
    if (!is_available() || !window) return std::nullopt;
    // All three requests go out before the first answer is awaited, which costs one round trip
    // instead of three.
    const auto asked_state = xcb_get_window_attributes(x, window);
    const auto asked_size = xcb_get_geometry(x, window);
    const auto asked_place = xcb_translate_coordinates(x, window, x.root(), 0, 0);
    const Answer<xcb_get_window_attributes_reply_t> state(xcb_get_window_attributes_reply(x, asked_state, nullptr));
    const Answer<xcb_get_geometry_reply_t> size(xcb_get_geometry_reply(x, asked_size, nullptr));
    const Answer<xcb_translate_coordinates_reply_t> place(xcb_translate_coordinates_reply(x, asked_place, nullptr));
    // The window can vanish at any moment, even between these requests; a partial answer counts as
    // none.
    if (!state || !size || !place) return std::nullopt;

    ForeignWindow found{.id = id, .pid = pid_of(window), .title = text(window, "_NET_WM_NAME")};
    // Older programs set only this one.
    if (found.title.empty()) found.title = text(window, "WM_NAME");
    found.kind = kind_of(window);
    // The geometry would give a place within the parent, often a frame. The window's own corner
    // was translated instead: at 4, 24 inside a borderless frame at 100, 50 it becomes 104, 74.
    found.place = {place->dst_x, place->dst_y, size->width, size->height};
    constexpr std::uint32_t iconic = 3;
    const auto shown_as = numbers(window, "WM_STATE");
    found.minimised = !shown_as.empty() && shown_as[0] == iconic;
    // A minimised window is usually unmapped, yet counts as visible here, so that it is told apart
    // from a hidden one.
    found.visible = found.minimised || state->map_state == XCB_MAP_STATE_VIEWABLE;
    const auto owner = numbers(window, "WM_TRANSIENT_FOR");
    // By convention a dialog that names the root belongs to a whole group of windows, so it gets
    // no single owner.
    if (!owner.empty() && owner[0] != x.root()) found.owner = owner[0];
    found.is_full_screen = std::ranges::count(numbers(window, "_NET_WM_STATE"), atom("_NET_WM_STATE_FULLSCREEN")) > 0;
    return found;
}

std::optional<ForeignWindow> X11Desktop::front() {
    if (!is_available()) return std::nullopt;
    const auto active = numbers(x.root(), "_NET_ACTIVE_WINDOW");
    auto found = active.empty() ? std::nullopt : look_up(active[0]);
    // When one of our own windows is in front the answer is none, not the window behind it.
    return found && !is_ours(*found) ? found : std::nullopt;
}

std::vector<ForeignWindow> X11Desktop::windows() {
    std::vector<ForeignWindow> all;
    if (!is_available()) return all;
    auto stack = numbers(x.root(), "_NET_CLIENT_LIST_STACKING");  // the uppermost last
    std::ranges::reverse(stack);
    // A window that closed since the list was read is skipped.
    for (const auto window : stack)
        if (auto found = look_up(window); found && !is_ours(*found)) all.push_back(std::move(*found));
    return all;
}

// Asked as a pager does, whom window managers obey: a program alone may not take the focus from another.
void X11Desktop::focus(std::uint64_t window) {
    if (!is_available()) return;
    constexpr std::uint32_t as_pager = 2;
    xcb_client_message_event_t wish = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};
    wish.window = xcb_window_t(window);
    wish.type = atom("_NET_ACTIVE_WINDOW");
    wish.data.data32[0] = as_pager;
    // Window managers compare this time with the user's last action, and may refuse a wish that
    // looks older.
    wish.data.data32[1] = keys.last_press();
    // An event sent to the root with these masks reaches whoever selected them there, which the
    // window manager does.
    constexpr auto to_manager = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT;
    xcb_send_event(x, false, x.root(), to_manager, reinterpret_cast<const char*>(&wish));
    // No answer is awaited, so without this the wish could linger in the buffer.
    xcb_flush(x);
}

void X11Desktop::when_front_changes(std::function<void()> changed) {
    if (!is_available()) return;
    std::lock_guard lock(mutex);
    // Added before the events are asked for, so that the first change already finds it.
    followers.push_back(std::move(changed));
    constexpr std::uint32_t wanted = XCB_EVENT_MASK_PROPERTY_CHANGE;
    // The mask belongs to this connection alone; setting it again for a further follower changes
    // nothing.
    xcb_change_window_attributes(x, x.root(), XCB_CW_EVENT_MASK, &wanted);
    xcb_flush(x);
}

// The server ends it with the connection, so each has one of its own.
std::shared_ptr<void> X11Desktop::keep_whole(std::uint64_t window) {
    if (!is_available()) return nullptr;
    // Whoever holds the result keeps the connection open; letting go of the last copy disconnects
    // it and so ends the redirection.
    const std::shared_ptr<xcb_connection_t> own(xcb_connect(nullptr, nullptr), xcb_disconnect);
    if (xcb_connection_has_error(own.get())) return nullptr;
    // The extension wants versions exchanged before other requests. The answer is awaited but not
    // needed.
    const auto version = xcb_composite_query_version(own.get(), 0, 4);
    Answer<xcb_composite_query_version_reply_t>(xcb_composite_query_version_reply(own.get(), version, nullptr));
    // The checked form delivers a refusal to the call below instead of among the events.
    const auto asked =
        xcb_composite_redirect_window_checked(own.get(), xcb_window_t(window), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    const Answer<xcb_generic_error_t> refused(xcb_request_check(own.get(), asked));
    return refused ? nullptr : own;
}

bool X11Desktop::can_redraw() {
    // Stops at the first extension that the server lacks.
    return is_available() && std::ranges::all_of(redrawing_extensions, [&](std::string_view name) {
        const auto asked = xcb_query_extension(x, std::uint16_t(name.size()), name.data());
        const Answer<xcb_query_extension_reply_t> known(xcb_query_extension_reply(x, asked, nullptr));
        return known && known->present;
    });
}

void X11Desktop::noticed(const xcb_property_notify_event_t& change) {
    // `atom` takes the mutex itself, so it has to be called before the lock.
    if (change.atom != atom("_NET_ACTIVE_WINDOW")) return;
    std::lock_guard lock(mutex);
    // Runs on the listening thread with the mutex held. A follower must not call `front` or others
    // that need an atom from here, but leave that to another thread.
    for (auto& changed : followers) changed();
}

}

// Gives an object even without a usable server; `is_available` tells the difference.
std::unique_ptr<Desktop> x11_desktop(Sessions sessions) { return std::make_unique<X11Desktop>(sessions); }

}
