/*
 * Finds the player's saves in an earlier preview and works out where each belongs in a newer one.
 * open_save_road loads both installations and gathers what the other functions share: the folders,
 * the file records and the known spellings. find_saves then filters the scanned files by name,
 * size and content, and gives each save a destination and a state. Copying uses the same tests
 * again, so a change to is_save, destination_of or state_of changes both the plan and what a copy
 * accepts.
 */
#include "marketplace/previews/save_search.h"
#include "base/text.h"
#include "downloads/user_files.h"
#include "files/installed_files.h"
#include "files/look.h"
#include "marketplace/previews/checks.h"
#include "marketplace/previews/installed.h"
#include <algorithm>

namespace previews {

using files::Kind;

namespace {

constexpr std::size_t most_entries = 5'000;
constexpr std::uint64_t most_bytes = 512 * 1'048'576;

bool is_bank(std::string_view name) {                         // "bank12.bin"
    const std::string_view beginning = "bank", end = ".bin";
    // At least one character must remain between the two ends: all_of is true for nothing at all,
    // so "bank.bin" would pass as a bank without this.
    if (!name.starts_with(beginning) || !name.ends_with(end) || name.size() <= beginning.size() + end.size())
        return false;
    name.remove_prefix(beginning.size());
    name.remove_suffix(end.size());
    return std::ranges::all_of(name, is_digit);
}

bool is_in_save_folder(const Path& file) {
    // Compares whole folder names in lower case: `Saves/one.json` counts, `mysaves/one.json` does
    // not. The file's own name is left out.
    return std::ranges::any_of(file.parent_path(), [](const Path& folder) {
        return is_one_of(lower_case(folder.native()), {"save", "saves", "savedata", "savegames", "memorycards"});
    });
}

// A file can only be made where the nearest folder on its way is one.
bool has_way(Path path) {
    // Climbs past folders still to be made. For `a/b/c.sav` with neither folder there, it ends at
    // the folder that would hold `a`; if `a` is a file, it ends there and the answer is no.
    do path = path.parent_path(); while (files::kind_of(path) == Kind::missing);
    return files::kind_of(path) == Kind::folder;
}

Result<Path> program_in(const Installation& installed) {
    return files::archive_entry_path(program_path(installed.files, installed.recipe));
}

// What it holds, if it is a save that the player made or changed.
Result<std::optional<Save>> look_at(const SaveRoad& road, const std::string& name, const files::GoOn& go_on) {
    const Path path = TRY(files::join_archive_entry(road.from, name));
    const auto file = files::open(path);
    const auto look = file ? files::look_of(*file) : std::nullopt;
    if (!look) return fail(save_changed);
    // An empty result means that this is no save and the search goes on, while an error ends the
    // whole search.
    if (look->size == 0 || look->size > largest_save || is_program(*file)) return std::nullopt;
    const auto sha256 = files::sha256_file(path, go_on);
    if (!sha256) {
        TRY(go_on(0));                                        // nobody ended it: the file cannot be read
        return fail(save_changed);
    }
    if (files::look_of(path) != look) return fail(save_changed);          // the game writes it right now
    // A save as it was delivered holds nothing of the player's, so it is not offered.
    if (is_untouched(road, name, *sha256)) return std::nullopt;
    std::string destination = destination_of(road, name);
    const SaveState state = TRY(state_of(road, destination, go_on));
    return Save{name, std::move(destination), look->size, *sha256, state};
}

}

bool is_program(const files::File& file) {
    std::array<char, 4> head{};
    const auto got = file.read_at(0, std::as_writable_bytes(std::span(head)));
    // Covers only the bytes that were read. A short file gives a shorter text, and a failed read
    // an empty one, which matches nothing.
    const std::string_view text(head.data(), got.value_or(0));
    // The literal is in two parts because E is a hexadecimal digit and would otherwise be read as
    // part of the escape.
    return text.starts_with("MZ") || text.starts_with("#!") || text == "\x7f" "ELF";
}

bool is_save(const Path& file) {
    const std::string name = lower_case(file.filename().native()), extension = ascii_lower(file.extension().native());
    if (downloads::has_save_ending(file) || extension == ".mpk") return true;    // some games keep their data in those
    // These endings are too common to decide alone: `data/level.bin` is no save, but
    // `saves/level.bin` and `bank3.bin` are.
    return is_one_of(extension, {".json", ".slot", ".dat", ".bin"}) &&
           (name == "profile.dat" || is_bank(name) || is_in_save_folder(file));
}

std::string destination_of(const SaveRoad& road, const Path& save) {
    // The folders are changed first, since the known spellings are those of the newer preview.
    return road.names.spelled(files::place_in_next(road.folders, save).native());
}

Result<SaveState> state_of(const SaveRoad& road, const std::string& destination, const files::GoOn& go_on) {
    const auto packaged = std::ranges::find_if(
        road.newer.files, [&](const files::OwnedFile& file) { return files::is_same_path(file.path, destination); });
    const bool is_packaged = packaged != road.newer.files.end();
    // Decided before looking at the disk: a reviewed file that is not the player's keeps its place
    // even while it is missing.
    if (is_packaged && !is_players_file(destination)) return SaveState::packaged;
    const auto path = files::join_archive_entry(road.to, destination);
    if (!path) return SaveState::blocked;
    const Kind kind = files::kind_of(*path);
    if (kind == Kind::missing) return has_way(*path) ? SaveState::ready : SaveState::blocked;
    if (kind == Kind::unreadable) return SaveState::blocked;
    // is_packaged must come first, as `packaged` may be the end of the list. Only an unchanged
    // packaged save makes way; one the player has used counts as existing.
    const bool makes_way = is_packaged && kind == Kind::file && TRY(is_unchanged(*path, *packaged, go_on));
    return makes_way ? SaveState::ready : SaveState::existing;
}

bool is_untouched(const SaveRoad& road, const std::string& save, const std::string& sha256) {
    return std::ranges::any_of(road.earlier.files, [&](const files::OwnedFile& file) {
        // Both must match: a delivered save that the player copied to another name is his own and
        // is carried over.
        return file.sha256 == sha256 && files::is_same_path(file.path, save);
    });
}

Result<SaveRoad> open_save_road(const Path& data_folder, const Target& target, const Release& source) {
    auto earlier = TRY(open_earlier_preview(data_folder, target, source));
    const Path preview = TRY(preview_folder(data_folder, target));
    auto newer = TRY(load_installation(preview));
    TRY(check_recipe(target, newer.recipe));
    SaveRoad road{.from = earlier.folder / files_folder,
                  .to = preview / files_folder,
                  .earlier = std::move(earlier.installation),
                  .newer = std::move(newer)};
    road.folders = files::version_folders(TRY(program_in(road.earlier)), TRY(program_in(road.newer)));
    road.names = TRY(names_in(road.to));
    // Added after the names on disk, and needed for files that are recorded but missing there.
    for (auto& file : road.newer.files) road.names.add(file.path);
    return road;
}

Result<std::vector<Save>> find_saves(const SaveRoad& road, const files::GoOn& go_on) {
    const auto listing = TRY(files::scan_installed_files(road.from, go_on, files::Names::any));
    for (auto& other : listing.others)                        // a folder is there too when it cannot be listed
        if (std::ranges::find(listing.folders, other) != listing.folders.end())
            return fail("The earlier preview folder could not be read.");
    // The scanned folder itself is in the list and is not counted, hence the 1.
    if (listing.folders.size() - 1 + listing.files.size() + listing.others.size() > most_entries)
        return fail("This preview contains too many local files for automatic save discovery.");

    std::vector<Save> saves;
    std::uint64_t bytes = 0;
    for (const files::InstalledFile& file : listing.files) {
        // Holds for each file, save or not, because paths go into JSON, which is UTF-8.
        if (!is_valid_utf8(file.path)) return fail("The save has an unsupported filename.");
        const auto path = files::archive_entry_path(file.path);
        // Staging::check sets the same conditions, so the plan offers no path that copying would
        // refuse for its form.
        if (!path || *path != file.path || file.bytes > largest_save || !is_save(*path)) continue;
        bytes += file.bytes;
        // Counts candidates before they are read, which bounds the hashing. Once 128 saves are
        // found, one more candidate ends the search, even if look_at would have dropped it.
        if (bytes > most_bytes || saves.size() >= most_saves)
            return fail("This preview contains too many save files to review safely in one copy.");
        if (auto save = TRY(look_at(road, file.path, go_on))) saves.push_back(std::move(*save));
    }
    // Makes the order independent of how the folders happened to be listed.
    std::ranges::sort(saves, {}, &Save::path);
    return saves;
}

}
