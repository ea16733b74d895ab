#pragma once
#include "account/browser_sign_in.h"
#include "account/connection.h"
#include "account/session.h"
#include "account/token_service.h"
#include "base/workers.h"
#include "commands/gate.h"
#include <atomic>
#include <list>

namespace account {

// What pages know of the account.
struct AccountStatus {
    enum class Phase : std::uint8_t { signed_in, offline, checking, signed_out, error, waiting };
    Phase phase = Phase::checking;
    std::optional<std::string> account_key, display_name;
    bool remembered = false;
    bool pending = false;                                     // a browser is expected back
    std::optional<std::string> error;
    std::string error_code;
    bool awaits_service = false;                              // signs in by itself once that answers
    static const json::Record table;
};

// Signs the player in through the browser, keeps the session alive, and remembers the account on this computer when the
// player wishes so. A remembered sign-in ends when the service refuses it. While that cannot be reached, or does not
// answer as it should, it only waits, and the player goes on with the installed games.
class Account : public commands::Account, public Renewer {
public:
    using Emit = std::function<void(std::string_view event, std::string_view payload)>;         // to all pages
    Account(Store& store, Connection& connection, std::shared_ptr<const net::Endpoints> endpoints, AccountFiles files,
            Emit emit);
    ~Account() { end(); }
    // The launcher ends. What the service is being told now would be lost, and with it perhaps the remembered account: it
    // gets a moment more, and nobody waits longer for an answer.
    void end();

    // Looks after the account in the background: the remembered one first, then the session's renewals.
    void start_watching();
    void check_remembered_account();
    void renew_session_if_due();

    Result<AccountStatus> begin_browser_sign_in(bool remember);
    Result<std::string> browser_sign_in_link();
    Result<AccountStatus> cancel_sign_in();
    Result<> sign_out();
    // Signs in anew by what is remembered, also out of offline mode. A status without a session: only the browser helps.
    Result<AccountStatus> go_online();
    // The service no longer knows this session; a remembered account gets a new one. False: it is not the current one.
    Result<bool> end_session(std::string_view token);
    bool renew_session(const std::string& token) override;
    Result<AccountStatus> account_status();

    // For the features that work offline too. Who is signed in stands in the core.
    enum class PlayMode : std::uint8_t { online, offline };
    Result<PlayMode> shortcut_play_mode();
    Result<> check_offline_play(const Core& core);
    // Whose saves these are; nobody's while nobody is known. The number changes with who is signed in.
    struct SaveAccount {
        std::string key;
        std::uint64_t identity = 0;
        bool operator==(const SaveAccount&) const = default;
    };
    std::optional<SaveAccount> current_save_account(const Core& core);

    bool has(commands::Needs wanted) override;

private:
    using Phase = AccountStatus::Phase;
    using Ticket = Connection::Ticket;

    // The sign-in that is under way. Whatever makes its work worthless ends it, and then that changes nothing any more.
    struct SignIn {
        Ticket ticket;
        std::string link;                                     // for the browser; empty: by what is remembered
        std::stop_source cancelled;
    };
    // The sign-in of an earlier start, until the service has renewed or refused it.
    struct Awaited {
        Remembered account;
        std::string reason;                                   // why it still waits
    };
    struct State {
        std::optional<SignIn> under_way;
        std::optional<Awaited> awaited;
        std::optional<OfflineReceipt> receipt;
        std::optional<Error> error;
        bool is_in_browser() const { return under_way && !under_way->link.empty(); }
    };
    Phase phase_of(const Core& core, const State& account) const;
    bool is_offline(const Core& core, const State& account) const;
    bool is_patient() const { return SleeplessClock::now() < patient_until; }
    std::optional<AccountSession> set_session(Core& core, std::optional<AccountSession> next);

    Result<Ticket> begin_sign_in(State& account, SignIn sign_in);
    bool end_sign_in(State& account, const Ticket& ticket);   // false: another one took its place, or it has ended
    void drop_sign_in(State& account);
    void run_browser_sign_in(BrowserSignIn& sign_in, const Ticket& ticket, std::stop_token cancelled);
    Result<> complete_sign_in(const Ticket& ticket, const TokenAnswer& answer);
    Result<> remember(const TokenAnswer& answer, const std::optional<OfflineReceipt>& receipt);
    void fail_sign_in(const Ticket& ticket, std::string message);

    static std::optional<Remembered> remembered_account(const Core& core, const State& account);
    Result<Remembered> find_remembered();
    Result<> renew();                                         // `renewing` is held
    Result<> refresh_remembered_sign_in();
    void end_remembered_sign_in(std::string reason);
    void notify_account_changed();

    Store& store;
    Connection& connection;
    const AccountFiles files;
    const Emit emit;
    const std::string site;
    std::stop_source exit;                                    // breaks off the requests
    Worker patience_at_exit;
    TokenService service;
    Guarded<State> state{Rank::account, "Account busy."};
    const Ticket at_start;                                    // for the remembered account
    // A computer often starts before its network: nobody is told of that sooner.
    const SleeplessClock::time_point patient_until = SleeplessClock::now() + std::chrono::seconds(3);
    // Held by whoever renews the session: who comes second finds the new one, and spends no token twice. Nobody holds
    // the library meanwhile.
    std::mutex renewing;
    static constexpr std::chrono::seconds first_pause{5};
    std::chrono::seconds pause = first_pause;                 // before the service is asked again, when it answers badly
    SleeplessClock::time_point next_renewal = {};
    // Asked for every command, which so needs no lock while the player is signed in.
    std::atomic<SleeplessClock::time_point> signed_in_until = SleeplessClock::time_point();
    std::list<Worker> sign_ins;                               // one for each attempt; only the newest matters
    Bell watcher_bell;
    Worker watcher, patience;
};

}
