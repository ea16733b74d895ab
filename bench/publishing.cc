/*
 * Times one marketplace change twice with the same lambda against a local service whose replies
 * are scripted, so the two figures differ by what the journal holds. The first run starts with no
 * saved journal. A large one is then saved for the same account before the second.
 */
#include "app/load.h"
#include "marketplace/publishing/changes.h"
#include "measure.h"
#include "preferences/document.h"
#include "support/folder.h"
#include "support/local_service.h"
#include "support/replies.h"

// What the journal costs a change: nothing is in it, and then all that it takes.
void publishing_benchmarks() {
    TemporaryFolder folder;
    support::LocalService service({.folder = folder.path, .keeps_log = false});
    net::Client client(service.endpoints());
    Store store(Rank::core, "Library busy.", app::load(folder.path).value());
    (*store.lock())->preferences->change([](auto& next) { next.settings.offline = false; }).value();
    publishing::Changes changes(folder.path, platform::Vault(folder / "key"));
    const std::string account(32, 'a'), hash(64, 'a');
    service.script("GET /api/marketplace/account", support::json_reply(json::Object{
        {"accountKey", account}, {"connected", true}, {"needsCommunityGrant", false}}));
    service.script("POST /api/marketplace/wishlist-add", support::json_reply(json::Object{
        {"action", "wishlist-add"}, {"requestHash", hash}}));
    // Each run makes a fresh request key, so no two runs send the same data. The hash equals the
    // one in the scripted reply.
    const auto change = [&] {
        service::PageCall call{client, store, account::Caller()};
        const json::Object data{{"accountKey", account}, {"requestKey", Uuid::random().text()}};
        publishing::send_change(changes, call, {"wishlist-add", data, hash, {}}).value();
    };
    measure("Marketplace: a change", 0, change);

    publishing::Journal full;
    const std::string text(100, 'x');
    // The 3 stands for two quotes and a comma around each text in JSON: 39'900 / 103 gives 387
    // texts, or 39'861 bytes.
    const auto texts = [&](std::size_t bytes) { return json::Array(bytes / (text.size() + 3), text); };
    for (std::uint64_t i = 0; i < 19; ++i)
        full.requests.push_back({Uuid::random().text(), "listing-save", hash, i,
                                 publishing::Pending{json::Object{{"number", i}, {"texts", texts(39'900)}}, {}}});
    for (std::uint64_t i = 0; i < 12; ++i)
        full.drafts.push_back({{std::to_string(i), {}}, 1, 1, texts(100'000)});
    // Saved under the account that the lambda sends.
    changes.journals.read([&](auto& journals) { return journals.save(account, full); })->value();
    measure("Marketplace: the same with a full history", 0, change);
}
