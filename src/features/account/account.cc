/*
 * Signs the player in through the browser or from a remembered account, renews the session before
 * it ends, and answers whether play is online, offline or refused. The session lives in the
 * store's Core; the sign-in under way, the awaited account, the offline receipt and the last error
 * live in `state`. Where both are locked, the store comes first, and both are released before
 * events are sent or the service is asked. A ticket identifies a sign-in, so a late result of a
 * replaced one changes nothing. Renewals take turns through `renewing`.
 */
#include "account/account.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/uuid.h"
#include "commands/command.h"
#include "preferences/document.h"
#include "preferences/online.h"

template <> inline constexpr json::Spelling json::names<account::AccountStatus::Phase>[] = {
    "signed-in", "offline", "checking", "signed-out", "error", "waiting"};

namespace account {

constinit const json::Record AccountStatus::table = {"AccountStatus", json::strict, {
    json::required("phase", &AccountStatus::phase),
    json::required("accountKey", &AccountStatus::account_key),
    json::required("displayName", &AccountStatus::display_name),
    json::required("remembered", &AccountStatus::remembered),
    json::required("pending", &AccountStatus::pending),
    json::required("error", &AccountStatus::error),
    json::required("errorCode", &AccountStatus::error_code).unless_empty(),
    json::required("awaitsService", &AccountStatus::awaits_service)}};

namespace {

using namespace std::chrono_literals;

// With 310 s left nothing happens yet, with 290 s the session is renewed. The longest pause is
// shorter than the window, so even after it another attempt fits in before the session ends.
constexpr auto renewal_window = 300s, longest_pause = 240s;

// Checks the form of what was read from the file; whether the token still works is for the service
// to say.
bool is_usable(const Remembered& account) {
    return is_token(account.refresh_token) && is_account_key(account.account_key) &&
           Uuid::parse_any(account.authorization_id);
}

// No receipt without a refresh token, so offline play is tied to being remembered. A receipt that
// would not be valid even now is not handed out.
std::optional<OfflineReceipt> offline_receipt(const TokenAnswer& answer, std::uint64_t now) {
    if (!answer.refresh_token) return std::nullopt;
    OfflineReceipt receipt{answer.authorization_id, answer.account_key, answer.display_name, now, answer.offline_until};
    return offline_receipt_valid_at(receipt, now) ? std::optional(std::move(receipt)) : std::nullopt;
}

// Changes the preferences only when offline mode is on.
Result<> leave_offline_mode(Core& core) {
    if (!core.preferences->is_offline()) return {};
    return core.preferences->change([](auto& next) { next.settings.offline = false; });
}

}

// --- What holds now

// Offline because the player said so, or because the service does not answer.
bool Account::is_offline(const Core& core, const State& account) const {
    const bool is_alone = core.preferences->is_offline() || (account.awaited && !is_patient());
    // A browser sign-in takes precedence over offline. True here also means that `receipt` is set,
    // which account_status() and current_save_account() rely on when they read it.
    return is_alone && !account.is_in_browser() && account.receipt &&
           offline_receipt_valid_at(*account.receipt, now_unix_ms());
}

// The order of the tests decides, as several can hold at once: a usable offline receipt hides an
// error, and a browser sign-in hides an earlier one.
AccountStatus::Phase Account::phase_of(const Core& core, const State& account) const {
    const auto* session = core.sessions->signed_in();
    // A session that has run out still counts while the player has not chosen offline mode;
    // renewal is then still to come.
    if (session && (session->is_live() || !core.preferences->is_offline())) return Phase::signed_in;
    if (is_offline(core, account)) return Phase::offline;
    if (account.is_in_browser()) return Phase::waiting;
    if (account.error) return Phase::error;
    // While patience lasts, a service that does not answer shows as checking and not as an error.
    if (account.awaited && !account.awaited->reason.empty() && !is_patient()) return Phase::error;
    return account.under_way || account.awaited ? Phase::checking : Phase::signed_out;
}

Result<AccountStatus> Account::account_status() {
    // Both locks are held to the end, so the phase and the names beside it describe the same
    // moment.
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    AccountStatus status{.phase = phase_of(*core, *account), .pending = account->is_in_browser(),
                         .awaits_service = account->awaited.has_value()};
    if (account->error) status.error = account->error->text, status.error_code = account->error->code;
    if (status.phase == Phase::signed_in) {
        const AccountSession& session = *core->sessions->account;
        status.account_key = session.account_key;
        status.display_name = session.display_name;
        status.remembered = session.refresh_token.has_value();
    } else if (status.phase == Phase::offline) {
        // The phase was offline, so the receipt is there.
        status.account_key = account->receipt->account_key;
        status.display_name = account->receipt->display_name;
        status.remembered = true;
    } else if (status.phase == Phase::error && !status.error) status.error = account->awaited->reason;
    return status;
}

// The only one who changes who is signed in, so that the gate always knows it. Answers who was.
std::optional<AccountSession> Account::set_session(Core& core, std::optional<AccountSession> next) {
    // Kept beside the session so that has() can answer without a lock. With nobody signed in it is
    // the clock's zero point, which has passed.
    signed_in_until = next ? next->until : SleeplessClock::time_point();
    return next ? core.sessions->sign_in(std::move(*next)) : std::exchange(core.sessions->account, std::nullopt);
}

// Each caller here has given up its locks on the store and the state by then, so a listener may
// ask for the status at once.
void Account::notify_account_changed() {
    emit("tolvu-native-account", "null");
    json::Object identity{{"accountKey", nullptr}};
    if (auto key = connection.identity().account_key) identity["accountKey"] = *key;
    emit("tolvu-community-connection", json::compact(json::Value(std::move(identity))));
}

// --- The sign-in that is under way

Result<Account::Ticket> Account::begin_sign_in(State& account, SignIn sign_in) {
    // Comes first, so that when no ticket is given the sign-in already under way goes on
    // undisturbed.
    sign_in.ticket = TRY(connection.begin_connection_attempt());
    if (account.under_way) account.under_way->cancelled.request_stop();
    account.under_way = std::move(sign_in);
    return account.under_way->ticket;
}

// False means that this sign-in was cancelled or replaced, and the caller then leaves the state to
// whoever holds it now.
bool Account::end_sign_in(State& account, const Ticket& ticket) {
    if (!account.under_way || account.under_way->ticket != ticket) return false;
    drop_sign_in(account);
    return true;
}

void Account::drop_sign_in(State& account) {
    if (!account.under_way) return;
    account.under_way->cancelled.request_stop();
    connection.end_connection_attempt(account.under_way->ticket);
    account.under_way.reset();
}

Result<> Account::complete_sign_in(const Ticket& ticket, const TokenAnswer& answer) {
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    // Checked under both locks, which stay held until the new session is in place, so a
    // cancellation comes either before all of this or after it.
    if (!account->under_way || account->under_way->ticket != ticket)
        return fail("This sign-in was cancelled or replaced.");

    auto receipt = offline_receipt(answer, now_unix_ms());
    // Storing the account and leaving offline mode are part of finishing the attempt. When this
    // fails, the session, receipt and error below are left as they were.
    TRY(connection.finish_connection_attempt(ticket, answer.token, answer.account_key, [&]() -> Result<> {
        TRY(remember(answer, receipt));
        // Who signs in wants to be online; in offline mode the new account could do nothing.
        auto left = account->is_in_browser() ? leave_offline_mode(*core) : Result<>();
        // The sign-in fails here, so the account just written must not come back at the next
        // start.
        if (!left) (void)files.forget_remembered_account();
        return left;
    }));

    const auto previous = set_session(*core, answer);
    const auto awaited = std::exchange(account->awaited, std::nullopt);
    account->receipt = std::move(receipt);
    account->under_way.reset();
    account->error.reset();
    // Revoking asks the service and listeners may call back, so neither happens under the locks.
    account.release();
    core.release();
    notify_account_changed();
    // A renewal keeps its authorization, and revoking that would end the session just made. Only a
    // different, replaced one is given up.
    if (previous && previous->authorization_id != answer.authorization_id)
        service.revoke_authorization(previous->authorization_id, previous->strongest_token());
    if (awaited && awaited->account.authorization_id != answer.authorization_id)
        service.revoke_authorization(awaited->account.authorization_id, awaited->account.refresh_token);
    return {};
}

// Writes what is to survive a restart, or removes what was to.
Result<> Account::remember(const TokenAnswer& answer, const std::optional<OfflineReceipt>& receipt) {
    // Without a refresh token this player is not to be remembered, and a file from an earlier
    // sign-in must not bring somebody else back.
    if (!answer.refresh_token) return files.forget_remembered_account();
    TRY(files.save_remembered_account({answer.authorization_id, *answer.refresh_token, answer.account_key}));
    // Failing to write the receipt costs offline play after a restart, not the sign-in.
    if (receipt) (void)files.save_offline_receipt(*receipt);
    return {};
}

// --- Signing in through the browser

Result<AccountStatus> Account::begin_browser_sign_in(bool remember) {
    auto prepared = TRY(prepare_browser_sign_in(site, service.issuer, remember));
    // Shared with the worker, which goes on using it after this method has returned.
    const auto sign_in = std::make_shared<BrowserSignIn>(std::move(prepared));
    auto account = TRY(state.lock());
    std::stop_source cancelled;
    const auto ticket = TRY(begin_sign_in(*account, {{}, sign_in->link, cancelled}));
    account->error.reset();

    // Clears out workers that have ended; a replaced sign-in may still be winding down and keeps
    // its entry.
    sign_ins.remove_if([](const Worker& ended) { return !ended.running(); });
    const bool started = sign_ins.emplace_back().start("sign-in", [=, this](std::stop_token stop) {
        // Copies of a stop_source share one state, so the wait ends alike when the program stops
        // this worker and when the sign-in is cancelled or replaced.
        std::stop_callback at_exit(stop, [=]() mutable { cancelled.request_stop(); });
        run_browser_sign_in(*sign_in, ticket, cancelled.get_token());
    });
    if (!started) {
        // The state was locked throughout, so nobody has seen this sign-in, and it is undone here.
        drop_sign_in(*account);
        return fail("Could not prepare browser sign-in.");
    }
    account.release();
    notify_account_changed();
    return account_status();
}

void Account::run_browser_sign_in(BrowserSignIn& sign_in, const Ticket& ticket, std::stop_token cancelled) {
    auto finish = [&]() -> Result<> {
        const auto code = TRY(sign_in.back.wait_for_browser_return(sign_in.expected, cancelled));
        // The code may arrive just as the player cancels; this keeps it from being exchanged for
        // tokens nobody wants.
        if (cancelled.stop_requested()) return fail("Sign-in cancelled.");
        const auto answer = TRY(service.exchange_code(code, sign_in));
        auto completed = complete_sign_in(ticket, answer);
        // The service has issued tokens that nobody holds on to, so the authorization is given
        // back.
        if (!completed) service.revoke_authorization(answer.authorization_id, answer.strongest_token());
        return completed;
    };
    if (auto finished = finish(); !finished) fail_sign_in(ticket, finished.error().text);
}

void Account::fail_sign_in(const Ticket& ticket, std::string message) {
    // The message is kept only if this sign-in is still the current one; one that was cancelled or
    // replaced leaves no error behind.
    if (auto account = state.lock(); account && end_sign_in(**account, ticket)) (*account)->error = std::move(message);
    notify_account_changed();
}

Result<std::string> Account::browser_sign_in_link() {
    auto account = TRY(state.lock());
    if (!account->is_in_browser()) return fail("Start a new sign-in to get a browser link.");
    return account->under_way->link;
}

// Who does not wait for the remembered account wants another one. Who comes back from the browser wants it again.
Result<AccountStatus> Account::cancel_sign_in() {
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    std::optional<Awaited> forgotten;
    // Deleting the file comes first: if that fails, the method returns with nothing changed. In
    // other phases just the sign-in under way is dropped and the remembered account stays.
    if (phase_of(*core, *account) == Phase::checking) {
        TRY(files.forget_remembered_account());
        forgotten = std::exchange(account->awaited, std::nullopt);
        account->receipt.reset();
    }
    drop_sign_in(*account);
    account->error.reset();
    account.release();
    core.release();
    notify_account_changed();
    if (forgotten) service.revoke_authorization(forgotten->account.authorization_id, forgotten->account.refresh_token);
    return account_status();
}

// --- Signing out

Result<> Account::sign_out() {
    auto core = TRY(store.lock());
    auto account = TRY(state.lock());
    // If the file cannot be removed, the player stays signed in, since a restart would bring the
    // account back. end_remembered_sign_in() handles that failure separately.
    TRY(files.forget_remembered_account());
    drop_sign_in(*account);
    const auto awaited = std::exchange(account->awaited, std::nullopt);
    account->receipt.reset();
    account->error.reset();
    const auto session = set_session(*core, std::nullopt);
    // Counts sign-outs. current_save_account() hands the number out, so the same account after a
    // sign-out differs from before.
    ++core->sessions->identity;
    connection.clear_connection();
    account.release();
    core.release();
    notify_account_changed();
    if (session) service.revoke_authorization(session->authorization_id, session->strongest_token());
    if (awaited) service.revoke_authorization(awaited->account.authorization_id, awaited->account.refresh_token);
    return {};
}

// Marks the session with this token as run out without signing the player out. The answer is false
// when another session has taken its place, and true when this one was over already.
Result<bool> Account::end_session(std::string_view token) {
    auto core = TRY(store.lock());
    auto ended = core->sessions->account;
    if (!ended || ended->token != token) return false;
    if (!ended->is_live()) return true;
    // The session keeps its refresh token, so the watcher, woken below, can renew it. Going
    // through set_session() moves signed_in_until along with it.
    ended->until = SleeplessClock::now();
    set_session(*core, std::move(ended));
    core.release();
    notify_account_changed();
    watcher_bell.ring();
    return true;
}

// --- Staying signed in

void Account::start_watching() {
    // Looks at the remembered account once, then checks for a due renewal: twice a second while
    // patience lasts, later every five seconds or when the bell rings.
    watcher.keep("account", [this](std::stop_token stop) {
        check_remembered_account();
        while (watcher_bell.wait(stop, is_patient() ? 500ms : 5s)) renew_session_if_due();
    });
    // The end of patience changes the phase although nobody touches the state, so listeners have
    // to be told by a timer.
    patience.start("account-patience", [this](std::stop_token stop) {
        // Rounded up, because waking a fraction early would find patience still lasting and
        // announce nothing new.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(patient_until - SleeplessClock::now());
        const auto still_waits = [](const State& now) { return now.awaited.has_value(); };
        if (Bell().wait(stop, left) && state.read(still_waits).value_or(false)) notify_account_changed();
    });
}

// A player who is quicker with the browser wins.
void Account::check_remembered_account() {
    // A store that cannot be read counts as offline, so no renewal starts from here.
    const bool is_offline = ::is_offline(store).value_or(true);
    const auto account = files.load_remembered_account();
    // Three cases: no account stored, a usable one, and a file that is unreadable or malformed.
    // Only the last is deleted, and only in online mode.
    const bool is_nobody = account && !*account, is_good = account && *account && is_usable(**account);
    {
        auto held = state.lock();
        // The constructor registered this sign-in. If a browser sign-in has replaced it, what the
        // file says no longer matters.
        if (!held || !end_sign_in(**held, at_start)) return;
        State& now = **held;
        if (is_good) now.receipt = files.load_offline_receipt(**account, now_unix_ms());
        if (is_offline) {
            if (!now.receipt)
                now.error = {"Sign in online with Remember me to use your installed games after restarting offline.",
                             "nobody_remembered"};
        } else if (is_good) {
            // From here on renew() can find the account, and phase_of() shows it as awaited.
            now.awaited = {**account};
        } else if (!is_nobody) {
            (void)files.forget_remembered_account();
            now.error = account ? "Sign in again to Tolvu." : account.error().text;
        }
    }
    if (is_good && !is_offline) renew_session_if_due();
    else notify_account_changed();
}

// Whom the service can be asked to sign in anew.
std::optional<Remembered> Account::remembered_account(const Core& core, const State& account) {
    const auto& session = core.sessions->account;
    if (!session) return account.awaited ? std::optional(account.awaited->account) : std::nullopt;
    // A session that is not remembered has nothing to renew with; it lasts until its time is up.
    if (!session->refresh_token) return std::nullopt;
    return Remembered{session->authorization_id, *session->refresh_token, session->account_key};
}

void Account::renew_session_if_due() {
    // One renewal at a time. Whoever waited looks at the session afresh and may find nothing left
    // to do.
    std::lock_guard turn(renewing);
    bool is_over = false;
    {
        const auto core = store.lock();
        if (!core || (*core)->preferences->is_offline()) return;
        const auto account = state.lock();
        // A sign-in under way would be replaced by a renewal, so it is left to finish.
        if (!account || (*account)->under_way) return;
        const auto& session = (*core)->sessions->account;
        if (session && session->until - SleeplessClock::now() > renewal_window) return;
        // Without a refresh token the session is left alone while it is live, and signed out once
        // it is over.
        if (!remembered_account(**core, **account)) {
            if (!session || session->is_live()) return;
            is_over = true;
        }
    }
    // Called after the locks are gone, since sign_out() and renew() take them again.
    if (is_over) (void)sign_out();
    else if (SleeplessClock::now() >= next_renewal) (void)renew();
}

// While the service cannot be reached, nothing is risked. What it does not answer as it should is asked again, each time
// after a longer pause.
Result<> Account::renew() {
    // The caller holds `renewing`, which also guards `pause` and `next_renewal`.
    TRY(find_remembered());
    // As long as this fails, the refresh token is not sent and the pause does not grow.
    auto renewed = service.ensure_reached();
    if (renewed) {
        renewed = refresh_remembered_sign_in();
        if (renewed) return pause = first_pause, renewed;
        const bool is_hasty = renewed.error().code == TokenService::too_many;
        // With a pause of 20 s, an answer of too many requests makes it wait 60 s; the next pause
        // is 40 s either way, and doubling ends at 240 s.
        next_renewal = SleeplessClock::now() + (is_hasty ? std::max(pause, 60s) : pause);
        pause = std::min(2 * pause, longest_pause);
    }
    const std::string& reason = renewed.error().text;
    bool is_news = false;
    if (auto account = state.lock(); account && (*account)->awaited)
        is_news = std::exchange((*account)->awaited->reason, reason) != reason;
    if (is_news) notify_account_changed();
    return renewed;
}

Result<> Account::refresh_remembered_sign_in() {
    // In a lambda so that both locks are released before the service is asked.
    const auto begin = [&]() -> Result<std::pair<Remembered, Ticket>> {
        const auto core = TRY(store.lock());
        const auto now = TRY(state.lock());
        const auto account = remembered_account(*core, *now);
        if (!account || now->is_in_browser()) return fail("Sign-in was cancelled or replaced.");
        return std::pair(*account, TRY(begin_sign_in(*now, SignIn())));
    };
    const auto [account, ticket] = TRY(begin());
    const auto refresh = [&]() -> Result<> {
        const auto answer = TRY(service.refresh(account));
        // An answer for another account or authorization must not sign anybody in, so it is
        // treated as a refusal.
        const bool is_same =
            answer.account_key == account.account_key && answer.authorization_id == account.authorization_id;
        Result<> completed = fail("Your saved account could not be verified. Sign in again.", TokenService::refused);
        if (is_same) completed = complete_sign_in(ticket, answer);
        // If the answer belongs to the account that is still remembered, revoking it would end
        // that very sign-in, so it is left alone.
        if (!completed && !(is_same && find_remembered()))
            service.revoke_authorization(answer.authorization_id, *answer.refresh_token);
        return completed;
    };
    auto refreshed = refresh();
    if (refreshed) return refreshed;
    auto now = TRY(state.lock());
    // Only a refusal ends the remembered sign-in, and only if this attempt is still current. Other
    // failures keep the account for the next try. end_sign_in() stands first because it must run
    // in either case.
    const bool is_over = end_sign_in(*now, ticket) && refreshed.error().code == TokenService::refused;
    now.release();
    if (is_over) end_remembered_sign_in(refreshed.error().text);
    return refreshed;
}

Result<Remembered> Account::find_remembered() {
    const auto core = TRY(store.lock());
    auto account = remembered_account(*core, *TRY(state.lock()));
    return account ? Result<Remembered>(std::move(*account)) : fail("Sign in again to Tolvu.");
}

void Account::end_remembered_sign_in(std::string reason) {
    const bool is_forgotten = sign_out().has_value();
    if (auto core = store.lock()) {
        auto account = state.lock();
        if (!is_forgotten && (*core)->sessions->account) {    // the file is still there, but its token is spent
            auto session = *(*core)->sessions->account;
            // The session may run to its end, but remembered_account() now finds nothing to renew
            // it with.
            session.refresh_token.reset();
            set_session(**core, std::move(session));
        }
        if (account) {
            (*account)->awaited.reset();
            // Set after sign_out(), which clears the error. A browser sign-in that has begun
            // meanwhile is not burdened with it.
            if (!(*account)->is_in_browser()) (*account)->error = std::move(reason);
        }
    }
    notify_account_changed();
}

Result<AccountStatus> Account::go_online() {
    std::lock_guard turn(renewing);
    bool is_online = false;
    {
        const auto core = TRY(store.lock());
        const auto account = TRY(state.lock());
        TRY(leave_offline_mode(*core));
        const auto& session = core->sessions->account;
        is_online = session && session->is_live();            // the service has answered meanwhile
        // Starting in offline mode does not set an awaited account, so it is fetched from the file
        // now.
        if (!session && !account->awaited) {
            const auto remembered = files.load_remembered_account().value_or(std::nullopt);
            if (remembered && is_usable(*remembered)) account->awaited = {*remembered};
        }
    }
    if (is_online) return account_status();
    // The player asked for this, so the pause between attempts is not waited out.
    const auto renewed = renew();
    if (!renewed) notify_account_changed();
    auto now = TRY(account_status());
    // Other failures already show in the status. Still being offline does not tell that going
    // online failed, so that is answered as an error.
    if (renewed || now.phase != Phase::offline) return now;
    const Error& reason = renewed.error();
    if (reason.code != TokenService::unreachable) return std::unexpected(reason);
    return fail("Tolvu still cannot be reached. Check your connection.", reason.code);
}

// For a caller whose token was turned away. True means that a session with another token is there
// and the request can be tried again, also when somebody else renewed it while this call waited.
bool Account::renew_session(const std::string& token) {
    std::lock_guard turn(renewing);
    const bool is_current = end_session(token).value_or(false);
    if (is_current && SleeplessClock::now() >= next_renewal) (void)renew();
    return store.read([&](const Core& core) {
        const auto* now = core.sessions->signed_in();
        return now && now->token != token;
    }).value_or(false);
}

Account::Account(Store& store, Connection& connection, std::shared_ptr<const net::Endpoints> endpoints,
                 AccountFiles files, Emit emit)
    : store(store), connection(connection), files(std::move(files)), emit(std::move(emit)), site(endpoints->site),
      service(endpoints, exit.get_token()), at_start(connection.begin_connection_attempt().value_or(nullptr)) {
    // Under way from the beginning, so the phase is checking, not signed out, until
    // check_remembered_account() ends it.
    if (auto account = state.lock()) (*account)->under_way = SignIn{at_start, {}, {}};
    if (auto core = store.lock()) (*core)->sessions->renewer = this;
}

void Account::end() {
    // Set in the constructor and taken back here, so that the sessions no longer call into this
    // object.
    if (auto core = store.lock()) (*core)->sessions->renewer = nullptr;
    if (patience_at_exit.running()) return;
    patience_at_exit.start("account-exit", [this](std::stop_token all_ended) {
        // Requests to the service carry this token. They get three seconds to finish and are then
        // stopped, unless all has ended sooner.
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

// The caller holds the store's lock and passes the Core; locking the store in here would take it
// twice.
Result<> Account::check_offline_play(const Core& core) {
    if (is_offline(core, *TRY(state.lock()))) return {};
    return fail("Offline play needs a previously verified remembered account.");
}

std::optional<Account::SaveAccount> Account::current_save_account(const Core& core) {
    const std::uint64_t identity = core.sessions->identity;
    // In offline mode even a live session is passed over, and the saves go by the offline receipt.
    const auto* signed_in = core.preferences->is_offline() ? nullptr : core.sessions->signed_in();
    if (signed_in) return SaveAccount{signed_in->account_key, identity};
    const auto account = state.lock();
    if (!account || !is_offline(core, **account)) return std::nullopt;
    return SaveAccount{(*account)->receipt->account_key, identity};
}

// --- What the gate asks

bool Account::has(commands::Needs wanted) {
    using enum commands::Needs;
    if (wanted == offline_play) {
        const auto core = store.lock();
        return core && check_offline_play(**core);
    }
    // The common case is settled without a lock. Once the time is over, the full status decides,
    // as an ended session can still count as signed in.
    if (wanted == nothing || SleeplessClock::now() < signed_in_until.load()) return true;
    const auto status = account_status();
    // Whoever needs an account but not a signed-in one is content with offline.
    return status && (status->phase == Phase::signed_in || (wanted != signed_in && status->phase == Phase::offline));
}

}
