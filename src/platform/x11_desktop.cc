#include "platform/desktop.h"
#include "base/freed_by.h"
#include "base/text.h"
#include "base/workers.h"
#include <algorithm>
#include <array>
#include <atomic>
#include <bitset>
#include <charconv>
#include <cstdlib>
#include <map>
#include <mutex>
#include <span>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/res.h>
#include <xcb/xcb.h>
#include <xcb/xinput.h>

namespace platform {
namespace {

template <class T> using Answer = std::unique_ptr<T, FreedBy<std::free>>;

struct Modifier { std::string_view name; std::uint16_t mask; };
constexpr Modifier modifiers[] = {
    {"shift", XCB_MOD_MASK_SHIFT}, {"ctrl", XCB_MOD_MASK_CONTROL}, {"alt", XCB_MOD_MASK_1}, {"super", XCB_MOD_MASK_4}};
constexpr std::uint16_t caps_lock = XCB_MOD_MASK_LOCK, num_lock = XCB_MOD_MASK_2;

constexpr xcb_keysym_t first_function_key = 0xffbe;

struct Combination {
    std::uint16_t held = 0;                                   // the modifiers
    xcb_keysym_t symbol = 0;
    xcb_keycode_t code = 0;                                   // of this keyboard; 0: it has no such key
    Desktop::Use use = Desktop::Use::own;
    std::function<void()> pressed = {};
};

Combination parse(std::string_view keys) {
    Combination parsed;
    for (const std::string_view part : split(keys, '-')) {
        const auto modifier = std::ranges::find(modifiers, part, &Modifier::name);
        int number = 0;
        if (modifier != std::end(modifiers)) parsed.held |= modifier->mask;
        else if (part.size() == 1) parsed.symbol = xcb_keysym_t(part[0]);
        else if (std::from_chars(part.begin() + 1, part.end(), number); number)
            parsed.symbol = first_function_key + xcb_keysym_t(number - 1);
    }
    return parsed;
}

using Keys = std::bitset<256>;                                // by the keyboard's codes

bool is_ours(const ForeignWindow& window) { return window.pid == std::uint32_t(::getpid()); }

class X11Desktop final : public Desktop {
public:
    X11Desktop() {
        const char* session = std::getenv("XDG_SESSION_TYPE");
        if (xcb_connection_has_error(x) || (session && std::string_view(session) == "wayland")) return;
        if (!has(xcb_input_id)) return;
        root = xcb_setup_roots_iterator(xcb_get_setup(x)).data->root;
        xcb_create_window(x, 0, bell, root, 0, 0, 1, 1, 0, XCB_WINDOW_CLASS_INPUT_ONLY, 0, 0, nullptr);
        // Later versions tell of keys even while another program has the keyboard for itself.
        Answer<xcb_input_xi_query_version_reply_t>(
            xcb_input_xi_query_version_reply(x, xcb_input_xi_query_version(x, 2, 2), nullptr));
        knows_programs = has(xcb_res_id);
        if (knows_programs)
            Answer<xcb_res_query_version_reply_t>(
                xcb_res_query_version_reply(x, xcb_res_query_version(x, 1, 2), nullptr));
        read_keyboard();
        has_events = listener.start("tolvu-keys", [this](std::stop_token) { hear(); });
    }
    ~X11Desktop() override {
        if (has_events) {
            const xcb_client_message_event_t end = {.response_type = XCB_CLIENT_MESSAGE, .format = 32, .window = bell};
            xcb_send_event(x, false, bell, 0, reinterpret_cast<const char*>(&end));
            xcb_flush(x);
            listener.stop();
        }
        xcb_disconnect(x);
    }

    bool is_available() const override { return has_events; }
    std::optional<ForeignWindow> front() override;
    std::vector<ForeignWindow> windows() override;
    void focus(std::uint64_t window) override;
    void when_front_changes(std::function<void()> changed) override;
    std::shared_ptr<void> keep_whole(std::uint64_t window) override;
    bool listen_for(std::string_view keys, Use use, std::function<void()> pressed) override;
    void forget(std::string_view keys) override;

private:
    std::optional<ForeignWindow> look_up(std::uint64_t window) override;
    // A request of an extension that the server lacks would end the connection.
    bool has(xcb_extension_t& extension) const {
        const auto* known = xcb_get_extension_data(x, &extension);
        return known && known->present;
    }
    std::vector<std::uint32_t> numbers(xcb_window_t window, std::string_view property);
    std::string text(xcb_window_t window, std::string_view property);
    Answer<xcb_get_property_reply_t> read(xcb_window_t window, std::string_view property);
    xcb_atom_t atom(std::string_view name);
    std::uint32_t pid_of(xcb_window_t window);
    ForeignWindow::Kind kind_of(xcb_window_t window);

    void hear();
    void noticed(const xcb_property_notify_event_t& change);
    void heard(const xcb_input_raw_key_press_event_t& event);
    void heard_by_grab(const xcb_key_press_event_t& event);
    void read_keyboard();
    Keys ask_for_keys();
    bool are_held(const Combination& wanted, const Keys& keys) const;
    bool grab(const Combination& keys);
    void let_go(const Combination& keys);
    void select_events();

    xcb_connection_t* const x = xcb_connect(nullptr, nullptr);          // any thread may use it
    const xcb_window_t bell = xcb_generate_id(x);             // takes the message that ends the thread
    xcb_window_t root = 0;
    bool knows_programs = false;                              // the server tells whose windows are whose
    std::atomic<xcb_timestamp_t> last_press = XCB_CURRENT_TIME;
    std::mutex mutex;                                         // over all that follows
    std::map<std::string, xcb_atom_t, std::less<>> atoms;
    std::map<std::string, Combination, std::less<>> awaited;
    std::vector<std::function<void()>> followers;             // of the window in front
    Keys down;                                                // as the events tell
    std::array<Keys, 8> modifier_keys;
    bool has_events = false;
    Worker listener;
};

xcb_atom_t X11Desktop::atom(std::string_view name) {
    std::lock_guard lock(mutex);
    if (const auto known = atoms.find(name); known != atoms.end()) return known->second;
    const Answer<xcb_intern_atom_reply_t> answer(
        xcb_intern_atom_reply(x, xcb_intern_atom(x, false, std::uint16_t(name.size()), name.data()), nullptr));
    return answer ? atoms[std::string(name)] = answer->atom : xcb_atom_t(XCB_ATOM_NONE);
}

Answer<xcb_get_property_reply_t> X11Desktop::read(xcb_window_t window, std::string_view property) {
    const auto asked = xcb_get_property(x, false, window, atom(property), XCB_GET_PROPERTY_TYPE_ANY, 0, 16'384);
    return Answer<xcb_get_property_reply_t>(xcb_get_property_reply(x, asked, nullptr));
}

std::vector<std::uint32_t> X11Desktop::numbers(xcb_window_t window, std::string_view property) {
    const auto answer = read(window, property);
    if (!answer || answer->format != 32) return {};
    const auto* first = static_cast<const std::uint32_t*>(xcb_get_property_value(answer.get()));
    return {first, first + answer->value_len};
}

std::string X11Desktop::text(xcb_window_t window, std::string_view property) {
    const auto answer = read(window, property);
    if (!answer || answer->format != 8) return {};
    return valid_utf8({static_cast<const char*>(xcb_get_property_value(answer.get())), answer->value_len});
}

// The server knows it of every program on this computer. What a window says itself may be wrong.
std::uint32_t X11Desktop::pid_of(xcb_window_t window) {
    const xcb_res_client_id_spec_t wanted = {window, XCB_RES_CLIENT_ID_MASK_LOCAL_CLIENT_PID};
    Answer<xcb_res_query_client_ids_reply_t> answer;
    if (knows_programs)
        answer.reset(xcb_res_query_client_ids_reply(x, xcb_res_query_client_ids(x, 1, &wanted), nullptr));
    if (answer)
        for (auto id = xcb_res_query_client_ids_ids_iterator(answer.get()); id.rem; xcb_res_client_id_value_next(&id))
            if (xcb_res_client_id_value_value_length(id.data)) return *xcb_res_client_id_value_value(id.data);
    const auto said = numbers(window, "_NET_WM_PID");
    return said.empty() ? 0 : said[0];
}

ForeignWindow::Kind X11Desktop::kind_of(xcb_window_t window) {
    using enum ForeignWindow::Kind;
    constexpr std::pair<std::string_view, ForeignWindow::Kind> kinds[] = {
        {"_NET_WM_WINDOW_TYPE_SPLASH", splash},
        {"_NET_WM_WINDOW_TYPE_DOCK", panel},
        {"_NET_WM_WINDOW_TYPE_DESKTOP", desktop}};
    const auto types = numbers(window, "_NET_WM_WINDOW_TYPE");
    for (auto& [name, kind] : kinds) if (std::ranges::count(types, atom(name))) return kind;
    return ordinary;
}

std::optional<ForeignWindow> X11Desktop::look_up(std::uint64_t id) {
    const auto window = xcb_window_t(id);
    if (!is_available() || !window) return std::nullopt;
    const auto asked_state = xcb_get_window_attributes(x, window);
    const auto asked_size = xcb_get_geometry(x, window);
    const auto asked_place = xcb_translate_coordinates(x, window, root, 0, 0);
    const Answer<xcb_get_window_attributes_reply_t> state(xcb_get_window_attributes_reply(x, asked_state, nullptr));
    const Answer<xcb_get_geometry_reply_t> size(xcb_get_geometry_reply(x, asked_size, nullptr));
    const Answer<xcb_translate_coordinates_reply_t> place(xcb_translate_coordinates_reply(x, asked_place, nullptr));
    if (!state || !size || !place) return std::nullopt;

    ForeignWindow found{.id = id, .pid = pid_of(window), .title = text(window, "_NET_WM_NAME")};
    if (found.title.empty()) found.title = text(window, "WM_NAME");
    found.kind = kind_of(window);
    found.place = {place->dst_x, place->dst_y, size->width, size->height};
    constexpr std::uint32_t iconic = 3;
    const auto shown_as = numbers(window, "WM_STATE");
    found.minimised = !shown_as.empty() && shown_as[0] == iconic;
    found.visible = found.minimised || state->map_state == XCB_MAP_STATE_VIEWABLE;
    const auto owner = numbers(window, "WM_TRANSIENT_FOR");
    found.is_owned = !owner.empty() && owner[0] && owner[0] != root;
    return found;
}

std::optional<ForeignWindow> X11Desktop::front() {
    if (!is_available()) return std::nullopt;
    const auto active = numbers(root, "_NET_ACTIVE_WINDOW");
    auto found = active.empty() ? std::nullopt : look_up(active[0]);
    return found && !is_ours(*found) ? found : std::nullopt;
}

std::vector<ForeignWindow> X11Desktop::windows() {
    std::vector<ForeignWindow> all;
    if (!is_available()) return all;
    auto stack = numbers(root, "_NET_CLIENT_LIST_STACKING");  // the uppermost last
    std::ranges::reverse(stack);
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
    wish.data.data32[1] = last_press;
    constexpr auto to_manager = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY | XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT;
    xcb_send_event(x, false, root, to_manager, reinterpret_cast<const char*>(&wish));
    xcb_flush(x);
}

void X11Desktop::when_front_changes(std::function<void()> changed) {
    if (!is_available()) return;
    std::lock_guard lock(mutex);
    followers.push_back(std::move(changed));
    constexpr std::uint32_t wanted = XCB_EVENT_MASK_PROPERTY_CHANGE;
    xcb_change_window_attributes(x, root, XCB_CW_EVENT_MASK, &wanted);
    xcb_flush(x);
}

// The server ends it with the connection, so each has one of its own.
std::shared_ptr<void> X11Desktop::keep_whole(std::uint64_t window) {
    if (!is_available()) return nullptr;
    const std::shared_ptr<xcb_connection_t> own(xcb_connect(nullptr, nullptr), xcb_disconnect);
    if (xcb_connection_has_error(own.get())) return nullptr;
    const auto version = xcb_composite_query_version(own.get(), 0, 4);
    Answer<xcb_composite_query_version_reply_t>(xcb_composite_query_version_reply(own.get(), version, nullptr));
    const auto asked =
        xcb_composite_redirect_window_checked(own.get(), xcb_window_t(window), XCB_COMPOSITE_REDIRECT_AUTOMATIC);
    const Answer<xcb_generic_error_t> refused(xcb_request_check(own.get(), asked));
    return refused ? nullptr : own;
}

// Which keys there are depends on the layout, which the player may change at any time.
void X11Desktop::read_keyboard() {
    const auto* setup = xcb_get_setup(x);
    const std::uint8_t first = setup->min_keycode, count = std::uint8_t(setup->max_keycode - first + 1);
    const auto asked_symbols = xcb_get_keyboard_mapping(x, first, count);
    const auto asked_modifiers = xcb_get_modifier_mapping(x);
    const Answer<xcb_get_keyboard_mapping_reply_t> symbols(xcb_get_keyboard_mapping_reply(x, asked_symbols, nullptr));
    const Answer<xcb_get_modifier_mapping_reply_t> held(xcb_get_modifier_mapping_reply(x, asked_modifiers, nullptr));
    if (!symbols || !held) return;

    for (std::size_t modifier = 0; modifier < modifier_keys.size(); ++modifier) {
        modifier_keys[modifier].reset();
        const auto* codes = xcb_get_modifier_mapping_keycodes(held.get()) + modifier * held->keycodes_per_modifier;
        for (const auto code : std::span(codes, held->keycodes_per_modifier))
            if (code) modifier_keys[modifier].set(code);
    }
    const std::size_t columns = symbols->keysyms_per_keycode;
    const std::span all(xcb_get_keyboard_mapping_keysyms(symbols.get()), count * columns);
    for (auto& [name, keys] : awaited) {
        const auto found = std::ranges::find(all, keys.symbol);
        keys.code = found == all.end() ? 0 : xcb_keycode_t(first + std::size_t(found - all.begin()) / columns);
    }
}

Keys X11Desktop::ask_for_keys() {
    const Answer<xcb_query_keymap_reply_t> answer(xcb_query_keymap_reply(x, xcb_query_keymap(x), nullptr));
    Keys keys;
    for (std::size_t code = 0; answer && code < keys.size(); ++code)
        keys[code] = answer->keys[code / 8] >> code % 8 & 1;
    return keys;
}

// For the locks the server would take a combination as another one.
constexpr std::uint16_t lock_states[] = {0, caps_lock, num_lock, caps_lock | num_lock};

bool X11Desktop::grab(const Combination& keys) {
    if (keys.use == Use::shared) return true;
    for (const auto locks : lock_states) {
        const auto asked = xcb_grab_key_checked(x, true, root, std::uint16_t(keys.held | locks), keys.code,
                                                XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
        if (const Answer<xcb_generic_error_t> taken(xcb_request_check(x, asked)); taken) return let_go(keys), false;
    }
    return true;
}

void X11Desktop::let_go(const Combination& keys) {
    if (keys.use == Use::shared || !keys.code) return;
    for (const auto locks : lock_states) xcb_ungrab_key(x, keys.code, root, std::uint16_t(keys.held | locks));
    xcb_flush(x);
}

void X11Desktop::select_events() {
    struct { xcb_input_event_mask_t head; std::uint32_t mask; } wanted = {{XCB_INPUT_DEVICE_ALL_MASTER, 1}, 0};
    if (!awaited.empty()) wanted.mask = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE;
    xcb_input_xi_select_events(x, root, 1, &wanted.head);
    xcb_flush(x);
}

bool X11Desktop::listen_for(std::string_view keys, Use use, std::function<void()> pressed) {
    if (!is_available()) return false;
    std::lock_guard lock(mutex);
    auto [added, is_new] = awaited.try_emplace(std::string(keys), parse(keys));
    if (!is_new) return false;
    added->second.use = use;
    added->second.pressed = std::move(pressed);
    read_keyboard();
    if (!added->second.code || !grab(added->second)) return awaited.erase(added), false;
    select_events();
    return true;
}

void X11Desktop::forget(std::string_view keys) {
    std::lock_guard lock(mutex);
    const auto found = awaited.find(keys);
    if (found == awaited.end()) return;
    let_go(found->second);
    awaited.erase(found);
    select_events();
}

bool X11Desktop::are_held(const Combination& wanted, const Keys& keys) const {
    return std::ranges::all_of(modifiers, [&](const Modifier& modifier) {
        const Keys& its = modifier_keys[std::size_t(std::countr_zero(modifier.mask))];
        const bool is_held = (its & keys).any(), is_wanted = wanted.held & modifier.mask;
        return is_held == is_wanted || (is_held && wanted.use == Use::shared);
    });
}

// A grab alone would be silent while a game has the keyboard for itself. So presses are told by the raw events, which
// come once for each, and the grab only keeps them from other programs.
void X11Desktop::heard(const xcb_input_raw_key_press_event_t& event) {
    std::lock_guard lock(mutex);
    down.set(event.detail & 0xff, event.event_type == XCB_INPUT_RAW_KEY_PRESS);
    if (event.event_type != XCB_INPUT_RAW_KEY_PRESS) return;
    for (auto& [name, keys] : awaited) {
        if (keys.code != event.detail) continue;
        if (!are_held(keys, down)) {
            // Releases are lost when the player changes the console. What the server tells may be later than the press,
            // so it only takes keys away.
            down &= ask_for_keys();
            if (!are_held(keys, down)) continue;
        }
        last_press = event.time;
        return keys.pressed();
    }
}

// While a combination of ours is held, its grab alone is told what else happens to the keys: that the modifiers are let
// go, for one.
void X11Desktop::heard_by_grab(const xcb_key_press_event_t& event) {
    std::lock_guard lock(mutex);
    down.set(event.detail, event.response_type == XCB_KEY_PRESS);
}

void X11Desktop::noticed(const xcb_property_notify_event_t& change) {
    if (change.atom != atom("_NET_ACTIVE_WINDOW")) return;
    std::lock_guard lock(mutex);
    for (auto& changed : followers) changed();
}

void X11Desktop::hear() {
    while (const Answer<xcb_generic_event_t> event{xcb_wait_for_event(x)}) {
        const auto type = event->response_type & 0x7f;
        if (type == XCB_CLIENT_MESSAGE) return;
        if (type == XCB_KEY_PRESS || type == XCB_KEY_RELEASE)
            heard_by_grab(reinterpret_cast<const xcb_key_press_event_t&>(*event));
        if (type == XCB_PROPERTY_NOTIFY) noticed(reinterpret_cast<const xcb_property_notify_event_t&>(*event));
        if (type == XCB_GE_GENERIC) heard(reinterpret_cast<const xcb_input_raw_key_press_event_t&>(*event));
        if (type != XCB_MAPPING_NOTIFY) continue;
        std::lock_guard lock(mutex);
        for (auto& [name, keys] : awaited) let_go(keys);
        read_keyboard();
        for (auto& [name, keys] : awaited) if (keys.code) grab(keys);
    }
}

}

std::unique_ptr<Desktop> x11_desktop() { return std::make_unique<X11Desktop>(); }

}
