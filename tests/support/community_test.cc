/*
 * Asks the community service about what people write, send, play and plan, mostly as the
 * launcher's pages would, and checks the answers. `Pages` turns an area, an action and JSON data
 * into one launcher command; `ask` demands a JSON object back, while `text` leaves the answer raw,
 * so that refusals, which begin with "!" or carry a code, can be examined too. Several cases open
 * a second `support::Community` on the folder that the first has used, to see that what was
 * written survives a restart. `ClocksAhead` stands in for waiting where an answer or an event
 * depends on time.
 */
#include "base/base64.h"
#include "base/clock.h"
#include "base/uuid.h"
#include "json/read.h"
#include "support/community.h"
#include "support/pictures.h"
#include "support/player.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <random>

using json::Value;

namespace {

// What the pages ask through the launcher, which passes on only the fields that it knows.
struct Pages : Player {
    std::string text(std::string_view area, std::string_view action, std::string_view data = "{}") {
        return (*this)(fmt::format("{}_request", area), fmt::format(R"({{"action":"{}","data":{}}})", action, data));
    }
    // For answers that must succeed: anything that does not begin with "{" ends the test case,
    // with the area, the action and the answer in the message. A refusal that is expected has to
    // go through `text` instead.
    Value ask(std::string_view area, std::string_view action, std::string_view data = "{}") {
        const auto answer = text(area, action, data);
        INFO(area, " ", action, " ", answer);
        REQUIRE(answer.starts_with("{"));
        return json::read<Value>(answer).value();
    }
};

// `list` is a JSON pointer such as "/item/posts". A list that is absent counts as empty, so a
// check for 0 does not prove that the field is there; a value of another kind throws.
std::size_t count(const Value& answer, std::string_view list) {
    const Value* found = answer.at(list);
    return found ? std::get<json::Array>(*found).size() : 0;
}

// Gives "" both for a missing value and for one that is no string, so comparing with a text that
// is not empty also checks that the field exists.
std::string text_at(const Value& answer, std::string_view pointer) {
    const Value* found = answer.at(pointer);
    const auto* text = found ? std::get_if<std::string>(found) : nullptr;
    return text ? *text : "";
}

// The action by which an area does each step of the test below. An empty string means that the
// area has no such step and the test skips it; `list`, `open`, `write` and `remove` are used
// without asking, so they must be filled in.
struct Area {
    const char *command, *list, *open, *write, *change, *keep, *say, *take_back, *add, *remove, *report;
};

// How `write` and the like are told which verb is meant.
std::string with(std::string_view fields, std::string_view operation) {
    // `fields` has to be empty or end with a comma, because the request key follows it directly:
    // `"id":"x",` with "keep" becomes {"operation":"keep","id":"x","requestKey":"..."}. The key is
    // new on each call, so two calls with the same fields are two requests and not one repeated.
    return fmt::format(R"({{"operation":"{}",{}"requestKey":"{}"}})", operation, fields, Uuid::random().text());
}

}

TEST_CASE("everything that people write is listed, opened, written, changed, kept, answered and removed in one way") {
    Pages pages;
    constexpr Area areas[] = {
        {"forum", "snapshot", "thread", "create", "edit-thread", "subscribe", "reply", "delete-post", "",
         "delete-thread", "report"},
        {"guide", "snapshot", "detail", "publish", "publish", "bookmark-set", "", "", "", "unpublish", "report"},
        {"community_group", "snapshot", "detail", "write", "change", "keep", "say", "take-back", "add", "remove",
         "report"},
        {"creator", "snapshot", "space", "space-create", "space-save", "follow", "update-comment-save",
         "update-comment-remove", "update-publish", "space-archive", "report"},
        {"curator", "snapshot", "space", "page-save", "page-save", "follow", "", "", "recommendation-submit",
         "page-archive", "report"},
        {"support", "snapshot", "thread", "create", "", "", "reply", "", "", "status", ""}};
    for (auto& area : areas) {
        INFO(area.command);
        const bool is_group = std::string_view(area.command) == "community_group";
        // Groups take each change through the one action "write" and read the verb from
        // `operation`. The other areas have the verb as their action and get an empty `operation`.
        // So "reply" in the forum is action "reply", but "say" in a group is action "write" with
        // operation "say".
        const auto change = [&](std::string_view verb, const std::string& fields) {
            return pages.ask(area.command, is_group ? "write" : verb, with(fields, is_group ? verb : ""));
        };
        // Counted before anything is written, since the lists already hold something; the later
        // checks compare with this number instead of a fixed one.
        const auto before = count(pages.ask(area.command, area.list), "/items");
        CHECK(before >= 1);
        const Value made = change(area.write, R"("title":"A title","about":"A line","text":"A text",)");
        const std::string id = text_at(made, "/item/id"), which = fmt::format(R"("id":"{}",)", id);
        CHECK(made.at("/item/mine"));
        const Value all = pages.ask(area.command, area.list);
        CHECK(count(all, "/items") == before + 1);
        // The list carries the short line of an item but not its full text, which is why the
        // absence of "text" is checked along with "about".
        CHECK(std::ranges::any_of(*all.find<json::Array>("items"), [&](const Value& item) {
            return text_at(item, "/id") == id && text_at(item, "/about") == "A line" && !item.find("text");
        }));
        if (*area.change) {
            // What was just made has revision 1, so this change is accepted and moves the revision
            // on. The order matters: the two requests below name revision 1 again and are refused
            // only because this one came first.
            CHECK(text_at(change(area.change, which + R"("revision":1,"text":"Another",)"), "/item/text") == "Another");
            const std::string late = with(which + R"("revision":1,"text":"Late",)", is_group ? "change" : "");
            CHECK(pages.text(area.command, is_group ? "write" : area.change, late).starts_with("!"));
            // Removal with an outdated revision is refused as well, so nobody removes a text whose
            // latest change they have not seen. The removal at the end of the loop names no
            // revision and succeeds.
            const std::string unseen = with(which + R"("revision":1,)", is_group ? "remove" : "");
            CHECK(pages.text(area.command, is_group ? "write" : area.remove, unseen).starts_with("!"));
        }
        if (*area.keep) CHECK(change(area.keep, which + R"("on":true,)").at("/item/count")->whole() == 1);
        if (*area.say) {
            const Value said = change(area.say, which + R"("text":"Hello",)");
            // A new post is appended, so the last one is the one just said. Its id is what the
            // area needs to take it back.
            const Value& post = std::get<json::Array>(*said.at("/item/posts")).back();
            CHECK(text_at(post, "/by") == "Robin Vale");
            if (*area.take_back) {
                const std::string said_id = fmt::format(R"("postId":"{}",)", text_at(post, "/id"));
                CHECK(count(change(area.take_back, which + said_id), "/item/posts") == count(said, "/item/posts") - 1);
            }
        }
        if (*area.add) CHECK(count(change(area.add, which + R"("title":"A part",)"), "/item/items") == 1);
        // A report hides the item from the list of the one who reported it, which brings the count
        // back to `before`. The item itself is still there, as the removal below can still name
        // it.
        if (*area.report) {
            change(area.report, which + R"("reason":"A test",)");
            CHECK(count(pages.ask(area.command, area.list), "/items") == before);
        }
        // A removal answers with "item" present and null, not with the field left out; after it,
        // opening the same id is refused.
        CHECK(*change(area.remove, which).find("item") == Value(nullptr));
        CHECK(pages.text(area.command, area.open, fmt::format(R"({{"id":"{}"}})", id)).starts_with("!"));
    }
}

TEST_CASE("who writes twice by mistake has written once, gets an answer, and finds both after a restart") {
    Pages pages;
    // The request key is fixed here, unlike in `with`, because the same key is what makes the
    // second request a repetition. It gets the first answer again, word for word, and no second
    // thread.
    const std::string question = R"({"title":"Which map?","text":"I cannot choose.","requestKey":"once"})";
    const Value first = pages.ask("forum", "create", question);
    CHECK(pages.ask("forum", "create", question) == first);
    CHECK(count(first, "/item/posts") == 0);
    const std::string id = text_at(first, "/item/id"), which = fmt::format(R"({{"id":"{}"}})", id);

    // The thread has no posts when it is made; with the clocks 21 seconds ahead, one by somebody
    // other than Robin has arrived and is counted as unread.
    const ClocksAhead later(std::chrono::seconds(21));
    CHECK(pages.ask("hub", "snapshot").at("/unread/forums")->whole().value_or(0) >= 1);
    const Value answered = pages.ask("forum", "thread", which);
    REQUIRE(count(answered, "/item/posts") == 1);
    CHECK(text_at(answered, "/item/posts/0/author") != "robin-vale");

    // A second service on the same folder knows only what the first has stored there. It is asked
    // directly, without the launcher, and under the name "forums" where the pages say "forum".
    support::Community again(pages.home / "service");
    const json::Object fields{{"id", id}};
    CHECK(*again.answer("forums", "thread", fields, "")->at("/item/posts") == *answered.at("/item/posts"));
}

TEST_CASE("friends send each other films, until they take them back") {
    Pages pages;
    const Value options = pages.ask("message", "clip-options", R"({"id":"mira-lund"})");
    const std::string film = text_at(options, "/clips/0/id");
    // The recipient doubles as the request key, so sending twice to the same friend repeats one
    // request, while another friend gets a request of their own.
    const auto send = [&](const char* to) {
        return pages.text("message", "send", fmt::format(R"({{"id":"{}","clip":"{}","requestKey":"{}"}})", to, film, to));
    };
    const auto watch = [&](const char* with) { return pages.ask("message", "watch", fmt::format(R"({{"id":"{}"}})", with)); };
    // Asks for the film as a window would, by the private address that holds the session tag of
    // the thread, and only for the head of the reply, since the status is all that the checks
    // need.
    const auto film_of = [&](const Value& thread, std::string_view clip, const char* window = "friends-chat") {
        return pages.launcher->look(fmt::format(
            R"("scheme":"raradu-private","window":"{}","method":"HEAD","headers":{{}},"address":"{}")", window,
            fmt::format("raradu-private://localhost/{}/{}/{}/message-clip/full",
                        text_at(thread, "/nativeContext/sessionTag"), std::string(32, 'a'), clip)));
    };
    CHECK(send("mira-lund") == send("mira-lund"));            // the answer was lost, and it was sent once more
    CHECK(send("omar-said").contains("clip_refused"));
    CHECK_FALSE(watch("tomas-reyes").at("/thread/posts/0/clip"));

    const Value thread = watch("mira-lund");
    // Three posts, although the film was sent twice: the repeated request has added nothing. Post
    // 1 has Mira's film and post 2 the one sent above.
    REQUIRE(count(thread, "/thread/posts") == 3);
    const std::string clip = text_at(thread, "/thread/posts/2/clip/id");
    for (auto* one : {"/thread/posts/1/clip/id", "/thread/posts/2/clip/id"})
        CHECK(film_of(thread, text_at(thread, one)).contains("\"status\":200"));
    const auto take_back = [&](std::string_view one) {
        return pages.text("message", "remove-clip", fmt::format(R"({{"id":"mira-lund","clip":"{}"}})", one));
    };
    CHECK(take_back(text_at(thread, "/thread/posts/1/clip/id")).contains("not_found"));           // it is Mira's
    // Taking back is repeatable: the second request finds the film gone already and still gets the
    // same state instead of an error.
    CHECK(take_back(clip).contains(R"("state":"gone")"));
    CHECK(take_back(clip).contains(R"("state":"gone")"));
    CHECK(film_of(thread, clip).contains("\"status\":404"));
    pages.ask("friend", "block", R"({"handle":"mira-lund"})");
    CHECK_FALSE(watch("mira-lund").find("nativeContext"));
    // This uses the thread as it was read before the block, with its old session tag, and a film
    // that nobody has taken back. Only the block can account for the 404, so a window that still
    // shows the old thread loses the film too.
    CHECK(film_of(thread, text_at(thread, "/thread/posts/1/clip/id")).contains("\"status\":404"));
}

TEST_CASE("people have a picture, a few games, a guestbook and what they wrote") {
    Pages pages;
    CHECK(pages.ask("hub", "profile").at("/item/unread"));    // once
    CHECK_FALSE(pages.ask("hub", "profile").at("/item/unread"));
    const auto shown = [&](std::string_view handle) {
        return pages.text("hub", "avatar", fmt::format(R"({{"handle":"{}"}})", handle));
    };
    CHECK(shown("robin-vale").contains(R"("code":"not_found")"));
    // A handle that reads like a path gets the same answer as somebody without a picture.
    CHECK(shown("../../service").contains(R"("code":"not_found")"));
    images::Image noise = plain_picture(500, 400);            // nothing takes more room, and the launcher takes 64 KB
    // Without a seed of its own the generator starts from its default, so each run makes the same
    // noise and the same size of picture.
    std::minstd_rand random;
    for (auto& part : noise.pixels) part = std::uint8_t(random() >> 8);
    // Only the field, without braces, so that it can stand alone or be joined with other fields in
    // the uploads below.
    const std::string image =
        fmt::format(R"("image":"data:image/png;base64,{}")", base64(images::encode_png(noise).value()));
    CHECK(text_at(pages.ask("hub", "avatar", "{" + image + "}"), "/item/id") == "robin-vale");
    // The picture went in as PNG and comes out as WebP, so what is handed out is a new encoding
    // and not the bytes that were sent.
    CHECK(shown("robin-vale").contains("data:image/webp;base64,"));
    // Four base64 characters carry three bytes, fewer than the eight of the PNG signature, so the
    // data cannot be the picture that its type claims.
    CHECK(pages.text("hub", "avatar", R"({"image":"data:image/png;base64,AAAA"})").starts_with("!"));
    pages.ask("hub", "avatar", R"({"remove":true})");
    CHECK(shown("robin-vale").starts_with("!"));

    const Value own = pages.ask("hub", "showcase", R"({"revision":1,"games":["angband","unciv"]})");
    CHECK(text_at(own, "/item/games/1") == "unciv");
    // The showcase was at revision 1 until the write above; naming 1 once more is a conflict,
    // whatever the games are.
    CHECK(pages.text("hub", "showcase", R"({"revision":1,"games":[]})").contains("revision_conflict"));
    const Value ada = pages.ask("hub", "guestbook", with(R"("id":"ada-finch","text":"Thank you!",)", "say"));
    CHECK(count(ada, "/item/items") >= 3);
    CHECK(text_at(std::get<json::Array>(*ada.at("/item/posts")).back(), "/text") == "Thank you!");
    // The answer to the guestbook entry is the same item that the profile shows when it is opened
    // afterwards, so a page may use either.
    CHECK(*pages.ask("hub", "profile", R"({"handle":"ada-finch"})").find("item") == *ada.find("item"));

    const Value space = pages.ask("creator", "space-create", with(R"("title":"Mine","about":"Small",)", ""));
    const std::string logo = fmt::format(R"("id":"{}","kind":"banner")", text_at(space, "/item/id"));
    pages.ask("creator", "media-upload", "{" + logo + "," + image + "}");
    CHECK(pages.text("creator", "media", "{" + logo + "}").contains("data:image/webp;base64,"));
    // The image is the one that was accepted for Robin's own space, so the refusal is about the
    // space and not about the picture.
    const std::string others = R"({"kind":"logo","id":"0b7f6c1e-3a52-4d8f-9c64-1f2e5a7b9d41",)";
    CHECK(pages.text("creator", "media-upload", others + image + "}").contains(R"("code":"forbidden")"));
}

TEST_CASE("each session in which a game is played finds one card") {
    TemporaryFolder folder;
    support::Community community(folder.path);
    // Gives the card, or null when this session has had one already or is empty. The field is
    // there in both cases.
    const auto drop = [&](const char* session) {
        const json::Object data{{"gameId", "angband"}, {"playSessionId", session}};
        return *community.answer("collectibles", "drop", data, "")->find("card");
    };
    CHECK(text_at(drop("one"), "/projectId") == "angband");
    CHECK(drop("one") == Value(nullptr));
    CHECK(text_at(drop("two"), "/title") != "");
    CHECK(drop("") == Value(nullptr));                        // nothing is played
    // Four drops were asked for, but only "one" and "two" gave a card, so the restarted service
    // must list two.
    support::Community again(folder.path);
    CHECK(count(*again.answer("collectibles", "snapshot", json::Object(), ""), "/cards") == 2);
}

TEST_CASE("what the player takes part in stands in the calendar among the releases") {
    Pages pages;
    const auto entries = [&](std::string_view data = "{}") {
        return count(pages.ask("release_calendar", "read", data), "/items");
    };
    const auto before = entries();
    CHECK(before == 7);                                       // six releases, and the evening of a group
    const std::string weekly = R"("id":"0b7f6c1e-3a52-4d8f-9c64-1f2e5a7b9d31","on":true,)";
    const Value group = pages.ask("community_group", "write", with(weekly, "keep"));
    const std::string event = text_at(group, "/item/items/0/id");
    pages.ask("community_group", "write", with(weekly + fmt::format(R"("itemId":"{}",)", event), "keep"));
    const Value tests = pages.ask("playtest", "directory");
    const std::string test = text_at(tests, "/items/0/id");
    pages.ask("playtest", "write", with(fmt::format(R"("id":"{}",)", test), "keep"));
    CHECK(text_at(pages.ask("playtest", "game", fmt::format(R"({{"campaignId":"{}"}})", test)), "/item/id") == test);
    // Three things were kept, the group, its event and the playtest, and the calendar grows by two
    // entries, from seven to nine.
    CHECK(entries() == before + 2);
    CHECK(entries(R"({"projectId":"openttd"})") == 2);
    // The id of the event, not of the group, is enough to open the item that it belongs to.
    const Value found = pages.ask("community_group", "detail", fmt::format(R"({{"id":"{}"}})", event));
    CHECK(text_at(found, "/item/title") == "Weekly co-op");
    CHECK(found.at("/item/items/0/kept"));

    // The clocks move 17 days before the new service is made, so it starts at the later time. The
    // kept event must still be listed under the same id.
    const ClocksAhead weeks_later(std::chrono::hours(24 * 17));
    support::Community again(pages.home / "service");
    const Value later = again.answer("release-calendar", "read", json::Object(), "").value();
    const auto is_event = [&](const Value& item) { return text_at(item, "/id") == event; };
    CHECK(std::ranges::any_of(*later.find<json::Array>("items"), is_event));
}

TEST_CASE("a long list comes in pieces, and each piece says what asks for the next") {
    Pages pages;
    for (int i = 0; i < 60; ++i)
        pages.ask("guide", "publish", with(fmt::format(R"("title":"Chapter {}","text":"More",)", i), ""));
    const Value first = pages.ask("guide", "snapshot", R"({"q":"chapter"})");
    CHECK(count(first, "/items") == 50);
    // "more" holds the fields that ask for the next piece but not the search, so "q" has to be put
    // in again. Of the 60 chapters the first piece gives 50 and the second 10, and as nothing is
    // left then, "more" is missing.
    json::Object rest = std::get<json::Object>(*first.find("more"));
    rest["q"] = "chapter";
    const Value second = pages.ask("guide", "snapshot", json::compact(Value(rest)));
    CHECK(count(second, "/items") == 10);
    CHECK_FALSE(second.find("more"));
}
