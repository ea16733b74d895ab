/*
 * Handles requests about cards and achievements: it decides locally what it can and passes the
 * rest to the service. prepare works under the store's lock, may rewrite the data, and answers who
 * asks; a caller without a token means that nobody is connected. Only then is the service called,
 * and an expired session is ended here. A snapshot is treated more mildly than other actions,
 * because it must also answer when nobody is signed in.
 */
#include "community/collectibles.h"
#include "account/account.h"
#include "achievements/progress.h"
#include "launch/tracking.h"
#include "preferences/activity.h"

namespace community {

using namespace account;

namespace {

const json::Object disconnected{{"connected", false}};

std::string_view text_in(const json::Value& data, std::string_view field) {
    auto* text = data.find<std::string>(field);
    return text ? *text : std::string_view();
}

// Cards drop while a game is played. Only the launcher says which session that is.
Result<> name_play_session(const Core& core, const AccountSession* account, json::Value& data) {
    auto* asking = data.find<std::string>("accountKey");
    // A page may still show an account that has since been replaced; naming none is accepted.
    if (account && asking && *asking != account->account_key) return std::unexpected(account_changed_view_error());
    auto& members = std::get<json::Object>(data);
    // Whatever id the page sent is removed first, so even when no session is found below, only an
    // id from the launcher can go out.
    members.erase("playSessionId");
    const auto* game = launch::running_game(core, text_in(data, "gameId"));
    if (!account || !game) return {};
    auto& played = game->account;
    // A game played under another account, or under none, names no session. The request still goes
    // on without one.
    if (!played || played->account_key != account->account_key) return {};
    members["playSessionId"] = played->id.text();
    members["accountKey"] = played->account_key;
    return {};
}

Result<> check_session_claims(const Core& core, const AccountSession* account, const json::Value& data) {
    if (!account) return fail("Sign in to see card claims saved during play.");
    if (text_in(data, "accountKey") != account->account_key) return std::unexpected(account_changed_view_error());
    const auto id = Uuid::parse_any(text_in(data, "playSessionId"));
    const auto& played = preferences::game_activity(core.preferences->document(), text_in(data, "gameId"));
    // An id that cannot be parsed skips the search and ends in the same error as an unknown one.
    if (id) for (auto& session : played.sessions) if (session.play_session_id == id) return {};
    return fail("Open a completed session from your library history.");
}

// What can be decided here. Answers who asks; none: nobody is connected.
Result<Caller> prepare(const Core& core, std::string_view action, json::Value& data) {
    // Replaces whatever data came with the request by the observations still waiting in the
    // journal.
    if (action == "progress-sync")
        data = achievements::progress_sync_request(achievements::pending_observations(*core.progress->journal));
    if (action == "progress")
        return fail("Achievements unlock from game progress. Manual claims are no longer accepted.");
    if (core.preferences->is_offline()) {
        // Not an error: the empty caller becomes the answer {"connected": false}, while the other
        // actions are told to go online.
        if (action == "snapshot") return Caller();
        return fail("Enable online features in Settings to use cloud cards and trading.", "offline");
    }
    const AccountSession* account = core.sessions->signed_in();
    if (action == "drop" || action == "session-claims") {
        // Must come before name_play_session, whose std::get would throw on data that is not an
        // object.
        if (!std::holds_alternative<json::Object>(data)) return fail("Choose a supported game series.");
        TRY(action == "drop" ? name_play_session(core, account, data) : check_session_claims(core, account, data));
    }
    if (account) return Caller{account->token, core.sessions->identity};
    if (action == "snapshot") return Caller();
    return fail("Connect your collection account first.");
}

}

Result<json::Value> collectible_request(Store& store, net::Client& client, Account& account, std::string action,
                                        json::Value data) {
    if (action == "connect") return fail("Sign in with your browser from your Tolvu account.");
    if (action == "disconnect") {
        if (TRY(store.lock())->sessions->account) TRY(account.sign_out());
        return disconnected;
    }
    // The lock is a temporary of this statement, so it is released before the slow call to the
    // service.
    Caller caller = TRY(prepare(*TRY(store.lock()), action, data));
    if (!caller.token) return disconnected;

    // Data of another kind, such as null, is sent as an empty object.
    if (!std::holds_alternative<json::Object>(data)) data = json::Object();
    auto answer = service::call_community_area(client, store, collectibles, caller, action, std::move(data));
    if (answer || answer.error().code != session_expired) return answer;
    // The token that was refused is handed over, so that a session begun in the meantime is not
    // mistaken for the expired one; false is reported as a change of account.
    if (!TRY(account.end_session(*caller.token))) return std::unexpected(account_changed_view_error());
    // Other actions get the expiry as an error, since what they asked for was not done. A snapshot
    // gets a normal answer that says the session has ended.
    if (action != "snapshot") return answer;
    return json::Object{{"connected", false}, {"sessionEnded", true}};
}

}
