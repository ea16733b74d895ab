#include "platform/closing.h"
#include "platform/desktop.h"
#include "platform/x11_connection.h"
#include <algorithm>
#include <set>
#include <span>

namespace platform {
namespace {

class CloseWish {
public:
    bool send(xcb_window_t window) {
        if (!listens(window)) return false;
        xcb_client_message_event_t wish = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};
        wish.window = window;
        wish.type = protocols;
        wish.data.data32[0] = close;
        const auto* told = reinterpret_cast<const char*>(&wish);
        // Its answer is awaited: what the server has not read when the connection ends can be lost.
        const auto sent = xcb_send_event_checked(x, false, window, XCB_EVENT_MASK_NO_EVENT, told);
        return !Answer<xcb_generic_error_t>(xcb_request_check(x, sent));
    }

private:
    // The connection of one that does not would be cut off.
    bool listens(xcb_window_t window) {
        const auto asked = xcb_get_property(x, false, window, protocols, XCB_ATOM_ATOM, 0, 64);
        const Answer<xcb_get_property_reply_t> answer(xcb_get_property_reply(x, asked, nullptr));
        if (!answer || answer->format != 32) return false;
        const auto* first = static_cast<const xcb_atom_t*>(xcb_get_property_value(answer.get()));
        return std::ranges::count(std::span(first, answer->value_len), close) > 0;
    }

    X11Connection x;
    const xcb_atom_t protocols = x.atom("WM_PROTOCOLS"), close = x.atom("WM_DELETE_WINDOW");
};

class X11Closing final : public Closing {
public:
    explicit X11Closing(std::function<bool(std::uint32_t pid)> is_meant) : is_meant(std::move(is_meant)) {}

    bool ask() {
        const auto windows = desktop->windows();              // none without a screen
        if (windows.empty()) return false;
        for (auto& window : windows) known.insert(window.id);
        CloseWish wish;
        const auto ask = [&](bool owned) {
            return std::ranges::count_if(windows, [&](const ForeignWindow& window) {
                return bool(window.owner) == owned && is_meant(window.pid) && wish.send(xcb_window_t(window.id));
            }) > 0;
        };
        if (!ask(false) && !ask(true)) return false;          // some programs have a hidden window own the one that shows
        desktop->when_front_changes([this] { bell.ring(); });
        worker.start("tolvu-closing", [this](std::stop_token stop) {
            do look(); while (bell.wait(stop, std::chrono::milliseconds(350)));
        });
        return true;
    }

    std::optional<Question> question() const override {
        const std::lock_guard lock(mutex);
        return last;
    }

private:
    void look() {
        const auto windows = desktop->windows();
        const auto asks = std::ranges::find_if(windows, [&](auto& window) { return is_question(window, windows); });
        const std::uint64_t found = asks == windows.end() ? 0 : asks->id;
        if (std::exchange(open, found) == found) return;
        if (found) desktop->focus(found);
        const std::lock_guard lock(mutex);
        last = {found != 0, steady_now()};
    }

    // Some programs have tool windows all the time, or a hidden window own the one that is played in.
    bool is_question(const ForeignWindow& window, const std::vector<ForeignWindow>& all) const {
        return window.owner && window.visible && !known.contains(window.id) && is_meant(window.pid) &&
               std::ranges::any_of(all, [&](auto& other) { return other.id == window.owner && other.visible; });
    }

    const std::function<bool(std::uint32_t pid)> is_meant;
    std::set<std::uint64_t> known;                            // the windows that were there before
    std::uint64_t open = 0;                                   // the question's, if there is one
    mutable std::mutex mutex;
    std::optional<Question> last;
    Bell bell;
    const std::unique_ptr<Desktop> desktop = x11_desktop();   // rings it
    Worker worker;                                            // uses all others
};

}

std::shared_ptr<const Closing> ask_windows_to_close(std::function<bool(std::uint32_t pid)> is_meant) {
    auto closing = std::make_shared<X11Closing>(std::move(is_meant));
    return closing->ask() ? closing : nullptr;
}

}
