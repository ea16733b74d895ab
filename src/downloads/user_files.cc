/*
 * Copies the player's own files from older versions of a game into the staged new one. Each old
 * folder is listed and filtered by select() into one map from target place to source file, in
 * which the versions compete for the same place. Then clashes between files and folders are
 * settled and the total is checked against the limits, and only after that is anything written. At
 * the end the old folders are listed again, and a difference from the first listing fails the
 * whole call, so the new version must not be activated after an error.
 */
#include "downloads/user_files.h"
#include "base/text.h"
#include "files/guards.h"
#include "mods/native_files.h"
#include "workshop/pack_slot.h"
#include <algorithm>
#include <fmt/format.h>
#include <map>

namespace downloads {
namespace {

constexpr std::uint64_t most_files = 50'000, most_bytes = 68'719'476'736;

// The files of a version by their names as Windows compares them, and its folders.
class Names {
public:
    explicit Names(std::span<const OwnedFile> files) {
        for (const OwnedFile& file : files) add(file.path);
    }
    // Adds the path and its parent folders, up to the first one already known, whose own parents
    // are then known too. The first spelling stays.
    void add(Path path) {
        for (; !path.empty(); path = path.parent_path())
            if (!known.try_emplace(lower_case(path.native()), path.native()).second) break;
    }
    // The path as the version spells it, as far as it knows it.
    Path spelled(const Path& path) const {
        // Goes part by part: where the version has Data/Textures, data/textures/new.dds becomes
        // Data/Textures/new.dds. Otherwise a disk that tells upper from lower case would get two
        // folders that are one to Windows.
        Path result;
        for (const Path& part : path) {
            auto found = known.find(lower_case((result / part).native()));
            result = found == known.end() ? result / part : Path(found->second);
        }
        return result;
    }

private:
    std::map<std::string, std::string> known;
};

// Compares path, size and time in this order, so a file that was rewritten counts as different in
// the check at the end.
struct Found {
    Path path;
    std::uint64_t bytes = 0;
    std::filesystem::file_time_type modified = {};
    auto operator<=>(const Found&) const = default;
};

// Every file below the folder, by path.
Result<std::vector<Found>> list_files(const Path& root) {
    std::vector<Found> found;
    std::vector<Path> folders = {root};
    while (!folders.empty()) {
        const Path folder = std::move(folders.back());
        folders.pop_back();
        if (files::is_link(folder)) return fail("Linked user-data folders need manual migration.");
        std::error_code failure;
        for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
             entry.increment(failure)) {
            const files::Kind kind = files::kind_of(entry->path());
            if (kind == files::Kind::link) return fail("Linked user files need manual migration.");
            if (kind == files::Kind::folder) {
                folders.push_back(entry->path());
                continue;
            }
            Found& file = found.emplace_back(entry->path());
            file.bytes = entry->file_size(failure);
            if (!failure) file.modified = entry->last_write_time(failure);
            if (failure) break;
        }
        if (failure) return fail("Could not read previous user files.");
    }
    // The comparison at the end needs both listings sorted.
    std::ranges::sort(found);
    return found;
}

auto still_in_use(const Path& file) {
    return fail(fmt::format("Could not read {}. Close any program using it and retry the update.", file.native()));
}

// Empty when the path is not below the root: from /g/v1, /g/v1/saves/a gives saves/a, while
// /g/mods would give ../mods and so gives nothing.
Path below(const Path& root, const Path& path) {
    const Path relative = path.lexically_relative(root);
    return relative.empty() || *relative.begin() == ".." ? Path() : relative;
}

}

bool is_settings_file(const Path& path) {
    const std::string extension = ascii_lower(path.extension().native());
    return is_one_of(extension, {".ini", ".cfg", ".yml", ".sav", ".json", ".conf", ".toml", ".yaml", ".json5",
                                 ".jsonc"});
}

namespace {

// What will be copied, and what it must still look like afterwards.
struct Selection {
    std::map<Path, Found> files;                              // by their places below the new version
    std::vector<std::vector<Found>> seen;                     // in each old version
    bool is_whole = true;                                     // nothing of those that only add stays behind
};

// Mods that the launcher installed and what it remembers of them are one whole: parts of two versions would be mods
// that nobody can remove.
bool is_installed_mod(const Path& file) {
    return workshop::is_pack_or_record(file) || mods::is_native_file_or_record(file);
}

Result<> select(const GameFiles& old, const GameFiles& next, const Names& names, Selection& selection,
                const archive::Progress& progress) {
    std::map<std::string_view, const OwnedFile*> packaged;
    for (const OwnedFile& file : old.files) packaged[file.path] = &file;
    const Path old_folder = old.executable.parent_path(), new_folder = below(next.root, next.executable.parent_path());
    // Asked before this version's own listing is added to `seen` below.
    const bool is_first = selection.seen.empty();
    for (const Found& file : selection.seen.emplace_back(TRY(list_files(old.root)))) {
        std::string name = valid_utf8(below(old.root, file.path).native());
        std::ranges::replace(name, '\\', '/');
        if (name.starts_with(files::own_file_prefix) || workshop::is_repair_backup(file.path)) continue;
        const auto recorded = packaged.find(name);
        const bool is_packaged = recorded != packaged.end();
        if (is_packaged && !is_settings_file(file.path)) continue;          // the new version brings its own
        if (!is_first && is_installed_mod(file.path)) continue;             // may look for receipts, so only now
        if (is_packaged) {
            // Reports nothing new, but lets the caller cancel before a file is hashed.
            if (progress) TRY(progress(0, 0));
            auto digest = files::sha256_file(file.path);
            if (!digest) return still_in_use(name);
            // Settings that are still as the package brought them hold nothing of the player's.
            if (*digest == recorded->second->sha256) continue;
        }

        // What lay beside the program lies beside it again.
        const Path beside = below(old_folder, file.path);
        // With the program at bin/game.exe before and at x64/game.exe now, bin/saves/a.sav goes to
        // x64/saves/a.sav, while docs/a.txt, which is not below bin, keeps its place.
        const Path target = names.spelled(beside.empty() ? below(old.root, file.path)
                                                         : (new_folder / beside).lexically_normal());
        // A changed settings file passes this check even if the new version has one of that name,
        // and later replaces it.
        if (!is_packaged && files::kind_of(next.root / target) != files::Kind::missing) {
            if (old.only_adds) selection.is_whole = false;
            continue;                                         // the new version's file wins
        }
        const auto [other, is_new] = selection.files.try_emplace(target, file);
        Found& taken = other->second;
        // Same size and time are taken for the same file. Otherwise a version that only adds does
        // not displace an earlier choice, and for the others the newer file wins, with a tie left
        // to the version that came first.
        if (is_new || (taken.bytes == file.bytes && taken.modified == file.modified)) continue;
        if (old.only_adds) selection.is_whole = selection.is_whole && is_packaged;
        else if (taken.modified < file.modified) taken = file;
    }
    return {};
}

// Where one version has a file and another a folder of that name, what was written last stays.
void settle_collisions(std::map<Path, Found>& files) {
    // Paths sort part by part, so what lies below "a" follows it directly, before "a.txt". If the
    // file "a" was written at 5 and "a/b" at 7, "a" goes; if "a/b" was written at 5 or earlier,
    // "a/b" goes. With nothing below, an empty range is erased and the loop moves on.
    for (auto file = files.begin(); file != files.end();) {
        const auto is_below = [&](auto& other) { return files::path_inside(file->first, other.first).has_value(); };
        const auto is_newer = [&](auto& other) { return other.second.modified > file->second.modified; };
        const auto first = std::next(file), last = std::find_if_not(first, files.end(), is_below);
        file = std::any_of(first, last, is_newer) ? files.erase(file) : files.erase(first, last);
    }
}

Result<std::uint64_t> sum_up(const std::map<Path, Found>& files) {
    if (files.size() > most_files) return fail("Too many user files to migrate automatically.");
    std::uint64_t bytes = 0;
    for (auto& [target, file] : files) {
        if (__builtin_add_overflow(bytes, file.bytes, &bytes)) return fail("User data is too large.");
        if (bytes > most_bytes) return fail("User data exceeds the automatic migration limit.");
    }
    return bytes;
}

Result<> carry(const Found& file, const Path& target, const files::GoOn& go_on) {
    if (files::make_folders(target.parent_path())) return fail("Could not create the user-data folder.");
    // What stands here is the new version's own settings file, which gives way to the one the
    // player changed.
    if (files::kind_of(target) != files::Kind::missing && files::remove(target))
        return fail("Could not preserve a changed configuration.");
    constexpr const char* unkept = "Could not preserve a user file.";
    if (auto copied = files::copy(file.path, target, go_on); !copied)
        return std::unexpected(copied.error().worded({"Could not read a user file.", unkept, unkept, unkept}));
    return {};
}

}

Result<bool> carry_user_files(const std::vector<GameFiles>& old, const GameFiles& next,
                              const archive::Progress& progress) {
    Names names(next.files);
    Selection selection;
    for (const GameFiles& version : old) {
        TRY(select(version, next, names, selection, progress));
        // Later versions then follow the spelling of the files already chosen, so that one place
        // does not get two names in the map.
        for (auto& [target, file] : selection.files) names.add(target);
    }
    settle_collisions(selection.files);
    const std::uint64_t total = TRY(sum_up(selection.files));
    std::uint64_t done = 0;
    for (auto& [target, file] : selection.files)
        TRY(carry(file, next.root / target, [&](std::uint64_t more) {
            done += more;
            return progress ? progress(done, total) : Result<>();
        }));
    if (!selection.files.empty() && files::flush_disk(next.root)) return fail("Could not flush preserved user data.");
    // A save that was written meanwhile would be torn, or missing.
    for (std::size_t i = 0; i < old.size(); ++i) {
        // A file that is in only one of the listings, or has another size or time, turns up here;
        // the first is named in the error.
        std::vector<Found> changed;
        std::ranges::set_symmetric_difference(selection.seen[i], TRY(list_files(old[i].root)),
                                              std::back_inserter(changed));
        if (!changed.empty()) return still_in_use(below(old[i].root, changed[0].path));
    }
    return selection.is_whole;
}

}
