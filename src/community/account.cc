/*
 * Moves the account between signed in, offline, checking and signed out, and tells pages about it.
 * A browser attempt, the check at start and a renewal each hold a ticket, ask the service and meet
 * in complete_sign_in, which saves the account and opens the session; failures end in fail_sign_in
 * or sign_out. The session lives in the store's core, the rest in State under its own lock; where
 * both are held, the store is locked first. Locks are released before pages are told or an
 * authorization is revoked. One watcher thread runs the start check, then the renewals.
 */
#include "community/account.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/uuid.h"
#include "preferences/document.h"
#include "preferences/online.h"

// The order must follow AccountStatus::Phase, because phase() uses the enum's value as the index:
// waiting is 5 and gives the sixth text. has_identity compares with two of these spellings, so a
// changed text has to change there too.
template <> inline constexpr json::Spelling json::names<community::AccountStatus::Phase>[] = {
    "signed-in", "offline", "checking", "signed-out", "error", "waiting"};

namespace community {

constinit const json::Record AccountStatus::table = {"AccountStatus", json::strict, {
    json::required("phase", &AccountStatus::phase),
    json::required("accountKey", &AccountStatus::account_key),
    json::required("displayName", &AccountStatus::display_name),
    json::required("remembered", &AccountStatus::remembered),
    json::required("pending", &AccountStatus::pending),
    json::required("error", &AccountStatus::error)}};

namespace {

using namespace std::chrono_literals;
using Phase = AccountStatus::Phase;

// Renewal starts once this much or less is left: with 301 s to go renew_session_if_due returns,
// with 300 s it goes on.
constexpr auto renewal_window = 300s;
constexpr const char* no_receipt =
    "Sign in online with Remember me to use your installed games after restarting offline.";

// What was saved is checked for its form before it is sent anywhere. An account that fails here
// counts as unusable, online and offline alike.
bool is_usable(const Remembered& account) {
    return is_token(account.refresh_token) && is_account_key(account.account_key) &&
           Uuid::parse_any(account.authorization_id);
}

// Without a refresh token there is no receipt, so only a remembered account can later play
// offline. A receipt that would already be invalid at this moment is dropped as well.
std::optional<OfflineReceipt> offline_receipt(const TokenAnswer& answer, std::uint64_t now) {
    if (!answer.refresh_token) return std::nullopt;
    OfflineReceipt receipt{answer.authorization_id, answer.account_key, answer.display_name, now, answer.offline_until};
    return offline_receipt_valid_at(receipt, now) ? std::optional(std::move(receipt)) : std::nullopt;
}

}

// --- What holds now

void Account::State::drop_browser_sign_in() {
    // The stop has to come before the reset: the worker holds a copy of this stop source, and
    // after the reset nothing here could reach it.
    if (browser) browser->cancelled.request_stop();
    browser.reset();
}

// Offline mode alone is not enough: a running check or an expected browser rules it out, and the
// receipt is tested against the present time at each call. The answer can therefore turn false
// without any change to the state.
bool Account::State::is_offline(const Core& core) const {
    return core.preferences->is_offline() && !checking && !browser && receipt &&
           offline_receipt_valid_at(*receipt, now_unix_ms());
}

Result<AccountStatus> Account::account_status() {
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    AccountStatus status{.pending = account->browser.has_value(), .error = account->error};
    auto* session = core->sessions->signed_in();
    // phase() reads this time without a lock. Without a session it is set to the clock's zero
    // point, which sends phase() back to this method.
    signed_in_until = session ? session->until : SleeplessClock::time_point();
    // Online, a session that is no longer live still counts as signed in, which leaves the watcher
    // time to renew it. In offline mode such a session is passed over, and the receipt decides.
    if (session && (session->is_live() || !core->preferences->is_offline())) {
        status.phase = Phase::signed_in;
        status.account_key = session->account_key;
        status.display_name = session->display_name;
        status.remembered = session->refresh_token.has_value();
    } else if (account->is_offline(*core)) {
        status.phase = Phase::offline;
        status.account_key = account->receipt->account_key;
        status.display_name = account->receipt->display_name;
        status.remembered = true;
    } else if (account->checking) status.phase = Phase::checking;
    else if (account->browser) status.phase = Phase::waiting;
    else status.phase = account->error ? Phase::error : Phase::signed_out;
    return status;
}

// Every caller has released its locks by now. Clearing the cached time first makes the next
// phase() work out the answer anew instead of repeating the old one.
void Account::notify_account_changed() {
    signed_in_until = SleeplessClock::time_point();
    emit("tolvu-native-account", "null");
    json::Object identity{{"accountKey", nullptr}};
    if (auto key = connection.identity().account_key) identity["accountKey"] = *key;
    emit("tolvu-community-connection", json::compact(json::Value(std::move(identity))));
}

// --- Signing in through the browser

Result<AccountStatus> Account::begin_browser_sign_in(bool remember) {
    auto prepared = TRY(prepare_browser_sign_in(site, service.issuer, remember));
    // Shared, because the worker goes on using it after this call has returned, while the link is
    // still read from it here.
    const auto sign_in = std::make_shared<BrowserSignIn>(std::move(prepared));
    auto account = TRY(state.lock());
    const auto ticket = TRY(connection.begin_connection_attempt());
    std::stop_source cancelled;

    // Only workers that have ended are taken out. The list has no lock of its own; the state lock
    // taken above covers it.
    sign_ins.remove_if([](const Worker& ended) { return !ended.running(); });
    const bool started = sign_ins.emplace_back().start("sign-in", [=, this](std::stop_token stop) {
        // Passes the worker's own stop on to the attempt's stop source, so that one token covers
        // both a cancelled attempt and the end of the program.
        std::stop_callback at_exit(stop, [=]() mutable { cancelled.request_stop(); });
        run_browser_sign_in(*sign_in, ticket, cancelled.get_token());
    });
    if (!started) {
        connection.end_connection_attempt(ticket);
        return fail("Could not prepare browser sign-in.");
    }
    // The new worker may be running already, but complete_sign_in and fail_sign_in need the state
    // lock held here. So this drops the older attempt, and the new one is entered before its
    // worker can clear it.
    account->drop_browser_sign_in();
    account->browser = {cancelled, sign_in->link};
    account->checking = false;
    account->error.reset();
    // account_status locks the store and then this same state, so the lock must be gone before it
    // is called below.
    account.release();
    notify_account_changed();
    return account_status();
}

void Account::run_browser_sign_in(BrowserSignIn& sign_in, const Ticket& ticket, std::stop_token cancelled) {
    auto finish = [&]() -> Result<> {
        const auto code = TRY(sign_in.back.wait_for_browser_return(sign_in.expected, cancelled));
        // The browser may return just as the attempt is cancelled or replaced. Looking again here
        // avoids exchanging a code for a sign-in that nobody wants any more.
        if (cancelled.stop_requested() || !connection.is_pending(ticket)) return fail("Sign-in cancelled.");
        const auto answer = TRY(service.exchange_code(code, sign_in));
        auto completed = complete_sign_in(ticket, answer);
        // The service has granted an authorization by now. If it cannot be put to use, it is
        // revoked rather than left standing.
        if (!completed) service.revoke_authorization(answer.authorization_id, answer.strongest_token());
        return completed;
    };
    if (auto finished = finish(); !finished) fail_sign_in(ticket, finished.error().text);
}

Result<> Account::complete_sign_in(const Ticket& ticket, const TokenAnswer& answer) {
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    // Checked again under both locks, since the ticket may have ended while the service was
    // answering.
    if (!connection.is_pending(ticket)) return fail("This sign-in was cancelled or replaced.");

    auto receipt = offline_receipt(answer, now_unix_ms());
    // Saving is part of finishing the attempt: if it fails, TRY returns here, and neither the
    // session nor the state below has changed.
    TRY(connection.finish_connection_attempt(ticket, answer.token, answer.account_key, [&]() -> Result<> {
        TRY(remember(answer, receipt));
        // Only a browser sign-in turns offline mode off. A renewal or the start check leaves the
        // player's setting as it is.
        return account->browser ? leave_offline_mode(*core) : Result<>();
    }));

    const auto previous = core->sessions->sign_in(answer);
    account->receipt = std::move(receipt);
    account->checking = false;
    account->browser.reset();
    account->error.reset();
    account.release();
    core.release();
    notify_account_changed();
    // A renewal keeps its authorization, and revoking that would end the session just opened. Only
    // a session under another authorization is given up.
    if (previous && previous->authorization_id != answer.authorization_id)
        service.revoke_authorization(previous->authorization_id, previous->strongest_token());
    return {};
}

// Writes what is to survive a restart, or removes what was to.
Result<> Account::remember(const TokenAnswer& answer, const std::optional<OfflineReceipt>& receipt) {
    // Signing in without being remembered also removes an account saved earlier, so that the next
    // start does not bring that one back.
    if (!answer.refresh_token) return files.forget_remembered_account();
    TRY(files.save_remembered_account({answer.authorization_id, *answer.refresh_token, answer.account_key}));
    // A receipt that cannot be saved does not spoil the sign-in; what is lost is offline play
    // after a restart.
    if (receipt) (void)files.save_offline_receipt(*receipt);
    return {};
}

// Who signs in wants to be online; in offline mode the new account could do nothing.
Result<> Account::leave_offline_mode(Core& core) {
    if (!core.preferences->is_offline()) return {};
    auto left = core.preferences->change([](auto& next) { next.settings.offline = false; });
    // remember() has just saved the account, but the sign-in is about to fail with this error, so
    // the saved account is taken back.
    if (!left) (void)files.forget_remembered_account();
    return left;
}

void Account::fail_sign_in(const Ticket& ticket, std::string message) {
    // The state changes only if this ticket was still the pending one. A late failure of a
    // replaced attempt thus cannot put its error over the newer attempt.
    if (auto account = state.lock(); account && connection.end_connection_attempt(ticket)) {
        (*account)->checking = false;
        (*account)->browser.reset();
        (*account)->error = std::move(message);
    }
    notify_account_changed();
}

Result<std::string> Account::browser_sign_in_link() {
    auto account = TRY(state.lock());
    if (!account->browser) return fail("Start a new sign-in to get a browser link.");
    return account->browser->link;
}

Result<AccountStatus> Account::cancel_sign_in() {
    // Read before the state is locked, which keeps the order of store first and state second.
    const bool has_session = TRY(store.read([](const Core& core) { return core.sessions->account.has_value(); }));
    auto account = TRY(state.lock());
    // Cancelling the check at start means giving up the remembered account, or the next start
    // would try it again. With a session open the check is a renewal, and the file stays. If the
    // file cannot be removed, nothing is cancelled.
    if (account->checking && !has_session) TRY(files.forget_remembered_account());
    connection.end_any_attempt();
    account->drop_browser_sign_in();
    account->checking = false;
    account->error.reset();
    account.release();
    notify_account_changed();
    return account_status();
}

// --- Signing out

Result<> Account::sign_out() {
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    // Comes first because it can fail: the player then stays signed in with nothing changed.
    // renew_session_if_due counts on that.
    TRY(files.forget_remembered_account());
    account->drop_browser_sign_in();
    account->receipt.reset();
    account->checking = false;
    account->error.reset();
    const auto session = std::exchange(core->sessions->account, std::nullopt);
    // Tells one sign-in from the next even for the same player: a SaveAccount taken at 7 no longer
    // equals one taken at 8.
    ++core->sessions->identity;
    connection.clear_connection();
    account.release();
    core.release();
    notify_account_changed();
    if (session) service.revoke_authorization(session->authorization_id, session->strongest_token());
    return {};
}

Result<bool> Account::end_session(std::string_view token) {
    auto core = TRY(store.lock());
    auto* session = core->sessions->signed_in();
    // A late refusal of an older token must not end the session that has replaced it.
    if (!session || session->token != token) return false;
    // The session is made due instead of being removed. The watcher finds no time left and renews
    // it, or signs out if there is no refresh token.
    core->sessions->account->until = SleeplessClock::now();
    core.release();
    notify_account_changed();
    watcher_bell.ring();
    return true;
}

// --- Staying signed in

void Account::start_watching() {
    watcher.start("account", [this](std::stop_token stop) {
        // Runs to its end before the first round, on the same thread, so the start check and a
        // renewal do not overlap here.
        check_remembered_account();
        while (watcher_bell.wait(stop, 5s)) renew_session_if_due();
    });
}

// Its ticket is as old as the account, so that a player who is quicker with the browser wins.
void Account::check_remembered_account() {
    // A store that cannot be read counts as offline, so that no request goes out on a guess.
    const bool is_offline = ::is_offline(store).value_or(true);
    auto account = files.load_remembered_account();
    const bool has_usable = account && *account && is_usable(**account);

    if (is_offline) {
        auto receipt = has_usable ? files.load_offline_receipt(**account, now_unix_ms()) : std::nullopt;
        // No request is made in offline mode: the saved receipt settles it. If the player has
        // begun a browser sign-in meanwhile, the ticket is gone and the receipt is dropped.
        if (auto held = state.lock(); held && connection.end_connection_attempt(at_start)) {
            (*held)->checking = false;
            (*held)->error = receipt ? std::nullopt : std::optional<std::string>(no_receipt);
            (*held)->receipt = std::move(receipt);
        }
        return notify_account_changed();
    }
    // Nothing was remembered, which is no error: the check just ends, and the phase becomes signed
    // out.
    if (account && !*account) {
        if (auto held = state.lock(); held && connection.end_connection_attempt(at_start)) (*held)->checking = false;
        return notify_account_changed();
    }

    // Stands for the two cases without a usable account: one with a wrong form asks for a new
    // sign-in, an unreadable file reports its own error. A usable account overwrites it on the
    // next line.
    Result<> restored = account ? fail("Sign in again to Tolvu.") : std::unexpected(account.error());
    if (has_usable) restored = refresh_remembered_sign_in(at_start, **account);
    if (restored || exit.stop_requested()) return;
    // Only while the ticket is pending does the file still belong to this check; a newer sign-in
    // may have saved its own account there.
    if (auto held = state.lock(); held && connection.is_pending(at_start)) (void)files.forget_remembered_account();
    fail_sign_in(at_start, restored.error().text);
}

// Who goes offline while the service is silent keeps the sign-in, and plays on.
Result<> Account::refresh_remembered_sign_in(const Ticket& ticket, const Remembered& account) {
    if (!connection.is_pending(ticket)) return fail("Sign-in was cancelled or replaced.");
    auto refresh = [&]() -> Result<> {
        const auto answer = TRY(service.refresh(account));
        // The answer must be for the same account under the same authorization. Anything else is
        // refused, and what the service granted is revoked.
        const bool is_same =
            answer.account_key == account.account_key && answer.authorization_id == account.authorization_id;
        Result<> completed = fail("Your saved account could not be verified. Sign in again.");
        if (is_same) completed = complete_sign_in(ticket, answer);
        if (!completed) service.revoke_authorization(answer.authorization_id, *answer.refresh_token);
        return completed;
    };
    auto refreshed = refresh();
    if (!refreshed && !is_offline(store).value_or(true))
        service.revoke_authorization(account.authorization_id, account.refresh_token);
    return refreshed;
}

// A computer that has slept takes a while to connect again, and a renewal that fails would sign the player out.
bool Account::is_connected_again() {
    const auto now = SleeplessClock::now();
    // Rounds are about 5 s apart, so a gap of over a minute is taken for sleep. The flag stays set
    // over later rounds until the service has been reached.
    has_slept |= now - std::exchange(last_round, now) > 1min;
    const bool may_ask = store.read([](const Core& core) {
        return core.sessions->account && !core.preferences->is_offline();
    }).value_or(false);
    if (has_slept && may_ask) has_slept = !service.can_be_reached();
    return !has_slept;
}

void Account::renew_session_if_due() {
    if (!is_connected_again()) return;
    Remembered renewable;
    // Stays empty unless there is a refresh token to renew with. Both locks end with the block
    // below, so the request runs without them.
    Ticket ticket;
    {
        auto core = store.lock();
        if (!core || (*core)->preferences->is_offline() || !(*core)->sessions->account) return;
        const AccountSession& session = *(*core)->sessions->account;
        if (session.until - SleeplessClock::now() > renewal_window) return;
        // A session that is not remembered cannot be renewed, so it may run out. Once it is no
        // longer live, the empty ticket leads to sign_out.
        if (session.is_live() && !session.refresh_token) return;
        auto account = state.lock();
        if (!account || (*account)->browser || (*account)->checking) return;
        if (session.refresh_token) {
            renewable = {session.authorization_id, *session.refresh_token, session.account_key};
            auto begun = connection.begin_connection_attempt();
            if (!begun) return;
            ticket = std::move(*begun);
            (*account)->checking = true;
        }
    }
    if (!ticket) return (void)sign_out();

    auto renewed = refresh_remembered_sign_in(ticket, renewable);
    // If the ticket has already ended, the player cancelled or signed in anew, and that outcome
    // must stand.
    if (renewed || exit.stop_requested() || !connection.end_connection_attempt(ticket)) return;
    const bool is_over = !is_offline(store).value_or(true);
    if (is_over && !sign_out()) {                             // the file is still there, but its token is spent
        auto core = store.lock();
        // Without its token the session is not renewed again in later rounds; once it is no longer
        // live, they try to sign out instead.
        if (core && (*core)->sessions->account) (*core)->sessions->account->refresh_token.reset();
    }
    // Comes after sign_out, which clears the error: only now can the reason for the lost session
    // be shown. A browser sign-in begun meanwhile keeps its own state.
    if (auto account = state.lock(); account && !(*account)->browser) {
        (*account)->checking = false;
        if (is_over) (*account)->error = renewed.error().text;
    }
    notify_account_changed();
}

// Members are built in the order of their declaration in the class, not of this list: exit has to
// stand before service, which takes its token.
Account::Account(Store& store, Connection& connection, std::shared_ptr<const net::Endpoints> endpoints,
                 AccountFiles files, Emit emit)
    : store(store), connection(connection), files(std::move(files)), emit(std::move(emit)), site(endpoints->site),
      service(endpoints, exit.get_token()), at_start(connection.begin_connection_attempt().value_or(nullptr)) {}

// What the service is being told now would be lost, and with it perhaps the remembered account: before the members end,
// the last of them first, it gets a moment more.
Account::~Account() {
    patience_at_exit.start("account-exit", [this](std::stop_token all_ended) {
        // The wait gives true when the 3 s have passed, and only then are open requests broken
        // off. This worker is declared before the service, the sign-ins and the watcher, so it is
        // stopped after they have ended.
        if (Bell().wait(all_ended, 3s)) exit.request_stop();
    });
}

// --- What other features ask

Result<Account::PlayMode> Account::shortcut_play_mode() {
    const auto phase = TRY(account_status()).phase;
    if (phase == Phase::signed_in) return PlayMode::online;
    if (phase == Phase::offline) return PlayMode::offline;
    return fail("Sign in to Tolvu to play from this shortcut.");
}

Result<> Account::check_offline_play(const Core& core) {
    if (TRY(state.lock())->is_offline(core)) return {};
    return fail("Offline play needs a previously verified remembered account.");
}

std::optional<Account::SaveAccount> Account::current_save_account(const Core& core) {
    const std::uint64_t identity = core.sessions->identity;
    // In offline mode even an open session is passed over, and the saves belong to the account of
    // the receipt, if that is still valid.
    const auto* signed_in = core.preferences->is_offline() ? nullptr : core.sessions->signed_in();
    if (signed_in) return SaveAccount{signed_in->account_key, identity};
    const auto account = state.lock();
    if (!account || !(*account)->is_offline(core)) return std::nullopt;
    return SaveAccount{(*account)->receipt->account_key, identity};
}

// --- What the gate asks

std::string_view Account::phase() {
    const auto text_of = [](Phase phase) { return json::names<Phase>[static_cast<std::size_t>(phase)].text; };
    // The common case, without a lock. From the session's end on, or after a notification, the
    // full status is worked out.
    if (SleeplessClock::now() < signed_in_until.load()) return text_of(Phase::signed_in);
    auto status = account_status();
    // An empty text stands for a status that could not be read. It equals no phase, so
    // has_identity then answers false.
    return status ? text_of(status->phase) : "";
}

bool Account::may_play_offline() {
    auto core = store.lock();
    return core && check_offline_play(**core);
}

bool Account::has_identity() {
    // Asked once, so that both comparisons look at the same moment.
    const auto now = phase();
    return now == "signed-in" || now == "offline";
}

}
