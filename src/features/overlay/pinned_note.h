#pragma once
#include "overlay/overlay.h"

namespace overlay {

// One note of the player's above the game, for as long as that runs. Its window lets every click through and hides while
// another program is in front, or the overlay lies over the game. The next start knows nothing of it.
class PinnedNote {
public:
    PinnedNote(shell::Shell& shell, Store& store, Overlay& overlay);
    static const std::string window;

    Result<> pin(Panel panel);                                // over the game below the overlay, in place of the last one
    Result<> unpin();
    // While the player arranges it, it shows above the overlay too and can be moved.
    Result<> arrange(bool on);
    Result<std::optional<PanelSnapshot>> snapshot();          // nothing for another account

private:
    struct Note {
        GameTarget target;
        std::string account;                                  // its key: a renewed session changes nothing
        Panel panel;
        bool arranging = false;
    };

    enum class Game : std::uint8_t { in_front, behind, ended };
    using Front = std::optional<platform::ForeignWindow>;
    std::optional<Game> look_at_game(const Note& pinned, const Front& front);
    void place_above(const platform::ForeignWindow& game);
    bool set_arranging(Note& pinned, bool on);
    void follow_game();

    shell::Shell& shell;
    Store& store;
    Overlay& overlay;
    // Held while its window is made and looked after, so that both always belong together.
    Guarded<std::optional<Note>> note{Rank::window, "Pinned panel busy."};
};

bool validate_panel(const Panel& panel);

}
