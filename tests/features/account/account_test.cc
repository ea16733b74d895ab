/*
 * Runs the account code against a local service and a real temporary folder, from sign-in through
 * renewal, offline play and restart to sign-out. Player bundles what one launcher start needs;
 * ending it and making another on the same folder is a restart, because only files and the service
 * carry over. The service answers by itself unless a test scripts an endpoint, and it records
 * requests so that tests can count them. ClocksAhead moves the clocks for as long as it lives, so
 * hours pass within a test. Work done in the background is awaited with soon; a check without it
 * demands its result at once.
 */
#include "account/account.h"
#include "app/load.h"
#include "base/clock.h"
#include "base/digest.h"
#include "library/document.h"
#include "preferences/document.h"
#include "service/requests.h"
#include "support/ask.h"
#include "support/folder.h"
#include "support/local_service.h"
#include "support/soon.h"
#include <deque>
#include <doctest/doctest.h>
#include <future>

using namespace account;
using namespace std::chrono_literals;
using support::LocalService, support::Reply, support::browse;
using commands::Needs;
using Fault = Reply::Fault;
using Phase = AccountStatus::Phase;

namespace {

// A launcher as far as its account goes. Made anew on the same folder, it is the next start.
struct Player {
    Player(LocalService& service, const TemporaryFolder& folder)
        : service(service), store(Rank::core, "Library busy.", app::load(folder.path).value()),
          account(store, connection, service.endpoints(), {folder.path, platform::Vault(folder / "config/key")},
                   [this](std::string_view event, std::string_view payload) {
                       // The exchange clears the flag while reading it, so one request for trouble
                       // makes one event throw. It throws before the lock is taken and leaves
                       // last_event as it was.
                       if (stumbles.exchange(false)) throw std::runtime_error("odd");
                       // Events can come from another thread than the one that runs the test, so
                       // last_event is written and read under the mutex.
                       std::lock_guard lock(mutex);
                       last_event = std::string(event) + " " + std::string(payload);
                   }) {}

    AccountStatus status() { return account.account_status().value(); }
    // What the page shows once the browser is done.
    AccountStatus after_browser() {
        // Polls instead of reading once, because the exchange with the service goes on after the
        // browser has its answer.
        CHECK(soon([&] { return !status().pending; }));
        return status();
    }
    // Plays the whole sign-in: begins an attempt, lets the service approve its link, follows the
    // browser back to the launcher and waits for the outcome. The 200 is what the browser gets;
    // whether the account was accepted shows in the returned status, so tests of refused answers
    // can use this too.
    AccountStatus sign_in(bool remember = true) {
        CHECK(account.begin_browser_sign_in(remember)->pending);
        CHECK(browse(service.approve(account.browser_sign_in_link().value())).starts_with("HTTP/1.1 200 OK\r\n"));
        return after_browser();
    }
    // Pages are told soon after the fact.
    bool tells_account(const std::string& key) {
        // Compares the whole event, name and payload. The key must be passed as JSON, with its
        // quotes, or as null after a sign-out.
        return soon([&] {
            std::lock_guard lock(mutex);
            return last_event == "tolvu-community-connection {\"accountKey\":" + key + "}";
        });
    }
    // A number for who is signed in, not for which session: tests expect it to stay the same when
    // the token is renewed or the same player signs in again.
    std::uint64_t identity() { return (*store.lock())->sessions->identity; }
    bool set_offline(bool on) {
        auto core = store.lock();
        return (*core)->preferences->change([&](auto& next) { next.settings.offline = on; }).has_value();
    }

    LocalService& service;
    Store store;
    Connection connection;
    std::mutex mutex;
    std::string last_event;
    std::atomic<bool> stumbles = false;                       // whoever tells the next event
    // Declared last so that it is built after and destroyed before the store, connection, mutex
    // and flag that it or its callback uses. Moving it up would let a late event touch members
    // that are gone.
    Account account;
};

// Puts paths as well as contents into the text. Searching it for "native-" therefore also finds an
// account file by its name, such as native-account-v1.json, even if the file is empty.
std::string everything_in(const files::Path& folder) {
    std::string all;
    // Order of the entries is unspecified, so the result is fit for searching but not for
    // comparing.
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (entry.is_regular_file()) all += entry.path().native() + "\n" + text_in(entry.path()) + "\n";
    return all;
}

}

TEST_CASE("a player signs in, is still signed in after a restart, and signs out without leaving anything") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    std::string token;
    {
        // The inner scope ends the first launcher before the second one opens the same folder.
        Player player(service, folder);
        // Until check_remembered_account has run, the phase is checking: nothing is known yet,
        // which differs from being signed out.
        CHECK(player.status().phase == Phase::checking);
        player.account.check_remembered_account();
        CHECK(player.status().error ==
              "Sign in online with Remember me to use your installed games after restarting offline.");
        CHECK(community_caller(player.store).error().text ==
              "Turn off offline mode in Settings to use community features.");

        auto status = player.sign_in();
        CHECK(status.phase == Phase::signed_in);
        CHECK(status.display_name == "Robin Vale");
        CHECK(status.remembered);
        CHECK_FALSE(status.error);
        CHECK(player.tells_account("\"" + *status.account_key + "\""));
        CHECK(player.account.has(Needs::signed_in));
        // Kept beyond this launcher, to look for it in the files and to compare it with the token
        // after the restart.
        token = community_caller(player.store)->token.value();
        CHECK(player.connection.identity().connection_tag == session_tag(token));
    }
    // Neither the session token nor the 64 characters at offset 20 of the sign-in request may lie
    // readable on disk. The offset belongs to the layout of that request's body; change the two
    // together.
    for (auto& secret : {token, service.asked("POST /api/native/token").back().body.substr(20, 64)})
        CHECK(everything_in(folder.path).find(secret) == std::string::npos);

    Player player(service, folder);
    player.account.check_remembered_account();
    CHECK(player.status().phase == Phase::signed_in);
    // A restart does not take up the old session but gets a new one from the service, hence
    // another token for the same account.
    CHECK(community_caller(player.store)->token != token);

    CHECK(player.account.sign_out());
    CHECK(player.status().phase == Phase::signed_out);
    // After signing out there is still a caller, only without a token. Before the first sign-in,
    // community_caller gave an error instead, as the account was not settled.
    CHECK(community_caller(player.store)->token == std::nullopt);
    CHECK(player.tells_account("null"));
    // Signing out does not promise that the service has been told by the time it returns, so the
    // revocation is awaited.
    CHECK(soon([&] { return service.asked("POST /api/native/revoke").size() == 1; }));
    CHECK(everything_in(folder.path).find("native-") == std::string::npos);
}

TEST_CASE("a remembered account plays offline for a while, and only in offline mode") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    auto may_play = [](Player& player) { return player.account.has(Needs::offline_play); };
    {
        Player player(service, folder);
        player.sign_in();
        // Being signed in online does not grant offline play; that takes offline mode as well.
        CHECK_FALSE(may_play(player));
        // The setting is stored in the folder, so the next start is offline from its beginning.
        player.set_offline(true);
    }
    Player player(service, folder);
    // Even with offline mode on and a remembered account on disk, nothing is allowed before the
    // account has been checked.
    CHECK_FALSE(may_play(player));
    // Counts requests of every kind, to show that checking the account in offline mode does not
    // contact the service at all.
    const auto requests = service.asked().size();
    player.account.check_remembered_account();
    CHECK(service.asked().size() == requests);
    CHECK(player.status().phase == Phase::offline);
    CHECK(player.status().display_name == "Robin Vale");
    CHECK(may_play(player));
    CHECK(player.account.shortcut_play_mode().value() == Account::PlayMode::offline);
    {
        // Thirty days on, the remembered account no longer allows offline play. The block's end
        // turns the clocks back, and the checks below rely on offline play being allowed again.
        ClocksAhead later(30 * 24h);
        CHECK_FALSE(may_play(player));
        CHECK(player.status().phase == Phase::signed_out);
    }

    commands::States states;
    states.add(player.store, player.account);
    // Added as b, c, a and expected as c, a, b: by title first, so "Other" precedes "Same", then
    // by game id between the two equal titles.
    for (auto [game, title] : {std::pair("b", "Same"), std::pair("c", "Other"), std::pair("a", "Same")})
        REQUIRE(put_library_entry(*(*player.store.lock())->library,
                                  {.game_id = game, .title = title, .now = {.sha256 = std::string(64, 'a')}}));
    CHECK(ask(states, "native_offline_library") ==
          R"([{"gameId":"c","title":"Other","running":false},{"gameId":"a","title":"Same","running":false},)"
          R"({"gameId":"b","title":"Same","running":false}])");
    // Turning offline mode off takes the permission away at once, without a restart, and the
    // command refuses as well.
    player.set_offline(false);
    CHECK_FALSE(may_play(player));
    CHECK(ask(states, "native_offline_library") == "! Offline play needs a previously verified remembered account.");
}

TEST_CASE("a sign-in that is not to be remembered forgets the account of before") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    player.sign_in(true);
    // The same player signs in twice here, so the identity must survive the change from a
    // remembered to an unremembered session.
    const auto identity = player.identity();
    CHECK_FALSE(player.sign_in(false).remembered);
    // The second sign-in must remove the files of the first; otherwise the next start would bring
    // back an account the player chose not to keep.
    CHECK(everything_in(folder.path).find("native-") == std::string::npos);
    CHECK(soon([&] { return service.asked("POST /api/native/revoke").size() == 1; }));
    CHECK(player.identity() == identity);

    // One second past eight hours. Nothing was remembered to renew the session with, so it simply
    // runs out: signed out, and without an error.
    ClocksAhead later(8h + 1s);
    player.account.renew_session_if_due();
    CHECK(player.status().phase == Phase::signed_out);
    CHECK_FALSE(player.status().error);
}

TEST_CASE("whatever the service does with a sign-in ends in its sentence, and in time") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    constexpr auto not_reached = "Could not reach Tolvu. Check your connection and sign in again.",
                   not_valid = "The account response was not valid.";
    constexpr auto interrupted = "The account response was interrupted.",
                   not_finished =
                       "Tolvu's sign-in service couldn't finish connecting this app. Please try again shortly.";
    // The two quotes make fits exactly 16'384 bytes, which is still read and then found invalid.
    // The added space makes large 16'385 bytes, one too many.
    const std::string fits = "\"" + std::string(16'382, 'a') + "\"", large = fits + " ";
    struct Case { Reply reply; const char* sentence; };
    for (auto& [reply, sentence] :
         {Case{{.fault = Fault::hangs_up}, not_reached}, Case{{.fault = Fault::silent}, not_reached},
          Case{{.body = "{}{}", .fault = Fault::cut_off}, interrupted},
          Case{{.body = "{}{}", .fault = Fault::stalls}, interrupted},
          Case{{200, large}, "The account response was too large."}, Case{{200, fits}, not_valid},
          Case{{200, ""}, not_valid}, Case{{200, std::string(8'000, '[') + std::string(8'000, ']')}, not_valid},
          Case{{502, "<html>"}, not_valid}, Case{{401, "{}"}, "This sign-in expired or was revoked. Sign in again."},
          Case{{429, "{}"}, "Too many sign-in attempts. Wait a minute, then try again."},
          Case{{404, "{}"}, "Desktop sign-in is temporarily unavailable. Please try again shortly."},
          Case{{302, "{}", {{"Location", "/elsewhere"}}}, not_finished}, Case{{500, "{}"}, not_finished}}) {
        CAPTURE(sentence);
        // A scripted answer replaces the one before it, so each case starts from its own reply on
        // the same player.
        service.script("POST /api/native/token", reply);
        // An answer that never ends gets `pause` to begin; then its time is over.
        auto ends_with = [&](std::chrono::milliseconds pause) {
            const auto before = service.asked("POST /api/native/token").size();
            CHECK(player.account.begin_browser_sign_in(true));
            browse(service.approve(player.account.browser_sign_in_link().value()));
            // The clocks may jump only once the request has reached the service; earlier, the jump
            // would use up the time of the browser's return instead. Comparing with the count from
            // before keeps this right across repeated tries.
            CHECK(soon([&] { return service.asked("POST /api/native/token").size() == before + 1; }));
            // Lives outside the if so that the clocks stay ahead until the status has been read.
            // Only answers that never end need it; 21 seconds exceed the twenty a request may
            // take.
            std::optional<ClocksAhead> later;
            if (reply.fault == Fault::silent || reply.fault == Fault::stalls)
                std::this_thread::sleep_for(pause), later.emplace(21s);
            const auto status = player.after_browser();
            CHECK(status.phase == Phase::error);
            return status.error == sentence;
        };
        // On a busy machine the beginning may take longer, and what has not begun ends with another sentence.
        bool ends_well = ends_with(50ms);
        // Repeats only for the stalled answer, where the wait decides between two sentences. The
        // pauses are 500 ms, 2 s and 8 s; the next would be 32 s and ends the loop.
        for (auto pause = 500ms; !ends_well && reply.fault == Fault::stalls && pause < 10s; pause *= 4)
            ends_well = ends_with(pause);
        CHECK(ends_well);
    }
    // None of the failed attempts may leave an account file behind.
    CHECK(everything_in(folder.path).find("native-") == std::string::npos);
}

TEST_CASE("an answer that was meant for another sign-in is refused, and what it granted is revoked") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    const std::string token(64, 'a'), id = "0F8FAD5BD9CB469FA16570867728950E";
    // An answer that is accepted as it stands. Each case below replaces one member, so a refusal
    // can be put down to that member alone.
    const json::Object good{{"access_token", token},
                            {"authorization_id", id},
                            {"account_key", std::string(32, 'b')},
                            {"display_name", "Mara"},
                            {"refresh_token", token},
                            {"expires_in", 28'800},
                            {"token_type", "Bearer"},
                            {"issuer", "https://community.tolvu.example/api/native"},
                            {"scope", std::string(sign_in_scope)}};
    // revoked tells whether the refused answer still holds enough to give the session back.
    // Without a well-formed access_token or authorization_id nothing can be revoked; with both, it
    // must be.
    struct Case { const char* member; json::Value value; bool revoked = true; };
    std::size_t revocations = 0;
    for (auto& [member, value, revoked] :
         {Case{"access_token", std::string(63, 'a'), false}, Case{"authorization_id", "none", false},
          Case{"expires_in", 28'801}, Case{"expires_in", 0}, Case{"expires_in", 60.0}, Case{"token_type", "bearer"},
          Case{"issuer", "https://community.tolvu.example"}, Case{"scope", "profiles"}, Case{"refresh_token", nullptr},
          Case{"refresh_token", "short"}, Case{"display_name", std::string(81, 'x')}, Case{"display_name", "a\tb"},
          Case{"account_key", std::string(32, 'B')}}) {
        CAPTURE(member);
        // A fresh copy each time, so that one case's wrong member does not carry over to the next.
        auto answer = good;
        answer[member] = value;
        service.script("POST /api/native/token", {200, json::compact(json::Value(answer))});
        CHECK(player.sign_in().error == "The account response did not match this desktop sign-in.");
        // Adds one or nothing. The count runs over all cases, so a revocation sent for a case that
        // expects none would spoil the comparison.
        revocations += revoked;
        CHECK(soon([&] { return service.asked("POST /api/native/revoke").size() == revocations; }));
    }
    // The unchanged answer comes last and is accepted, with expires_in at 28'800, where 28'801 was
    // refused.
    service.script("POST /api/native/token", {200, json::compact(json::Value(good))});
    CHECK(player.sign_in().display_name == "Mara");
}

TEST_CASE("only the newest attempt can finish") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    // There is no link before an attempt has begun, and asking for one does not begin it.
    CHECK(player.account.browser_sign_in_link().error().text == "Start a new sign-in to get a browser link.");
    REQUIRE(player.account.begin_browser_sign_in(true));
    const auto first = player.account.browser_sign_in_link().value();
    REQUIRE(player.account.begin_browser_sign_in(true));
    CHECK(player.account.browser_sign_in_link().value() != first);
    // The first attempt stops listening in the background, so its return address may still answer
    // for a moment. Once it has closed, the browser gets nothing.
    CHECK(soon([&] { return browse(service.approve(first)) == ""; }));
    // The late return to the old address must not disturb the attempt that replaced it.
    CHECK(player.status().phase == Phase::waiting);

    // Cancelled while the service is thinking: what it grants is given back.
    service.script("POST /api/native/token", [&](const support::Asked& asked) {
        // Runs inside the service, while the sign-in waits for this very answer. Cancelling must
        // therefore return without waiting for the request to end.
        CHECK(player.account.cancel_sign_in()->phase == Phase::signed_out);
        // With the script gone, service.answer gives the ordinary reply: a valid grant that
        // arrives after the cancelling and has to be revoked.
        service.unscript("POST /api/native/token");
        return service.answer(asked);
    });
    browse(service.approve(player.account.browser_sign_in_link().value()));
    CHECK(soon([&] { return service.asked("POST /api/native/revoke").size() == 1; }));
    CHECK(player.status().phase == Phase::signed_out);
    CHECK_FALSE(player.status().error);
    CHECK(everything_in(folder.path).find("native-") == std::string::npos);
}

TEST_CASE("a session is renewed in time, and ends when that is refused") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    player.sign_in();
    const auto token = community_caller(player.store)->token;
    const auto identity = player.identity();
    // Sets how long the session still lasts and then gives the account one chance to renew it, in
    // place of waiting for hours.
    auto look_after_session_with = [&](std::chrono::seconds left) {
        (*player.store.lock())->sessions->account->until = SleeplessClock::now() + left;
        // Called directly, so the outcome can be checked right away; no watching thread runs in
        // this test.
        player.account.renew_session_if_due();
    };
    // With 330 seconds left the session is not due yet; with 300 it is.
    look_after_session_with(330s);
    CHECK(community_caller(player.store)->token == token);
    // Due, but the player is offline by choice, so no renewal may happen. The same 300 seconds
    // renew it once offline mode is off.
    player.set_offline(true);
    look_after_session_with(300s);
    player.set_offline(false);
    CHECK(community_caller(player.store)->token == token);
    look_after_session_with(300s);
    CHECK(community_caller(player.store)->token != token);
    CHECK(player.status().phase == Phase::signed_in);
    CHECK(player.identity() == identity);

    // Nobody waits until the service has heard of the end.
    std::promise<void> hears;
    service.script("POST /api/native/revoke", [heard = hears.get_future().share()](auto&) {
        return heard.wait(), Reply{200, "{}"};
    });
    service.script("POST /api/native/token", {401, "{}"});
    // The service holds back its answer to the revocation. Had the refused renewal waited for it,
    // this would take as long as a request may, twenty seconds, and miss the limit of 15.
    const auto start = steady_now();
    look_after_session_with(300s);
    CHECK(steady_now() - start < 15s);
    CHECK(player.status().phase == Phase::error);
    CHECK(player.status().error == "This sign-in expired or was revoked. Sign in again.");
    CHECK(everything_in(folder.path).find("native-") == std::string::npos);
    // Lets the held answer go before the player and the service are torn down.
    hears.set_value();
}

TEST_CASE("who goes offline while a renewal hangs plays on, also after a restart") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    {
        Player player(service, folder);
        player.sign_in();
        service.script("POST /api/native/token", [&](auto&) {
            // Switches to offline mode in the middle of the renewal: the request is already out
            // when the setting changes, and then the connection breaks.
            player.set_offline(true);
            return Reply{.fault = Fault::hangs_up};
        });
        (*player.store.lock())->sessions->account->until = SleeplessClock::now() + 300s;
        player.account.renew_session_if_due();
        // The failed renewal does not shorten the session; its 300 seconds still count.
        CHECK(player.status().phase == Phase::signed_in);
        // Now the session has run out. Because the account is remembered and offline mode is on,
        // the phase becomes offline and not an error.
        ClocksAhead later(1h);
        CHECK(player.status().phase == Phase::offline);
        CHECK_FALSE(player.status().error);
        CHECK(player.account.has(Needs::offline_play));
    }
    // A connection that breaks is no refusal, so the session and the files must be left alone.
    CHECK(service.asked("POST /api/native/revoke").empty());
    Player player(service, folder);
    player.account.check_remembered_account();
    CHECK(player.status().phase == Phase::offline);
}

TEST_CASE("a remembered player who slept, or whose session the service ended, stays signed in until the renewal") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    auto token = [&] { return community_caller(player.store)->token.value(); };
    player.sign_in();
    const auto first = token();
    const auto identity = player.identity();

    // Nine hours outlast the session of eight. A remembered account still counts as signed in,
    // since a renewal can bring the session back.
    ClocksAhead after_the_night(9h);
    CHECK(player.status().phase == Phase::signed_in);
    service.script("HEAD /api/native", {.fault = Fault::hangs_up});
    for (int rounds = 0; rounds < 3; ++rounds) player.account.renew_session_if_due();
    // The HEAD request goes first, and while it fails no token request follows. The single one
    // counted here is the sign-in itself.
    CHECK(service.asked("POST /api/native/token").size() == 1);
    CHECK(player.status().phase == Phase::signed_in);
    player.set_offline(true);
    CHECK(player.status().phase == Phase::offline);
    player.set_offline(false);
    service.unscript("HEAD /api/native");
    player.account.renew_session_if_due();
    const auto second = token();
    CHECK(second != first);

    // The first token is no longer in use, so a late report about it must not end the session that
    // replaced it. Only the current token does.
    CHECK_FALSE(player.account.end_session(first).value());
    CHECK(player.account.end_session(second).value());
    CHECK(player.status().phase == Phase::signed_in);
    // Plenty of time is left on this session, but having been ended it is renewed all the same.
    player.account.renew_session_if_due();
    CHECK(token() != second);
    CHECK(player.identity() == identity);
}

TEST_CASE("the player stays signed in night after night, also when something goes wrong in one") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    player.sign_in();
    player.account.start_watching();
    // Holds both jumps until the test ends, so the second night adds to the first. A deque builds
    // its elements in place and does not move them when it grows.
    std::deque<ClocksAhead> nights;
    // The odd night comes first: the ordinary one after it shows that the watching goes on after
    // the exception.
    for (const bool is_odd : {true, false}) {
        const auto token = community_caller(player.store)->token;
        player.stumbles = is_odd;
        nights.emplace_back(9h);
        CHECK(soon([&] {
            const ClocksAhead sooner(10s);                    // nobody sleeps on meanwhile
            // Also waits until the flag is cleared, which proves that the event was told and did
            // throw before the next night begins.
            return community_caller(player.store)->token != token && !player.stumbles;
        }));
    }
}

TEST_CASE("while the service does not answer as it should, a remembered player plays offline, and is signed in after it") {
    constexpr auto ask = "HEAD /api/native", renew = "POST /api/native/token";
    struct Case { const char* what; Reply reply; const char* reason; };
    // The cases fail at either step, the HEAD request or the renewal. A 403 with an HTML body
    // belongs here, not among the refusals: it is no answer of the account service.
    for (auto& [what, reply, reason] :
         {Case{ask, {.fault = Fault::hangs_up}, "Could not reach Tolvu. Check your connection and sign in again."},
          Case{renew, {.fault = Fault::hangs_up}, "Could not reach Tolvu. Check your connection and sign in again."},
          Case{renew, {500, "<html>"}, "The account response was not valid."},
          Case{renew, {403, "<html>"}, "The account response was not valid."},
          Case{renew, {404, "{}"}, "Desktop sign-in is temporarily unavailable. Please try again shortly."},
          Case{renew, {429, "{}"}, "Too many sign-in attempts. Wait a minute, then try again."}}) {
        CAPTURE(std::string(reason));
        TemporaryFolder outside, folder;
        LocalService service({outside.path});
        // This player lasts for one statement: it signs in, ends, and leaves the remembered
        // account in the folder.
        Player(service, folder).sign_in();
        service.script(what, reply);
        const auto asked = service.asked(renew).size();
        // With the receipt first, then without it on the same folder. The receipt decides whether
        // a failed renewal ends in offline play or in an error.
        for (const bool has_receipt : {true, false}) {
            Player player(service, folder);
            const auto receipt = folder / "native-offline-v1.json";
            const std::string kept = text_in(receipt);
            if (!has_receipt) std::filesystem::remove(receipt);
            player.account.check_remembered_account();
            // The attempt has failed already, but for a short while the status says checking, so
            // that a brief outage at the start shows neither an error nor offline mode.
            CHECK(player.status().phase == Phase::checking);
            CHECK_FALSE(player.account.has(Needs::offline_play));
            {
                ClocksAhead later(3s);                        // a network that comes by then has kept nobody waiting
                const auto status = player.status();
                CHECK(status.phase == (has_receipt ? Phase::offline : Phase::error));
                CHECK(status.error == (has_receipt ? std::nullopt : std::optional<std::string>(reason)));
                CHECK(status.awaits_service);
                CHECK(player.account.has(Needs::offline_play) == has_receipt);
                // With a receipt, failing to go online is an error while play continues offline.
                // Without one the call succeeds, and the failure is in the status it returns.
                CHECK(player.account.go_online().has_value() == !has_receipt);
            }
            // Each launcher tries twice, once at the start and once in go_online, so the total is
            // 2 after the first round and 4 after the second. When HEAD fails no renewal is sent,
            // and it stays 0.
            CHECK(service.asked(renew).size() == asked + (what == renew ? has_receipt ? 2 : 4 : 0));
            if (has_receipt) continue;

            ClocksAhead later(5min);
            // With the receipt back, the last check below cannot pass merely because the file is
            // missing.
            write_text(receipt, kept);
            service.unscript(what);
            player.account.renew_session_if_due();
            CHECK(player.status().phase == Phase::signed_in);
            CHECK_FALSE(player.status().awaits_service);
            CHECK_FALSE(player.account.has(Needs::offline_play));
        }
        CHECK(service.asked("POST /api/native/revoke").empty());
    }
}

TEST_CASE("only a refusal ends a remembered sign-in") {
    // The same 403 as in the test before, but with a JSON body, is a refusal. It ends the sign-in
    // and removes the files, even though the account was remembered.
    for (const int status : {400, 401, 403}) {
        TemporaryFolder outside, folder;
        LocalService service({outside.path});
        Player(service, folder).sign_in();
        service.script("POST /api/native/token", {status, "{}"});
        Player player(service, folder);
        player.account.check_remembered_account();
        CHECK(player.status().phase == Phase::error);
        CHECK(player.status().error == "This sign-in expired or was revoked. Sign in again.");
        CHECK(everything_in(folder.path).find("native-") == std::string::npos);
    }
}

TEST_CASE("going online renews the remembered sign-in, and leaves the browser to whom that does not help") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player(service, folder).sign_in();
    {
        Player player(service, folder);
        // Set before the account is checked, so this start is offline by choice and awaits_service
        // stays false.
        player.set_offline(true);
        player.account.check_remembered_account();
        CHECK(player.status().phase == Phase::offline);
        CHECK_FALSE(player.status().awaits_service);

        // Without a network it stays offline, but no longer because the player wants it so.
        ClocksAhead later(3s);
        service.script("HEAD /api/native", {.fault = Fault::hangs_up});
        CHECK(player.account.go_online().error().code == "not_reached");
        CHECK(player.status().phase == Phase::offline);
        CHECK(player.status().awaits_service);

        // Who gives up on the browser plays on.
        REQUIRE(player.account.begin_browser_sign_in(true));
        CHECK(player.status().phase == Phase::waiting);
        // A round of renewal in the middle of a browser sign-in must leave the attempt alone;
        // cancelling then leads back to offline and not to signed out.
        player.account.renew_session_if_due();
        CHECK(player.account.cancel_sign_in()->phase == Phase::offline);

        service.unscript("HEAD /api/native");
        CHECK(player.account.go_online()->phase == Phase::signed_in);
        CHECK(community_caller(player.store)->token);
        // The count is taken after the renewal, to show that going online again with a good
        // session asks for nothing.
        const auto renewed = service.asked("POST /api/native/token").size();
        CHECK(player.account.go_online()->phase == Phase::signed_in);             // pressed while it came back
        CHECK(service.asked("POST /api/native/token").size() == renewed);
        // Makes the next start offline, so that its check sends nothing and the refusal scripted
        // afterwards first meets go_online.
        player.set_offline(true);
    }
    Player player(service, folder);
    player.account.check_remembered_account();
    service.script("POST /api/native/token", {401, "{}"});
    CHECK(player.account.go_online()->phase == Phase::error);
    // A refusal also ends the right to play offline, which a mere failure to reach the service
    // leaves in place.
    CHECK_FALSE(player.account.has(Needs::offline_play));
}

TEST_CASE("who signs out while the service is away leaves nothing that signs in later") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player(service, folder).sign_in();
    // Only HEAD fails. The revocation has its own endpoint and still arrives, so signing out does
    // not depend on that first request.
    service.script("HEAD /api/native", {.fault = Fault::hangs_up});
    Player player(service, folder);
    player.account.check_remembered_account();
    ClocksAhead later(3s);
    CHECK(player.status().phase == Phase::offline);
    CHECK(player.account.sign_out());
    CHECK(soon([&] { return service.asked("POST /api/native/revoke").size() == 1; }));
    service.unscript("HEAD /api/native");
    // The service is back and a renewal could work, but after the sign-out there must be nothing
    // left to renew.
    player.account.renew_session_if_due();
    CHECK(player.status().phase == Phase::signed_out);
    CHECK(everything_in(folder.path).find("native-") == std::string::npos);
}

TEST_CASE("what is refused because the service ended the session is asked once more with the next one") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player player(service, folder);
    player.sign_in();
    net::Client client(service.endpoints());
    const auto ask = [&](const Area& area, std::string action) {
        // The caller is taken before the call and carries the token of that moment, as a page's
        // request would. The call itself has to notice the refusal and get the next token.
        Caller caller = community_caller(player.store).value();
        return service::call_community_area(client, player.store, area, caller, std::move(action), json::Object());
    };
    const auto forget_session = [&] {                         // as the service does it
        auto core = player.store.lock();
        auto session = *(*core)->sessions->account;
        // A token the service does not know. The launcher still takes its session for good, so it
        // learns of the end only from the refused request.
        session.token = std::string(64, 'e');
        (*core)->sessions->account = session;
    };
    // Some areas tell pages no codes.
    for (auto& [area, action] : {std::pair(&hub, "snapshot"), std::pair(&release_calendar, "read"),
                                 std::pair(&cloud_saves, "status"), std::pair(&collectibles, "snapshot")}) {
        CAPTURE(area->name);
        forget_session();
        const auto renewed = service.asked("POST /api/native/token").size();
        // Four pages are refused at about the same time. They must share one renewal, which the
        // count below demands; a second would replace the token the others are about to use.
        std::vector<std::future<bool>> pages;
        for (int page = 0; page < 4; ++page)
            pages.push_back(std::async(std::launch::async, [&] { return ask(*area, action).has_value(); }));
        for (auto& page : pages) CHECK(page.get());
        CHECK(service.asked("POST /api/native/token").size() == renewed + 1);
    }
    forget_session();
    service.script("HEAD /api/native", {.fault = Fault::hangs_up});
    // The repeat needs a renewal, and that cannot be had now. The page gets an error, yet the
    // player stays signed in and a later round puts it right.
    CHECK(ask(hub, "snapshot").error().code == session_expired);
    CHECK(player.status().phase == Phase::signed_in);
    service.unscript("HEAD /api/native");
    player.account.renew_session_if_due();
    CHECK(ask(hub, "snapshot"));
}

TEST_CASE("a launcher that was killed while its sign-in was renewed is signed in at the next start") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    const auto file = folder / "native-account-v1.json";
    Player(service, folder).sign_in();
    const std::string before = text_in(file);
    // The order matters: using a renewed session makes the service refuse the older token from
    // then on, so the case that ends in an error has to be last.
    for (const auto phase : {Phase::signed_in, Phase::error}) {
        {
            Player player(service, folder);
            player.account.check_remembered_account();
            // Sends the new token to the service directly. Once that token has been used, the
            // service no longer accepts the one it replaced.
            const auto use_session = [&] {
                net::Client client(service.endpoints());
                const std::string token = community_caller(player.store)->token.value();
                return client.send({}, {.address = service.endpoints()->community + "/api/cloud-saves/status",
                                        .headers = {{"X-Quellspire-Session", token}}})->status;
            };
            if (phase == Phase::error) CHECK(use_session() == 200);           // then nobody waits for it any more
        }
        // Putting the old file back has the effect of a kill between the service's answer and the
        // writing of the file.
        write_text(file, before);                             // the new token was not written yet
        Player player(service, folder);
        player.account.check_remembered_account();
        CHECK(player.status().phase == phase);
        // The next round must start from the same old token again.
        write_text(file, before);
    }
}

TEST_CASE("leaving the launcher while the service is silent takes a moment and forgets nothing") {
    TemporaryFolder outside, folder;
    LocalService service({outside.path});
    Player(service, folder).sign_in();
    service.script("POST /api/native/token", {.fault = Fault::silent});
    std::chrono::steady_clock::time_point start;
    {
        Player player(service, folder);
        player.account.start_watching();
        // The first token request was the sign-in; the second is the watcher's renewal, which now
        // hangs on the silent service.
        CHECK(soon([&] { return service.asked("POST /api/native/token").size() == 2; }));
        // A page that waits for the same must have its answer before the launcher's parts end.
        auto page = std::async(std::launch::async, [&] { return player.account.go_online().has_value(); });
        // Measured from before end() until after the player is destroyed, so both have to be
        // quick. This is the real clock.
        start = std::chrono::steady_clock::now();
        player.account.end();
        CHECK(page.wait_for(15s) == std::future_status::ready);
    }
    CHECK(std::chrono::steady_clock::now() - start < 15s);    // the request itself would wait for twenty
    service.unscript("POST /api/native/token");
    Player player(service, folder);
    player.account.check_remembered_account();
    // The request that was broken off must not count as a refusal: the remembered account is still
    // there and can be renewed.
    CHECK(player.status().phase == Phase::signed_in);
}
