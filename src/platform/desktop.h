#pragma once
#include "base/rectangle.h"
#include "platform/redrawing.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

// A window of another program, as it was a moment ago.
struct ForeignWindow {
    enum class Kind : std::uint8_t { ordinary, dialog, splash, panel, desktop };

    std::uint64_t id = 0;
    std::uint32_t pid = 0;                                    // 0: the system does not tell
    std::string title;
    Kind kind = Kind::ordinary;
    Rectangle place;                                          // what is inside its frame
    bool visible = true, minimised = false;                   // a minimised window is visible too
    std::uint64_t owner = 0;                                  // another window that has it, as a dialog is had; 0: none
    bool is_full_screen = false;
};

// Other programs' windows, and keys that reach the launcher wherever the focus is. Every operation may be called from
// any thread and fails quietly: a window can be gone at any moment.
class Desktop {
public:
    virtual ~Desktop() = default;
    virtual bool is_available() const = 0;                    // Wayland shows programs nothing of each other

    virtual std::optional<ForeignWindow> front() = 0;         // none while it is one of the launcher's
    // That window, if it still belongs to that program.
    std::optional<ForeignWindow> find(std::uint64_t window, std::uint32_t pid) {
        auto found = look_up(window);
        return found && pid && found->pid == pid ? found : std::nullopt;
    }
    virtual std::vector<ForeignWindow> windows() = 0;         // the uppermost first
    virtual void focus(std::uint64_t window) = 0;             // and to the front, whoever has it
    // Called when another window came to the front, also one of the launcher's, on a thread of the desktop's that must
    // not wait. Nothing forgets it.
    virtual void when_front_changes(std::function<void()> changed) = 0;

    // As long as the answer is kept, the window has a picture of its own: whole, whatever lies over it or however far it
    // is off the screen. Without that its covered parts are black to who films it.
    virtual std::shared_ptr<void> keep_whole(std::uint64_t window) = 0;

    virtual bool can_redraw() = 0;
    // `in_step`: with the screen, which shows no more pictures than it can.
    virtual Result<std::unique_ptr<Redrawing>> redraw(std::uint64_t window, bool in_step) = 0;

    // "ctrl-shift-k", "alt-shift-k", "f12". A combination of our own reaches no other program: false when somebody has
    // it already. A shared one goes on to whoever has the focus, and counts whatever else is held: a player runs with
    // Shift. `pressed` is called once for each press, on a thread of the desktop's that must not wait.
    enum class Use : std::uint8_t { own, shared };
    virtual bool listen_for(std::string_view keys, Use use, std::function<void()> pressed) = 0;
    virtual void forget(std::string_view keys) = 0;           // nobody is called any more when this returns

protected:
    virtual std::optional<ForeignWindow> look_up(std::uint64_t window) = 0;
};

// In which sessions a connection to X11 is of use. A Wayland session has X11 programs too, but for all that the launcher
// does over other programs' windows, its own would be missing.
enum class Sessions : std::uint8_t { x11, all };

std::unique_ptr<Desktop> x11_desktop(Sessions sessions = Sessions::x11);

}
