/*
 * Asks the marketplace about one private preview and turns its JSON answers into typed records,
 * failing with a sentence when an answer cannot be read. A recipe is fetched for a target and
 * checked against it; the archive link is then requested with that recipe, and the answer has to
 * repeat it. The save history takes its own path: it is fetched for a target, and one of its
 * releases is then picked out by publication id without another request.
 */
#include "marketplace/previews/service.h"
#include "marketplace/previews/checks.h"
#include <algorithm>

namespace previews {
namespace {

Result<json::Value> ask(service::PageCall& call, std::string action, json::Object data) {
    return call.ask(account::marketplace_packages, std::move(action), std::move(data));
}

}

Result<Recipe> request_recipe(service::PageCall& call, const std::string& publication_id) {
    const auto answer = TRY(ask(call, "preview-installation", {{"publicationId", publication_id}}));
    auto recipe = json::read_free<Recipe>(answer);
    if (!recipe) return fail("The private preview did not return a reviewed install recipe.");
    return recipe;
}

Result<Recipe> fetch_reviewed_recipe(service::PageCall& call, const Target& target) {
    Recipe recipe = TRY(request_recipe(call, target.publication_id));
    TRY(check_recipe(target, recipe));
    return recipe;
}

Result<downloads::ArchiveTicket> request_download(service::PageCall& call, const Recipe& recipe) {
    const auto answer = TRY(ask(call, "preview-download", {{"accountKey", recipe.account_key},
                                                           {"publicationId", recipe.publication_id}}));
    // The same answer has to carry both a recipe and a ticket, so it is read twice. The ticket is
    // handed out only when the recipe beside it still equals the one the caller holds.
    const auto offered = json::read_free<Recipe>(answer);
    auto ticket = json::read_free<downloads::ArchiveTicket>(answer);
    if (!offered || !ticket) return fail("The private preview did not return an approved download.");
    if (*offered != recipe) return fail("The private preview changed before download.");
    return ticket;
}

Result<History> fetch_save_history(service::PageCall& call, const Target& target) {
    constexpr std::size_t most_releases = 30;
    const auto answer = TRY(ask(call, "preview-save-sources", {{"publicationId", target.publication_id}}));
    auto history = json::read_free<History>(answer);
    if (!history) return fail("Tolvu could not read earlier preview versions.");
    const bool is_the_targets =
        history->account_key == target.account_key && history->listing_id == target.listing_id &&
        history->publication_id == target.publication_id && history->architecture == target.architecture;
    // A history of 30 sources passes and one of 31 is refused, with the same error as a history
    // that belongs to another target.
    if (!is_the_targets || history->sources.size() > most_releases)
        return std::unexpected(account::account_changed_listing_error());
    return history;
}

Result<Release> find_release(const History& history, std::string_view publication_id) {
    const auto found = std::ranges::find(history.sources, publication_id, &Release::publication_id);
    if (found == history.sources.end()) return fail("Choose an earlier installed preview from this channel.");
    return *found;
}

}
