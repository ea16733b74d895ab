#pragma once
#include "base/guarded.h"
#include "core/core.h"
#include "downloads/fetch_offer.h"
#include "mods/reviewed.h"
#include "mods/standing.h"
#include "mods/subscriptions.h"
#include "net/client.h"
#include <atomic>
#include <variant>

// Who may change the player's mods, and with what.
namespace mods {

// One change of mods at a time, downloads included. What the schedule does makes way for the player.
struct ChangeLock {
    static constexpr char busy[] = "Another mod change is in progress. Retry shortly.";
    Guarded<std::monostate> player{Rank::feature, busy};      // only tried: of two changes of his the second is refused
    Guarded<Looks> change{Rank::feature, busy};               // held by whoever makes one; what the schedule last saw
    std::atomic<bool> is_wanted = false;                      // by the player
    Subscriptions subscriptions;
};
// Waits for the schedule at most.
Result<Guarded<Looks>::Locked> take_turn(ChangeLock& lock);

// What a change works with.
struct ModChange {
    Store& store;
    net::Client& client;
    const Reviewed& reviewed;
    Subscriptions& subscriptions;
    std::stop_token stop;
    files::Path data_folder;
    Registry registry;                                        // as `load_present_registry` answers it
    // Whether the player waits for his turn: then this change makes way.
    const std::atomic<bool>* gives_way = nullptr;

    downloads::Asker asker() const { return gives_way ? downloads::Asker::launcher : downloads::Asker::player; }
    Result<> save() { return subscriptions.save(data_folder, registry); }
    Result<> record() { return subscriptions.record(data_folder, registry); }
};

}
