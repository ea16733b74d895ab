/*
 * Looks up a game's web edition in a JSON document keyed by game and hands it out only when its
 * rights record fits. The address and the setup guide are built on that lookup, so a refusal there
 * refuses them too.
 */
#include "catalogue/browser_editions.h"
#include "catalogue/documents.h"
#include "catalogue/project_links.h"

namespace catalogue {

constinit const json::Record BrowserRights::table = {"BrowserRights", json::lenient, {
    json::required("url", &BrowserRights::url),
    json::required("mode", &BrowserRights::mode),
    json::required("evidence", &BrowserRights::evidence)}};

constinit const json::Record BrowserEdition::table = {"BrowserEdition", json::lenient, {
    json::required("url", &BrowserEdition::url),
    json::defaulted("navigationPaths", &BrowserEdition::navigation_paths),
    json::required("core", &BrowserEdition::core),
    json::required("gameDataPage", &BrowserEdition::game_data_page),
    json::required("source", &BrowserEdition::source),
    json::required("rights", &BrowserEdition::rights)}};

Result<BrowserEdition> find_browser_edition(std::string_view document, std::string_view game) {
    auto editions = json::read<std::map<std::string, BrowserEdition, std::less<>>>(document);
    if (!editions) return fail("Browser catalogue unavailable.");
    auto found = editions->find(game);
    if (found == editions->end()) return fail("No reviewed browser edition for this game.");
    BrowserEdition& edition = found->second;
    const auto& rights = edition.rights;
    // The two addresses are compared as the document writes them, before edition.url is rewritten
    // below; a record for another address does not count.
    if (!rights || rights->url != edition.url ||
        (rights->mode != "licensed-game" && rights->mode != "local-files" && rights->mode != "shareware"))
        return fail("This player requires a distribution review.");
    // Only whether the evidence address passes matters here; the rewritten form is dropped.
    TRY(public_documentation_url(rights->evidence));
    edition.url = TRY(public_documentation_url(edition.url));
    if (edition.game_data_page) edition.game_data_page = TRY(public_documentation_url(*edition.game_data_page));
    // The edition is a reference into the local map, so without the move it would be copied.
    return std::move(edition);
}

Result<BrowserEdition> browser_edition(std::string_view game) {
    return find_browser_edition(document("browser-editions.json"), game);
}

Result<std::string> browser_edition_url(std::string_view game) { return TRY(browser_edition(game)).url; }

Result<std::string> browser_setup_guide(std::string_view game) {
    auto edition = TRY(browser_edition(game));
    if (!edition.source) return fail("No setup guide for this browser edition.");
    // The lookup leaves the source as the document has it, so it goes through the address rules
    // here.
    return public_documentation_url(*edition.source);
}

}
