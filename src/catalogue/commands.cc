/*
 * Offers the command that opens one of a game's pages in the browser. `open_project` has `page_of`
 * choose the address and hands it to the shell; a failure to find the page ends the command before
 * anything is opened.
 */
#include "catalogue/browser_editions.h"
#include "catalogue/games.h"
#include "catalogue/project_links.h"
#include "commands/command.h"

using namespace commands;

namespace {

using Wanted = std::optional<bool>;

// Which of a game's pages the player wants: the first that is asked for.
Result<std::string> page_of(const std::string& game, Wanted edition, Wanted game_data, Wanted edition_guide, Wanted setup_guide) {
    // Comparing with true treats a missing wish like false. When several are true the order here
    // decides: the setup guide comes before game data, then the edition's guide, then the edition.
    if (setup_guide == true) return catalogue::developer_setup_guide(game);
    if (game_data == true) {
        auto page = TRY(catalogue::browser_edition(game)).game_data_page;
        if (!page) return fail("No reviewed game data page for this edition.");
        return *page;
    }
    if (edition_guide == true) return catalogue::browser_setup_guide(game);
    if (edition == true) return catalogue::browser_edition_url(game);
    return catalogue::public_documentation_url(TRY(catalogue::catalogue_game(game))->source);
}

Result<> open_project(shell::Shell& shell, std::string game, Wanted edition, Wanted game_data, Wanted edition_guide, Wanted setup_guide) {
    const auto page = TRY(page_of(game, edition, game_data, edition_guide, setup_guide));
    if (!shell.open(page)) return fail("Could not open the developer’s site.");
    return {};
}

// The names stand in the order of the parameters that follow the shell.
constexpr Command rows[] = {
    command<open_project>("open_project", Run::at_once, "gameId", "browserEdition", "browserGameData", "browserGuide", "setupGuide"),
};

}

// Without this declaration the constant would be visible in this file only.
extern const std::span<const Command> catalogue_commands;
constinit const std::span<const Command> catalogue_commands = rows;
