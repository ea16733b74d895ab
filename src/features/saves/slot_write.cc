/*
 * Puts a save into a slot while keeping the one it displaces: the slot's save becomes the previous
 * copy, and the save that was the previous copy goes to the history before that. Restoring a kept
 * copy checks its digest and then takes the same path as a new save. Writes in one folder share
 * one temporary name, so two of them must not overlap.
 */
#include "saves/slot_write.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include <fmt/format.h>

namespace saves {
namespace {

// The free name beside a file through which it is written. What a killed launcher left there goes.
Path temporary_of(const Path& file) {
    Path path = file.parent_path() / fmt::format("{}save.tmp", files::own_file_prefix);
    (void)files::remove(path);
    return path;
}

Result<> end_write(const Path& file, std::optional<files::Step> failed, const char* unnamed) {
    if (!failed) return {};
    (void)temporary_of(file);
    // Nothing has been put in place yet at any of these steps; which message fits depends on how
    // far the write came.
    if (*failed == files::Step::create) return fail("Could not stage the restored save.");
    return fail(*failed == files::Step::rename ? unnamed : "Could not flush the restored save.");
}

constexpr const char* not_replaced = "Could not replace the save. Close the game and try again.";

// The history keeps the slot's previous copy before another save takes that place.
Result<> retain_in_history(const Path& slot_file, const std::string& copy) {
    const Path kept = history_copy_of(slot_file, sha256_hex(copy));
    // The name holds the digest of the content, so an entry that exists needs no writing. A write
    // that failed counts only if no file is there; otherwise the comparison below decides.
    if (!TRY(inspect_save_slot(kept)) && files::place(kept, copy, temporary_of(kept)) &&
        files::kind_of(kept) == files::Kind::missing)
        return fail("Could not retain the earlier local save.");
    if (TRY(inspect_save_slot(kept)) != copy)
        return fail("The earlier save backup differs. Keep a copy before retrying.");
    return {};
}

// With B in the slot and A as its previous copy, A goes to the history and B becomes the previous
// copy. The order matters, since the last step overwrites A.
Result<> retain(const Path& slot_file, const std::string& save) {
    const Path previous = previous_copy_of(slot_file);
    const auto copy = TRY(inspect_save_slot(previous));
    if (copy == save) return {};
    if (copy) TRY(retain_in_history(slot_file, *copy));
    return replace_file_with_bytes(previous, save);
}

}

Result<> replace_file_with_bytes(const Path& path, std::string_view content) {
    return end_write(path, files::replace(path, content, temporary_of(path)), not_replaced);
}

Result<std::optional<std::string>> inspect_expected_slot(const Path& slot_file,
                                                         const std::optional<std::string>& expected) {
    auto save = TRY(inspect_save_slot(slot_file));
    // An empty slot gives no digest, which equals an `expected` of none.
    if ((save ? std::optional(sha256_hex(*save)) : std::nullopt) != expected) return fail(save_changed);
    return save;
}

Result<bool> write_slot_with_retention(const Path& slot_file, std::string_view save,
                                       const std::optional<std::string>& expected) {
    const auto before = TRY(inspect_expected_slot(slot_file, expected));
    if (save.size() > largest_save || !is_crispy_doom_save(save)) return fail("The cloud save could not be verified.");
    // Writing the same save again would make the previous copy a duplicate and push an older save
    // out to the history for nothing.
    if (before == save) return false;
    if (!before) {
        const auto failed = files::place(slot_file, save, temporary_of(slot_file));
        // The slot was empty a moment ago, so a file there now came from somebody else and is told
        // as a change.
        if (failed == files::Step::rename && files::kind_of(slot_file) != files::Kind::missing)
            return fail(save_changed);
        TRY(end_write(slot_file, failed, "Could not restore the empty save slot. Close the game and try again."));
        return false;
    }
    // If the write below fails, the slot and its previous copy hold the same save, and a second
    // try finds nothing left to retain.
    TRY(retain(slot_file, *before));
    // It starts as a value, not an error, so a failure before the check in `write` is reported by
    // `end_write` and not as a changed save.
    Result<std::optional<std::string>> now;
    const auto write = [&](files::File& file) {
        // Both calls answer with something on failure. The slot is looked at again only after the
        // flush, so little time is left before the rename.
        if (file.write(bytes_of(save)) || file.flush()) return false;
        now = inspect_expected_slot(slot_file, expected);     // the game may have saved meanwhile
        return now.has_value();
    };
    const auto failed = files::replace(slot_file, write, temporary_of(slot_file));
    if (!now) return std::unexpected(std::move(now.error()));
    TRY(end_write(slot_file, failed, not_replaced));
    return true;
}

Result<bool> restore_previous_local_copy(const Path& slot_file, const std::optional<std::string>& expected,
                                         std::string_view backup) {
    // The copy is read into memory first because retaining the slot's save overwrites this very
    // file.
    const auto copy = TRY(inspect_save_slot(previous_copy_of(slot_file)));
    if (!copy || sha256_hex(*copy) != backup) return fail(save_changed);
    return write_slot_with_retention(slot_file, *copy, expected);
}

Result<bool> restore_local_history_entry(const Path& slot_file, const std::optional<std::string>& expected,
                                         std::string_view backup) {
    // The text becomes part of a file name, so it has to be a digest before a path is built from
    // it.
    if (!is_sha256_text(backup)) return fail(save_changed);
    const auto copy = TRY(inspect_save_slot(history_copy_of(slot_file, backup)));
    if (!copy || sha256_hex(*copy) != backup) return fail(save_changed);
    return write_slot_with_retention(slot_file, *copy, expected);
}

}
