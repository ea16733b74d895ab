#include "downloads/user_files.h"
#include "base/about.h"
#include "base/clock.h"
#include "base/text.h"
#include "files/guards.h"
#include "files/installed_files.h"
#include "files/known_paths.h"
#include "files/version_folders.h"
#include "files/whole_folders.h"
#include "mod_folder/own_files.h"
#include "mod_folder/pack_slot.h"
#include <algorithm>
#include <fmt/format.h>
#include <map>
#include <set>

namespace downloads {
namespace {

constexpr std::uint64_t most_files = 50'000, most_bytes = 68'719'476'736;

using files::InstalledFile, files::InstalledListing;

Result<InstalledListing> list_files(const Path& root, bool may_stay) {
    auto found = TRY(files::scan_installed_files(root, files::always, files::Names::any));
    if (found.others.empty() || may_stay) return found;
    const std::string& other = found.others.front();
    if (!files::is_link(other.empty() ? root : root / other)) return fail("Could not read previous user files.");
    return other.empty() ? about(root.native(), fail("Linked user-data folders need manual migration."))
                         : about(other, fail("Linked user files need manual migration."));
}

auto still_in_use(const Path& file, const char* code = "") {
    return fail(fmt::format("Could not read {}. Close any program using it and retry the update.", file.native()),
                code);
}

// Settings and saves in any game. In the other forms of settings also whole games and mods are written.
bool is_always_the_players(const Path& path) {
    return has_save_ending(path) || is_one_of(ascii_lower(path.extension().native()), {".ini", ".cfg"}) ||
           same_ignoring_ascii_case(path.filename().native(), "scores.dat");
}

}

bool has_save_ending(const Path& path) {
    return is_one_of(ascii_lower(path.extension().native()),
                     {".save", ".sav", ".srm", ".eep", ".fla", ".sra", ".mcr", ".mcd", ".gci", ".gcs", ".psu", ".nvm",
                      ".mm6", ".mm7", ".mm8", ".ess", ".sl2"});
}

bool is_settings_file(const Path& path) {
    return is_always_the_players(path) || is_one_of(ascii_lower(path.extension().native()),
                                                    {".yml", ".json", ".conf", ".toml", ".yaml", ".json5", ".jsonc"});
}

bool lies_ahead(std::filesystem::file_time_type date) {
    const std::chrono::sys_time now{std::chrono::milliseconds(now_unix_ms())};
    return date > std::chrono::file_clock::from_sys(now) + std::chrono::seconds(1);       // disks round dates
}

namespace {

using Date = std::filesystem::file_time_type;

struct Found {
    Path path;
    std::uint64_t bytes = 0;
    Date modified = {};
    Date counts = {};                                         // by which the newest of several is found
    bool may_stay = false;
    std::string part = {};                                    // of what may stay: it comes whole or not at all
};

// What will be copied.
struct Selection : Carried {
    std::map<Path, Found> files;                              // by their places below the new version

    void leave(const Found& file) {
        is_whole = false;
        may_bring_more = true;
        if (file.part != replaced_files) return;
        const auto version =
            std::ranges::find_if(from, [&](auto& old) { return files::path_inside(old.root, file.path).has_value(); });
        if (std::ranges::find(keep_replaced, version->root) == keep_replaced.end())
            keep_replaced.push_back(version->root);
    }
};

// Where its program lies below it; empty for a version of which nothing is known.
Path program_in(const GameFiles& version) {
    return files::path_inside(version.root, version.executable).value_or(Path());
}

// An old version whose files are looked at, and the next one.
struct Step {
    Step(const GameFiles& old, const GameFiles& next, const files::KnownPaths& names, const Selection& selection)
        : old(old), next(next), is_first(selection.from.empty()),
          folders(files::version_folders(program_in(old), program_in(next))), names(names), brought(old.files) {
        for (const OwnedFile& file : old.files) packaged[brought.spelled(file.path)] = &file;
        if (!old.keeps_apart) return;
        own_folders.emplace(program_in(next));
        for (auto& [target, file] : selection.files) own_folders->add(target);
    }

    // The file as its package brought it. A game may have written it anew in another spelling.
    const OwnedFile* find_packaged(std::string_view name) const {
        const auto found = packaged.find(brought.spelled(name));
        return found == packaged.end() ? nullptr : found->second;
    }
    // An emulator took an update of its own, or somebody patched the game.
    bool has_other_program() const {
        const OwnedFile* program = find_packaged(program_in(old).native());
        const auto digest = program ? files::sha256_of_program(old.executable) : fail("");
        return digest && *digest != program->sha256;
    }

    const GameFiles &old, &next;
    const bool is_first;                                      // what the player has now
    const files::VersionFolders folders;
    const files::KnownPaths& names;                           // in the next version
    const files::KnownPaths brought;
    std::map<std::string, const OwnedFile*> packaged;
    std::optional<files::WholeFolders> own_folders;           // in which the player has something by now
};

enum class Whose {
    nobodys,                                                  // the next version brings its own, or needs none
    players,
    settings,                                                 // came with the game, and the player changed them
    replaced,                                                 // so did this, but the next version's counts
    unreadable,
};

Result<Whose> whose(const Step& step, const Path& file, const std::string& name, const archive::Progress& progress) {
    if (name.starts_with(files::own_file_prefix) || mod_folder::is_repair_backup(file)) return Whose::nobodys;
    const OwnedFile* packaged = step.find_packaged(name);
    const bool is_settings = is_settings_file(file);
    if (packaged && !is_settings && !step.old.keeps_changed) return Whose::nobodys;
    // Mods that the launcher installed and what it remembers of them are one whole: parts of two versions would be mods
    // that nobody can remove. It may look for receipts, so it is asked only now.
    if (!step.is_first && mod_folder::is_own_file(file)) return Whose::nobodys;
    if (!packaged) return Whose::players;

    const auto go_on = [&](std::uint64_t) { return progress ? progress(0, 0) : Result<>(); };
    const auto digest = files::sha256_file(file, go_on);
    TRY(go_on(0));
    if (digest == packaged->sha256) return Whose::nobodys;
    if (!is_settings) return digest ? Whose::replaced : Whose::nobodys;
    if (!digest && !step.old.may_stay) return still_in_use(name);
    if (!digest) return Whose::unreadable;
    // Emulators keep their lists of games in such forms: those of another program are no settings of this one.
    return is_always_the_players(file) || !step.has_other_program() ? Whose::settings : Whose::replaced;
}

// Its place below the next version.
Path place_of(const Step& step, const std::string& path, const std::string& name, Whose whose) {
    if (whose == Whose::replaced)
        return program_in(step.next).parent_path() / replaced_files / step.old.root.filename() /
               (name + replaced_ending);
    return step.names.spelled(files::place_in_next(step.folders, path).native());
}

// Whether the next version's own file stays there, or what the player has there is another whole.
bool is_taken(const Step& step, const Path& target, const Found& file, Whose whose) {
    if (step.own_folders && step.own_folders->have(target)) return true;
    if (whose == Whose::settings) return false;
    const files::Kind kind = files::kind_of(step.next.root / target);
    if (kind == files::Kind::missing) return false;
    return kind != files::Kind::file || step.old.only_adds || !is_always_the_players(file.path);
}

// Of what several versions have for one place, the newest counts.
void take(const Step& step, const Path& target, const Found& file, Whose whose, Selection& selection) {
    if (whose == Whose::replaced) { selection.files.try_emplace(target, file); return; }
    if (target == step.next.version_note) return;
    const bool only_adds = step.old.only_adds;
    if (is_taken(step, target, file, whose)) {
        if (only_adds) selection.is_whole = false;
        return;
    }
    const auto [other, is_new] = selection.files.try_emplace(target, file);
    Found& taken = other->second;
    if (is_new || (taken.bytes == file.bytes && taken.modified == file.modified)) return;
    if (only_adds) selection.is_whole = selection.is_whole && whose == Whose::settings;
    else if (taken.counts < file.counts) taken = file;
}

// What may stay comes by its parts, as they lie in the game. The launcher's mods and its records of them are one.
std::string part_of(const Step& step, const Path& file, const std::string& path, Whose whose) {
    if (whose == Whose::replaced) return replaced_files;      // without room, it stays in the old folder
    if (step.is_first && mod_folder::is_own_file(file)) return "";           // other versions have none now
    return *files::path_inside(step.folders.old, path).value_or(path).begin();
}

Result<> select(const GameFiles& old, const GameFiles& next, const files::KnownPaths& names, Selection& selection,
                const archive::Progress& progress) {
    const Step step(old, next, names, selection);
    auto listing = TRY(list_files(old.root, old.may_stay));
    const InstalledListing& found = selection.from.emplace_back(old.root, std::move(listing), old.may_stay).found;
    selection.is_whole = selection.is_whole && found.others.empty();
    for (const InstalledFile& listed : found.files) {
        const Path path = old.root / listed.path;
        std::string name = valid_utf8(listed.path);
        std::ranges::replace(name, '\\', '/');
        const Whose owner = TRY(whose(step, path, name, progress));
        if (owner == Whose::unreadable) selection.is_whole = false, selection.may_bring_more = true;
        if (owner == Whose::nobodys || owner == Whose::unreadable) continue;
        // Where a date tells nothing, what he plays now wins over what he has elsewhere.
        const Date counts = !lies_ahead(listed.modified) ? listed.modified : step.is_first ? Date::max() : Date::min();
        Found file{path, listed.bytes, listed.modified, counts, old.may_stay || owner == Whose::replaced};
        if (file.may_stay) file.part = part_of(step, path, listed.path, owner);
        take(step, place_of(step, listed.path, name, owner), file, owner, selection);
    }
    return {};
}

// Where one version has a file and another a folder of that name, what was written last stays.
void settle_collisions(std::map<Path, Found>& files) {
    for (auto file = files.begin(); file != files.end();) {
        const auto is_below = [&](auto& other) { return files::path_inside(file->first, other.first).has_value(); };
        const auto is_newer = [&](auto& other) { return other.second.counts > file->second.counts; };
        const auto first = std::next(file), last = std::find_if_not(first, files.end(), is_below);
        file = std::any_of(first, last, is_newer) ? files.erase(file) : files.erase(first, last);
    }
}

// What is kept free for the launcher's records has room for a little too: no save stays behind for that.
Result<> ensure_room(const Path& disk, std::uint64_t bytes) {
    constexpr std::uint64_t a_little = 1'048'576;
    if (bytes <= a_little && files::disk_space(disk).free.value_or(0) >= 2 * a_little) return {};
    return files::ensure_free_space(disk, bytes, "your own files in the game");
}

// What may stay has no limits, as it never keeps the player from his game: where the disk has no room for all of it, the
// largest parts stay. Of a folder nothing comes alone, for half a mod is none.
void leave_too_much(Selection& selection, const Path& disk) {
    const auto add = [](std::uint64_t& sum, std::uint64_t more) {
        if (__builtin_add_overflow(sum, more, &sum)) sum = UINT64_MAX;
    };
    std::uint64_t taken = 0;
    std::map<std::string, std::uint64_t> parts;
    for (auto& [target, file] : selection.files) add(file.may_stay ? parts[file.part] : taken, file.bytes);
    std::vector<std::pair<std::uint64_t, std::string>> by_size;
    for (auto& [part, bytes] : parts) by_size.emplace_back(bytes, part);
    std::ranges::sort(by_size);
    std::set<std::string> staying;
    for (auto& [bytes, part] : by_size) {
        add(taken, bytes);
        if (!ensure_room(disk, taken)) staying.insert(part);
    }
    std::erase_if(selection.files, [&](auto& file) {
        const bool stays = file.second.may_stay && staying.contains(file.second.part);
        if (stays) selection.leave(file.second);
        return stays;
    });
}

Result<std::uint64_t> sum_up(const std::map<Path, Found>& files) {
    const auto limited = std::ranges::count_if(files, [](auto& file) { return !file.second.may_stay; });
    if (std::uint64_t(limited) > most_files) return fail("Too many user files to migrate automatically.");
    std::uint64_t bytes = 0, limited_bytes = 0;
    for (auto& [target, file] : files) {
        if (__builtin_add_overflow(bytes, file.bytes, &bytes)) return fail("User data is too large.");
        if (!file.may_stay) limited_bytes += file.bytes;
        if (limited_bytes > most_bytes) return fail("User data exceeds the automatic migration limit.");
    }
    return bytes;
}

// Answers whether it came along.
Result<bool> carry(const Found& file, const Path& target, const files::GoOn& go_on) {
    if (files::make_folders(target.parent_path())) return fail("Could not create the user-data folder.");
    if (files::kind_of(target) != files::Kind::missing && files::remove(target))
        return fail("Could not preserve a changed configuration.");
    constexpr const char* unkept = "Could not preserve a user file.";
    const auto copied = files::copy(file.path, target, go_on);
    if (copied) return true;
    const auto at = copied.error().at;
    if (!file.may_stay || (at != files::CopyFailure::At::source && at != files::CopyFailure::At::reading))
        return std::unexpected(copied.error().worded({"Could not read a user file.", unkept, unkept, unkept}));
    return false;
}

}

Result<Carried> carry_user_files(const std::vector<GameFiles>& old, const GameFiles& next,
                                 const archive::Progress& progress) {
    files::KnownPaths names(next.files);
    Selection selection;
    for (const GameFiles& version : old) {
        TRY(select(version, next, names, selection, progress));
        for (auto& [target, file] : selection.files) names.add(target.native());
    }
    leave_too_much(selection, next.root);
    settle_collisions(selection.files);
    const std::uint64_t total = TRY(sum_up(selection.files));
    TRY(ensure_room(next.root, total));
    std::uint64_t done = 0;
    for (auto& [target, file] : selection.files) {
        const bool came = TRY(carry(file, next.root / target, [&](std::uint64_t more) {
            done += more;
            return progress ? progress(done, total) : Result<>();
        }));
        if (!came) selection.leave(file);
    }
    if (!selection.files.empty() && files::flush_disk(next.root)) return fail("Could not flush preserved user data.");
    return selection;
}

Result<> ensure_unchanged(const Carried& carried) {
    for (auto& [root, found, may_stay] : carried.from) {
        std::vector<InstalledFile> changed;
        std::ranges::set_symmetric_difference(found.files, TRY(list_files(root, may_stay)).files,
                                              std::back_inserter(changed), std::less());
        if (!changed.empty()) return still_in_use(changed[0].path, written_since);
    }
    return {};
}

}
