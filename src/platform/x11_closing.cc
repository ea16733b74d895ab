#include "base/clock.h"
#include "base/workers.h"
#include "platform/closing.h"
#include "platform/desktop.h"
#include "platform/x11_connection.h"
#include <algorithm>
#include <atomic>
#include <span>

namespace platform {
namespace {

using Kind = ForeignWindow::Kind;

// Speaks to windows as a window manager does.
class TitleBars {
public:
    // The connection of a program that does not listen would be cut off.
    bool can_close(std::uint64_t window) const {
        const auto asked = xcb_get_property(x, false, xcb_window_t(window), protocols, XCB_ATOM_ATOM, 0, 64);
        const Answer<xcb_get_property_reply_t> answer(xcb_get_property_reply(x, asked, nullptr));
        if (!answer || answer->format != 32) return false;
        const auto* first = static_cast<const xcb_atom_t*>(xcb_get_property_value(answer.get()));
        return std::ranges::count(std::span(first, answer->value_len), close_window) > 0;
    }
    void close(std::uint64_t window) const {
        xcb_client_message_event_t message = {.response_type = XCB_CLIENT_MESSAGE, .format = 32};
        message.window = xcb_window_t(window);
        message.type = protocols;
        message.data.data32[0] = close_window;
        const auto* told = reinterpret_cast<const char*>(&message);
        // Its answer is awaited: what the server has not read when the connection ends can be lost.
        const auto sent = xcb_send_event_checked(x, false, message.window, XCB_EVENT_MASK_NO_EVENT, told);
        Answer<xcb_generic_error_t>(xcb_request_check(x, sent));
    }

private:
    const X11Connection x{Sessions::all};
    const xcb_atom_t protocols = x.atom("WM_PROTOCOLS"), close_window = x.atom("WM_DELETE_WINDOW");
};

// The uppermost first. A program inside Wine's virtual desktop has no window of its own there, but all of that desktop.
std::vector<ForeignWindow> windows_of(const ProgramId& program, Desktop& desktop) {
    auto windows = desktop.windows(), own = windows;
    std::erase_if(own, [&](auto& window) { return !is_in_group(window.pid, program); });
    if (!own.empty() || !is_running(program)) return own;
    std::erase_if(windows, [&](auto& window) { return !is_wine_desktop_of(window.pid, program); });
    return windows;
}

// Whether any of them listens to that.
bool close(const std::vector<ForeignWindow>& windows, const ProgramId& program) {
    // To be answered, not closed. Most belong to a window that shows; some programs have a hidden one own theirs.
    const auto is_question = [&](const ForeignWindow& window) {
        return std::ranges::any_of(windows, [&](auto& other) {
            const bool is_beside =
                window.kind == Kind::dialog && other.kind == Kind::ordinary && other.owner != window.id;
            return other.visible && (other.id == window.owner || is_beside);
        });
    };
    bool is_heard = false;
    for (const TitleBars title_bars; auto& window : windows) {
        // With that desktop, all programs in it would end unsaved.
        const bool is_wine_desktop = is_wine_desktop_of(window.pid, program);
        const bool can_close = !is_wine_desktop && title_bars.can_close(window.id);
        is_heard = is_heard || can_close || is_wine_desktop;
        if (can_close && !is_question(window)) title_bars.close(window.id);
    }
    return is_heard;
}

}

struct Closing {
    const std::chrono::steady_clock::time_point begun = steady_now();
    std::atomic<std::uint64_t> in_front = 0;                  // the window that came there; 0: none yet
    Worker worker;

    // Inside that window, or about to: another closing would be its answer.
    bool may_be_asking(const std::vector<ForeignWindow>& windows) const {
        const std::uint64_t id = in_front;
        const auto now = std::ranges::find(windows, id, &ForeignWindow::id);
        const bool may_show = id == 0 || (now != windows.end() && now->visible);
        return may_show && steady_now() - begun < std::chrono::minutes(1);
    }
};

std::shared_ptr<Closing> ask_windows_to_close(const ProgramId& program, std::shared_ptr<Closing> before) {
    if (before) before->worker.stop();                        // it has looked, or does not any more
    const std::shared_ptr desktop = x11_desktop(Sessions::all);
    const auto windows = windows_of(program, *desktop);
    const bool may_be_asking = before && before->may_be_asking(windows);
    const bool is_heard = may_be_asking || close(windows, program);
    if (!is_heard && !before) return nullptr;

    auto closing = std::make_shared<Closing>();
    closing->worker.start("tolvu-closing", [desktop, program, &in_front = closing->in_front](std::stop_token stop) {
        if (!Bell().wait(stop, std::chrono::seconds(2))) return;
        const auto left = windows_of(program, *desktop);
        const auto uppermost = std::ranges::find_if(left, &ForeignWindow::visible);
        if (uppermost == left.end()) return;
        in_front = uppermost->id;
        desktop->focus(uppermost->id);
    });
    return closing;
}

}
