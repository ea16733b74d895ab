/*
 * Sets up one signed-in player with a local service and turns the marketplace commands into plain
 * calls for the tests. A change goes from `request` through `arguments_of_change`, which adds the
 * hash, and `ask`, which runs the command, to `understand`, which makes answers and refusals
 * comparable JSON values. The constructor must finish the sign-in before it reads the account key,
 * and the journal's path and the arguments depend on that key.
 */
#pragma once
#include "account/account.h"
#include "app/load.h"
#include "base/digest.h"
#include "marketplace/publishing/changes.h"
#include "preferences/document.h"
#include "support/ask.h"
#include "support/folder.h"
#include "support/local_service.h"
#include "support/project_media.h"
#include "support/replies.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

// What a command answered, or the code of the refusal, or its sentence when it has none.
inline json::Value understand(std::string_view answer) {
    // The mark "! " sets a refusal apart. `! {"code":"broken"}` becomes the string broken, while
    // `! Not now.` is no JSON and comes back as the sentence itself.
    if (!answer.starts_with("! ")) return json::read<json::Value>(answer).value();
    const auto refusal = json::read<json::Value>(answer.substr(2));
    return refusal ? *refusal->find("code") : json::Value(std::string(answer.substr(2)));
}

// What a page says to make a change, which has a key and names its account.
inline json::Object arguments_of_change(std::string_view action, json::Object data) {
    // Taken before `data` is moved away. It covers the request key and the account key too, since
    // both are in the data, so a repeat must send the very same members.
    const std::string hash = sha256_hex(fmt::format("{}\n{}", action, json::compact(json::Value(data))));
    return {{"action", std::string(action)}, {"data", std::move(data)}, {"requestHash", hash}};
}

// Somebody who writes listings, signed in to a marketplace of their own. `begin` is the launcher's next start.
struct Creator {
    // The order of the members matters: each is built from those above it, and they are destroyed
    // from the last to the first, so the folders outlive whatever uses them.
    TemporaryFolder kept, folder;
    support::LocalService service{{.folder = kept.path}};
    net::Client client{service.endpoints()};
    Store store{Rank::core, "Library busy.", app::load(folder.path).value()};
    account::Connection connection;
    account::Account account{store, connection, service.endpoints(), {folder.path, vault()}, [](auto...) {}};
    std::optional<publishing::Changes> changes;
    std::string account_key;
    int keys = 0;

    Creator() {
        REQUIRE(account.begin_browser_sign_in(true));
        support::browse(service.approve(account.browser_sign_in_link().value()));
        REQUIRE(soon([&] { return !account.account_status()->pending; }));
        account_key = (*store.lock())->sessions->account->account_key;
        begin();
    }
    platform::Vault vault() const { return platform::Vault(folder / "configuration/key"); }
    // Only the changes are built anew, from the same folder and key; the store, the account and
    // the service carry on as they were.
    void begin() { changes.emplace(folder.path, vault()); }
    std::filesystem::path journal() const { return folder / "marketplace-requests-v1" / (account_key + ".json"); }
    // Moves the identity on but leaves the account key, so what is tied to the sign-in ends while
    // the arguments still fit.
    void sign_in_as_another() { (*store.lock())->sessions->identity++; }

    json::Value ask(std::string_view command, json::Object arguments) {
        commands::States states;
        states.add(store, client, *changes);
        return understand(::ask(states, command, json::compact(json::Value(std::move(arguments)))));
    }
    // Counts up in twelve digits, so the first ends in 000000000001. Keys are unique within one
    // Creator only.
    std::string new_key() { return fmt::format("00000000-0000-4000-8000-{:012}", ++keys); }
    // The data is a copy, so a caller can send the same object again. An account key already in it
    // is kept, and the draft goes beside the data, outside the hash.
    json::Value request(std::string_view action, json::Object data, std::optional<json::Value> draft = {}) {
        data.try_emplace("accountKey", account_key);
        json::Object arguments = arguments_of_change(action, std::move(data));
        if (draft) arguments["listingDraft"] = *draft;
        return ask("marketplace_request", std::move(arguments));
    }
    json::Value recover(std::string_view operation, std::string_view key = {}) {
        json::Object arguments{{"accountKey", account_key}, {"operation", std::string(operation)}};
        if (!key.empty()) arguments["requestKey"] = std::string(key);
        return ask("marketplace_recover", std::move(arguments));
    }
    std::string outcome(std::string_view operation, std::string_view key) {
        const auto answer = recover(operation, key);
        const auto* outcome = answer.find<std::string>("outcome");
        return outcome ? *outcome : std::get<std::string>(answer);
    }
    // Needs a journal that can be listed: a refusal has no items to point to.
    json::Array history() { return *recover("list").find<json::Array>("items"); }

    // A new listing, unless `more` says otherwise.
    json::Object listing(std::string_view title, std::string key, json::Object more = {}) const {
        // Inserting does not replace what is there, so a `spaceRevision` of 2 in `more` wins over
        // the 1 here.
        more.insert({{"requestKey", std::move(key)},
                     {"spaceId", support::own_space.id},
                     {"spaceRevision", 1},
                     {"document", form(title).at("document")},
                     {"evidence", form(title).at("evidence")}});
        return more;
    }
    static json::Object form(std::string_view title) {
        const json::Object boats{{"projectId", "paper-boats"}, {"versions", "1"}};
        json::Object document{{"title", std::string(title)},
                              {"platforms", json::Array{"Windows"}},
                              {"projects", json::Array()},
                              {"compatibility", json::Array{boats}},
                              {"originalData", json::Object{{"instructions", ""}, {"sourceUrl", ""}}}};
        for (const char* text : {"summary", "description", "type", "languages", "licenseSummary", "supportProjectId"})
            document[text] = "";
        json::Object evidence;
        for (const char* text : {"basis", "rightsHolder", "permissionScope", "links"}) evidence[text] = "";
        return {{"document", std::move(document)}, {"evidence", std::move(evidence)}};
    }
    json::Array listings() {
        const auto answer = ask("marketplace_request", {{"action", "listings"},
                                                        {"data", json::Object{{"spaceId", support::own_space.id}}}});
        return *answer.find<json::Array>("listings");
    }

    // The next such change gets there, or not, but nobody hears of it.
    enum class Arrives : bool { no, yes };
    // The script runs after this function has returned, so it holds its own copies of `what` and
    // `arrives`. It takes itself away first, which makes it work once and lets the service give
    // its own answer, and then hangs up in both cases.
    void lose_answer(std::string_view action, Arrives arrives) {
        const std::string what = fmt::format("POST /api/marketplace/{}", action);
        service.script(what, [=, this](const support::Asked& asked) {
            service.unscript(what);
            if (arrives == Arrives::yes) (void)service.answer(asked);
            return support::Reply{.fault = support::Reply::Fault::hangs_up};
        });
    }
};
