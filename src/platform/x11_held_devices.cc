/*
 * Grabs keyboards and mice through the X input extension and turns their events into plain ones.
 * `hold` takes the physical devices at once, while `await_key` prepares grabs that begin with a
 * key press. Both enter devices in `held`, which decides whose events `read` accepts and what the
 * destructor releases. `next` hands out the events one at a time, and `read` keeps track of what
 * is down and of the modifiers on the way.
 */
#include "platform/x11_held_devices.h"
#include <sys/socket.h>

namespace platform {
namespace {

// A place of 100 is sent as 100 << 16, which is 6,553,600, and shifting back drops the fraction.
constexpr int whole_part = 16;                                // of the fixed-point numbers for places

constexpr std::uint32_t wanted_of_keyboards = XCB_INPUT_XI_EVENT_MASK_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_KEY_RELEASE;
constexpr std::uint32_t wanted_of_mice =
    XCB_INPUT_XI_EVENT_MASK_MOTION | XCB_INPUT_XI_EVENT_MASK_BUTTON_PRESS | XCB_INPUT_XI_EVENT_MASK_BUTTON_RELEASE;

}

HeldDevices::~HeldDevices() {
    for (auto& [device, kind] : held) xcb_input_xi_ungrab_device(x, XCB_CURRENT_TIME, device);
    if (held.empty()) return;
    // The server handles the requests of a connection in order, so an answer to this one shows
    // that the releases before it are done.
    Answer<xcb_get_input_focus_reply_t>(xcb_get_input_focus_reply(x, xcb_get_input_focus(x), nullptr));
}

// Unlike closing, this leaves the descriptor's number taken until `x` disconnects, so no other
// file can get it meanwhile.
void HeldDevices::cut_off() const { ::shutdown(descriptor(), SHUT_RDWR); }

std::vector<xcb_input_device_id_t> HeldDevices::find(xcb_input_device_type_t type) {
    std::vector<xcb_input_device_id_t> found;
    // This also announces our version of the extension, which has to precede the requests below.
    if (!x.has_input()) return found;
    const Answer<xcb_input_xi_query_device_reply_t> devices(
        xcb_input_xi_query_device_reply(x, xcb_input_xi_query_device(x, XCB_INPUT_DEVICE_ALL), nullptr));
    if (!devices) return found;
    for (auto it = xcb_input_xi_query_device_infos_iterator(devices.get()); it.rem; xcb_input_xi_device_info_next(&it))
        if (it.data->type == type) found.push_back(it.data->deviceid);
    return found;
}

void HeldDevices::hold(Kind kind, int left, int top) {
    const bool is_mouse = kind == Kind::mouse;
    // Slaves are the physical devices; the master is the shared pointer or keyboard that they
    // feed.
    const auto type = is_mouse ? XCB_INPUT_DEVICE_TYPE_SLAVE_POINTER : XCB_INPUT_DEVICE_TYPE_SLAVE_KEYBOARD;
    const auto& wanted = is_mouse ? wanted_of_mice : wanted_of_keyboards;
    for (const auto device : find(type)) {
        const auto asked =
            xcb_input_xi_grab_device(x, x.root(), XCB_CURRENT_TIME, XCB_NONE, device, XCB_GRAB_MODE_ASYNC,
                                     XCB_GRAB_MODE_ASYNC, XCB_INPUT_GRAB_OWNER_NO_OWNER, 1, &wanted);
        const Answer<xcb_input_xi_grab_device_reply_t> answer(xcb_input_xi_grab_device_reply(x, asked, nullptr));
        // A refused device is not entered, so its events are ignored and it is not released later.
        if (!answer || answer->status != XCB_GRAB_STATUS_SUCCESS) continue;
        held[device] = kind;
        if (is_mouse)
            xcb_input_xi_warp_pointer(x, XCB_NONE, x.root(), 0, 0, 0, 0, left << whole_part, top << whole_part, device);
    }
    xcb_flush(x);
}

void HeldDevices::await_key() {
    constexpr std::uint32_t caps_lock = XCB_MOD_MASK_LOCK, num_lock = XCB_MOD_MASK_2;
    // A passive grab answers only to exactly the modifiers named. With all four combinations,
    // neither lock can keep a key from coming here.
    constexpr std::uint32_t locks[] = {0, caps_lock, num_lock, caps_lock | num_lock};
    const auto* setup = xcb_get_setup(x);
    for (const auto device : find(XCB_INPUT_DEVICE_TYPE_MASTER_KEYBOARD)) {
        // Entered before any key has come, or `read` would drop the first press. `holds` is
        // therefore true from now on.
        held[device] = Kind::keyboard;
        // The highest code can be 255. A counter of eight bits would wrap to 0 after it and never
        // end the loop.
        for (std::uint32_t code = setup->min_keycode; code <= setup->max_keycode; ++code) {
            const auto asked = xcb_input_xi_passive_grab_device(
                x, XCB_CURRENT_TIME, x.root(), XCB_NONE, code, device, std::size(locks), 1, XCB_INPUT_GRAB_TYPE_KEYCODE,
                XCB_INPUT_GRAB_MODE_22_ASYNC, XCB_GRAB_MODE_ASYNC, XCB_INPUT_GRAB_OWNER_NO_OWNER, &wanted_of_keyboards,
                locks);
            // Awaiting an answer for each code would mean hundreds of round trips. A key that
            // another program has already claimed is simply not ours.
            xcb_discard_reply(x, asked.sequence);
        }
    }
    xcb_flush(x);
}

bool HeldDevices::holds(Kind kind) const {
    for (auto& [device, its] : held) if (its == kind) return true;
    return false;
}

// Key, button and motion events share one layout, so this type reads them all.
std::optional<HeldDevices::Event> HeldDevices::read(const xcb_input_button_press_event_t& event) {
    const auto device = held.find(event.deviceid);
    if (device == held.end()) return std::nullopt;
    Event read{.kind = device->second, .code = event.detail, .time = event.time};
    read.is_pressed = event.event_type == XCB_INPUT_KEY_PRESS || event.event_type == XCB_INPUT_BUTTON_PRESS;
    read.is_released = event.event_type == XCB_INPUT_KEY_RELEASE || event.event_type == XCB_INPUT_BUTTON_RELEASE;
    // Pairs of device and code keep the same key on two keyboards apart, and a repeated press adds
    // nothing.
    if (read.is_pressed) down.emplace(event.deviceid, event.detail);
    if (read.is_released) down.erase({event.deviceid, event.detail});
    // Mouse events leave this alone and are given the modifiers of the last key event.
    if (read.kind == Kind::keyboard) modifiers = event.mods.effective;
    read.held = modifiers;
    read.layout = event.group.effective;
    read.x = event.root_x >> whole_part, read.y = event.root_y >> whole_part;
    if (read.kind == Kind::mouse && xcb_input_button_press_button_mask_length(&event)) {
        // Button 1 is bit 1 here but bit 8 in the server's older state mask: 0x02 << 7 is 0x100,
        // and button 5 goes from 0x20 to 0x1000.
        constexpr std::uint32_t first_five = 0x3e;            // from its second bit on, as the server numbers them
        read.held |= (*xcb_input_button_press_button_mask(&event) & first_five) << 7;
    }
    return read;
}

std::optional<HeldDevices::Event> HeldDevices::next() {
    // Polling does not block. It also yields null when the connection is broken, as after
    // `cut_off`.
    while (const Answer<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
        if ((event->response_type & 0x7f) != XCB_GE_GENERIC) continue;
        if (auto known = read(reinterpret_cast<const xcb_input_button_press_event_t&>(*event))) return known;
    }
    return std::nullopt;
}

}
