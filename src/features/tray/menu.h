#pragma once
#include "tray/actions.h"
#include "tray/rows.h"

namespace tray {

// The launcher's icon in the desktop's tray and the menu that a right click on it opens: a small window of its own,
// made at the first click and kept. Its page asks for the rows, measures itself and then asks to be shown.
//
// Each opening has a ticket. What the page says with that of an earlier one, or after the menu has closed, does
// nothing.
class Menu {
public:
    explicit Menu(Actions actions) : actions(actions) {}
    static const std::string window;

    // On the window thread.
    void show_icon();
    void clicked(shell::TrayClick click);
    void lost_focus();

    void close();
    void refresh();                                           // an open menu shows what has changed since

    struct Model {
        std::string ticket;
        bool active = false;
        bool signed_in = false, offline = false;
        std::optional<self_update::Status> update = {};       // of the launcher itself
        std::vector<Row> rows;
        static const json::Record table;
    };
    Result<Model> model();
    Result<> present(std::string_view ticket, std::uint32_t height);          // of the page, in its own pixels
    Result<> choose(std::string_view ticket, std::string_view row);

private:
    struct State {
        std::uint64_t generation = 0;                         // raised by each opening and closing
        bool is_open = false;
        int x = 0, y = 0;                                     // of the click
        std::optional<Snapshot> shown;

        void close() { is_open = false, ++generation; }
        bool is_current(std::string_view ticket) const { return is_open && ticket == std::to_string(generation); }
    };

    Result<> open(int x, int y);
    void hide();
    // Nothing while the library is busy for longer than that.
    std::optional<Snapshot> look(std::chrono::milliseconds patience);

    const Actions actions;
    shell::Shell& shell = actions.shell;
    Guarded<State> state{Rank::window, "Tray menu busy."};
};

}
