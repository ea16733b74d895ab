/*
 * Lays the files of a made-up game on disk with a matching record of them, and enters a game into
 * the library's state, with or without a managed installation.
 */
#pragma once
#include "base/digest.h"
#include "library/document.h"
#include "support/folder.h"
#include <initializer_list>

inline void write_file(const files::Path& path, std::string_view content) {
    std::filesystem::create_directories(path.parent_path());
    write_text(path, content);
}

// An installed version of a game, as the library records it. Each file's content is its name.
inline library::InstalledVersion install(const files::Path& root, std::string version, std::uint64_t asset = 1,
                                         std::initializer_list<std::string> names = {"game.exe", "data/level.dat"}) {
    library::InstalledVersion installed{
        .root = root, .executable = root / "game.exe", .version = std::move(version), .asset_id = asset};
    for (auto& name : names) {
        // As the content is the name, digest and size come from `name` without reading the file
        // back; the two default names give 8 + 14 = 22 bytes.
        write_file(root / name, name);
        installed.files.push_back({name, sha256_hex(name), name.size()});
        installed.bytes += name.size();
    }
    return installed;
}

inline Result<> put_game(library::State& state, std::string game, std::optional<library::ManagedInstallation> managed,
                         files::Path executable = {}) {
    // A managed game's executable overrides the argument, and has to be copied out before
    // `managed` is moved into the entry below.
    if (managed) executable = managed->current.executable;
    return library::put_library_entry(state, {.game_id = game, .title = game,
                                              .now = {.executable = std::move(executable),
                                                      .sha256 = std::string(64, 'a'),
                                                      .managed = std::move(managed)}});
}
