#pragma once
#include "base/clock.h"
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>

namespace platform {

// Programs whose windows were asked to close, as their title bars do. Such a program may save then, or ask the player.
class Closing {
public:
    struct Question {
        bool is_open;
        std::chrono::steady_clock::time_point since;          // its latest window came, or the last one went
        bool has_window;                                      // else the program's own stays, and it may be inside
    };
    virtual ~Closing() = default;
    // What the player is or was asked since; followed on a thread of its own, which brings each of its windows to the
    // front. Beside one that is in use, some window managers leave them in the background.
    virtual std::optional<Question> question() const = 0;
    // The question comes to the front once more, and counts as new.
    virtual void show_again() = 0;
};

// Nothing when none of these programs' windows listens to that. The last time, only a question with a window counts.
std::shared_ptr<Closing> ask_windows_to_close(std::function<bool(std::uint32_t pid)> is_meant, bool is_last_time);

}
