/*
 * Plays the cloud side of game saves: each account has a shelf with its current saves, their older
 * versions and those set aside. `CloudSaves::answer` checks the account, hands the question to
 * `status`, `version` or `change`, and writes all shelves to the file after anything but a pure
 * read. Changes are guarded by revisions: the caller names the one it last saw, and a mismatch is
 * refused. New contents of a slot go through `put`, which gives them a fresh revision and moves
 * the save that was there to the history.
 */
#include "support/cloud_saves.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/files.h"
#include "json/read.h"
#include "saves/save_archive.h"
#include "support/folder.h"
#include <algorithm>

namespace support {

constinit const json::Record CloudSave::table = {"CloudSave", json::strict, {
    json::required("slot", &CloudSave::slot),
    json::required("revision", &CloudSave::revision),
    json::required("digest", &CloudSave::digest),
    json::required("bytes", &CloudSave::bytes),
    json::required("updatedAt", &CloudSave::updated_at),
    json::required("id", &CloudSave::id).unless_empty(),
    json::required("contents", &CloudSave::contents)}};

constinit const json::Record CloudSaves::Shelf::table = {"Shelf", json::strict, {
    json::required("enabled", &Shelf::enabled),
    json::required("saves", &Shelf::saves),
    json::required("history", &Shelf::history),
    json::required("recovery", &Shelf::recovery)}};

namespace {

using Shelf = CloudSaves::Shelf;
using Saves = std::vector<CloudSave>;

// What a request says. A revision that is null names an empty slot.
struct Asked {
    // A missing field, a null and a value of the wrong kind all end up empty here.
    std::optional<std::uint64_t> slot, destination;
    std::optional<Uuid> revision, previous, id;
    std::string contents;

    explicit Asked(const json::Value& data)
        : slot(number(data, "slot")), destination(number(data, "destinationSlot")), revision(uuid(data, "revision")),
          previous(uuid(data, "previousRevision")), id(uuid(data, "id")) {
        if (auto* given = data.find<std::string>("contents")) contents = *given;
    }
    static std::optional<std::uint64_t> number(const json::Value& data, std::string_view field) {
        auto* value = data.find(field);
        return value ? value->whole() : std::nullopt;
    }
    static std::optional<Uuid> uuid(const json::Value& data, std::string_view field) {
        auto* text = data.find<std::string>(field);
        return text ? Uuid::parse(*text) : std::nullopt;
    }
};

// The shared refusal for a caller whose idea of a slot no longer fits the shelf.
const auto changed = fail("The cloud save changed.", "revision_conflict");

// An empty `slot` equals no save's slot, so the result is then the end.
Saves::iterator in_slot(Saves& saves, std::optional<std::uint64_t> slot) {
    return std::ranges::find_if(saves, [&](const CloudSave& save) { return save.slot == slot; });
}

json::Value described(const CloudSave& save, bool with_contents = false) {
    json::Value description = json::free(save);
    if (!with_contents) std::get<json::Object>(description).erase("contents");
    return description;
}

json::Value status(const Shelf& shelf) {
    json::Object answer{{"gameId", "freedoom-1"}, {"enabled", shelf.enabled}};
    const std::pair<const char*, const Saves*> lists[] = {
        {"saves", &shelf.saves}, {"history", &shelf.history}, {"recovery", &shelf.recovery}};
    for (auto& [name, saves] : lists) {
        json::Array list;
        for (auto& save : *saves) list.push_back(described(save));
        answer[name] = std::move(list);
    }
    return answer;
}

// Moves a current save to the front of the history and drops what exceeds five of its slot. With
// five older versions of slot 1, a sixth in front pushes out the last one; versions of other slots
// are not counted.
void keep_as_older(Shelf& shelf, Saves::iterator save) {
    // Copied first, because `save` is moved from and erased before the count needs the slot.
    const std::uint64_t slot = save->slot;
    shelf.history.insert(shelf.history.begin(), std::move(*save));
    shelf.saves.erase(save);
    std::size_t kept = 0;
    std::erase_if(shelf.history, [&](const CloudSave& older) { return older.slot == slot && ++kept > 5; });
}

// Takes a copy of its own, so callers may pass an entry of a list. Uploaded, copied, promoted and
// restored saves all count as new ones: fresh revision, fresh time and no `id`.
Result<json::Value> put(Shelf& shelf, CloudSave save) {
    save.revision = Uuid::random();
    save.updated_at = now_unix_ms();
    save.id.reset();
    if (auto before = in_slot(shelf.saves, save.slot); before != shelf.saves.end()) keep_as_older(shelf, before);
    shelf.saves.push_back(std::move(save));
    return described(shelf.saves.back());
}

Result<json::Value> change(Shelf& shelf, std::string_view action, const Asked& asked) {
    if (!shelf.enabled) return fail("Turn on cloud saves first.");
    const auto current = in_slot(shelf.saves, asked.slot);
    const bool has_save = current != shelf.saves.end();
    const auto revision = has_save ? std::optional(current->revision) : std::nullopt;
    // `move-to-recovery` demands an `id`, so entries that it set aside are not found by a request
    // without one.
    const auto set_aside = std::ranges::find(shelf.recovery, asked.id, &CloudSave::id);
    const auto older = std::ranges::find_if(shelf.history, [&](const CloudSave& save) {
        return save.slot == asked.slot && save.revision == asked.previous;
    });

    // Found by `id` alone, hence handled before the comparison of revisions. Restoring needs an
    // empty slot, so it pushes nothing into the history.
    if (action == "purge-recovery" || action == "restore-from-recovery") {
        if (set_aside == shelf.recovery.end()) return fail("This save is no longer kept.", "not_found");
        if (action == "restore-from-recovery") {
            if (has_save) return fail("This cloud slot has a save. Choose an empty one.");
            set_aside->slot = asked.slot.value();
            TRY(put(shelf, *set_aside));
        }
        // Still a valid iterator: `put` changes the other two lists, not this one.
        shelf.recovery.erase(set_aside);
        return json::Object();
    }
    if (action == "move-to-recovery") {
        // Here `previousRevision` has to name the current save, unlike in the history actions,
        // where it picks an older one.
        if (!has_save || revision != asked.previous) return changed;
        if (!asked.id || set_aside != shelf.recovery.end()) return fail("Choose another recovery entry.");
        current->id = asked.id;
        shelf.recovery.insert(shelf.recovery.begin(), std::move(*current));
        shelf.saves.erase(current);
        return json::Object();
    }

    // Everything below needs the slot's own revision, with null for an empty slot. If two callers
    // both know A and one uploads, the slot has B, and the other's upload with A is refused
    // instead of replacing it.
    if (revision != asked.revision) return changed;
    if (action == "upload") {
        const auto save = from_base64(asked.contents);
        if (!save || save->empty() || !asked.slot) return fail("This is no save.");
        // Digest and size are those of the decoded save, while the contents stay in Base64 as they
        // came.
        return put(shelf, {.slot = *asked.slot, .digest = sha256_hex(*save), .bytes = save->size(),
                           .contents = asked.contents});
    }
    if (action == "delete-history" || action == "promote-history") {
        if (older == shelf.history.end()) return changed;
        // Taken out before `put`, which inserts into the history and would invalidate `older`. It
        // also frees a place: of five versions four remain, the current save becomes the fifth,
        // and none is dropped.
        CloudSave save = std::move(*older);
        shelf.history.erase(older);
        return action == "promote-history" ? put(shelf, std::move(save)) : json::Object();
    }
    if (!has_save) return changed;
    if (action == "copy-slot") {
        // This also refuses a copy of a slot onto itself, since that slot is taken.
        if (in_slot(shelf.saves, asked.destination) != shelf.saves.end())
            return fail("This cloud slot has a save. Choose an empty one.");
        CloudSave copy = *current;
        copy.slot = asked.destination.value();
        return put(shelf, std::move(copy));
    }
    if (action != "delete") return fail("Unknown cloud save action.", "not_found");
    // Gone for good: a deleted save does not pass into the history, though its older versions
    // remain there.
    shelf.saves.erase(current);
    return json::Object();
}

Result<json::Value> version(const Shelf& shelf, const Asked& asked) {
    // The `id` has to match too. `put` clears it for current and older saves, so a request without
    // one finds those, and a save set aside needs its own.
    for (auto* list : {&shelf.saves, &shelf.history, &shelf.recovery})
        for (const CloudSave& save : *list)
            if (save.slot == asked.slot && save.revision == asked.revision && save.id == asked.id)
                return described(save, true);
    return changed;
}

}

CloudSaves::CloudSaves(std::filesystem::path path) : file(std::move(path)) {
    // If the file cannot be read as shelves, the service starts with none.
    if (auto kept = json::read<std::map<std::string, Shelf>>(text_in(file))) shelves = std::move(*kept);
}

// Packs the current saves, without history or recovery. An account not seen before gets an empty
// shelf and so an archive without copies.
std::string CloudSaves::archive(const std::string& account_key) {
    std::vector<saves::ArchiveCopy> copies;
    const auto& game = saves::freedoom_games[0];
    for (const CloudSave& save : shelves[account_key].saves)
        copies.push_back(new_archive_copy(game, save.slot, saves::SaveVersion::current,
                                          from_base64(save.contents).value(), save.updated_at));
    return pack_save_archive(game, copies);
}

Result<json::Value> CloudSaves::answer(std::string_view action, const json::Value& data,
                                       const std::string& account_key) {
    auto* key = data.find<std::string>("accountKey");
    // "status" is exempt, because its answer is where a caller learns the key that the other
    // actions must send back.
    if (action != "status" && (!key || *key != account_key))
        return fail("The connected account changed.", "account_changed");
    const auto ask = [&](Shelf& shelf) -> Result<json::Value> {
        if (action == "status") return status(shelf);
        if (is_one_of(action, {"download", "export", "export-recovery"})) return version(shelf, Asked(data));
        if (action != "configure") return change(shelf, action, Asked(data));
        auto* enabled = data.find<bool>("enabled");
        if (!enabled) return fail("Choose whether to use cloud saves.");
        shelf.enabled = *enabled;
        return status(shelf);
    };
    // A refusal leaves here without a write. The checks in `change` come before its edits, so the
    // saves in memory still match the file.
    auto answer = TRY(ask(shelves[account_key]));
    std::get<json::Object>(answer)["accountKey"] = account_key;
    const bool only_reads = is_one_of(action, {"status", "download", "export", "export-recovery"});
    // A true result is an error. The file is readable and writable by its owner alone.
    if (!only_reads && files::replace(file, json::indented(shelves), file.string() + ".tmp", 0600))
        return fail("The saves could not be kept.");
    return answer;
}

}
