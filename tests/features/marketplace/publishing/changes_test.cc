/*
 * Sends changes to listings and wishlists through the launcher's commands to a local service and
 * checks that a change is not made twice, whatever goes wrong on the way. A request is written to
 * a journal, sent, and then settled by a receipt or left in doubt. A repeat, a lookup or the
 * history finds it again by its request key, so a case keeps that key or the whole data. Service
 * scripts play the faults and stay in force until unscripted or replaced.
 */
#include "creator.h"
#include "support/killed.h"

using Arrives = Creator::Arrives;

TEST_CASE("a change whose answer was lost is looked up, and never made twice") {
    Creator creator;
    enum class By { pressing_again, the_history, a_question };
    // The six rounds share one Creator, so this runs on from 1 to 6. A round that made a second
    // listing, or none, would fail its own size check below.
    std::size_t listings = 0;
    for (auto arrives : {Arrives::yes, Arrives::no})
        for (auto by : {By::pressing_again, By::the_history, By::a_question}) {
            CAPTURE(bool(arrives));
            CAPTURE(int(by));
            const auto key = creator.new_key();
            const auto boats = creator.listing("Paper Boats", key);
            creator.lose_answer("listing-save", arrives);
            CHECK(creator.request("listing-save", boats).find("state") == nullptr);
            // The newest change comes first, so entry 0 is this round's, with the settled ones of
            // earlier rounds behind it.
            CHECK(creator.history()[0].find("receipt") == nullptr);
            // The same listing under another key would be a second one.
            CHECK(creator.request("listing-save", creator.listing("Boats, again", creator.new_key())) ==
                  json::Value("draft_save_pending"));

            const bool has_arrived = arrives == Arrives::yes;
            creator.begin();                                  // the next start finds it too
            if (by == By::the_history) {
                // A check does not send, so a change that never arrived stays unknown. The retry
                // sends it under the same key and ends in confirmed either way.
                CHECK(creator.outcome("check", key) == (has_arrived ? "confirmed" : "unknown"));
                CHECK(creator.outcome("retry", key) == "confirmed");
            } else if (by == By::a_question) {
                const auto answer = creator.ask("marketplace_request",
                                                {{"action", "request"}, {"data", json::Object{{"key", key}}}});
                CHECK((has_arrived ? answer.has("state", "draft") : answer == json::Value("request_unknown")));
            }
            // Pressing again has not happened yet at this point. The history has retried, so its
            // receipt is there in both cases; a question brings one only if the change had
            // arrived.
            if (by != By::pressing_again)
                CHECK((creator.history()[0].find("receipt") != nullptr) == (has_arrived || by == By::the_history));
            CHECK(creator.request("listing-save", boats).has("state", "draft"));      // however often
            CHECK(creator.listings().size() == ++listings);
            CHECK(creator.history()[0].at("/receipt/draftNumber")->whole() == 1);
        }
}

TEST_CASE("a change that arrives late is still the same one") {
    Creator creator;
    const auto boats = creator.listing("Paper Boats", creator.new_key());
    support::Asked late;
    creator.service.script("POST /api/marketplace/listing-save", [&](const support::Asked& asked) {
        late = asked;
        return support::Reply{.fault = support::Reply::Fault::hangs_up};
    });
    creator.request("listing-save", boats);
    creator.service.unscript("POST /api/marketplace/listing-save");
    CHECK(creator.request("listing-save", boats).has("state", "draft"));
    // The delayed copy has the same key and content as the repeat, so the service answers it with
    // 200 and the count stays at 1.
    CHECK(creator.service.answer(late).status == 200);
    CHECK(creator.listings().size() == 1);
}

TEST_CASE("killed at any step, a change was never sent, or is found again and made once") {
    int step = 1;
    for (bool was_killed = true; was_killed; ++step) {
        CAPTURE(step);
        // A new Creator for each step, so that no earlier kill counts. Kites is settled first and
        // is the one entry that is there whatever the kill does.
        Creator creator;
        REQUIRE(creator.request("listing-save", creator.listing("Kites", creator.new_key())).has("state", "draft"));
        const auto boats = creator.listing("Paper Boats", creator.new_key());
        was_killed = killed_at(step, [&] { creator.request("listing-save", boats); });
        creator.begin();
        for (auto& item : creator.history())
            CHECK(creator.outcome("retry", *item.find<std::string>("requestKey")) == "confirmed");
        // Killed before the journal had the change, this is 1 and 1; killed later, the retry has
        // made it and this is 2 and 2.
        CHECK(creator.listings().size() == creator.history().size());         // not in the history: never sent
        CHECK(creator.request("listing-save", boats).has("state", "draft"));
        CHECK(creator.listings().size() == 2);
    }
    // The round that was not killed adds one to step as well: 9 here means that step 8 ran to its
    // end after seven kills.
    CHECK(step > 8);                                          // two writes, with the sending between them
}

TEST_CASE("what the service refuses for good is no change any more, and all else stays in doubt") {
    Creator creator;
    struct Case { int status; const char* code; bool stays; };
    // The code decides and not the status alone, for 409 is found on both sides.
    for (auto& [status, code, stays] :
         {Case{422, "listing_invalid", false}, Case{409, "revision_changed", false}, Case{409, "account_changed", true},
          Case{409, "request_changed", true}, Case{500, "broken", true}}) {
        CAPTURE(code);
        const auto boats = creator.listing("Paper Boats", creator.new_key());
        creator.service.script("POST /api/marketplace/listing-save", support::refusal(status, code, "No."));
        CHECK(creator.request("listing-save", boats) == json::Value(code));
        CHECK(creator.history().size() == std::size_t(stays));
        if (!stays) continue;
        // Once it is in doubt, no refusal can tell that it never came true.
        creator.service.script("POST /api/marketplace/listing-save", support::refusal(422, "listing_invalid", "No."));
        CHECK(creator.request("listing-save", boats) == json::Value("listing_invalid"));
        CHECK(creator.outcome("retry", std::get<std::string>(boats.at("requestKey"))) == "listing_invalid");
        // The refusal is passed on to the page, but the entry stays, because the first sending may
        // have come true. It takes a remove to clear it.
        CHECK(creator.history().size() == 1);
        CHECK(creator.outcome("remove", std::get<std::string>(boats.at("requestKey"))) == "removed");
    }
}

TEST_CASE("an answer counts only for its own change") {
    Creator creator;
    const auto boats = creator.listing("Paper Boats", creator.new_key());
    const auto key = std::get<std::string>(boats.at("requestKey"));
    // The first answer has the right action but no hash, the second another action and a wrong
    // hash. A status of 200 settles nothing by itself.
    for (const char* answer : {R"({"action":"listing-save"})", R"({"action":"build-reserve","requestHash":"HASH"})"}) {
        creator.service.script("POST /api/marketplace/listing-save", {200, answer});
        CHECK(creator.request("listing-save", boats) == json::Value("receipt_mismatch"));
    }
    CHECK(creator.history()[0].find("receipt") == nullptr);
    creator.service.unscript("POST /api/marketplace/listing-save");

    auto other = boats;
    other["document"] = json::Object();
    // The hash covers the action and the data, so the same key with an emptied document, or under
    // another action, is not this change.
    CHECK(creator.request("listing-save", other) == json::Value("receipt_mismatch"));
    CHECK(creator.request("listing-archive", boats) == json::Value("receipt_mismatch"));
    CHECK(creator.request("listing-save", boats).has("state", "draft"));
    // The service has lost what it once confirmed.
    creator.service.script("GET /api/marketplace/request", support::refusal(404, "request_unknown", "No."));
    CHECK(creator.request("listing-save", boats) == json::Value("receipt_mismatch"));
    CHECK(creator.outcome("check", key) == "confirmed");
}

TEST_CASE("a change needs its marks, its size and its account") {
    Creator creator;
    // The default hash has the right form, 64 lower-case hex digits, but is not made from the
    // data. The command still takes it further down.
    const auto send = [&](json::Object data, json::Value hash = std::string(64, 'a')) {
        return creator.ask("marketplace_request", {{"action", "wishlist-add"}, {"data", data}, {"requestHash", hash}});
    };
    json::Object data{{"requestKey", creator.new_key()}, {"accountKey", creator.account_key}, {"text", ""}};
    CHECK(send(data, nullptr) == json::Value("invalid_request"));
    CHECK(send(data, std::string(64, 'A')) == json::Value("invalid_request"));
    CHECK(send({{"accountKey", creator.account_key}}) == json::Value("invalid_request"));
    CHECK(send({{"accountKey", creator.account_key}, {"requestKey", "1"}}) == json::Value("invalid_request"));
    CHECK(send({{"requestKey", creator.new_key()}}) == json::Value("account_changed"));
    CHECK(send({{"requestKey", creator.new_key()}, {"accountKey", std::string(32, '0')}}) ==
          json::Value("account_changed"));
    CHECK(creator.service.asked("POST /api/marketplace/").empty());
    CHECK_FALSE(std::filesystem::exists(creator.journal()));

    creator.service.script("POST /api/marketplace/wishlist-add",
                           support::json_reply(json::Object{{"action", "wishlist-add"},
                                                            {"requestHash", std::string(64, 'a')},
                                                            {"state", "Wishlist-Added"}}));
    // With an empty text the data has some size n, and 40,001 - n letters bring it to exactly
    // 40,001 bytes; for n = 150 that is 39,851. One letter less makes 40,000, which is taken.
    data["text"] = std::string(40'001 - json::compact(json::Value(data)).size(), 'x');
    CHECK(send(data) == json::Value("invalid_request"));
    std::get<std::string>(data["text"]).pop_back();
    CHECK(send(data).has("state", "Wishlist-Added"));
    CHECK(*creator.history()[0].at("/receipt/state") == json::Value(nullptr));    // none that is known
}

TEST_CASE("twenty changes may be in doubt, and the last twelve that are settled are remembered") {
    Creator creator;
    const auto add = [&](int number) {
        return creator.request("wishlist-add", {{"requestKey", creator.new_key()}, {"number", number}});
    };
    creator.service.script("POST /api/marketplace/wishlist-add", {.fault = support::Reply::Fault::hangs_up});
    for (int i = 0; i < 20; ++i) add(i);
    CHECK(add(20) == json::Value("recovery_full"));
    // Entry 19 of 20 is the oldest, number 0. Removing it leaves 19 in doubt, so the next refusal
    // is not for want of room.
    const auto first = *creator.history()[19].find<std::string>("requestKey");
    CHECK(creator.outcome("remove", first) == "removed");
    CHECK(add(1) == json::Value("request_pending"));          // it would do the same as one of them

    creator.service.script("POST /api/marketplace/wishlist-add", [](const support::Asked& asked) {
        return support::json_reply(json::Object{{"action", "wishlist-add"},
                                                {"requestHash", sha256_hex("wishlist-add\n" + asked.body)}});
    });
    // Thirteen new numbers, one more than is remembered. Each takes the twentieth place while it
    // is in doubt and gives it back once settled, which leaves 19 + 12 = 31 entries.
    for (int i = 30; i < 43; ++i) add(i);
    const auto history = creator.history();
    CHECK(history.size() == 31);
    CHECK(std::ranges::count_if(history, [](auto& item) { return item.find("receipt"); }) == 12);
    CHECK(history[0].find("receipt"));
}

TEST_CASE("the history refuses what it does not know, and one change at a time is made") {
    Creator creator;
    CHECK(creator.recover("list").has("accountKey", creator.account_key));
    CHECK(creator.recover("list").has("outcome", "listed"));
    CHECK(creator.history().empty());
    CHECK(creator.recover("check") == json::Value("recovery_missing"));
    // The key is looked up before the operation is judged: an unknown operation is missing here,
    // and invalid only once the key exists.
    CHECK(creator.recover("forget", creator.new_key()) == json::Value("recovery_missing"));
    const auto key = creator.new_key();
    creator.request("listing-save", creator.listing("Paper Boats", key));
    CHECK(creator.recover("forget", key) == json::Value("invalid_request"));

    // The remove below asks the service for the account, and a second command during that question
    // finds the history busy.
    creator.service.script("GET /api/marketplace/account", [&](const support::Asked& asked) {
        creator.service.unscript("GET /api/marketplace/account");
        CHECK(creator.recover("list") == json::Value("recovery_busy"));
        return creator.service.answer(asked);
    });
    CHECK(creator.outcome("remove", key) == "removed");
    CHECK(creator.history().empty());
}

TEST_CASE("a journal is sealed for its player and its account, and one that cannot be opened stays") {
    Creator creator;
    const auto key = creator.new_key();
    creator.request("listing-save", creator.listing("Paper Boats", key));
    const auto content = text_in(creator.journal());
    CHECK_FALSE(content.contains("Paper"));
    CHECK(std::filesystem::status(creator.journal().parent_path()).permissions() == std::filesystem::perms::owner_all);

    // The same content under another account's name does not open, though folder and vault are the
    // same.
    const auto other = creator.journal().parent_path() / (std::string(32, '0') + ".json");
    write_text(other, content);
    CHECK_FALSE(*creator.changes->journals.read([](auto& files) { return files.load(std::string(32, '0')); }));
    for (const char* damage : {"", "{}", "\"\"", "\"AAAA\""}) {
        write_text(creator.journal(), damage);
        CHECK(creator.recover("list") == json::Value("local_recovery_unavailable"));
        CHECK(creator.request("listing-save", creator.listing("Kites", creator.new_key())) ==
              json::Value("local_recovery_unavailable"));
        // A damaged journal is left as it was, so a new change is refused too, rather than written
        // over it.
        CHECK(text_in(creator.journal()) == damage);
    }
    std::filesystem::remove(creator.journal());
    // The link leads to this account's own undamaged content, so it is the link itself that is
    // refused.
    std::filesystem::create_symlink(other, creator.journal());
    CHECK(creator.recover("list") == json::Value("local_recovery_unavailable"));
    // One sending in all, from before the damage: without a usable journal nothing is sent.
    CHECK(creator.service.asked("POST /api/marketplace/listing-save").size() == 1);
}
