#pragma once
#include "account/session.h"
#include "app/load.h"
#include "base/clock.h"
#include "preferences/document.h"
#include "support/ask.h"
#include "support/folder.h"

// A player's data folder with what the features share over it, as a start of the launcher leaves them; and its
// commands. The player is signed in.
struct Profile {
    TemporaryFolder folder;
    Store store{Rank::core, "Library busy.", app::load(folder.path).value()};
    commands::States states;

    Profile() {
        states.add(store);
        account::AccountSession session{{std::string(64, 'a'), SleeplessClock::now() + std::chrono::hours(8)}};
        session.account_key = std::string(32, 'b');
        session.display_name = "Robin Vale";
        (*store.lock())->sessions->account = std::move(session);
    }
    std::string operator()(std::string_view command, std::string_view arguments = "{}") const {
        return ask(states, command, arguments);
    }
    void set_offline(bool on) {
        (*store.lock())->preferences->change([&](auto& next) { next.settings.offline = on; }).value();
    }
};
