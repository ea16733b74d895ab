#pragma once
#include "base/workers.h"
#include "json/read.h"
#include "platform/desktop.h"
#include <array>
#include <map>
#include <mutex>
#include <set>

namespace shell {

// Other programs on a desktop without a screen, as the script tells of them.
class ScriptedDesktop final : public platform::Desktop {
public:
    // What the script says at once: {"front": 4242, "windows": [{"id": 4242, "pid": 123, …}]}
    struct Line {
        struct Window {
            std::uint64_t id = 0;
            std::uint32_t pid = 0;
            std::string title, kind = "ordinary", picture;
            std::array<int, 4> place = {0, 0, 800, 600};
            bool visible = true, minimised = false, owned = false, full_screen = false;
            static const json::Record table;
        };
        std::optional<std::uint64_t> front;
        std::vector<Window> windows;
        static const json::Record table;
    };

    // `lose_focus` takes it from the launcher's windows.
    explicit ScriptedDesktop(std::function<void()> lose_focus) : lose_focus(std::move(lose_focus)) {}

    void show(const Line& line);
    void press(std::string keys);                             // are down from now on; none: all are let go
    void take(std::vector<std::string> keys);                 // another program has them
    void launcher_has_focus();
    json::Object state();
    json::Value redrawn();                                    // what the player sees in a game's place; null: the game

    bool is_available() const override { return true; }
    std::optional<platform::ForeignWindow> front() override;
    std::vector<platform::ForeignWindow> windows() override;
    void focus(std::uint64_t window) override;
    void when_front_changes(std::function<void()> changed) override;
    // So a real window cannot be filmed here while it is partly off the screen.
    std::shared_ptr<void> keep_whole(std::uint64_t) override { return nullptr; }
    bool can_redraw() override { return true; }
    Result<std::unique_ptr<platform::Redrawing>> redraw(std::uint64_t window, bool in_step) override;
    bool listen_for(std::string_view keys, Use use, std::function<void()> pressed) override;
    void forget(std::string_view keys) override;

private:
    class Redrawing;
    struct Drawn { Rectangle place; images::Image picture; };

    std::optional<platform::ForeignWindow> look_up(std::uint64_t window) override;
    void bring_to_front(std::uint64_t window);                // `mutex` is held

    const std::function<void()> lose_focus;
    std::mutex mutex;                                         // over all that follows
    std::vector<platform::ForeignWindow> all;
    std::map<std::uint64_t, std::string> pictures;            // files of what windows show
    std::optional<Drawn> drawn;                               // above a game
    std::uint64_t in_front = 0;                               // 0: a window of the launcher's, or none
    std::vector<std::function<void()>> followers;             // called when that changes
    std::set<std::string, std::less<>> taken;
    std::map<std::string, std::function<void()>, std::less<>> awaited;
    std::string down;
    DoorBell shown;                                           // anew: each time is another picture of every window
};

}
