/*
 * Reads and replaces the account's copy of the library layout through the community service.
 * `fetch_sync_account` finds the account key that the other calls need. Fetching and pushing both
 * send their answer through `check_cloud_layout`, which refuses one for another account, with an
 * incomplete stamp, or older than what was known.
 */
#include "layout_sync/cloud_layout.h"
#include "base/text.h"
#include "json/read.h"

namespace layout_sync {

constinit const json::Record Stamp::table = {"Stamp", json::lenient, {
    json::required("accountKey", &Stamp::account_key),
    json::required("revision", &Stamp::revision),
    json::required("generation", &Stamp::generation)}};

constinit const json::Record CloudLayout::table = {"CloudLayout", json::lenient, {
    json::beside(&CloudLayout::stamp),
    json::required("layout", &CloudLayout::layout)}};

namespace {

constexpr const char* action = "library-preferences";

// Within a generation revisions only rise, and each stands for one layout.
bool can_follow(const CloudLayout& earlier, const CloudLayout& later) {
    // With revision 5 known, an answer with 4 in the same generation is refused and 6 is accepted;
    // 5 passes only if the layout is equal too. In another generation any number will do, since
    // counting starts anew.
    return earlier.stamp.account_key != later.stamp.account_key ||
           earlier.stamp.generation != later.stamp.generation || earlier.stamp.revision < later.stamp.revision ||
           earlier == later;
}

Result<CloudLayout> check_cloud_layout(const json::Value& answer, const std::string& account_key,
                                       const std::optional<CloudLayout>& known) {
    auto cloud = json::read_free<CloudLayout>(answer);
    if (!cloud) return fail("Tolvu returned an unreadable library layout.");
    const auto& [key, revision, generation] = cloud->stamp;
    // Revision 0 must come without generation and layout. From 1 on the generation is required,
    // while the layout may be absent.
    const bool is_whole = revision ? generation.has_value() : !generation && !cloud->layout;
    if (key != account_key || !is_whole || (known && !can_follow(*known, *cloud)))
        return fail("Tolvu returned a library layout for a different account or revision.");
    return cloud;
}

// Names each game once, and everywhere else by its number.
void number_games(json::Object& body) {
    // A base with games a and b and a layout with b and c become `gameIds` [a, b, c], with 0 and 1
    // in the base and 1 and 2 in the layout.
    std::map<std::string, std::uint64_t> numbers;
    json::Array games;
    for (const char* part : {"base", "layout"}) {
        auto* layout = std::get_if<json::Object>(&body[part]);
        if (!layout) continue;
        for (json::Value& collection : std::get<json::Array>(layout->at("collections")))
            for (json::Value& game : std::get<json::Array>(std::get<json::Object>(collection).at("games"))) {
                // The number is the place the game is about to take in `games`. The map copies the
                // name, so it can be moved out of the body afterwards.
                const auto [known, is_new] = numbers.try_emplace(std::get<std::string>(game), games.size());
                if (is_new) games.push_back(std::move(game));
                game = known->second;
            }
    }
    body["gameIds"] = std::move(games);
}

}

Result<std::string> fetch_sync_account(service::PageCall& call) {
    const auto answer = TRY(call.ask(account::hub, "snapshot", json::Object()));
    auto* is_enabled = answer.find<bool>("librarySyncEnabled");
    // A missing answer counts as a no.
    if (!is_enabled || !*is_enabled)
        return fail("Library sync is not available for this account.", std::string(sync_disabled));
    auto* key = answer.find<std::string>("accountKey");
    if (!key || !is_account_key(*key)) return fail("A connected Tolvu profile is required.");
    auto* profile = answer.find("profile");
    if (!profile || *profile == json::Value(nullptr))
        return fail("Set up a Tolvu profile before syncing your library.");
    return *key;
}

Result<CloudLayout> fetch_cloud_layout(service::PageCall& call, const std::string& account_key,
                                       const std::optional<CloudLayout>& known) {
    const auto answer = TRY(call.ask(account::hub, action, json::Object{{"accountKey", account_key}}));
    return check_cloud_layout(answer, account_key, known);
}

Result<CloudLayout> push_cloud_layout(service::PageCall& call, const CloudLayout& known, const Layout& layout) {
    // The stamp tells the service which state this change was made from.
    auto body = std::get<json::Object>(json::free(known.stamp));
    body["action"] = "sync";
    body["base"] = json::free(known.layout);
    body["layout"] = json::free(layout);
    // Measured as compact JSON. Up to and including 1,000,000 bytes the names stay in place.
    if (json::compact(json::Value(body)).size() > 1'000'000) number_games(body);
    const auto answer = TRY(call.ask(account::hub, action, std::move(body)));
    return check_cloud_layout(answer, known.stamp.account_key, known);
}

}
