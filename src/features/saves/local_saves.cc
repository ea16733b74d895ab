/*
 * Describes the saves of one folder for display: the current save and previous copy of each slot,
 * then the older copies, which are recognised by their file names. The scan itself cannot fail. A
 * slot that cannot be read, a history that cannot be listed and an incomplete install are each
 * noted in the result, beside whatever else was found.
 */
#include "saves/local_saves.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/look.h"
#include "saves/freedoom.h"
#include <algorithm>

namespace saves {

constinit const json::Record LocalSave::table = {"LocalSave", json::strict, {
    json::required("slot", &LocalSave::slot),
    json::required("bytes", &LocalSave::bytes),
    json::required("digest", &LocalSave::digest),
    json::required("label", &LocalSave::label)}};

constinit const json::Record UnreadableSave::table = {"UnreadableSave", json::strict, {
    json::required("slot", &UnreadableSave::slot),
    json::required("error", &UnreadableSave::error)}};

constinit const json::Choice SlotDescription::table = {"SlotDescription", "", "", {}};

constinit const json::Record LocalHistoryEntry::table = {"LocalHistoryEntry", json::strict, {
    json::required("digest", &LocalHistoryEntry::digest),
    json::required("bytes", &LocalHistoryEntry::bytes),
    json::required("archivedAt", &LocalHistoryEntry::archived_at),
    json::required("label", &LocalHistoryEntry::label)}};

constinit const json::Record LocalSaves::table = {"LocalSaves", json::strict, {
    json::required("localSaves", &LocalSaves::saves),
    json::required("previousLocalSaves", &LocalSaves::previous),
    json::required("localHistory", &LocalSaves::history),
    json::required("localHistoryError", &LocalSaves::history_error),
    json::required("localTransferUnavailable", &LocalSaves::transfer_unavailable),
    json::required("localUnavailable", &LocalSaves::unavailable)}};

namespace {

namespace fs = std::filesystem;

void describe_save_slot(const Path& file, Slot slot, std::vector<SlotDescription>& into) {
    // Three outcomes: an error becomes an UnreadableSave, a save is described, and an empty slot
    // adds nothing. Positions in the list are therefore not slot numbers.
    const auto save = inspect_save_slot(file);
    if (!save) into.emplace_back(UnreadableSave{slot, save.error().text});
    else if (*save) into.emplace_back(LocalSave{slot, (*save)->size(), sha256_hex(**save), save_label(**save)});
}

struct HistoryName { Slot slot; std::string digest; };

// Only names that the launcher gives: each slot and digest has exactly one.
std::optional<HistoryName> parse_history_name(const Path& file) {
    const std::string name = file.filename();
    constexpr std::string_view ending = ".dsg";
    // Digest and ending take 68 characters; a shorter name would make the subtraction below wrap
    // round.
    if (name.size() < 64 + ending.size()) return std::nullopt;
    std::string digest = name.substr(name.size() - 64 - ending.size(), 64);
    if (!is_sha256_text(digest)) return std::nullopt;
    // The whole name is built again for each slot and compared, so other text in front of the
    // digest does not pass.
    for (Slot slot : all_slots)
        if (history_copy_of(slot_file_path("", slot), digest) == name) return HistoryName{slot, std::move(digest)};
    return std::nullopt;
}

std::optional<std::string> label_in(const Path& path) {
    std::string head(save_head, '\0');
    auto file = files::open(path);
    const auto got = file ? file->read(std::as_writable_bytes(std::span(head))) : std::unexpected(file.error());
    // An error is never equal to a size, so this one comparison turns away both a failed and a
    // short read.
    return got == head.size() ? save_label(head) : std::nullopt;
}

// The digest is the one from the name. The content is not hashed; only its first save_head bytes
// are read, for the label.
std::optional<LocalHistoryEntry> describe_history_file(const Path& path, std::string digest) {
    files::Failure unknown_size;
    if (files::kind_of(path) != files::Kind::file) return std::nullopt;
    const std::uint64_t bytes = fs::file_size(path, unknown_size);
    if (unknown_size || bytes > largest_save) return std::nullopt;
    return LocalHistoryEntry{.digest = std::move(digest), .bytes = bytes, .archived_at = files::written_at(path),
                             .label = label_in(path)};
}

void list_history(const Path& folder, LocalSaves& found) {
    files::Failure failure;
    // Made before the loop, so a folder without older copies gives an empty map and not a missing
    // one.
    auto& history = found.history.emplace();
    for (fs::directory_iterator file(folder, failure), end; !failure && file != end; file.increment(failure)) {
        auto name = parse_history_name(file->path());
        auto entry = name ? describe_history_file(file->path(), std::move(name->digest)) : std::nullopt;
        if (entry) history[name->slot].push_back(std::move(*entry));
    }
    for (auto& [slot, entries] : history)                     // those without a time come last
        std::ranges::sort(entries, [](const LocalHistoryEntry& a, const LocalHistoryEntry& b) {
            // An empty optional is less than one with a value: the times 100, none and 200 end up
            // as 200, 100, none. Equal times go by digest, so the order does not depend on how the
            // folder is listed.
            return a.archived_at != b.archived_at ? a.archived_at > b.archived_at : a.digest < b.digest;
        });
    if (!failure) return;
    // A list that broke off halfway would look complete, so all of it goes.
    found.history.reset();
    found.history_error = "Could not list earlier PC saves.";
}

}

LocalSaves scan_local_saves(const Path& folder) {
    LocalSaves found;
    auto &saves = found.saves.emplace(), &previous = found.previous.emplace();
    for (Slot slot : all_slots) {
        const Path file = slot_file_path(folder, slot);
        describe_save_slot(file, slot, saves);
        describe_save_slot(previous_copy_of(file), slot, previous);
    }
    list_history(folder, found);
    // Looks for the levels of Phase 1, so the folder has to be one of that game.
    if (!install_files_are_ordinary(folder, freedoom_phase_1.levels))
        found.transfer_unavailable = "Repair Freedoom Phase 1 in your library before transferring saves.";
    return found;
}

}
