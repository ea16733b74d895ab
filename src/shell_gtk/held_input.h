#pragma once
#include "base/workers.h"
#include "platform/x11_held_devices.h"
#include "shell_gtk/drawn_pointer.h"
#include <chrono>
#include <gtk/gtk.h>

namespace shell {

// The keys and the mice of the whole screen, for one window that the window manager knows nothing of. The program in
// front keeps the focus and notices nothing: games that fill the screen minimise themselves when they lose it.
//
// The server ends all of it with this process. Before that it ends when the window is hidden or goes, whatever its page
// does, when the window's thread hangs, and for a while when nobody uses them: what locks the screen wants them too, and
// stays open without. The window gets the next key all the same.
class HeldInput {
public:
    HeldInput() = default;
    ~HeldInput() { give_back(); }
    HeldInput(const HeldInput&) = delete;

    // Takes them as soon as no key and no button is down, so that no program gets half a press.
    void hold_for(GtkWindow* frame, GtkWidget* page);
    bool is_for(const GtkWindow* window) const { return frame == window; }
    void let_go(const GtkWindow* window);                     // gives them back in the same way, if it has them
    void give_back();                                         // at once
    void hand_on_with_alt(unsigned key);                      // to whom it would have gone, with all that follow

private:
    void forget_frame();
    void look();
    void look_in(unsigned milliseconds);
    bool is_any_down();
    bool is_covered() const;
    bool take();
    void rest();
    void watch_over();
    bool grab(GdkWindow* surface, GdkSeatCapabilities wanted);
    platform::HeldDevices& open_devices();
    void close_devices();
    void hear_devices();

    GtkWindow* frame = nullptr;                               // null: nobody's any more
    GtkWidget* page = nullptr;
    bool is_held = false;
    GdkSeatCapabilities grabbed = GDK_SEAT_CAPABILITY_NONE;   // by the desktop's own means
    std::optional<platform::HeldDevices> devices;             // those that the game had for itself
    bool is_resting = false;                                  // holds nothing, and waits for a key
    std::optional<DrawnPointer> pointer;
    GdkWindow* keeper = nullptr;                              // has them between the window's end and the last key's
    unsigned timer = 0, hearing = 0;
    std::pair<int, int> pointer_at;
    std::chrono::steady_clock::time_point last_used, end_of_patience;
    std::atomic<unsigned> looks = 0;                          // so far
    std::atomic<bool> has_hung = false;
    Worker watch;                                             // reads what is above while all of it stands still
};

}
