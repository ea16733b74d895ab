/*
 * Sends page requests such as "hub_request" through a profile's states and compares the text that
 * comes back, with a local service playing the community service. Cases built on Pages script the
 * service's replies by method and path, then change the core's account, identity or running games
 * between requests or while one is on its way. An answer that starts with "! " is a refusal or a
 * failure; other answers are the JSON a page receives. The service also records what it was asked,
 * which shows whether a request was settled locally and what was removed from its data. Statements
 * within a case build on one another, so their order matters.
 */
#include "account/account.h"
#include "launch/state.h"
#include "library/document.h"
#include "marketplace/publishing/changes.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/player.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using support::Asked, support::LocalService, support::Reply;

namespace {

// The pages of a player who is signed in and online, with the community service at hand.
struct Pages : Profile {
    // Members are initialised in the order of declaration: the client and the account both take
    // the service's endpoints, so the service has to come before them.
    LocalService service{{folder.path}};
    net::Client client{service.endpoints()};
    account::Connection connection;
    account::Account account{store, connection, service.endpoints(),
                             {folder.path, platform::Vault(folder / "key")}, [](auto...) {}};
    publishing::Changes changes{folder.path, platform::Vault(folder / "key")};
    Core* core;                                               // nothing else uses it while a test changes it

    // The lock is a temporary that ends with this initialiser, so later use of the pointer is not
    // covered by it and rests on the rule noted at the field.
    Pages() : core(&**store.lock()) {
        states.add(client, account, changes);
        set_offline(false);
    }
    // Area "hub" and action "snapshot" become the request "hub_request" with
    // {"action":"snapshot","data":{}}. The data is pasted in as it stands, so it has to be JSON
    // already.
    std::string operator()(std::string_view area, std::string_view action, std::string_view data = "{}") {
        return ask(states, std::string(area) + "_request", fmt::format(R"({{"action":"{}","data":{}}})", action, data));
    }
    // Makes a game count as running by tracking a real process, because the checks on sharing look
    // at its pid and at whether it has exited. The start time 1000, the account key of 32 "b" and
    // the session id are repeated literally in the cases below and have to change together with
    // them.
    void play(const char* game) {
        auto process = platform::Process::start({.program = "sleep", .arguments = {"60"}}).value();
        launch::TrackedGame tracked{.process = std::move(process), .started_at = 1'000};
        tracked.account = {std::string(32, 'b'), *Uuid::parse("6f9619ff-8b86-4011-b42d-00c04fc964ff")};
        core->launch->games.insert_or_assign(game, std::move(tracked));
    }
    // Without this a "sleep" could outlive its test by up to a minute. The body runs before any
    // member is destroyed, so the core is still there to be read.
    ~Pages() { for (auto& [id, game] : core->launch->games) game.process.stop(); }
};

// The context expected for the account that the profile signs in with; it matches as long as that
// account's token is 64 times "a".
const std::string tag = R"({"sessionTag":")" + account::session_tag(std::string(64, 'a')) + "\"}";

}

TEST_CASE("pages ask the community service online only, signed in or not") {
    Pages pages;
    pages.set_offline(true);
    // These thirteen areas share one refusal while offline, given before the action matters:
    // "notifications" is sent to all of them alike.
    for (auto* area : {"community_group", "creator", "curator", "forum", "friend", "guide", "hub", "message",
                       "overlay_notes", "playtest", "project_media", "release_calendar", "support"})
        CHECK(pages(area, "notifications") == "! Turn off offline mode in Settings to use community features.");
    // Collectibles answer offline in their own way: a snapshot is a normal answer that says
    // disconnected, while an action such as "craft" fails with its own advice.
    CHECK(pages("collectible", "snapshot") == R"({"connected":false})");
    CHECK(pages("collectible", "craft") == "! Enable online features in Settings to use cloud cards and trading.");

    pages.set_offline(false);
    // Online but without an account, which has to be told apart from offline: the collectible
    // "craft" now asks for an account instead of for online features.
    pages.core->sessions->account.reset();
    CHECK(pages("support", "notifications") == R"({"status":"disconnected"})");
    CHECK(pages("friend", "presence") == R"({"enabled":false})");
    CHECK(pages("collectible", "snapshot") == R"({"connected":false})");
    CHECK(pages("collectible", "craft") == "! Connect your collection account first.");
    // Everything so far was settled locally. This also makes the forum request below the first
    // entry in the list.
    CHECK(pages.service.asked().empty());
    // Forum snapshots are open to readers without an account, so this one does go out, and without
    // a session header.
    pages.service.script("GET /api/forums/snapshot", {200, "[]"});
    CHECK(pages("forum", "snapshot") == "[]");
    CHECK(pages.service.asked()[0].header("x-quellspire-session").empty());
}

TEST_CASE("an answer is dropped when another account took over while it was on its way") {
    Pages pages;
    for (auto& [area, path, advice] : {
             std::tuple{"hub", "GET /api/hub/snapshot", "Reopen this community view"},
             std::tuple{"creator", "GET /api/creators/snapshot", "Check the original Creator result"},
             std::tuple{"project_media", "GET /api/project-media/account", "Review this media again."}}) {
        // The handler runs while the page's request is waiting, so the identity is one higher when
        // the reply arrives than when the request left. The reply itself is a plain 200, which
        // leaves the changed identity as the cause of the error.
        pages.service.script(path, [&](const Asked&) {
            (*pages.store.lock())->sessions->identity++;
            return Reply{200, "{}"};
        });
        // The action is what follows the last slash: "GET /api/project-media/account" gives
        // "account".
        const auto answer = pages(area, std::string_view(path).substr(std::string_view(path).rfind('/') + 1));
        CHECK(answer.starts_with(R"(! {"code":"account_changed",)"));
        CHECK(answer.contains(std::string("The connected account changed. ") + advice));
    }
    // Going offline during the request discards a good reply as well, with the message for offline
    // mode rather than the one for a changed account.
    pages.service.script("GET /api/hub/snapshot", [&](const Asked&) {
        pages.set_offline(true);
        return Reply{200, "{}"};
    });
    CHECK(pages("hub", "snapshot") == "! Turn off offline mode in Settings to use community features.");
}

TEST_CASE("pages learn by a tag which session some answers belong to, never the session itself") {
    Pages pages;
    // The reply is what the service sends, and the answer is what a signed-in page gets for it.
    struct Case { const char *area, *path, *reply; std::string answer; };
    // A tagged answer gets "nativeContext" set by the launcher, so a value sent by the service,
    // such as 2, is overwritten. For featured media null counts as an empty object, while a list
    // is an error. A message thread is tagged when "clipSharingEnabled" is the boolean true, not
    // the text "true", and a lookup is not tagged even then.
    for (auto& [area, path, reply, answer] : {
        Case{"hub", "hub/profile-videos", R"({"a":1,"nativeContext":2})", R"({"a":1,"nativeContext":)" + tag + "}"},
        Case{"hub", "hub/featured-media", "null", R"({"nativeContext":)" + tag + "}"},
        Case{"hub", "hub/featured-media", "[]", "! The community connection was interrupted."},
        Case{"hub", "hub/snapshot", "{}", "{}"},
        Case{"message", "messages/thread", R"({"clipSharingEnabled":true})",
             R"({"clipSharingEnabled":true,"nativeContext":)" + tag + "}"},
        Case{"message", "messages/thread", R"({"clipSharingEnabled":"true"})", R"({"clipSharingEnabled":"true"})"},
        Case{"message", "messages/lookup", R"({"clipSharingEnabled":true})", R"({"clipSharingEnabled":true})"},
        Case{"project_media", "project-media/account", R"({"connected":true})",
             R"({"connected":true,"nativeContext":)" + tag + "}"},
        Case{"project_media", "project-media/account", R"(["connected"])", R"(["connected"])"}}) {
        pages.service.script(std::string("GET /api/") + path, {200, reply});
        // Here the action follows the first slash, as these paths come without "GET /api/":
        // "hub/profile-videos" gives "profile-videos".
        const auto action = std::string_view(path).substr(std::string_view(path).find('/') + 1);
        CHECK(pages(area, action) == answer);
        // The same request is repeated without an account, which is put back at the end of the
        // round for the next case.
        const auto account = std::exchange(pages.core->sessions->account, std::nullopt);
        // Signed out, replies pass through untouched, even the list that was an error before,
        // except for project media that says it is connected: that gets a null context. The
        // string_view makes this compare text; two char pointers would compare addresses.
        const bool says_so = reply == std::string_view(R"({"connected":true})");
        CHECK(pages(area, action) == (says_so ? R"({"connected":true,"nativeContext":null})" : reply));
        pages.core->sessions->account = account;
    }
    // "connected" is 1 here and not true, so no tag is given, yet the service's own 2 is still
    // replaced, by null.
    pages.service.script("GET /api/project-media/account", {200, R"({"connected":1,"nativeContext":2})"});
    CHECK(pages("project_media", "account") == R"({"connected":1,"nativeContext":null})");
    const std::string renewed(64, 'c');
    // Only the token changes while the request is under way, not the identity, so the answer is
    // kept. Its tag comes from the token held when the reply arrives, not from the one that was
    // sent.
    pages.service.script("GET /api/hub/featured-media", [&](const Asked&) {
        pages.core->sessions->account->token = renewed;
        return Reply{200, "{}"};
    });
    CHECK(pages("hub", "featured-media").contains(account::session_tag(renewed)));
    // An "operation" member, even a null one, turns the request into a POST, whose answer is not
    // tagged. The GET reply scripted earlier for this path would have had "a" in it.
    pages.service.script("POST /api/hub/profile-videos", {200, "{}"});
    CHECK(pages("hub", "profile-videos", R"({"operation":null})") == "{}");
}

TEST_CASE("friends see only a game that runs, as the launcher started it") {
    Pages pages;
    pages.service.script("POST /api/friends/presence-game", {200, "{}"});
    // The game is pasted in as raw JSON, so that a number can be tried too; the rest has to begin
    // with a comma.
    auto share = [&](std::string game, std::string rest = "") {
        return pages("friend", "presence-game", R"({"gameId":)" + game + rest + "}");
    };
    const auto id = R"("angband")";
    CHECK(share("7") == "! Choose a running game.");
    CHECK(pages("friend", "presence-game", "null") == "! Choose a running game.");
    CHECK(share(R"("unheard-of")") == "! Choose a running catalogue game.");
    CHECK(share(R"("retroarch")") == "! Choose a running catalogue game.");
    // A game the catalogue knows passes the first two checks and fails because nothing is tracked
    // for it yet.
    CHECK(share(id) == "! This game session ended.");
    pages.play("angband");
    // A reference into the tracked game, so that stopping this process further down is seen by the
    // requests.
    auto& process = pages.core->launch->games.find("angband")->second.process;
    const auto pid = process.id().pid;
    // Pid and start time both have to match, as whole numbers: the start time is missing, the pid
    // is a fraction, the pid is text, and the start is 1001 instead of 1000. The pattern is picked
    // at run time, hence fmt::runtime.
    for (auto* wrong : {R"(,"pid":{})", R"(,"pid":{}.0,"startedAt":1000)", R"(,"pid":"{}","startedAt":1000)",
                        R"(,"pid":{},"startedAt":1001)"})
        CHECK(share(id, fmt::format(fmt::runtime(wrong), pid)) == "! This session cannot share game status.");
    CHECK(pages.service.asked().empty());

    // Pid and start time prove the session to the launcher and are taken out before sending, while
    // the note goes along. "Stop" with a capital is not the stop operation, so this still counts
    // as sharing and needs the proof.
    const auto right = fmt::format(R"(,"pid":{},"startedAt":1000,"note":"hi","operation":"Stop")", pid);
    CHECK(share(id, right) == "{}");
    CHECK(pages.service.asked().back().body == R"({"gameId":"angband","note":"hi","operation":"Stop"})");
    // Stopping may return before the exit is known, so this waits for the exit code. The data that
    // was accepted a moment ago is then refused.
    for (process.stop(); !process.exit_code();) std::this_thread::yield();
    CHECK(share(id, right) == "! This session cannot share game status.");
    // Lower-case "stop" needs no running game, so that a status can be withdrawn after the game
    // has ended. Its data is passed on unchanged, pid included.
    CHECK(pages("friend", "presence-game", R"({"operation":"stop","pid":1})") == "{}");
    CHECK(pages.service.asked().back().body == R"({"operation":"stop","pid":1})");
}

TEST_CASE("cards drop for the session that is really played, and are claimed for one that was") {
    Pages pages;
    // The same account key and session id that play() puts on the tracked game.
    const std::string key(32, 'b'), session = "6f9619ff-8b86-4011-b42d-00c04fc964ff";
    // Gives the body that reached the service if the request went through, and otherwise the
    // refusal, so one comparison covers both outcomes.
    auto sent = [&](std::string_view action, std::string data) {
        pages.service.script(fmt::format("POST /api/collectibles/{}", action), {200, "{}"});
        const auto answer = pages("collectible", action, data);
        return answer == "{}" ? pages.service.asked().back().body : answer;
    };
    const auto changed = R"(! {"code":"account_changed","message":"The connected account changed. Reopen)";
    // Nothing is running, so the session id that the page made up is removed and the drop is sent
    // for the game alone.
    CHECK(sent("drop", R"({"gameId":"angband","playSessionId":"mine"})") == R"({"gameId":"angband"})");
    pages.play("angband");
    // With the game running, the account key and session id come from the tracked game; the page's
    // "mine" is replaced.
    CHECK(sent("drop", R"({"gameId":"angband","playSessionId":"mine"})") ==
          fmt::format(R"({{"accountKey":"{}","gameId":"angband","playSessionId":"{}"}})", key, session));
    CHECK(sent("drop", R"({"accountKey":"x"})").starts_with(changed));
    CHECK(sent("drop", "[]") == "! Choose a supported game series.");

    auto claim = [&](std::string account, std::string id) {
        constexpr const char* data = R"({{"accountKey":"{}","gameId":"angband","playSessionId":"{}"}})";
        return sent("session-claims", fmt::format(data, account, id));
    };
    // The game is running under this very session, but a claim looks in the recorded history,
    // which is still empty.
    CHECK(claim(key, session) == "! Open a completed session from your library history.");
    // An end time is set, which makes this a completed session. Its id is the one claimed, so the
    // claim refused above now goes through.
    const preferences::PlaySession played{.started_at = 1, .ended_at = 2, .play_session_id = Uuid::parse(session)};
    REQUIRE(pages.core->preferences->change([&](auto& next) { next.activity["angband"].sessions = {played}; }));
    CHECK(claim(key, session).contains(session));
    CHECK(claim(key, "") == "! Open a completed session from your library history.");
    CHECK(claim("x", session).starts_with(changed));

    CHECK(sent("connect", "{}") == "! Sign in with your browser from your Tolvu account.");
    // Observations supplied by the page are dropped, and an empty list is sent in their place.
    CHECK(sent("progress-sync", R"({"observations":["mine"]})") == R"({"observations":[]})");
    CHECK(sent("progress", "{}") == "! Achievements unlock from game progress. Manual claims are no longer accepted.");
    // Action names are compared with their case: "Craft" is not "craft", even though the helper
    // has scripted a reply for it.
    CHECK(sent("Craft", "{}") == "! Unknown collection action.");
}

TEST_CASE("a session that the collection service no longer knows ends here too") {
    Pages pages;
    const Reply expired{401, R"({"code":"session_expired","error":"Sign in again."})"};
    pages.service.script("GET /api/collectibles/snapshot", expired);
    pages.service.script("POST /api/collectibles/craft", expired);
    // A 401 on a snapshot becomes a normal answer that says the session ended, and the local
    // sign-in ends with it. The next action is then refused before it is sent.
    CHECK(pages("collectible", "snapshot", "null") == R"({"connected":false,"sessionEnded":true})");
    CHECK_FALSE(pages.core->sessions->signed_in());
    CHECK(pages("collectible", "craft") == "! Connect your collection account first.");

    // The ended session still has its account object; moving its expiry an hour ahead signs it in
    // again for the next step.
    auto& account = pages.core->sessions->account;
    account->until = SleeplessClock::now() + std::chrono::hours(1);
    CHECK(pages("collectible", "craft") == R"(! {"code":"session_expired","message":"Sign in again.","status":401})");
    CHECK_FALSE(pages.core->sessions->signed_in());
    account->until = SleeplessClock::now() + std::chrono::hours(1);
    // The token changes before the 401 is returned, so the refusal concerns a session that has
    // already been replaced. The page gets an error, but the new session has to survive. The comma
    // expression changes the token first and then yields the reply.
    pages.service.script("POST /api/collectibles/craft", [&](const Asked&) { return account->token += "x", expired; });
    CHECK(pages("collectible", "craft").starts_with(R"(! {"code":"account_changed")"));
    CHECK(pages.core->sessions->signed_in());

    // Disconnecting removes the account object itself, unlike an expired session, and doing it
    // twice gives the same answer.
    CHECK(pages("collectible", "disconnect") == R"({"connected":false})");
    CHECK_FALSE(account);
    CHECK(pages("collectible", "disconnect") == R"({"connected":false})");
}

TEST_CASE("a player who is signed in finds friends, talks with them and asks for help") {
    Player player;
    auto ask = [&](std::string area, std::string action, std::string data = "{}") {
        return player(area + "_request", fmt::format(R"({{"action":"{}","data":{}}})", action, data));
    };
    CHECK(ask("hub", "snapshot").contains(R"("name":"Robin Vale")"));
    // An edit names the revision it was based on: 1 is accepted and becomes 2, so the next edit,
    // still based on 1, is a conflict.
    CHECK(ask("hub", "profile", R"({"revision":1,"name":"Robin","about":"Hi"})").contains(R"("revision":2)"));
    CHECK(ask("hub", "profile", R"({"revision":1,"name":"Late"})").contains(R"("code":"revision_conflict")"));
    CHECK(ask("hub", "profile", R"({"handle":"mira-lund"})").contains(R"("gameId":"openttd")"));

    CHECK(ask("friend", "accept", R"({"handle":"jun-park"})").contains(R"("relation":"friend")"));
    CHECK(ask("friend", "accept", R"({"handle":"jun-park"})").contains(R"("code":"relation_changed")"));
    CHECK(ask("friend", "lookup", R"({"q":"omar"})").contains("omar-said"));
    // Watching a conversation returns its messages but leaves it unread; opening the thread is
    // what takes the count from 1 to 0.
    CHECK(ask("message", "watch", R"({"id":"mira-lund"})").contains("river"));
    CHECK(ask("message", "notifications") == R"({"unread":1})");
    CHECK(ask("message", "thread", R"({"id":"mira-lund"})").contains("river"));
    CHECK(ask("message", "notifications") == R"({"unread":0})");
    const std::string hello = R"({"id":"jun-park","requestKey":"1","text":"Hello!"})";
    CHECK(ask("message", "send", hello).contains("Hello!"));
    // Both calls repeat the request key of the message already sent, and their answers have to be
    // equal.
    CHECK(ask("message", "send", hello) == ask("message", "send", hello));
    CHECK(ask("message", "snapshot").starts_with(R"({"threads":[{"id":"jun-park")"));

    CHECK(ask("forum", "snapshot", R"({"project":"angband"})").contains("flasks of oil"));
    CHECK(ask("support", "create", R"({"title":"Sound","text":"There is none."})").contains("There is none."));
    CHECK(ask("guide", "snapshot", R"({"q":"railway"})").contains("openttd"));
    const std::string group = R"({"operation":"keep","id":"0b7f6c1e-3a52-4d8f-9c64-1f2e5a7b9d31"})";
    CHECK(ask("community_group", "write", group).contains(R"("count":32)"));
    CHECK(ask("collectible", "snapshot").contains(R"("connected":true)"));
    CHECK(ask("curator", "projects").ends_with(R"("message":"The local service does not know this.","status":404})"));
}

TEST_CASE("a hundred requests that get no answer hold up nothing else") {
    Player player;
    player.service.script("GET /api/hub/snapshot", {200, "{}", {}, Reply::Fault::silent});
    // begin() does not wait for an answer, so all hundred are pending when the clock starts.
    for (int i = 0; i < 100; ++i) player.launcher->begin("hub_request", R"({"action":"snapshot","data":{}})");
    const auto start = steady_now();
    // A refusal is enough here; what counts is that it arrives while the hundred are still
    // waiting.
    CHECK(player("game_launch_profiles", R"({"gameId":"paper-boats"})").starts_with("!"));
    CHECK(player("snapshot", R"({"includeReleases":false})").starts_with("{"));
    CHECK(player("forum_request", R"({"action":"Snapshot","data":{}})") == "! Unknown discussion action.");
    CHECK(steady_now() - start < std::chrono::seconds(20));   // the hundred wait for thirty
}

TEST_CASE("the Workshop answers everybody, and the marketplace only the player") {
    Pages pages;
    pages.set_offline(true);
    pages.service.script("GET /api/marketplace/workshop-reviews", {200, "[]"});
    CHECK(pages("marketplace", "workshop-reviews") == "[]");
    CHECK(pages.service.asked()[0].header("x-quellspire-session").empty());
    // Offline mode is checked before the action's name, so an unknown action gets this message;
    // the same request online is told that the action is unknown.
    CHECK(pages("marketplace", "unheard-of") == "! Turn off offline mode in Settings to use community features.");

    pages.set_offline(false);
    CHECK(pages("marketplace", "unheard-of") == "! Choose an available marketplace listing action.");
    // An object that says it is disconnected is marked for recovery; a list that merely contains
    // the word is left alone.
    for (auto& [answer, marked] : {std::pair{R"({"connected":false})", R"({"connected":false,"nativeRecovery":true})"},
                                   std::pair{R"(["connected"])", R"(["connected"])"}}) {
        pages.service.script("GET /api/marketplace/spaces", {200, answer});
        CHECK(pages("marketplace", "spaces") == marked);
    }
    CHECK_FALSE(pages.service.asked().back().header("x-quellspire-session").empty());
    pages.service.script("POST /api/marketplace/listing-review-helpful", {200, R"({"connected":true})"});
    CHECK(pages("marketplace", "listing-review-helpful") == R"({"connected":true})");

    // Kept to show at the end that just one more request went out, the last one for spaces: the
    // feedback and the listing between them were refused locally.
    const auto asked = pages.service.asked().size();
    CHECK(pages("marketplace", "workshop-feedback-save", R"({"reviewedPlaytimeMinutes":1})") ==
          R"(! {"code":"workshop_review_playtime_unavailable","message":"Check the tracked playtime for this version in )"
          R"(Tolvu before sharing it.","status":409})");
    CHECK(pages("marketplace", "listing-save").contains("invalid_request"));          // the journal asks for more
    pages.service.script("GET /api/marketplace/spaces", [&](const Asked&) {
        (*pages.store.lock())->sessions->identity++;
        return Reply{200, "{}"};
    });
    CHECK(pages("marketplace", "spaces").contains("Reconnect the original account"));
    CHECK(pages.service.asked().size() == asked + 1);
}
