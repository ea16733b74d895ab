#include "downloads/user_files.h"
#include "base/text.h"
#include "files/guards.h"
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
        for (const OwnedFile& file : files)
            for (Path path = file.path; !path.empty(); path = path.parent_path())
                if (!known.try_emplace(lower_case(path.native()), path.native()).second) break;
    }
    // The path as the version spells it, as far as it knows it.
    Path spelled(const Path& path) const {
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
    std::ranges::sort(found);
    return found;
}

auto still_in_use(const Path& file) {
    return fail(fmt::format("Could not read {}. Close any program using it and retry the update.", file.native()));
}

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

Result<std::uint64_t> carry_user_files(const GameFiles& old, const GameFiles& next) {
    std::map<std::string_view, const OwnedFile*> packaged;
    for (const OwnedFile& file : old.files) packaged[file.path] = &file;
    const Names names(next.files);
    const Path old_folder = old.executable.parent_path(), new_folder = below(next.root, next.executable.parent_path());

    std::uint64_t count = 0, bytes = 0;
    const auto found = TRY(list_files(old.root));
    for (const Found& file : found) {
        std::string name = valid_utf8(below(old.root, file.path).native());
        std::ranges::replace(name, '\\', '/');
        if (name.starts_with(files::own_file_prefix)) continue;
        auto recorded = packaged.find(name);
        const bool is_settings = recorded != packaged.end();
        if (is_settings) {
            if (!is_settings_file(file.path)) continue;       // the new version brings its own
            auto digest = files::sha256_file(file.path);
            if (!digest) return still_in_use(name);
            if (*digest == recorded->second->sha256) continue;
        }
        if (++count > most_files) return fail("Too many user files to migrate automatically.");
        if (__builtin_add_overflow(bytes, file.bytes, &bytes)) return fail("User data is too large.");
        if (bytes > most_bytes) return fail("User data exceeds the automatic migration limit.");

        // What lay beside the program lies beside it again.
        const Path beside = below(old_folder, file.path);
        const Path target = next.root / names.spelled(beside.empty() ? below(old.root, file.path)
                                                                     : (new_folder / beside).lexically_normal());
        const bool is_there = files::kind_of(target) != files::Kind::missing;
        if (is_there && !is_settings) continue;               // the new version's file wins
        if (files::make_folders(target.parent_path())) return fail("Could not create the user-data folder.");
        if (is_there && files::remove(target)) return fail("Could not preserve a changed configuration.");
        auto copied = files::copy(file.path, target);
        if (!copied && copied.error().at == files::CopyFailure::At::source) return fail("Could not read a user file.");
        if (!copied) return fail("Could not preserve a user file.");
    }
    if (count > 0 && files::flush_disk(next.root)) return fail("Could not flush preserved user data.");
    // A save that was written meanwhile would be torn, or missing.
    std::vector<Found> changed;
    std::ranges::set_symmetric_difference(found, TRY(list_files(old.root)), std::back_inserter(changed));
    if (!changed.empty()) return still_in_use(below(old.root, changed[0].path));
    return count;
}

}
