/*
 * Shows the order of the Workshop's packs within the game's `mod_order` and changes it by one step
 * or back. `read_order_snapshot` joins the game's settings with the subscriptions, and `view`
 * makes of it what pages show. For a change, `move` or `undo` works out the new settings in
 * memory; `change_order` writes them only if the player's revision still fits, the game is kept
 * closed and the settings are what the snapshot read. A history beside the settings makes undoing
 * possible, tied to them by their SHA-256.
 */
#include "workshop/load_order.h"
#include "base/digest.h"
#include "json/read.h"
#include "mod_folder/pack_slot.h"
#include "mod_formats/manifest.h"
#include "workshop/turn.h"
#include <algorithm>

namespace workshop {

using namespace mod_folder;
using json::required;

constinit const json::Record LoadOrder::Item::table = {"LoadOrderPack", json::strict, {
    required("enabled", &Item::enabled),
    required("listingId", &Item::listing_id),
    required("title", &Item::title),
    required("version", &Item::version)}};

constinit const json::Record LoadOrder::table = {"LoadOrder", json::strict, {
    required("canUndo", &LoadOrder::can_undo),
    required("needsGameSetup", &LoadOrder::needs_game_setup),
    required("packs", &LoadOrder::packs),
    required("pending", &LoadOrder::pending),
    required("revision", &LoadOrder::revision)}};

constinit const json::Record Move::table = {"OrderChange::Move", json::strict, {
    required("listingId", &Move::listing_id),
    required("direction", &Move::direction)}};
constinit const json::Record UndoMove::table = {"OrderChange::Undo", json::lenient, {}};
constinit const json::Choice OrderChange::table = {"OrderChange", "operation", "", {"move", "undo"}};
constinit const json::Record OrderUpdate::table = {"Update", json::strict, {
    required("revision", &OrderUpdate::revision),
    required("change", &OrderUpdate::change)}};

namespace {

constexpr char order_changed[] =
    "The game’s mod settings or installed packs changed. Refresh the load order and try again.";

// The place of each mod. No mod may have two.
Result<std::map<std::string, std::size_t>> read_positions(const json::Value& settings) {
    const auto order = TRY(read_mod_ids(settings, "mod_order"));
    std::map<std::string, std::size_t> positions;
    // `emplace` ignores an id that is already there, so a repeated one leaves the map smaller than
    // the list: [a, b, a] gives two places for three ids.
    for (std::size_t i = 0; i < order.size(); ++i) positions.emplace(order[i], i);
    if (positions.size() != order.size()) return fail(settings_unreadable);
    return positions;
}

// As the game names it; nothing while the file is not the installed one.
std::optional<std::string> mod_id_of(const Path& file, const Pack& pack) {
    // Only the size is compared here, and a file that cannot be looked at counts as not installed.
    // `move` checks the content of the two packs that it swaps.
    if (inspect_file(file).value_or(std::nullopt) != pack.archive_bytes) return std::nullopt;
    auto id = mod_formats::read_pack_mod_id(file);
    return id ? std::optional(std::move(*id)) : std::nullopt;
}

// The newest change that led to what the settings hold.
const Undo* find_undo(const OrderSnapshot& snapshot) {
    const auto& history = snapshot.history;
    // As soon as anything else rewrites the settings, their hash matches no entry and undoing is
    // no longer offered.
    const auto last = std::ranges::find(history.rbegin(), history.rend(), sha256_hex(snapshot.settings), &Undo::after);
    return last == history.rend() ? nullptr : &*last;
}

LoadOrder view(const std::optional<OrderSnapshot>& snapshot) {
    if (!snapshot) return {.needs_game_setup = true};
    LoadOrder order{.pending = snapshot->pending, .revision = snapshot->revision};
    order.can_undo = find_undo(*snapshot) != nullptr;
    for (auto& pack : snapshot->packs)
        order.packs.push_back({pack.enabled, pack.listing_id, pack.title, pack.pack.version});
    return order;
}

// What a change writes. Undoing one leaves the history as it is.
struct Written {
    std::string settings;
    std::optional<UndoHistory> history;
};

Result<Written> move(OrderSnapshot& snapshot, const Path& mods, const Move& wanted) {
    const auto& packs = snapshot.packs;
    const auto moved = std::ranges::find(packs, wanted.listing_id, &OrderedPack::listing_id);
    if (moved == packs.end()) return fail(order_changed);
    const bool goes_up = wanted.direction == Move::Direction::higher;
    if (goes_up ? moved == packs.begin() : moved + 1 == packs.end())
        return fail("That pack is already at the end of its order.");
    // The neighbour is the next Workshop pack, not the next mod. With [p, x, q], where x is
    // another mod, moving q higher swaps places 0 and 2 and gives [q, x, p]; x stays where it is.
    const auto neighbour = goes_up ? moved - 1 : moved + 1;
    for (auto& pack : {*moved, *neighbour})
        if (!TRY(file_matches_pack(pack_file(mods, pack.listing_id, "rtz"), pack.pack))) return fail(order_changed);

    // `at` and the indexes hold because both packs got their positions from the `mod_order` of
    // this same document.
    auto& order = std::get<json::Array>(std::get<json::Object>(snapshot.document).at("mod_order"));
    std::swap(order[moved->position], order[neighbour->position]);
    Written written{json::indented(snapshot.document), UndoHistory()};

    // One earlier change can be undone after this one, if it led here.
    const std::string now = sha256_hex(snapshot.settings);
    // Say the settings went from S0 to S1 and now go to S2. The entry whose `after` is the hash of
    // S1 is kept, and the one for S2 follows it. Entries that did not lead here are dropped, so
    // there are never more than two, which is what `read_history` accepts.
    const auto earlier = std::ranges::find(snapshot.history, now, &Undo::after);
    if (earlier != snapshot.history.end()) written.history->push_back(*earlier);
    written.history->push_back({snapshot.settings, sha256_hex(written.settings)});
    return written;
}

// The earlier settings, if they differ in nothing but the order of the same mods.
Result<Written> undo(const OrderSnapshot& snapshot) {
    const Undo* last = find_undo(snapshot);
    if (!last) return fail(order_changed);
    const auto before = json::read<json::Value>(last->before);
    const json::Value* earlier_order = before ? before->find("mod_order") : nullptr;
    const auto* now = std::get_if<json::Object>(&snapshot.document);
    if (last->before.size() > largest_settings || !earlier_order || !now) return fail(settings_unreadable);

    json::Object reordered = *now;
    reordered["mod_order"] = *earlier_order;
    // The old order was just copied in, so the comparison of the whole settings below cannot
    // notice mods that were added or gone. This one does.
    const bool is_same = std::ranges::is_permutation(TRY(read_mod_ids(*before, "mod_order")),
                                                     TRY(read_mod_ids(snapshot.document, "mod_order")));
    if (!is_same || json::Value(reordered) != *before) return fail(settings_unreadable);
    // The exact earlier text goes back, so its hash fits the entry before, if there is one: after
    // S0, S1, S2, one undo gives S1 and a second one S0.
    return Written{last->before, std::nullopt};
}

Result<LoadOrder> change_order(Store& store, const WorkshopGame& game, const Subscriptions& subscriptions,
                               const OrderUpdate& update) {
    if (!TRY(check_mods_folder(game.mods))) return fail(order_changed);
    // Taken before the snapshot and held to the end, so that the mods do not change between the
    // comparison of the revision and the writing.
    const auto activation = TRY(lock_activation(game.mods));
    auto snapshot = TRY(read_order_snapshot(game.mods, subscriptions));
    if (!snapshot || snapshot->revision != update.revision) return fail(order_changed);
    const Move* wanted = std::get_if<Move>(&update.change);
    const Written written = TRY(wanted ? move(*snapshot, game.mods, *wanted) : undo(*snapshot));

    const auto closed = TRY(keep_game_closed(store, game));
    const auto [settings, history] = settings_files(game.mods);
    // The game may have run and saved its settings after the snapshot was read. Writing now would
    // discard that, so the text must be the same to the byte.
    if (TRY(read_settings(settings)) != snapshot->settings) return fail(order_changed);
    // The history goes first. If a kill comes between the two writes, the settings are still the
    // old ones and the earlier entry still fits them. The other way round, the new order would be
    // saved without a way back.
    if (written.history) TRY(write_history(history, *written.history));
    TRY(write_settings(settings, written.settings));
    // Read anew, because the next change must name the revision of what was just written.
    return view(TRY(read_order_snapshot(game.mods, subscriptions)));
}

}

Result<std::optional<OrderSnapshot>> read_order_snapshot(const Path& mods, const Subscriptions& subscriptions) {
    if (!TRY(check_mods_folder(mods))) return std::nullopt;
    const auto files = settings_files(mods);
    auto settings = TRY(read_settings(files.settings));
    if (!settings) return std::nullopt;
    auto document = json::read<json::Value>(*settings);
    if (!document || !std::holds_alternative<json::Object>(*document)) return fail(settings_unreadable);
    const auto positions = TRY(read_positions(*document));
    const auto enabled_mods = TRY(read_mod_ids(*document, "enabled_mods"));
    const std::set<std::string> enabled(enabled_mods.begin(), enabled_mods.end());

    OrderSnapshot snapshot{std::move(*settings), std::move(*document)};
    snapshot.history = TRY(read_history(files.history));
    // Covers the folder, the settings' text and, for each pack in the order, its listing, archive
    // and place. An update that names an older revision is refused by `change_order`.
    Sha256 revision;
    revision.add(mods.native());
    revision.add(snapshot.settings);
    std::set<std::size_t> taken;
    for (auto& [listing_id, subscription] : subscriptions) {
        // Left out are packs of another mods folder, those being removed and those with no
        // installed version.
        if (subscription.mods != mods || subscription.removing || !subscription.current) continue;
        const auto id = mod_id_of(pack_file(mods, listing_id, "rtz"), *subscription.current);
        const auto place = id ? positions.find(*id) : positions.end();
        // Either the file is not the installed one, or the game has not listed its id yet. Such a
        // pack has no place to move from, so it is only counted.
        if (place == positions.end()) {
            ++snapshot.pending;
            continue;
        }
        const std::uint64_t position = place->second;
        // Places are unique per id, so a place taken twice means that two packs carry the same id.
        // Swapping them would have no meaning.
        if (!taken.insert(position).second)
            return fail("Two Workshop packs have the same saved mod ID. "
                        "Resolve the duplicate before editing their order.");
        revision.add(listing_id);
        revision.add(subscription.current->archive_sha256);
        revision.add(std::as_bytes(std::span(&position, 1)));
        snapshot.packs.push_back({listing_id, subscription.title.empty() ? "Zelda 64 texture pack" : subscription.title,
                                  *subscription.current, enabled.contains(*id), position});
    }
    // `move` takes adjacent elements as neighbours, so the packs must be in the order of their
    // places and not in that of the subscriptions.
    std::ranges::sort(snapshot.packs, {}, &OrderedPack::position);
    snapshot.revision = hex(revision.finish());
    return snapshot;
}

Result<LoadOrder> workshop_load_order(Store& store, std::optional<OrderUpdate> update) {
    auto core = TRY(store.lock());
    const WorkshopGame game = TRY(find_workshop_game(*core));
    const Folders folders{core->data_folder, game.mods};
    // Released before the files are read, so the library is not locked during the slower work.
    // `change_order` checks the game again before it writes.
    core.release();

    if (!update) return view(TRY(read_order_snapshot(game.mods, TRY(look_at_subscriptions(folders)))));
    const auto followed = TRY(open_existing_for_player(store));
    return change_order(store, game, followed ? followed->subscriptions : Subscriptions(), *update);
}

}
