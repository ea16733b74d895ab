#pragma once
#include "platform/desktop.h"
#include "platform/x11_connection.h"
#include <array>
#include <atomic>
#include <bitset>
#include <map>
#include <mutex>
#include <xcb/xinput.h>

namespace platform {

// The keys of a `Desktop`.
class X11Keys {
public:
    explicit X11Keys(Sessions sessions);
    bool is_available() const { return x.is_heard(); }        // whether they are still heard
    bool listen_for(std::string_view keys, Desktop::Use use, std::function<void()> pressed);
    void forget(std::string_view keys);
    xcb_timestamp_t last_press() const { return time_of_press; }              // of those that were listened for

private:
    using Codes = std::bitset<256>;                           // of the keyboard's keys
    struct Combination {
        std::uint16_t held = 0;                               // the modifiers
        xcb_keysym_t symbol = 0;
        xcb_keycode_t code = 0;                               // of this keyboard; 0: it has no such key
        Desktop::Use use = Desktop::Use::own;
        std::function<void()> pressed = {};
    };

    static Combination parse(std::string_view keys);
    void hear(const xcb_generic_event_t& event);
    void heard(const xcb_input_raw_key_press_event_t& event);
    void heard_by_grab(const xcb_key_press_event_t& event);
    void take_new_layout();
    void read_keyboard();
    Codes ask_for_keys();
    bool are_held(const Combination& wanted, const Codes& keys) const;
    bool grab(const Combination& keys);
    void let_go(const Combination& keys);
    void select_events();

    std::atomic<xcb_timestamp_t> time_of_press = XCB_CURRENT_TIME;
    std::mutex mutex;                                         // over all that follows
    std::map<std::string, Combination, std::less<>> awaited;
    Codes down;                                               // as the events tell
    std::array<Codes, 8> modifier_keys;
    X11Connection x;                                          // ends first: its thread uses all others
};

}
