/*
 * Decides whether a pack may go live in a mods folder, or leave it, given the other mods there.
 * The checks list the folder in a fixed order, read the manifests on a few threads into LocalMods,
 * and then compare IDs, requirements and, for a staged pack, textures. Shared textures do not
 * refuse a pack outright: they give a token that the player has to accept, and a retry with that
 * token passes if nothing changed. The checks before going live and before removal return a Judged
 * with the looks of the files they read, and its ensure_unchanged has to be asked right before the
 * folder is changed.
 */
#include "workshop/compatibility.h"
#include "base/cursor.h"
#include "base/digest.h"
#include "base/parallel.h"
#include "base/text.h"
#include "files/guards.h"
#include "mod_folder/mods_folder.h"
#include "mod_folder/pack_slot.h"
#include "mod_formats/texture_pack.h"
#include "workshop/held.h"
#include <algorithm>
#include <fmt/format.h>
#include <functional>
#include <malloc.h>

namespace workshop {
namespace {

using mod_formats::PackArchive, mod_formats::PackTextures;

std::string without_controls(std::string_view text) {
    std::string rest;
    for (std::size_t i = 0; i < text.size(); ++i) {
        const std::uint8_t byte = text[i], next = i + 1 < text.size() ? text[i + 1] : 0;
        if (byte == 0xc2 && next >= 0x80 && next <= 0x9f) ++i;                  // U+0080 to U+009F
        else if (byte >= 0x20 && byte != 0x7f) rest += char(byte);
    }
    return rest;
}

// For sentences shown to the player. The UTF-8 check comes first because without_controls and the
// cut to 120 characters both work on the encoded text.
std::string display_name(const Path& mod) {
    const std::string name = mod.filename();
    if (name.empty() || !is_valid_utf8(name)) return "a local mod";
    return std::string(first_characters(without_controls(name), 120));
}

// The folder's entries in the order of their names, so that the same problem is always told first. Nothing when the
// folder cannot be read, or has more than anybody would look after.
std::optional<std::vector<Path>> list_mods(const Path& folder) {
    // A folder with 1000 entries still passes; the 1001st gives up the whole list. All entries
    // count, also those that turn out not to be mods.
    constexpr std::size_t most = 1000;
    std::vector<std::pair<std::string, Path>> entries;
    files::Failure failure;
    std::filesystem::directory_iterator entry(folder, failure);
    for (; !failure && entry != std::filesystem::directory_iterator(); entry.increment(failure)) {
        if (entries.size() == most) return std::nullopt;
        // The lower-case name is the sort key. The pair also compares the path, so two names that
        // differ only in case still get a fixed order.
        entries.emplace_back(lower_case(valid_utf8(entry->path().filename().native())), entry->path());
    }
    // The loop ends both at the end of the folder and on a failure, so the failure has to be asked
    // afterwards. Without this, a list cut short would pass for a complete one.
    if (failure) return std::nullopt;
    std::ranges::sort(entries);
    std::vector<Path> paths;
    for (auto& entry : entries) paths.push_back(std::move(entry.second));
    return paths;
}

// A shared_textures of 0 can also mean that nothing was compared: it stays 0 for a mod in a folder
// and for an archive read without a staged pack.
struct LocalMod {
    Path path;                                                // of the archive, or of the mod's folder
    CheckedManifest manifest;
    files::Look look;                                         // of the archive, or of the manifest in the folder
    bool is_archive = false;
    std::uint64_t shared_textures = 0;                        // with the staged pack
};

// Without a staged pack only the manifest is read. With one, the archive's textures are read as
// well, counted against the staged ones and then let go, so that just the count and the manifest
// stay in memory.
Result<LocalMod> read_archive(const Path& path, const PackTextures* staged) {
    const PackArchive pack = TRY(PackArchive::open(path));
    LocalMod mod{.path = path, .look = *pack.look(), .is_archive = true};
    const auto kind = mod_formats::kind_of_pack(path);
    if (!staged) {
        mod.manifest = TRY(mod_formats::read_pack_manifest(pack, path, kind));
        return mod;
    }
    PackTextures textures = TRY(mod_formats::read_pack_textures(pack, path, kind));
    mod.shared_textures = mod_formats::count_shared_textures(textures, *staged);
    mod.manifest = std::move(textures.manifest);
    return mod;
}

// Has three outcomes: an error for a mod that cannot be read, nothing for an entry that is no mod,
// and the mod itself. A folder without a manifest and a file with another extension are both
// nothing, so they do not hold up a check.
Result<std::optional<LocalMod>> read_mod(const Path& path, const PackTextures* staged) {
    if (files::kind_of(path) == files::Kind::folder) {
        auto read = TRY(mod_formats::read_folder_manifest(path));
        if (!read) return std::nullopt;
        return LocalMod{.path = path, .manifest = std::move(read->manifest), .look = read->look};
    }
    if (!is_one_of(path.extension().native(), {".rtz", ".nrm"})) return std::nullopt;
    return TRY(read_archive(path, staged));
}

// When unreadable is set, mods holds just those that sort before it. A caller that needs the whole
// folder has to refuse then, though it may first tell of a problem among the mods it did get.
struct LocalMods {
    std::vector<LocalMod> mods;
    std::optional<Path> unreadable;                           // where reading ended; what follows was not looked at
};

// With a staged pack, the textures are compared too. A mod that cannot be read may be one to pass over.
LocalMods read_mods(std::span<const Path> entries, const PackTextures* staged = nullptr,
                    const std::function<bool(const Path&)>& is_passed_over = {}) {
    constexpr std::size_t threads = 3;                        // each takes up to 80 MB for a large pack
    std::vector<Result<std::optional<LocalMod>>> found(entries.size());
    (void)in_parallel(entries.size(), [&](std::size_t i) -> Result<> {
        // Each call writes to the slot of its own entry, so the threads need no lock and the
        // results keep the order of the entries whichever thread is done first.
        found[i] = read_mod(entries[i], staged);
        // A failure that may be passed over becomes "no mod here", so it neither ends the reading
        // nor shows up as unreadable.
        if (!found[i] && is_passed_over && is_passed_over(entries[i])) found[i] = std::nullopt;
        if (!found[i]) return std::unexpected(found[i].error());
        return {};
    }, threads);
    malloc_trim(0);                                           // the largest packs leave up to 200 MB behind

    LocalMods read;
    // Goes by the order of the entries, not by which thread failed first. With a.rtz fine, b.rtz
    // damaged and c.rtz fine, mods holds a.rtz, unreadable names b.rtz, and c.rtz is left out even
    // if it was read.
    for (std::size_t i = 0; i < found.size() && !read.unreadable; ++i)
        if (!found[i]) read.unreadable = entries[i];
        else if (*found[i]) read.mods.push_back(std::move(**found[i]));
    return read;
}

// Copies the manifests, because the callers still need the mods afterwards for their Judged.
std::vector<CheckedManifest> manifests_of(const std::vector<LocalMod>& mods) {
    std::vector<CheckedManifest> manifests;
    for (auto& mod : mods) manifests.push_back(mod.manifest);
    return manifests;
}

Judged judged(const std::vector<LocalMod>& mods, Judged::Refusal refuse) {
    Judged judged(refuse);
    for (auto& mod : mods) judged.add(mod.path, mod.is_archive ? mod.path : mod.path / "mod.json", mod.look);
    return judged;
}

// Has the signature of Judged::Refusal, so the same sentence serves when a mod cannot be read
// during the check and when it changed after it.
std::unexpected<Error> unreadable_mod_held(const Path& mod) {
    return compatibility_held(fmt::format("Tolvu could not check {}. Review that mod and retry.", display_name(mod)));
}

std::unexpected<Error> unreadable_mod_removal_held(const Path& mod) {
    return removal_held(fmt::format("Tolvu couldn’t check {}. Review that mod before retrying removal.",
                                    display_name(mod)));
}

// ---- textures that several packs replace

// Changes with the pack, with the archives that overlap it, and with what they share.
Result<std::string> overlap_fingerprint(const PackCheck& check, std::span<const LocalMod> overlapping) {
    // Limits the bytes hashed for one review to 1 GiB for all overlapping archives together. The
    // staged pack is not hashed here; its recorded SHA-256 goes into the digest instead.
    constexpr std::uint64_t most = 1'073'741'824;
    const auto unreadable = compatibility_held(
        "Tolvu could not fingerprint the overlapping archives. Close apps using the packs and retry.");
    Sha256 digest;
    // The length is given because the text ends in a NUL that belongs to the digest: 25 characters
    // and the NUL make 26. Changing this prefix makes all tokens accepted before invalid.
    digest.add(std::string_view("tolvu-workshop-overlap-v1\0", 26));
    digest.add(check.pack_file.native() + '\0' + check.overlap_scope + check.pack.publication_id +
               check.pack.archive_sha256);
    std::uint64_t left = most;
    for (auto& mod : overlapping) {
        // Compared before the subtraction, as left is unsigned and would wrap around. After an
        // archive of 600 MiB, 424 MiB are left, so one of 500 MiB is refused.
        if (mod.look.size > left)
            return compatibility_held("These overlapping archives exceed Tolvu’s review limit.");
        left -= mod.look.size;
        const auto sha256 = files::sha256_of_program(mod.path);
        // The look is taken after hashing and compared with the one from when the textures were
        // counted. A file replaced in between, or while it was hashed, is refused, so the hash and
        // the count belong to the same archive.
        if (!sha256 || files::look_of(mod.path) != mod.look) return unreadable;
        std::string record = mod.path.filename().native() + '\0';
        // Turns the hexadecimal digits back into bytes, two at a time: "a3" becomes the byte 0xa3,
        // and 64 digits become 32 bytes.
        for (std::size_t i = 0; i < sha256->size(); i += 2)
            record += char(hexadecimal_value((*sha256)[i]) << 4 | hexadecimal_value((*sha256)[i + 1]));
        append_number<std::uint64_t>(record, mod.shared_textures);
        digest.add(record);
    }
    return hex(digest.finish());
}

// Items must not be empty, since the last sentence takes the first one. A token that matched has
// already let the pack through in review_overlap, so one that is set here belongs to an earlier
// overlap.
std::string overlap_sentence(const PackCheck& check, const std::vector<Overlap::Item>& items) {
    if (check.accepted_overlap) return "The overlapping packs changed. Review the current overlap before installing.";
    if (items.size() > 1)
        return fmt::format("{} installed archives share textures with this pack. Review the overlap before installing.",
                           items.size());
    const auto& [name, shared] = items[0];
    return fmt::format("{} replaces {} of the same {}. Review the overlap before installing.", name, shared,
                       shared == 1 ? "texture" : "textures");
}

// Whether the player has accepted exactly this overlap.
Result<> review_overlap(const PackCheck& check, std::vector<LocalMod> overlapping) {
    // The player accepted an overlap that is gone. The pack is held instead of let through,
    // because what was agreed to no longer describes the folder.
    if (overlapping.empty() && check.accepted_overlap)
        return compatibility_held("The overlap changed. Retry the install to check the current packs.");
    if (overlapping.empty()) return {};
    // The token is built from the pack's recorded SHA-256, not from the staged file. This makes
    // sure that the file still is the pack that the token speaks of.
    if (!TRY(file_matches_pack(check.staged, check.pack)))
        return compatibility_held("The staged Workshop download changed. Retry the install to check it again.");
    // The digest depends on the order of the archives. Sorting by path gives the same archives the
    // same token on the next try.
    std::ranges::stable_sort(overlapping, {}, &LocalMod::path);
    std::string token = TRY(overlap_fingerprint(check, overlapping));
    if (check.accepted_overlap == token) return {};
    std::vector<Overlap::Item> items;
    for (auto& mod : overlapping) items.push_back({display_name(mod.path), mod.shared_textures});
    const std::string sentence = overlap_sentence(check, items);
    // Items is moved here, which is why the sentence had to be made from it before.
    return overlap_held(sentence, {std::move(items), std::move(token)});
}

// ---- a pack that goes live

// The result, its refusal told as one that is held.
template <class T> Result<T> held_by(std::unexpected<Error> (*held)(std::string), Result<T> result) {
    if (!result) return held(std::move(result.error().text));
    return result;
}

// Gives the mod ID of the pack about to be replaced, or nothing when no regular file lies there. A
// copy that cannot be read holds a plain install, but for a repair it counts as having no ID,
// since a damaged copy is what a repair replaces.
Result<std::optional<std::string>> identify_installed_copy(const PackCheck& check) {
    files::Failure failure;
    if (!std::filesystem::is_regular_file(check.pack_file, failure)) return std::nullopt;
    auto id = mod_formats::read_pack_mod_id(check.pack_file);
    if (id) return std::move(*id);
    if (check.is_repair) return std::nullopt;
    return compatibility_held(id.error().text);
}

// The bytes come from the staged file, but the kind is taken from the path where the pack will
// lie, as the same archive will be read from there later.
Result<PackTextures> read_staged(const PackCheck& check) {
    const PackArchive pack = TRY(PackArchive::open(check.staged));
    return mod_formats::read_pack_textures(pack, check.pack_file, mod_formats::kind_of_pack(check.pack_file));
}

// The archives among them that share textures with the staged pack. None may have its id.
Result<std::vector<LocalMod>> find_overlapping(const LocalMods& local, const PackTextures& staged) {
    constexpr std::size_t most = 64;
    std::vector<LocalMod> overlapping;
    for (auto& mod : local.mods) {
        // Mods in folders are not compared by ID here, just archives. The pack's own installed
        // copy must be off the list already, or each update would be refused as its own duplicate.
        if (mod.is_archive && mod.manifest.id == staged.manifest.id)
            return compatibility_held(display_name(mod.path) + " uses the same runtime mod ID. "
                                                               "Remove the duplicate before retrying.");
        if (mod.shared_textures == 0) continue;
        if (overlapping.size() == most) return compatibility_held("Too many overlapping archives to review together.");
        overlapping.push_back(mod);
    }
    // Comes after the loop, so a duplicate or too many overlaps among the mods before the
    // unreadable one are told first.
    if (local.unreadable) return unreadable_mod_held(*local.unreadable);
    return overlapping;
}

}

// Names the first mod whose file looks different now, in the order of the check. The refusal given
// to the constructor picks the wording, for going live or for removal.
Result<> Judged::ensure_unchanged() const {
    for (auto& [path, file, look] : mods)
        if (files::look_of(file) != look) return refuse(path);
    return {};
}

Result<Judged> check_pack_compatibility(const PackCheck& check) {
    const PackTextures staged = TRY(held_by(compatibility_held, read_staged(check)));
    if (!check.pack_file.has_parent_path()) return fail(mod_formats::unreadable_metadata);
    auto entries = list_mods(check.pack_file.parent_path());
    if (!entries) return compatibility_held("Tolvu could not check the game’s mods folder.");
    // The copy that will be replaced must not count as another mod: it would share its ID and
    // textures with the staged pack.
    std::erase(*entries, check.pack_file);
    // Two damaged packs of the launcher's own would keep each other from being repaired.
    const auto is_passed_over = [&](const Path& mod) { return check.is_repair && mod_folder::is_pack_or_record(mod); };
    const LocalMods local = read_mods(*entries, &staged, is_passed_over);
    auto overlapping = TRY(find_overlapping(local, staged));

    const auto replaced_id = TRY(identify_installed_copy(check));
    // The third field is true for a repair where the old copy gave no ID, whether it is missing or
    // damaged. The requirements then cannot be told which mod is being replaced.
    const Candidate candidate{staged.manifest, replaced_id, check.is_repair && !replaced_id, check.game_id};
    TRY(held_by(requirements_held,
                check_mod_requirements(candidate, manifests_of(local.mods), check.installed_version)));
    // Comes last, so that the player is asked about an overlap only when the IDs and requirements
    // let the pack in.
    TRY(review_overlap(check, std::move(overlapping)));
    return judged(local.mods, unreadable_mod_held);
}

Result<> check_local_requirements(const Path& mods, std::string_view listing_id, const CheckedManifest& candidate,
                                  const VersionSource& installed_version) {
    // The listing ID becomes part of a file name below, so it has to be a canonical UUID before
    // any path is made from it.
    if (!is_canonical_uuid(listing_id) || files::is_link(mods))
        return fail("Tolvu couldn’t safely check the game’s mods folder.");
    const Path own = mod_folder::pack_file(mods, listing_id, "rtz");
    const bool has_mods = files::kind_of(mods) != files::Kind::missing;
    // A missing folder means no mods yet and gives an empty list. Handing it to list_mods would
    // fail and refuse the first install.
    const auto entries = has_mods ? list_mods(mods) : std::vector<Path>();
    if (!entries) return fail("Tolvu couldn’t check the game’s mods folder.");

    LocalMods local = read_mods(*entries);
    std::optional<std::string> replaced_id;
    // The pack's own file stays on the list while reading, unlike in check_pack_compatibility,
    // because its ID is taken from here.
    for (auto& mod : local.mods)
        if (mod.path == own) replaced_id = mod.manifest.id;
        else if (mod.is_archive && mod.manifest.id == candidate.id)
            return fail(display_name(mod.path) + " uses the same runtime mod ID. "
                                                 "Resolve the duplicate before installing.");
    if (local.unreadable)
        return fail(fmt::format("Tolvu couldn’t read the requirements for {}.", display_name(*local.unreadable)));
    // The installed version gives way to the candidate. Left in, its old manifest would be judged
    // as another mod beside the new one.
    std::erase_if(local.mods, [&](auto& mod) { return mod.path == own; });
    return check_mod_requirements({candidate, replaced_id, false, workshop_mod_game}, manifests_of(local.mods),
                                  installed_version);
}

// ---- a pack that leaves

Result<Judged> check_pack_removal(const Path& pack_file, std::string_view game_id) {
    const auto id = mod_formats::read_pack_mod_id(pack_file);
    if (!id) return removal_held("Tolvu couldn’t verify the installed mod. Repair it before removal.");
    return check_dependents_before_removal(pack_file, game_id, *id);
}

Result<Judged> check_dependents_before_removal(const Path& pack_file, std::string_view game_id,
                                               std::string_view mod_id) {
    auto entries = list_mods(pack_file.parent_path());
    if (!entries)
        return removal_held("Tolvu couldn’t verify the installed mods. "
                            "Check the game’s mods folder and retry removal.");
    std::erase(*entries, pack_file);
    const LocalMods local = read_mods(*entries);
    // An unreadable mod may be one that requires the pack, so the removal is refused instead of
    // leaving it out.
    if (local.unreadable) return unreadable_mod_removal_held(*local.unreadable);

    std::vector<std::string> dependents;
    for (auto& [path, manifest, look, is_archive, shared] : local.mods) {
        const bool requires_it = std::ranges::count(manifest.dependencies, mod_id, &mod_formats::ModDependency::id) > 0;
        // Just complete manifests for the same game can hold a removal. The others are still in
        // local.mods, so the returned Judged watches them too.
        if (!manifest.is_complete || manifest.game_id != game_id || !requires_it) continue;
        const bool has_title = manifest.display_name && !trim(*manifest.display_name).empty();
        const std::string shown = without_controls(has_title ? *manifest.display_name : manifest.id);
        const auto name = first_characters(shown, 100);
        // Falls back step by step: the title, then the mod's ID when the title is blank, then the
        // file name when nothing visible is left.
        dependents.push_back(trim(name).empty() ? display_name(path) : std::string(name));
    }
    if (dependents.empty()) return judged(local.mods, unreadable_mod_removal_held);
    // The smallest name is shown, whatever order the files have. Three dependents A, B and C give
    // "A and 2 other installed mods require this pack."
    const auto& first = *std::ranges::min_element(dependents);
    const std::size_t others = dependents.size() - 1;
    const std::string who =
        others == 0   ? first + " requires this pack."
        : others == 1 ? first + " and 1 other installed mod require this pack."
                      : fmt::format("{} and {} other installed mods require this pack.", first, others);
    return removal_held(who + " Remove or update the dependent mods before retrying.");
}

}
