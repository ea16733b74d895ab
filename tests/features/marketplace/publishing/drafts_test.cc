/*
 * Checks how the text of an open listing editor is kept on this computer, when it is offered again
 * and who may write it. `Writer` opens an editor through the context command, which gives it a
 * lease, and each save or removal of a draft must show that lease. A sent change can carry its
 * draft along, so the text moves from the drafts to the pending change and comes back if the
 * service refuses it.
 */
#include "creator.h"

namespace {

const std::string space = support::own_space.id;

// Somebody with an editor open.
struct Writer : Creator {
    std::string lease;
    // Replaces `lease` each time, with an empty one when the answer is a refusal or has no local
    // part.
    json::Value open(std::optional<std::string> listing_id = {}) {
        json::Object arguments{{"accountKey", account_key}, {"spaceId", space}};
        if (listing_id) arguments["listingId"] = *listing_id;
        auto context = ask("marketplace_editor_context", std::move(arguments));
        const auto* id = context.at("/local/lease");
        lease = id ? std::get<std::string>(*id) : "";
        return context;
    }
    // What the editor says of this computer.
    std::string state(std::optional<std::string> listing_id = {}) {
        // This opens the editor again, so the lease from before is gone afterwards. A refusal
        // gives its code, and an answer without a local part counts as closed.
        const auto context = open(std::move(listing_id));
        if (std::holds_alternative<std::string>(context)) return std::get<std::string>(context);
        const auto* state = context.at("/local/state");
        return state ? std::get<std::string>(*state) : "closed";
    }
    static json::Object snapshot(std::string_view title) {
        // The base is what the editing started from: an empty form at revision 1 of owner and
        // space. It names no revision of a listing, which suits a new one only.
        return {{"base", json::Object{{"ownershipRevision", 1}, {"spaceRevision", 1}, {"form", form("")}}},
                {"form", form(title)}};
    }
    json::Value keep(json::Value draft) {
        return ask("marketplace_edit_local", {{"lease", lease}, {"operation", "save"}, {"snapshot", std::move(draft)}});
    }
    json::Value drop() { return ask("marketplace_edit_local", {{"lease", lease}, {"operation", "remove"}}); }
    json::Value send(std::string_view title, const std::string& key) {
        return request("listing-save", listing(title, key),
                       json::Object{{"lease", lease}, {"snapshot", snapshot(title)}});
    }
    // Opens the editor for a new listing, with a new lease. Empty can mean no draft, an empty
    // title or a refusal.
    std::string kept_title() {
        const auto context = open();
        const auto* title = context.at("/local/snapshot/form/document/title");
        return title ? std::get<std::string>(*title) : "";
    }
};

}

TEST_CASE("a listing's text is there again after a restart, until the service has it") {
    Writer writer;
    const auto fresh = writer.open();
    CHECK(*fresh.find("item") == json::Value(nullptr));
    CHECK(fresh.at("/local")->has("state", "ready"));
    CHECK(fresh.at("/local/snapshot") == nullptr);
    CHECK(writer.keep(writer.snapshot("Paper")).whole("savedAt").value_or(0) > 0);
    CHECK(writer.keep(writer.snapshot("Paper Boats")).whole("savedAt").value_or(0) > 0);
    writer.begin();
    CHECK(writer.kept_title() == "Paper Boats");

    // While nobody knows if it has arrived, it is neither offered nor lost.
    const auto key = writer.new_key();
    writer.lose_answer("listing-save", Creator::Arrives::no);
    writer.send("Paper Boats", key);
    CHECK(writer.state() == "pending");
    // The lease is fresh from the line before, so it is the pending change that refuses this text.
    CHECK(writer.keep(writer.snapshot("Kites")) == json::Value("draft_save_pending"));
    CHECK(writer.outcome("retry", key) == "confirmed");
    CHECK(writer.kept_title().empty());
    CHECK(writer.listings().size() == 1);

    writer.service.script("POST /api/marketplace/listing-save", support::refusal(422, "listing_invalid", "No."));
    // Kites was never kept by a save of its own; the text that is found afterwards came along with
    // this request.
    CHECK(writer.send("Kites", writer.new_key()) == json::Value("listing_invalid"));
    CHECK(writer.kept_title() == "Kites");                    // a refused text goes back to the drafts
    CHECK(*writer.drop().find("savedAt") == json::Value(nullptr));
    CHECK(writer.kept_title().empty());
}

TEST_CASE("a text is kept for whoever may write the listing, and only while the editor is open") {
    Writer writer;
    const json::Value refused("draft_access_changed"), draft(writer.snapshot("Paper Boats"));
    writer.open();
    const std::string first = writer.lease;
    writer.open();
    // Puts the first lease back into the writer and hands out the second, so that both can be
    // tried in turn.
    const std::string second = std::exchange(writer.lease, first);
    CHECK(writer.keep(draft) == refused);                     // another editor was opened
    writer.lease = second;
    CHECK(writer.keep(draft).find("savedAt"));

    const auto saved = writer.request("listing-save", writer.listing("Kites", writer.new_key()));
    const auto listing = *saved.find<std::string>("listingId");
    CHECK(writer.state(listing) == "ready");
    CHECK(writer.keep(draft) == json::Value("invalid_local_draft"));          // which revision of the listing?
    auto known = writer.snapshot("Kites");
    // A draft for a listing that exists must say which of its revisions it was begun from.
    std::get<json::Object>(known["base"])["revision"] = 1;
    CHECK(writer.keep(known).find("savedAt"));

    const std::string workspace = "GET /api/marketplace/workspace";
    // Alters one answer of the service and then takes itself away. The search text must be there,
    // or a change in the service's wording would leave the answer as it was and test nothing. Only
    // its first occurrence is replaced.
    const auto answer_with = [&](std::string from, std::string to) {
        writer.service.unscript(workspace);
        writer.service.script(workspace, [&writer, workspace, from, to](const support::Asked& asked) {
            writer.service.unscript(workspace);
            auto reply = writer.service.answer(asked);
            REQUIRE(reply.body.contains(from));
            reply.body.replace(reply.body.find(from), from.size(), to);
            return reply;
        });
    };
    answer_with(R"("ownershipRevision":1)", R"("ownershipRevision":2)");
    CHECK(writer.state() == "ownership-changed");             // the text of the owner before is not shown
    answer_with(R"("moderationHold":false)", R"("moderationHold":true)");
    CHECK(writer.state() == "closed");
    // Without the member the editor is closed as well: a hold that is not mentioned does not count
    // as none.
    answer_with(R"("moderationHold":false,)", "");
    CHECK(writer.state() == "closed");
    answer_with(R"("ownershipRevision":1)", R"("ownershipRevision":-1)");
    CHECK(writer.state() == "draft_access_changed");
    answer_with(R"("needsCommunityGrant":false)", R"("needsCommunityGrant":true)");
    CHECK(writer.state() == "account_changed");
    // The id is the one asked for, but the space is not, and that alone refuses the editor.
    const json::Object elsewhere{{"id", listing}, {"spaceId", "x"}};
    writer.service.script("GET /api/marketplace/listing",
                          support::json_reply(json::Object{{"accountKey", writer.account_key},
                                                           {"connected", true},
                                                           {"needsCommunityGrant", false},
                                                           {"listing", elsewhere}}));
    CHECK(writer.state(listing) == "draft_access_changed");

    writer.open();
    // The lease is from the line before and the account key is unchanged; the new identity alone
    // ends it.
    writer.sign_in_as_another();
    CHECK(writer.keep(draft) == refused);
}

TEST_CASE("an editor that opens while another is asked for takes its place") {
    Writer writer;
    const std::string workspace = "GET /api/marketplace/workspace";
    writer.service.script(workspace, [&](const support::Asked& asked) {
        // Must come first, for the inner opening asks for the workspace too and would otherwise
        // end up here again.
        writer.service.unscript(workspace);
        CHECK(writer.state() == "ready");
        return writer.service.answer(asked);
    });
    // Asked directly and not through `open`, which would empty the lease that the inner opening
    // has just left in the writer, and the save below needs it.
    const auto context =
        writer.ask("marketplace_editor_context", {{"accountKey", writer.account_key}, {"spaceId", space}});
    CHECK(context == json::Value("The listing access check was replaced. Check access again."));
    CHECK(writer.keep(writer.snapshot("Paper Boats")).find("savedAt"));
}

TEST_CASE("a text is kept while the service is away, also after a save and another look at the listing") {
    Writer writer;
    writer.open();
    // Set aside because the failed opening further down empties it in the writer. The lease itself
    // still holds after that failure.
    const std::string lease = writer.lease;
    const std::string_view requests[] = {"GET /api/marketplace/account", "GET /api/marketplace/workspace"};
    for (const auto request : requests)
        writer.service.script(std::string(request), support::refusal(503, "away", "The service is away."));
    CHECK(writer.send("Paper Boats", writer.new_key()) == json::Value("away"));
    CHECK(writer.state() == "away");
    writer.lease = lease;
    CHECK(writer.keep(writer.snapshot("Paper Barges")).find("savedAt"));

    for (const auto request : requests) writer.service.unscript(std::string(request));
    CHECK(writer.kept_title() == "Paper Barges");
}

TEST_CASE("only whole drafts of a fitting size are kept, twelve for each account") {
    Writer writer;
    writer.open();
    const json::Value invalid("invalid_local_draft");
    const auto with = [&](const char* part, const char* member, json::Value value) {
        auto draft = writer.snapshot("Paper Boats");
        auto& form = std::get<json::Object>(draft["form"]);
        std::get<json::Object>(form[part])[member] = std::move(value);
        return json::Value(draft);
    };
    CHECK(writer.keep(with("document", "platforms", json::Array{1})) == invalid);
    CHECK(writer.keep(with("document", "compatibility", json::Array{json::Object{{"projectId", "x"}}})) == invalid);
    CHECK(writer.keep(with("evidence", "links", nullptr)) == invalid);
    CHECK(writer.keep(json::Object{{"form", writer.form("")}}) == invalid);
    // The size with an empty description is taken off, so the drafts come to 100,001 and 100,000
    // bytes, and the second just fits.
    const auto size = json::compact(with("document", "description", "")).size();
    CHECK(writer.keep(with("document", "description", std::string(100'001 - size, 'x'))) == invalid);
    CHECK(writer.keep(with("document", "description", std::string(100'000 - size, 'x'))).find("savedAt"));
    CHECK(writer.ask("marketplace_edit_local", {{"lease", writer.lease}, {"operation", "save"}}) == invalid);

    // Reads the journal as it is on disk, so that drafts can be added without opening an editor
    // for each.
    auto journal = writer.changes->journals.read([&](auto& files) { return files.load(writer.account_key); })->value();
    const auto keep_all = [&] {
        REQUIRE(*writer.changes->journals.read([&](auto& files) { return files.save(writer.account_key, journal); }));
    };
    // Eleven copies join the one draft that is there. Each gets a listing of its own, since a
    // draft is told apart by its target.
    while (journal.drafts.size() < 12) {
        journal.drafts.push_back(journal.drafts[0]);
        journal.drafts.back().target.listing_id = writer.new_key();
    }
    keep_all();
    CHECK(writer.keep(writer.snapshot("Boats")).find("savedAt"));              // in the old one's place
    // The only draft for a new listing now belongs to a listing as well, so the next save would
    // need a thirteenth place.
    journal.drafts[0].target.listing_id = writer.new_key();
    keep_all();
    CHECK(writer.keep(writer.snapshot("Boats")) == json::Value("local_drafts_full"));
    CHECK(writer.send("Boats", writer.new_key()).has("state", "draft"));      // it is sent without a copy
}
