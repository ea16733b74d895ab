/*
 * Installs, replaces and removes one pack file by renaming between three places: the live file,
 * `incoming.part` and `retired.part`. The receipt beside them holds the current pack and the
 * pending change, and its `ready` flag decides whether an interrupted change is finished or
 * undone. `announce` and `mark_ready` record an install, `settle_change` brings a pending change
 * to its end, and `withdraw` takes back an install that has not gone live. An open slot holds the
 * pack's lock throughout, while most of the free functions below read the receipt without it and
 * give only a momentary view.
 */
#include "mod_folder/pack_slot.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "base/uuid.h"
#include "base/workers.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace mod_folder {
namespace {

constexpr std::string_view bookkeeping = ".tolvu-workshop-v1", incoming_name = "incoming.part",
                           retired_name = "retired.part", backup_prefix = "repair-backup-",
                           unfinished_backup = "repair-backup-unfinished";
// The same bound as in `validate_pack`, so a backup that fits also passes as a recorded pack.
constexpr std::uint64_t largest_backup = 134'217'728;

// Only a lock that somebody else holds gets the code `change_in_progress`. `lock_activation` tries
// again on that code alone and gives up at once on other failures.
Result<files::File> lock_file(const Path& path) {
    TRY(inspect_file(path));
    auto lock = files::lock(path);
    if (lock) return std::move(*lock);
    if (lock.error() != std::errc::operation_would_block) return fail(change_unfinished);
    return fail("Another Workshop change is in progress. Retry shortly.", change_in_progress);
}

Result<bool> is_there(const Path& path) { return TRY(inspect_file(path)).has_value(); }

// Without a lock: somebody may be about to write the next one.
Result<Receipt> look_at_receipt(const Path& state) {
    // Unlike `PackSlot::receipt`, this does not run `check`, so the fields may contradict each
    // other.
    const auto& [name, limit] = store::workshop_receipt;
    return store::read_state_file<Receipt>(state / name, limit);
}

Result<> check(const Receipt& receipt) {
    if (receipt.current) TRY(validate_recorded_pack(*receipt.current));
    if (!receipt.pending) return {};
    const auto& [next, retire_owned, ready] = *receipt.pending;
    // A change cannot retire an own file when no current pack is recorded, and `withdraw` relies
    // on that when it dereferences `current`. A removal must be ready from the start, since
    // nothing has to arrive for it.
    if ((!receipt.current && retire_owned) || (!next && !ready)) return fail(files_conflict);
    return next ? validate_pack(*next) : Result<>();
}

}

Path pack_file(const Path& mods, std::string_view key, std::string_view extension) {
    return mods / fmt::format("tolvu-{}.{}", key, extension);
}

Result<files::File> lock_activation(const Path& mods) {
    const Path path = TRY(ensure_child_folder(mods, bookkeeping)) / "activation.lock";
    const auto latest = steady_now() + std::chrono::seconds(2);
    // Nobody rings this bell; it only spaces the tries 10 ms apart, which allows about 200 of them
    // in two seconds. The deadline is looked at after a try, so there is at least one.
    for (Bell nobody;; nobody.wait({}, std::chrono::milliseconds(10))) {
        auto lock = lock_file(path);
        if (lock || lock.error().code != change_in_progress || steady_now() > latest) return lock;
    }
}

Result<> ensure_room(const Path& mods, std::uint64_t bytes) {
    return files::ensure_free_space(mods, bytes, "the game's mods");
}

Result<PackSlot> PackSlot::open(const Path& mods, std::string_view key, std::string_view extension) {
    // Both strings become parts of paths, so they are checked before a folder is created or a lock
    // is taken.
    const bool is_named_well = is_one_of(extension, {"rtz", "nrm"}) && is_canonical_uuid(key);
    if (!is_named_well || files::is_link(mods)) return fail(files_conflict);
    const Path folder = TRY(local_game_folder(mods));
    const Path state = TRY(ensure_child_folder(TRY(ensure_child_folder(folder, bookkeeping)), key));
    auto lock = TRY(lock_file(state / "lock"));
    return PackSlot(mod_folder::pack_file(folder, key, extension), state, std::move(lock));
}

Path PackSlot::incoming() const { return state / incoming_name; }
Path PackSlot::retired() const { return state / retired_name; }

// ---- the receipt

Result<Receipt> PackSlot::receipt() const {
    const Path path = state / store::workshop_receipt.name;
    // No file means an empty receipt. `write` keeps to the same rule by deleting the file when the
    // receipt is empty.
    if (!TRY(is_there(path))) return Receipt{};
    auto receipt = TRY(store::read_state_file<Receipt>(path, store::workshop_receipt.limit));
    TRY(check(receipt));
    return receipt;
}

Result<> PackSlot::write(const Receipt& receipt) const {
    const Path path = state / store::workshop_receipt.name;
    if (receipt == Receipt())                                 // which a full disk lets go, but would not take
        return files::remove(path) ? fail(change_unfinished) : Result<>();
    TRY(inspect_file(Path(path) += ".tmp"));
    return store::write_state_file(path, receipt, store::workshop_receipt.limit);
}

Result<bool> PackSlot::has_own_file(const Receipt& receipt) const {
    // A file that the player took away gives false even if the receipt names a current pack.
    // `announce` then records that there is nothing to retire.
    if (!TRY(is_there(pack))) return false;
    if (!receipt.current || !TRY(file_matches_pack(pack, *receipt.current))) return fail(files_conflict);
    return true;
}

Result<bool> PackSlot::is_recorded(const Pack& wanted) const {
    const Receipt receipt = TRY(this->receipt());
    return !receipt.pending && receipt.current == wanted;
}

Result<bool> PackSlot::is_intact(const Pack& wanted) const {
    return TRY(is_recorded(wanted)) && TRY(file_matches_pack(pack, wanted));
}

Result<bool> PackSlot::is_repaired_by(const Pack& wanted) const {
    const auto current = TRY(receipt()).current;
    // A local copy counts whatever it holds. Otherwise hash and size decide, so another
    // publication of the same file counts too.
    return current && (current->version == local_copy || has_same_file(*current, wanted));
}

bool is_current(const Path& mods, std::string_view listing_id, const Pack& pack) {
    // Opening takes the pack's lock, so a pack that somebody is working on answers false, as does
    // any failure.
    const auto slot = PackSlot::open(mods, listing_id, "rtz");
    return slot && slot->is_recorded(pack).value_or(false);
}

std::optional<std::uint64_t> arrived_bytes(const Path& mods, std::string_view key) {
    const Path state = mods / bookkeeping / key;
    const auto bytes = inspect_file(state / incoming_name).value_or(std::nullopt);
    if (!bytes) return std::nullopt;
    const auto receipt = look_at_receipt(state);
    // A receipt that cannot be read counts as not ready, and the bytes are still reported.
    const bool is_whole = receipt && receipt->pending && receipt->pending->ready;
    return is_whole ? std::nullopt : bytes;
}

bool has_record(const Path& mods, std::string_view key) {
    const auto receipt = look_at_receipt(mods / bookkeeping / key);
    return receipt && receipt != Receipt();
}

std::optional<Pack> find_own_pack(const Path& mods, std::string_view key, std::string_view extension) {
    const auto receipt = look_at_receipt(mods / bookkeeping / key);
    // A local copy is recorded as current, but its content is the player's, so it is not reported
    // as the launcher's pack.
    if (!receipt || !receipt->current || receipt->current->version == local_copy) return std::nullopt;
    // A file that cannot be compared counts as changed. `is_unchanged_pack_or_record` thus never
    // gives it up for deletion.
    const bool is_there = file_matches_pack(pack_file(mods, key, extension), *receipt->current).value_or(false);
    return is_there ? receipt->current : std::nullopt;
}

bool is_between_packs(const Path& mods, std::string_view key) {
    return files::kind_of(mods / bookkeeping / key / retired_name) != files::Kind::missing;
}

// Looks at every component of the path, so the bookkeeping folder itself and anything below it
// count.
static bool is_record(const Path& file) { return std::ranges::find(file, Path(bookkeeping)) != file.end(); }

// Of the pack whose file it is, by its name.
static std::optional<std::string> key_of(const Path& file) {
    constexpr std::string_view prefix = "tolvu-";
    const std::string name = file.stem();
    // For `tolvu-KEY.rtz` the stem is `tolvu-KEY`, and what follows the six characters of the
    // prefix must be a canonical UUID.
    const bool is_pack = name.starts_with(prefix) && is_canonical_uuid(name.substr(prefix.size())) &&
                         is_one_of(file.extension().native(), {".rtz", ".nrm"});
    return is_pack ? std::optional(name.substr(prefix.size())) : std::nullopt;
}

bool is_pack_or_record(const Path& file) { return is_record(file) || key_of(file); }

bool is_unchanged_pack_or_record(const Path& file) {
    // Records count as unchanged without a look at their content. Only finished repair backups are
    // held back, because they are the player's files.
    if (is_record(file)) return !is_repair_backup(file);
    const auto key = key_of(file);
    // The extension comes with its dot, which `pack_file` adds again, so `.rtz` is passed on as
    // `rtz`.
    return key && find_own_pack(file.parent_path(), *key, file.extension().native().substr(1));
}

bool is_repair_backup(const Path& file) {
    const std::string name = file.filename();
    // The unfinished copy shares the prefix and has to be excluded by name. A backup lies two
    // levels below the bookkeeping folder's parent, as in
    // `.tolvu-workshop-v1/KEY/repair-backup-1700000000000.rtz`.
    return name.starts_with(backup_prefix) && name != unfinished_backup &&
           file.parent_path().parent_path().filename() == bookkeeping;
}

// ---- a change: recorded first, then carried out

Result<> PackSlot::announce(const Pack& next) const {
    Receipt receipt = TRY(this->receipt());
    if (receipt.pending) return fail(files_conflict);
    // A foreign or changed file in the pack's place ends the install here, before anything is
    // recorded.
    const bool retires_own = TRY(has_own_file(receipt));
    receipt.pending = Change{.next = next, .retire_owned = retires_own};
    return write(receipt);
}

Result<> PackSlot::mark_ready() const {
    Receipt receipt = TRY(this->receipt());
    if (!receipt.pending) return fail(files_conflict);
    // This write is the turning point: a change cut off before it loses its incoming file in
    // `settle_change`, one cut off after it is carried out.
    receipt.pending->ready = true;
    return write(receipt);
}

Result<Pack> PackSlot::complete_change(const Pack& next) const {
    const auto pending = TRY(receipt()).pending;
    // Settling would put any ready pack live, so the pending one must be exactly the one the
    // caller means.
    if (!pending || !pending->ready || pending->next != next) return fail(files_conflict);
    if (TRY(settle_change()).current != next) return fail(change_unfinished);
    return next;
}

Result<Receipt> PackSlot::settle_change() const {
    Receipt receipt = TRY(this->receipt());
    const bool has_incoming = TRY(is_there(incoming())), has_retired = TRY(is_there(retired()));
    if (!receipt.pending) {
        // Without a pending change nothing tells whose these files are, so they are left alone and
        // reported.
        if (has_incoming || has_retired) return fail(files_conflict);
        return receipt;
    }
    if (receipt.pending->ready) {
        TRY(carry_out(receipt));
        // Set only after the files are in place. If the write below fails, the stored receipt
        // still has the pending change, and the next call finds the files done and merely records
        // it. After a removal `next` is empty, so the whole receipt becomes empty and its file
        // goes.
        receipt.current = receipt.pending->next;
    } else {
        // The old pack is moved aside only for a ready change, and `withdraw` puts it back before
        // it clears the flag. A retired file therefore does not belong to this state.
        if (has_retired) return fail(files_conflict);
        if (files::remove(incoming())) return fail(change_unfinished);
    }
    receipt.pending.reset();
    TRY(write(receipt));
    return receipt;
}

// May find itself at any point where it was cut off before. Each file is looked at again after its rename, since
// somebody may have put another one there.
Result<> PackSlot::carry_out(const Receipt& receipt) const {
    const auto& next = receipt.pending->next;
    // What a retired file has to match. When it is empty, `ensure_is` refuses whatever file it is
    // given.
    const auto owned = receipt.pending->retire_owned ? receipt.current : std::nullopt;
    const auto ensure_is = [](const Path& path, const std::optional<Pack>& pack) -> Result<> {
        if (!pack || !TRY(file_matches_pack(path, *pack))) return fail(files_conflict);
        return {};
    };

    // Remembers whether an earlier run already moved the old pack aside, in which case that step
    // is skipped below.
    const bool was_retired = TRY(is_there(retired()));
    if (was_retired) TRY(ensure_is(retired(), owned));
    // The pack's content alone does not prove that an install is done: when the old and the new
    // pack are the same file, it matches before anything has moved. The incoming file must be gone
    // too.
    const bool is_done = next ? !TRY(is_there(incoming())) && TRY(file_matches_pack(pack, *next))
                              : files::kind_of(pack) == files::Kind::missing;
    if (!is_done) {
        if (next) TRY(ensure_is(incoming(), next));
        if (owned && !was_retired && TRY(is_there(pack))) {  // unless the player took it away
            TRY(ensure_is(pack, owned));
            if (files::rename_without_replace(pack, retired())) return fail(change_unfinished);
            if (!ensure_is(retired(), owned)) {
                (void)files::rename_without_replace(retired(), pack);
                return fail(files_conflict);
            }
        }
        // Whatever still stands here was not proved to be the launcher's, for example a file that
        // the player added after the announcement.
        if (files::kind_of(pack) != files::Kind::missing) return fail(files_conflict);
        if (next) {
            if (files::rename_without_replace(incoming(), pack)) {
                // The old pack goes back so that the game is not left without one. The change
                // stays pending and ready, and the next settling retires the old pack again.
                if (owned) (void)files::rename_without_replace(retired(), pack);
                return fail(change_unfinished);
            }
            TRY(ensure_is(pack, next));
        }
    }

    (void)files::flush_folder(pack.parent_path());            // the new pack stands before the old one goes
    // Also reached when the change was found done, so a run that was cut off just before the
    // deletion gets its old file removed by the next one.
    if (!TRY(is_there(retired()))) return {};
    TRY(ensure_is(retired(), owned));
    if (files::remove(retired())) return fail(change_unfinished);
    return {};
}

// An install that is not ready any more is undone by `settle_change`.
Result<> PackSlot::withdraw(Receipt receipt) const {
    // A removal is not withdrawn; `settle_change` goes on with it.
    if (!receipt.pending || !receipt.pending->next) return {};
    Change& change = *receipt.pending;
    // A ready change whose incoming file is gone may already have been renamed into place. If the
    // pack then matches `next`, it stays, and `settle_change` finishes the change.
    const bool may_be_placed = !TRY(is_there(incoming())) && change.ready;
    if (may_be_placed && file_matches_pack(pack, *change.next).value_or(false)) return {};
    // The old pack must be back before `ready` is cleared, since `settle_change` takes a retired
    // file without a ready change for a conflict.
    if (TRY(is_there(retired()))) {
        const bool is_owned = change.retire_owned && TRY(file_matches_pack(retired(), *receipt.current));
        if (!is_owned || files::rename_without_replace(retired(), pack)) return fail(files_conflict);
    }
    return std::exchange(change.ready, false) ? write(receipt) : Result<>();          // a full disk takes no word more
}

Result<Receipt> PackSlot::withdraw_change() const {
    // `withdraw` works on its own copy of the receipt, so its result reaches `settle_change` only
    // through the stored file.
    TRY(withdraw(TRY(receipt())));
    return settle_change();
}

// ---- what callers ask before and instead of an install

Result<PackState> PackSlot::inspect(const Pack& wanted) const {
    TRY(validate_pack(wanted));
    const auto pending = TRY(receipt()).pending;
    // A ready change to the wanted pack is kept: it is `staged` while its file waits in
    // `incoming`, and if that file has gone, the change is settled here.
    if (pending && pending->ready && pending->next == wanted) {
        if (TRY(is_there(incoming()))) return PackState::staged;
        if (TRY(settle_change()).current != wanted) return fail(files_conflict);
        return PackState::installed;
    }

    Receipt receipt = TRY(withdraw_change());
    const auto& current = receipt.current;
    // The comparison covers all four fields, so the same publication id with another version, hash
    // or size is refused.
    if (current && current->publication_id == wanted.publication_id && current != wanted)
        return fail("The reviewed Workshop publication changed its package identity.");
    // A true answer from `has_own_file` implies a current pack, which makes the dereference after
    // it valid.
    if (!TRY(has_own_file(receipt)) || !has_same_file(*current, wanted)) return PackState::missing;
    if (current != wanted) {                                  // published once more
        receipt.current = wanted;
        TRY(write(receipt));
    }
    return PackState::installed;
}

Result<bool> PackSlot::cancel_pending_install(const Pack& installed, std::string_view publication_id) const {
    const auto activation = TRY(lock_activation());
    Receipt receipt = TRY(this->receipt());
    const bool is_intact = receipt.current == installed && TRY(file_matches_pack(pack, installed));
    // A retired file means that the exchange has begun, so the installed pack cannot simply be
    // kept by dropping the change.
    if (!is_intact || TRY(is_there(retired()))) return false;
    if (!receipt.pending) return true;
    if (!receipt.pending->next || receipt.pending->next->publication_id != publication_id) return false;
    // With no retired file present, `settle_change` takes its undoing branch, deletes what has
    // arrived and leaves the installed pack untouched.
    receipt.pending->ready = false;
    TRY(write(receipt));
    TRY(settle_change());
    return true;
}

Result<> PackSlot::back_up_modified(Receipt settled) const {
    if (settled.pending) return fail("Finish the pending mod change before repairing.");
    const auto bytes = TRY(inspect_file(pack));
    // Nothing needs a backup when the place is empty or still holds the recorded pack.
    if (!bytes || (settled.current && TRY(file_matches_pack(pack, *settled.current)))) return {};
    // A file of 200,000,000 bytes asks for only 134,217,728, because `copy_modified` stops at that
    // limit anyway.
    TRY(ensure_room(std::min(*bytes, largest_backup)));

    // It gets its name when it is whole: what a kill leaves of it goes with the next one.
    const Path unfinished = state / unfinished_backup,
               backup = state / fmt::format("{}{}{}", backup_prefix, now_unix_ms(), pack.extension().native());
    if (files::remove(unfinished)) return fail(change_unfinished);
    const auto back_up = [&]() -> Result<> {
        // Recorded as current, the player's file now passes `has_own_file`, and the next
        // `announce` may retire it. The receipt is therefore written last, when the backup already
        // has its final name.
        settled.current = TRY(copy_modified(unfinished));
        if (files::rename_without_replace(unfinished, backup)) return fail(change_unfinished);
        auto recorded = write(settled);
        if (!recorded) (void)files::remove(backup);
        return recorded;
    };
    auto backed_up = back_up();
    if (!backed_up) (void)files::remove(unfinished);
    return backed_up;
}

Result<Pack> PackSlot::copy_modified(const Path& backup) const {
    std::uint64_t size = 0;
    // Counts while the copy runs, so a file that grows after its size was inspected is stopped as
    // well. The refusal comes back as `stopped` below.
    const auto count = [&](std::uint64_t more) -> Result<> {
        size += more;
        if (size > largest_backup) return fail("The modified mod exceeds the repair backup limit.");
        return {};
    };
    Sha256 digest;
    const auto copied = files::copy(pack, backup, count, &digest);
    if (!copied && copied.error().at == files::CopyFailure::At::stopped) return std::unexpected(copied.error().refusal);
    if (!copied) return fail(change_unfinished);
    // Flushed before the receipt names it, since the original may be replaced from then on.
    auto written = files::open(backup);
    if (!written || written->flush()) return fail(change_unfinished);

    // The random id keeps the copy apart from real publications, and hash and size describe the
    // bytes that were actually copied.
    const Pack kept{Uuid::random().text(), std::string(local_copy), hex(digest.finish()), size};
    TRY(validate_recorded_pack(kept));
    // Reads the original again: if it was altered during the copy, the backup would not hold what
    // a repair replaces.
    if (!TRY(file_matches_pack(pack, kept)))
        return fail("The local mod changed during its repair backup. Nothing was replaced.");
    return kept;
}

}
