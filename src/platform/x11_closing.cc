#include "platform/closing.h"
#include "platform/desktop.h"
#include "platform/x11_connection.h"
#include <algorithm>
#include <atomic>
#include <set>
#include <span>
#include <xcb/xinput.h>

namespace platform {
namespace {

using namespace std::chrono_literals;

constexpr auto between_looks = 350ms;
constexpr int most_silent_looks = 6;                          // some two seconds
constexpr auto time_to_go = 1s, time_to_answer = 30s, time_after_press = 5s;

// Speaks to windows as a window manager does.
class Manager {
public:
    Manager() {
        constexpr std::uint32_t wanted = XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY;  // signs of life go to the root window
        xcb_change_window_attributes(x, x.root(), XCB_CW_EVENT_MASK, &wanted);
        constexpr struct { xcb_input_event_mask_t head; std::uint32_t mask; } presses = {
            {XCB_INPUT_DEVICE_ALL, 1},
            XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_BUTTON_PRESS};
        if (x.has_input()) xcb_input_xi_select_events(x, x.root(), 1, &presses.head);
    }
    bool ask_to_close(std::uint64_t window) { return tell(xcb_window_t(window), close); }
    void ask_for_sign_of_life(std::uint64_t window) { tell(xcb_window_t(window), ping); }
    // Since the last time that this was asked.
    bool has_heard_from(const std::vector<std::uint64_t>& windows) {
        bool has_heard = false;
        while (const Answer<xcb_generic_event_t> event{xcb_poll_for_event(x)}) {
            const auto& sign = reinterpret_cast<const xcb_client_message_event_t&>(*event);
            if ((event->response_type & 0x7f) == XCB_CLIENT_MESSAGE && sign.type == protocols &&
                sign.data.data32[0] == ping && std::ranges::count(windows, sign.data.data32[2]))
                has_heard = true;
            if ((event->response_type & 0x7f) == XCB_GE_GENERIC) has_press = true;
        }
        return has_heard;
    }
    // A key or a button, in whatever window, among what was heard since.
    bool take_press() { return std::exchange(has_press, false); }

private:
    bool tell(xcb_window_t window, xcb_atom_t what) {
        if (!listens(window, what)) return false;
        xcb_client_message_event_t message = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};
        message.window = window;
        message.type = protocols;
        message.data.data32[0] = what;
        message.data.data32[2] = window;
        const auto* told = reinterpret_cast<const char*>(&message);
        // Its answer is awaited: what the server has not read when the connection ends can be lost.
        const auto sent = xcb_send_event_checked(x, false, window, XCB_EVENT_MASK_NO_EVENT, told);
        return !Answer<xcb_generic_error_t>(xcb_request_check(x, sent));
    }
    // The connection of one that does not would be cut off.
    bool listens(xcb_window_t window, xcb_atom_t what) {
        const auto asked = xcb_get_property(x, false, window, protocols, XCB_ATOM_ATOM, 0, 64);
        const Answer<xcb_get_property_reply_t> answer(xcb_get_property_reply(x, asked, nullptr));
        if (!answer || answer->format != 32) return false;
        const auto* first = static_cast<const xcb_atom_t*>(xcb_get_property_value(answer.get()));
        return std::ranges::count(std::span(first, answer->value_len), what) > 0;
    }

    bool has_press = false;
    X11Connection x;
    const xcb_atom_t protocols = x.atom("WM_PROTOCOLS"), close = x.atom("WM_DELETE_WINDOW"),
                     ping = x.atom("_NET_WM_PING");
};

class X11Closing final : public Closing {
public:
    X11Closing(std::function<bool(std::uint32_t pid)> is_meant, bool is_last_time)
        : is_meant(std::move(is_meant)), is_last_time(is_last_time) {}

    bool ask() {
        const auto windows = desktop->windows();              // none without a screen
        if (windows.empty()) return false;
        for (auto& window : windows) known.insert(window.id);
        const auto ask = [&](bool owned) {
            for (auto& window : windows)
                if (bool(window.owner) == owned && is_meant(window.pid) && manager.ask_to_close(window.id))
                    asked.push_back(window.id);
            return !asked.empty();
        };
        if (!ask(false) && !ask(true)) return false;          // some programs have a hidden window own the one that shows
        desktop->when_front_changes([this] { bell.ring(); });
        worker.start("tolvu-closing", [this](std::stop_token stop) {
            do look(); while (bell.wait(stop, between_looks));
        });
        return true;
    }

    std::optional<Question> question() const override {
        const std::lock_guard lock(mutex);
        return last;
    }

    void show_again() override {
        is_to_show = true;
        bell.ring();
        const std::lock_guard lock(mutex);
        if (last) last->since = steady_now();
    }

private:
    void look() {
        const auto windows = desktop->windows();
        const auto asks = std::ranges::find_if(windows, [&](auto& window) { return is_question(window, windows); });
        const std::uint64_t inside = window_with_question(windows), found = asks == windows.end() ? inside : asks->id;
        const std::uint64_t before = std::exchange(open, found);
        const bool is_new = found != before && !was_asked(found);
        if (found && (is_to_show.exchange(false) || is_new)) desktop->focus(found);
        if (found == before) return;
        const bool has_window = !was_asked(found ? found : before);
        const bool has_gone = !found && steady_now() < latest_answer;
        const std::lock_guard lock(mutex);
        if (has_window || !(is_last_time || has_gone)) last = {found != 0, steady_now(), has_window};
        else last.reset();                                    // its program is to end in time
    }

    // Many games draw their question themselves. Such a one stays and gives signs of life; one that hangs gives none.
    // Nobody sees the answer, so after a while it counts as given: soon when its player presses something there.
    std::uint64_t window_with_question(const std::vector<ForeignWindow>& windows) {
        silent_looks = manager.has_heard_from(asked) ? 0 : silent_looks + 1;
        const auto front = desktop->front();
        const bool was_in_front = std::exchange(is_in_front, front && front->id == open);
        if (manager.take_press() && was_in_front && is_in_front)
            latest_answer = std::min(latest_answer, steady_now() + time_after_press);
        if (last && !was_asked(open)) return 0;               // it has windows for its questions
        for (const auto window : asked) {
            const auto found = std::ranges::find(windows, window, &ForeignWindow::id);
            if (found == windows.end() || !found->visible) continue;
            manager.ask_for_sign_of_life(window);
            const bool may_ask = steady_now() > begun + time_to_go && steady_now() < latest_answer;
            return may_ask && silent_looks < most_silent_looks ? window : 0;
        }
        return 0;
    }
    bool was_asked(std::uint64_t window) const { return std::ranges::count(asked, window) > 0; }

    // Some programs have tool windows all the time, or a hidden window own the one that is played in.
    bool is_question(const ForeignWindow& window, const std::vector<ForeignWindow>& all) const {
        return window.owner && window.visible && !known.contains(window.id) && is_meant(window.pid) &&
               std::ranges::any_of(all, [&](auto& other) { return other.id == window.owner && other.visible; });
    }

    const std::function<bool(std::uint32_t pid)> is_meant;
    const bool is_last_time;
    std::set<std::uint64_t> known;                            // the windows that were there before
    std::vector<std::uint64_t> asked;                         // those of them that were to close
    const std::chrono::steady_clock::time_point begun = steady_now();
    std::chrono::steady_clock::time_point latest_answer = begun + time_to_answer;             // inside its own window
    std::uint64_t open = 0;                                   // the question's, if there is one
    bool is_in_front = false;                                 // and the player sees it
    std::atomic<bool> is_to_show = true;                      // once for each press: a game may stall now and then
    int silent_looks = most_silent_looks;                     // since the last sign of life
    mutable std::mutex mutex;
    std::optional<Question> last;
    Manager manager;
    Bell bell;
    const std::unique_ptr<Desktop> desktop = x11_desktop();   // rings it
    Worker worker;                                            // uses all others
};

}

std::shared_ptr<Closing> ask_windows_to_close(std::function<bool(std::uint32_t pid)> is_meant, bool is_last_time) {
    auto closing = std::make_shared<X11Closing>(std::move(is_meant), is_last_time);
    return closing->ask() ? closing : nullptr;
}

}
