#pragma once
#include "base/workers.h"
#include "commands/gate.h"
#include "community/browser_sign_in.h"
#include "community/connection.h"
#include "community/session.h"
#include "community/token_service.h"
#include <atomic>
#include <list>

namespace community {

// What pages know of the account.
struct AccountStatus {
    enum class Phase : std::uint8_t { signed_in, offline, checking, signed_out, error, waiting };
    Phase phase = Phase::checking;
    std::optional<std::string> account_key, display_name;
    bool remembered = false;
    bool pending = false;                                     // a browser is expected back
    std::optional<std::string> error;
    static const json::Record table;
};

// Signs the player in through the browser, keeps the session alive, and remembers the account on this computer when the
// player wishes so.
class Account : public commands::Account {
public:
    using Emit = std::function<void(std::string_view event, std::string_view payload)>;         // to all pages
    Account(Store& store, Connection& connection, std::shared_ptr<const net::Endpoints> endpoints, AccountFiles files,
            Emit emit);
    ~Account();

    // Looks after the account in the background: the remembered one first, then the session's renewals.
    void start_watching();
    void check_remembered_account();
    void renew_session_if_due();

    Result<AccountStatus> begin_browser_sign_in(bool remember);
    Result<std::string> browser_sign_in_link();
    Result<AccountStatus> cancel_sign_in();
    Result<> sign_out();
    // The service no longer knows this session; a remembered account gets a new one. False: it is not the current one.
    Result<bool> end_session(std::string_view token);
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

    std::string_view phase() override;
    bool may_play_offline() override;
    bool has_identity() override;

private:
    struct Attempt {
        std::stop_source cancelled;
        std::string link;
    };
    struct State {
        std::optional<OfflineReceipt> receipt;
        std::optional<std::string> error;
        std::optional<Attempt> browser;                       // that is expected back
        bool checking = true;

        void drop_browser_sign_in();
        bool is_offline(const Core& core) const;
    };

    // All work on a sign-in holds a ticket. Whatever makes the work worthless ends the ticket, and then it changes
    // nothing any more.
    using Ticket = Connection::Ticket;
    void run_browser_sign_in(BrowserSignIn& sign_in, const Ticket& ticket, std::stop_token cancelled);
    Result<> refresh_remembered_sign_in(const Ticket& ticket, const Remembered& account);
    Result<> complete_sign_in(const Ticket& ticket, const TokenAnswer& answer);
    Result<> remember(const TokenAnswer& answer, const std::optional<OfflineReceipt>& receipt);
    Result<> leave_offline_mode(Core& core);
    void fail_sign_in(const Ticket& ticket, std::string message);
    bool is_connected_again();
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
    // As far as it is known: asked for every command, which so needs no lock while the player is signed in.
    std::atomic<SleeplessClock::time_point> signed_in_until = SleeplessClock::time_point();
    std::list<Worker> sign_ins;                               // one for each attempt; only the newest matters
    SleeplessClock::time_point last_round = SleeplessClock::now();
    bool has_slept = false;                                   // since the service was last reached
    Bell watcher_bell;
    Worker watcher;
};

}
