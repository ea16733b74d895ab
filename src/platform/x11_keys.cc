#include "platform/x11_keys.h"
#include "base/text.h"
#include <algorithm>
#include <charconv>
#include <span>

namespace platform {
namespace {

struct Modifier { std::string_view name; std::uint16_t mask; };
constexpr Modifier modifiers[] = {
    {"shift", XCB_MOD_MASK_SHIFT}, {"ctrl", XCB_MOD_MASK_CONTROL}, {"alt", XCB_MOD_MASK_1}, {"super", XCB_MOD_MASK_4}};
// For the locks the server would take a combination as another one.
constexpr std::uint16_t caps_lock = XCB_MOD_MASK_LOCK, num_lock = XCB_MOD_MASK_2;
constexpr std::uint16_t lock_states[] = {0, caps_lock, num_lock, caps_lock | num_lock};

constexpr xcb_keysym_t first_function_key = 0xffbe;

// Where letters stand. A layout without Latin ones, say a Russian one, has keys there all the same.
struct Row { std::string_view letters; xcb_keycode_t first; };
constexpr Row rows[] = {{"qwertyuiop", 24}, {"asdfghjkl", 38}, {"zxcvbnm", 52}};

xcb_keycode_t usual_code(xcb_keysym_t symbol) {
    for (const Row& row : rows)
        if (const auto at = row.letters.find(char(symbol)); at != row.letters.npos) return xcb_keycode_t(row.first + at);
    return 0;
}

}

X11Keys::X11Keys(Sessions sessions) : x(sessions) {
    if (!x.has_input()) return;
    read_keyboard();
    x.hear("tolvu-keys", [this](auto& event) { hear(event); });
}

X11Keys::Combination X11Keys::parse(std::string_view keys) {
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

// Which keys there are depends on the layout, which the player may change at any time.
void X11Keys::read_keyboard() {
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
        keys.code = found == all.end() ? usual_code(keys.symbol)
                                       : xcb_keycode_t(first + std::size_t(found - all.begin()) / columns);
    }
}

X11Keys::Codes X11Keys::ask_for_keys() {
    const Answer<xcb_query_keymap_reply_t> answer(xcb_query_keymap_reply(x, xcb_query_keymap(x), nullptr));
    Codes keys;
    for (std::size_t code = 0; answer && code < keys.size(); ++code)
        keys[code] = answer->keys[code / 8] >> code % 8 & 1;
    return keys;
}

bool X11Keys::grab(const Combination& keys) {
    if (keys.use == Desktop::Use::shared) return true;
    for (const auto locks : lock_states) {
        const auto asked = xcb_grab_key_checked(x, true, x.root(), std::uint16_t(keys.held | locks), keys.code,
                                                XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
        if (const Answer<xcb_generic_error_t> taken(xcb_request_check(x, asked)); taken) return let_go(keys), false;
    }
    return true;
}

void X11Keys::let_go(const Combination& keys) {
    if (keys.use == Desktop::Use::shared || !keys.code) return;
    for (const auto locks : lock_states) xcb_ungrab_key(x, keys.code, x.root(), std::uint16_t(keys.held | locks));
    xcb_flush(x);
}

void X11Keys::select_events() {
    // The keyboards too, not only what they steer together: one that is held by itself (`HeldDevices`) steers nothing.
    struct { xcb_input_event_mask_t head; std::uint32_t mask; } wanted = {{XCB_INPUT_DEVICE_ALL, 1}, 0};
    if (!awaited.empty()) wanted.mask = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE;
    xcb_input_xi_select_events(x, x.root(), 1, &wanted.head);
    xcb_flush(x);
}

bool X11Keys::listen_for(std::string_view keys, Desktop::Use use, std::function<void()> pressed) {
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

void X11Keys::forget(std::string_view keys) {
    std::lock_guard lock(mutex);
    const auto found = awaited.find(keys);
    if (found == awaited.end()) return;
    let_go(found->second);
    awaited.erase(found);
    select_events();
}

bool X11Keys::are_held(const Combination& wanted, const Codes& keys) const {
    return std::ranges::all_of(modifiers, [&](const Modifier& modifier) {
        const Codes& its = modifier_keys[std::size_t(std::countr_zero(modifier.mask))];
        const bool is_held = (its & keys).any(), is_wanted = wanted.held & modifier.mask;
        return is_held == is_wanted || (is_held && wanted.use == Desktop::Use::shared);
    });
}

// A grab alone would be silent while a game has the keyboard for itself. So presses are told by the raw events, which
// come once for each, and the grab only keeps them from other programs.
void X11Keys::heard(const xcb_input_raw_key_press_event_t& event) {
    if (event.deviceid != event.sourceid) return;             // told once more, of all keyboards together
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
        time_of_press = event.time;
        return keys.pressed();
    }
}

// While a combination of ours is held, its grab alone is told what else happens to the keys: that the modifiers are let
// go, for one.
void X11Keys::heard_by_grab(const xcb_key_press_event_t& event) {
    std::lock_guard lock(mutex);
    down.set(event.detail, event.response_type == XCB_KEY_PRESS);
}

void X11Keys::take_new_layout() {
    std::lock_guard lock(mutex);
    for (auto& [name, keys] : awaited) let_go(keys);
    read_keyboard();
    for (auto& [name, keys] : awaited) if (keys.code) grab(keys);
}

void X11Keys::hear(const xcb_generic_event_t& event) {
    const auto type = event.response_type & 0x7f;
    if (type == XCB_KEY_PRESS || type == XCB_KEY_RELEASE)
        heard_by_grab(reinterpret_cast<const xcb_key_press_event_t&>(event));
    if (type == XCB_GE_GENERIC) heard(reinterpret_cast<const xcb_input_raw_key_press_event_t&>(event));
    if (type == XCB_MAPPING_NOTIFY) take_new_layout();
}

}
