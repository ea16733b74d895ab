/*
 * Binds five mod commands to the program's command table: two consult the online catalogue, one
 * opens a reviewed source, one reports the registry and one changes a mod. The catalogue commands
 * check the online setting before any request. Snapshot and action both load the registry through
 * the subscriptions of the ChangeLock; the action also takes the player lock and a turn, and keeps
 * both until it ends. Other code reaches the commands through mod_commands.
 */
#include "json/named.h"
#include "library/document.h"
#include "mods/actions.h"
#include "mods/community_catalogue.h"
#include "mods/sources.h"
#include "mods/standing.h"
#include "preferences/online.h"

using namespace commands;

namespace mods {
namespace {

Result<json::Value> community_mod_catalogue(Store& store, net::Client& client, std::stop_token stop, Query query) {
    TRY(ensure_online(store, "Go online to browse the source catalogue. Your imported mods remain available."));
    return fetch_catalogue_page(client, query, std::move(stop));
}

Result<> open_community_mod(shell::Shell& shell, Store& store, net::Client& client, std::stop_token stop,
                            std::string id) {
    // A malformed id is refused before the online check and any request, with a message of its own
    // instead of the one about filters that fetch_catalogue_page would give.
    if (!is_catalogue_id(id)) return fail("Choose a mod from the catalogue.");
    TRY(ensure_online(store, "Go online to open the author’s page."));
    // The entry is fetched anew, so the address comes from the catalogue and not from the caller,
    // who gives only the id.
    const json::Value found = TRY(fetch_catalogue_page(client, {.id = id}, std::move(stop)));
    if (!shell.open(TRY(resolve_author_page(found, id, Reviewed().hosts))))
        return fail("The author’s page could not be opened.");
    return {};
}

Result<> open_mod_source(shell::Shell& shell, std::string id, bool evidence) {
    if (!shell.open(TRY(reviewed_mod_source(Reviewed(), id, evidence))))
        return fail("The mod source could not be opened.");
    return {};
}

// What a game lacks for a mod is told as long as that is so, and never written down.
Result<> ensure_can_come(Store& store, const Reviewed& reviewed, std::string_view id) {
    const Mod mod = TRY(find_supported_managed_mod(reviewed, id));
    // Held until the return, since find_managed_install reads the Core that this lock guards.
    const auto core = TRY(store.lock());
    if (!core->library->find(mod.game_id)) return {};         // it comes with the game
    return ensure_game_fits(reviewed, TRY(find_managed_install(*core, mod.game_id)), mod);
}

Result<Registry> source_mod_snapshot(Store& store, ChangeLock& lock) {
    const Reviewed reviewed;
    Registry registry = TRY(load_present_registry(store, reviewed, lock.subscriptions));
    for (auto& [id, entry] : registry.entries) {
        // Only a mod that is subscribed, has no version and carries no error is asked about, so an
        // earlier error is not overwritten.
        if (!entry.subscribed || entry.version || entry.error) continue;
        if (auto comes = ensure_can_come(store, reviewed, id); !comes) entry.error = std::move(comes.error().text);
    }
    return registry;
}

Result<> source_mod_action(Store& store, net::Client& client, ChangeLock& lock, std::stop_token stop, std::string id,
                           json::Named<Action> action) {
    const Reviewed reviewed;
    const Mod mod = TRY(find_supported_managed_mod(reviewed, id));
    // Does not wait: if the player lock is taken, the command answers busy at once.
    const auto alone = lock.player.try_lock();
    if (!alone) return fail(ChangeLock::busy);
    const auto turn = TRY(take_turn(lock));
    const files::Path folder = TRY(store.read([](const Core& core) { return core.data_folder; }));
    // Read after both locks are held, because the change below starts from this copy. One read
    // earlier could miss what the previous holder wrote.
    Registry registry = TRY(load_present_registry(store, reviewed, lock.subscriptions));
    ModChange change{store, client, reviewed, lock.subscriptions, std::move(stop), folder, std::move(registry)};
    // The action must have a value before it is dereferenced below. Rollback is refused for a mod
    // without managed_native.
    if (!action || (action == Action::rollback && !mod.managed_native)) return fail("Unknown mod action.");
    const auto done = run_source_mod_action(change, mod, *action);
    if (!done) return fail(done.error().text, done.error().code);
    return {};
}

// The names after Run::task stand for the last parameters in their order: "modId" and "action" are
// id and action of source_mod_action. Store, client, lock and stop token get no name here.
constexpr Command rows[] = {
    command<community_mod_catalogue>("community_mod_catalogue", Run::task, "query").in_chat()
        .when_interrupted("The catalogue request did not finish."),
    command<open_community_mod>("open_community_mod", Run::task, "id").in_chat()
        .when_interrupted("The source check did not finish."),
    command<open_mod_source>("open_mod_source", Run::task, "modId", "evidence").in_chat()
        .when_interrupted("The mod source could not be opened."),
    command<source_mod_action>("source_mod_action", Run::task, "modId", "action").in_chat()
        .when_interrupted("The mod change could not finish."),
    command<source_mod_snapshot>("source_mod_snapshot", Run::task).in_chat(),
};

}
}

// A const at namespace scope is internal to its file unless it was declared extern before, so the
// definition needs this line to be linked from elsewhere.
extern const std::span<const Command> mod_commands;
constinit const std::span<const Command> mod_commands = mods::rows;
