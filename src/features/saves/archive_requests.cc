/*
 * Writes the save slots of a Freedoom game to a zip file, shows what such a file holds, and
 * restores single copies from it. `save_archive_request` finds the action by name, resolves the
 * game and runs the action with a `Call`, which carries what the steps share. A review leaves its
 * copies in `saves->review` and tells pages an id and a revision for each copy; a restore must
 * name both and find the account, game and folder unchanged. Export and review let go of the store
 * while the player picks a file, and check the account again afterwards.
 */
#include "saves/archive_requests.h"
#include "base/digest.h"
#include "files/look.h"
#include "json/read.h"
#include "saves/device_sync.h"
#include "saves/export_file.h"
#include "saves/save_archive.h"
#include "saves/slot_write.h"
#include "saves/state.h"
#include "storage/busy.h"
#include <algorithm>
#include <fmt/format.h>

namespace saves {

using account::Account;

// A save held in memory from the review to the restore, so that changes to the archive file in
// between have no effect.
struct PendingCopy {
    std::string content;
    Slot slot = 0;
    std::optional<std::string> here;                          // SHA-256 of the slot's save when the player saw it
};

// What the player saw of an archive. One copy can be taken out of it, for some minutes.
struct PendingArchive {
    Account::SaveAccount account;
    // An entry of `freedoom_games`. A restore compares its address to tell whether the request is
    // for the same game.
    const FreedoomGame& game;
    Path folder;
    std::map<Uuid, PendingCopy> copies;
    // As found by the review. Only these can be chosen when a copy goes to another slot than its
    // own.
    std::set<Slot> empty_slots = {};
    Uuid id = Uuid::random();
    // On the steady clock, so that setting the computer's time neither shortens nor extends it.
    std::chrono::steady_clock::time_point until = steady_now() + std::chrono::minutes(5);
};

namespace {

constexpr const char* open_again = "Open the save archive again before restoring a copy.";
constexpr std::pair<const char*, const char*> zip_files{"Tolvu save archive", "zip"};

// Holds references only, so it must not outlive the request that made it.
struct Call {
    Store& store;
    Account& account;
    CloudSavesLock& lock;
    shell::Shell& shell;
    const json::Value& data;
    const FreedoomGame& game;

    // Before the player is asked for a file.
    Result<Account::SaveAccount> begin(const char* nobody) const {
        // This lock ends with the function, so the store is free while the file dialog is open.
        // The location found below is thrown away: it is asked for early so that a game that
        // cannot be used is refused before the player picks a file.
        const auto core = TRY(store.lock());
        auto owner = account.current_save_account(*core);
        if (!owner) return fail(nobody);
        TRY(locate(*core, Verify::record));
        return std::move(*owner);
    }
    // And after that, when somebody else may have signed in.
    Result<Store::Locked> go_on(const Account::SaveAccount& owner) const {
        read_install_ahead(store, game.install);
        auto core = TRY(store.lock());
        // This also holds when nobody is signed in any more, as an empty optional differs from
        // each owner.
        if (account.current_save_account(*core) != owner)
            return std::unexpected(account::account_changed_view_error());
        return core;
    }
    Result<Path> locate(const Core& core, Verify verify) const {
        TRY(storage::ensure_game_playable(core, game.install.game));
        return locate_reviewed_install(core, game.install, verify);
    }
};

// Without `gameId` the loop returns at its first entry. A value that is not a string equals none
// of the names and is refused.
Result<const FreedoomGame*> freedoom_game_from_request(const json::Value& data) {
    auto* value = data.find("gameId");
    for (auto& game : freedoom_games)
        if (!value || *value == json::Value(std::string(game.install.game))) return &game;
    return fail("Choose a supported Freedoom game.");
}

// --- Out of this computer

Result<std::vector<ArchiveCopy>> read_pc_saves(const Path& folder, const FreedoomGame& game) {
    std::vector<ArchiveCopy> copies;
    std::uint64_t total = 0;
    // Tells three cases apart: a slot that cannot be read ends the whole export, an empty one is
    // passed over, and a save of another game ends the export too. So an archive does not leave
    // out a save silently.
    const auto add = [&](const Path& file, Slot slot, SaveVersion version) -> Result<> {
        auto save = inspect_save_slot(file);
        // Slots count from 0 but are told from 1, ten to a page: 12 becomes page 2, slot 3.
        if (!save) return fail(fmt::format("Could not include page {}, slot {} in the archive. {}", slot / 10 + 1,
                                           slot % 10 + 1, save.error().text));
        if (!*save) return {};
        if (!is_freedoom_save(game, **save))
            return fail("A save in this folder does not belong to the selected Freedoom game.");
        // Current and previous copies count together, and a total of exactly the limit still
        // passes.
        if ((total += (*save)->size()) > most_saved_bytes)
            return fail("The PC save archive exceeds 4 MiB of save data.");
        // A file whose time cannot be read counts as written now.
        const auto written = files::written_at(file).value_or(now_unix_ms());
        copies.push_back(new_archive_copy(game, slot, version, std::move(**save), written));
        return {};
    };
    for (const Slot slot : all_slots) {
        const Path file = slot_file_path(folder, slot);
        TRY(add(file, slot, SaveVersion::current));
        TRY(add(previous_copy_of(file), slot, SaveVersion::previous));
    }
    if (copies.empty()) return fail("This PC has no supported saves for the selected Freedoom game.");
    return copies;
}

Result<json::Value> export_pc_archive(const Call& call) {
    const auto owner = TRY(call.begin("Sign in or use a remembered offline account to export saves."));
    const auto path = TRY(choose_export_file(
        call.shell, {"Export a Freedoom PC save archive", std::string(call.game.archive_name), zip_files.first,
                     zip_files.second, "Choose a local ZIP file."}));
    // Cancelling is an answer, not an error.
    if (!path) return json::Object{{"exported", false}};

    // Taken only after the dialog, so that an open dialog does not hold up cloud sync, and kept
    // until the file is written.
    const auto turn = call.lock.lock();
    if (!turn) return fail("Save archives are busy.");
    auto core = TRY(call.go_on(owner));
    const Path folder = TRY(call.locate(*core, Verify::content));
    // Made while the store is still locked and kept to the end of the function. The store is then
    // released, so others need not wait while the slots are read, packed and written.
    const storage::BusyGame reading(call.store, *core, std::string(call.game.install.game));
    core.release();
    const auto copies = TRY(read_pc_saves(folder, call.game));
    TRY(write_export_file(call.store, *path, pack_save_archive(call.game, copies), zip_files.second));
    return json::Object{{"exported", true}, {"copies", std::uint64_t(copies.size())}};
}

// --- Into it

// What pages are told of an archive.
struct ReviewedCopy {
    Uuid revision;
    Slot slot = 0;
    bool current = false;
    std::optional<std::string> label;
    std::string updated_at;
    bool occupied = false, blocked = false;                   // by the slot's save here; by one that cannot be read
    static const json::Record table;
};
struct Review {
    Uuid id;
    std::vector<ReviewedCopy> copies;
    std::set<Slot> empty_slots;
    static const json::Record table;
};
constinit const json::Record ReviewedCopy::table = {"ReviewedCopy", json::strict, {
    json::required("revision", &ReviewedCopy::revision),
    json::required("slot", &ReviewedCopy::slot),
    json::required("current", &ReviewedCopy::current),
    json::required("label", &ReviewedCopy::label),
    json::required("updatedAt", &ReviewedCopy::updated_at),
    json::required("occupied", &ReviewedCopy::occupied),
    json::required("blocked", &ReviewedCopy::blocked)}};
constinit const json::Record Review::table = {"Review", json::strict, {
    json::required("id", &Review::id),
    json::required("copies", &Review::copies),
    json::required("emptySlots", &Review::empty_slots)}};

// A slot here that cannot be read makes the copy `blocked`. Such a copy is described to the page
// but not put into `copies`, so a restore that names its revision is refused, even for another
// slot.
ReviewedCopy review_copy(ArchiveCopy& copy, PendingArchive& review) {
    auto& [save, content] = copy;
    const auto here = inspect_save_slot(slot_file_path(review.folder, save.slot));
    const bool is_occupied = here && *here;
    // The label must be taken here, before the content is moved into the review.
    ReviewedCopy description{
        .revision = save.revision, .slot = save.slot, .current = save.version == SaveVersion::current,
        .label = save_label(content), .updated_at = save.updated_at, .occupied = is_occupied, .blocked = !here};
    if (here)
        review.copies[save.revision] = {std::move(content), save.slot,
                                        is_occupied ? std::optional(sha256_hex(**here)) : std::nullopt};
    return description;
}

// Nothing when the player cancelled.
Result<json::Value> review_archive(const Call& call) {
    const auto owner = TRY(call.begin("Sign in or use a remembered offline account to restore saves."));
    const auto path = TRY(call.shell.pick({.title = "Open a Tolvu save archive",
                                           .filters = {{zip_files.first, {zip_files.second}}},
                                           .not_local = "Choose a local archive."}));
    if (!path) return nullptr;
    // The archive is read and checked before the store is locked again.
    auto copies = TRY(read_save_archive_file(*path, call.game));

    auto core = TRY(call.go_on(owner));
    Path folder = TRY(call.locate(*core, Verify::content));
    auto review = std::make_shared<PendingArchive>(PendingArchive{owner, call.game, std::move(folder), {}});
    // Nobody else can reach the review yet, so it is filled without the lock.
    core.release();
    Review answer{.id = review->id};
    for (auto& copy : copies) answer.copies.push_back(review_copy(copy, *review));
    // Only a missing file makes a slot empty. One that is there but cannot be read is not offered
    // as a destination.
    for (const Slot slot : all_slots)
        if (files::kind_of(slot_file_path(review->folder, slot)) == files::Kind::missing) answer.empty_slots.insert(slot);
    review->empty_slots = answer.empty_slots;
    // Published last, when it is complete. It replaces an earlier review, whose id stops working.
    TRY(call.store.lock())->saves->review = std::move(review);
    return json::free(answer);
}

// A missing field and one that is not a string both give nothing.
std::optional<Uuid> uuid_in(const json::Value& data, std::string_view field) {
    auto* text = data.find<std::string>(field);
    return text ? Uuid::parse_any(*text) : std::nullopt;
}

// The slot that a copy goes to: its own, or one that was empty when the player saw it.
Result<Slot> destination_of(const PendingCopy& copy, const PendingArchive& review, const json::Value& data,
                            bool elsewhere) {
    // The field and the action must agree: a restore to the copy's own slot refuses
    // `destinationSlot`, the other one requires it. With a copy of slot 2 and empty slots 2 and 5,
    // only 5 is accepted there, as 2 is its own.
    auto* chosen = data.find("destinationSlot");
    if (!elsewhere) return chosen ? Result<Slot>(fail(open_again)) : copy.slot;
    const auto slot = chosen ? chosen->whole() : std::nullopt;
    if (!slot) return fail("Choose an empty save slot.");
    if (*slot == copy.slot || !review.empty_slots.contains(*slot))
        return fail("Choose a different empty slot from the reviewed list.");
    return *slot;
}

// `elsewhere` tells the two restore actions apart. The cloud saves lock is taken before the
// store's, and both are held until the slot is written.
template <bool elsewhere> Result<json::Value> restore_archive(const Call& call) {
    const auto turn = TRY(call.lock.lock());
    const auto id = uuid_in(call.data, "id"), revision = uuid_in(call.data, "revision");
    if (!id || !revision) return fail(open_again);
    read_install_ahead(call.store, call.game.install);
    const auto core = TRY(call.store.lock());
    const auto owner = call.account.current_save_account(*core);
    if (!owner) return std::unexpected(account::account_changed_view_error());

    const auto review = core->saves->review;
    // The id alone is not enough: the same player must ask for the same game before the time runs
    // out.
    const bool is_current = review && review->id == *id && &review->game == &call.game && review->account == *owner &&
                            steady_now() < review->until;
    if (!is_current) return fail(open_again);
    const auto copy = review->copies.find(*revision);
    if (copy == review->copies.end()) return fail(open_again);
    const Path folder = TRY(call.locate(*core, Verify::content));
    TRY(storage::ensure_game_not_played(*core, call.game.install.game));
    // The digests and empty slots were taken in the reviewed folder and say nothing about another
    // one.
    if (folder != review->folder) return fail(save_changed);

    const Slot slot = TRY(destination_of(copy->second, *review, call.data, elsewhere));
    // Passes on what the player saw in the destination: the digest of the save there, or nothing
    // for a slot that was empty.
    const bool is_kept = TRY(write_slot_with_retention(slot_file_path(folder, slot), copy->second.content,
                                                       elsewhere ? std::nullopt : copy->second.here));
    // Reached only after a successful write, so a review yields one copy, while a failed attempt
    // can be repeated until the time runs out.
    core->saves->review.reset();
    // Only this game takes part in automatic sync, so only its restores are recorded for it.
    if (&call.game.install == &freedoom_phase_1)
        record_slot_transfer(core->data_folder, owner->key, folder, slot, {}, Transfer::restored);
    return json::Object{{"slot", slot}, {"restored", true}, {"previousLocalCopy", is_kept}};
}

struct Action {
    std::string_view name;
    Result<json::Value> (*run)(const Call&);
};
constexpr Action actions[] = {
    {"export-pc-archive", export_pc_archive},
    {"review-archive", review_archive},
    {"restore-archive", restore_archive<false>},
    {"restore-archive-copy", restore_archive<true>},
};

}

Result<json::Value> save_archive_request(Store& store, Account& account, CloudSavesLock& lock, shell::Shell& shell,
                                         std::string name, json::Value data) {
    const auto action = std::ranges::find(actions, name, &Action::name);
    if (action == std::end(actions)) return fail("Unknown save archive action.");
    // The game is resolved before the action starts, so an unsupported one is refused without a
    // dialog. `data` belongs to this function and outlives the call that refers to it.
    return action->run({store, account, lock, shell, data, *TRY(freedoom_game_from_request(data))});
}

}
