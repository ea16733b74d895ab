#pragma once
#include "base/result.h"
#include "json/table.h"
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Games that are played on a web page, when the right to offer them there has been reviewed.
namespace catalogue {

struct BrowserRights {
    std::string url;
    std::string mode;                                         // "licensed-game", "shareware" or "local-files"
    std::string evidence;
    static const json::Record table;
};

struct BrowserEdition {
    std::string url;
    std::vector<std::string> navigation_paths;                // more pages of the site that the player may visit
    std::optional<std::string> core;                          // what a web player of emulators starts with
    std::optional<std::string> game_data_page;
    std::optional<std::string> source;                        // its setup guide
    std::optional<BrowserRights> rights;
    static const json::Record table;
};

// Each answer has passed the rules for public pages and is written the normal way.
Result<BrowserEdition> browser_edition(std::string_view game);
Result<std::string> browser_edition_url(std::string_view game);
Result<std::string> browser_setup_guide(std::string_view game);

// As `browser_edition`, from another document.
Result<BrowserEdition> find_browser_edition(std::string_view document, std::string_view game);

}
