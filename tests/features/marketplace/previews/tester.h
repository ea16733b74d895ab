/*
 * Gives the preview tests a signed-in player whose launcher talks to a season's service. The
 * constructor adds the client, the desktop and the previews' lock to the profile's states and
 * switches offline mode off, so that commands reach the service. The helpers then send commands
 * for one target, and the path helpers show where its files lie on disk.
 */
#pragma once
#include "launch/state.h"
#include "marketplace/previews/work.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include "support/desktop.h"
#include "support/profile.h"
#include "support/program.h"
#include "support/runner.h"
#include "support/season.h"
#include <doctest/doctest.h>

// A player who may try them.
struct Tester : Profile {
    net::Client client;
    Desktop desktop;
    previews::PreviewsLock previews{Rank::feature, "Library busy."};
    StubRunner runner{folder.path};

    // The runner and the configuration share the profile's temporary folder, which belongs to the
    // base and therefore exists before these members.
    explicit Tester(const Season& season) : client(season.service.endpoints()) {
        states.add(client, *desktop.shell, previews);
        auto core = store.lock();
        (*core)->launch->configuration_folder = folder.path;
        REQUIRE((*core)->preferences->change([](auto& next) { next.settings.offline = false; }));
    }
    // more is pasted in before the closing brace as it stands, so it must be empty or begin with a
    // comma, like ,"repair":true.
    std::string ask(std::string_view command, const previews::Target& target, std::string_view more = "") const {
        return (*this)(command, fmt::format(R"({{"target":{}{}}})", json::compact(target), more));
    }
    std::string install(const previews::Target& target) const { return ask("install_marketplace_preview", target); }
    std::string verify(const previews::Target& target) const {
        return ask("install_marketplace_preview", target, R"(,"verifyOnly":true)");
    }
    std::string repair(const previews::Target& target) const {
        return ask("install_marketplace_preview", target, R"(,"repair":true)");
    }
    std::string status(const previews::Target& target) const { return ask("marketplace_preview_local_status", target); }
    // The folder is that of account 'b' and does not follow sign_in_as, so a test that signs in as
    // another still looks at the first player's files.
    std::filesystem::path account() const { return folder / "marketplace-previews-v1" / std::string(32, 'b'); }
    std::filesystem::path place(const previews::Target& target) const { return account() / target.publication_id; }
    std::filesystem::path game(const previews::Target& target) const { return place(target) / "game"; }
    // What the next start of the launcher does about unfinished work.
    void start_again() const {
        // A second store is loaded from the same folder, so it knows only what is on disk and
        // nothing of what the first one holds in memory.
        Store next{Rank::core, "Library busy.", app::load(folder.path).value()};
        storage::finish_leftovers(next);
    }
    // Raises the identity each time, even for the same account, so that work begun before can tell
    // that someone signed in since.
    void sign_in_as(char account) {
        auto core = store.lock();
        (*core)->sessions->account->account_key = std::string(32, account);
        ++(*core)->sessions->identity;
    }
};

// The whole answer as ask() returns it, with the mark "! " of a refusal in front, so tests can
// compare it directly.
inline constexpr char repair_needed[] =
    R"(! {"code":"preview_repair_needed","message":"The installed private preview has changed. )"
    R"(Repair can restore the reviewed files."})";
inline constexpr char account_changed[] =
    R"(! {"code":"account_changed","message":"The connected account changed. Reconnect the original account and )"
    R"(check the original listing result before continuing.","status":409})";
