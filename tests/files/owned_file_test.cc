/*
 * Compares files on disk with a record of their names, digests and sizes, and removes those that
 * still match. Each case builds a fresh installation inside a library folder, and some then point
 * the root or the record elsewhere before calling. Verifying only reports, while removing must
 * also prove that the root lies within the library and that the names stay within the root.
 */
#include "files/owned_file.h"
#include "base/digest.h"
#include "json/read.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace files;

namespace {

OwnedFile owned(std::string path, std::string_view content) {
    return {std::move(path), sha256_hex(content), content.size()};
}

// An installation whose five files fared differently, beside a save that nobody installed.
struct Game : TemporaryFolder {
    Path root = path / "games" / "doom" / "release-1";
    std::vector<OwnedFile> files = {owned("Doom.exe", "engine"), owned("data/doom.wad", "levels"),
                                    owned("data/gone.txt", "gone"), owned("settings.ini", "as installed"),
                                    owned("linked.dll", "library")};
    // Writes four of the five recorded files: "data/gone.txt" is left out, "settings.ini" gets
    // other content, and "linked.dll" is a link to a file with the recorded content.
    Game() {
        std::filesystem::create_directories(root / "data");
        write_text(root / "Doom.exe", "engine");
        write_text(root / "data/doom.wad", "levels");
        write_text(root / "settings.ini", "as the player likes it");
        write_text(root / "save.dat", "level 9");
        write_text(path / "library.dll", "library");
        std::filesystem::create_symlink(path / "library.dll", root / "linked.dll");
    }
    // Reads root and files at the time of the call, so a case can change either one first. A
    // refusal comes back as its error text.
    std::string remove() const {
        auto done = remove_unchanged_owned_files(root, files, path / "games");
        return done ? fmt::format("{} removed, {} kept", done->removed, done->kept) : done.error().text;
    }
};

}

TEST_CASE("verifying tells which files are missing and which changed") {
    Game game;
    // "linked.dll" counts as changed although the bytes behind the link match: an installed file
    // must be a regular file. The five split into two healthy, one missing and two changed.
    CHECK(json::compact(verify_owned_files(game.root, game.files).value()) ==
          R"({"checked":5,"healthy":2,"missing":["data/gone.txt"],"changed":["settings.ini","linked.dll"]})");

    std::vector<OwnedFile> many;
    // None of these exist. All 250 are counted as checked, but the list of names stops at 100, in
    // the order of the record, so the last one is "99.txt".
    for (int i = 0; i < 250; ++i) many.push_back(owned(fmt::format("{}.txt", i), ""));
    auto result = verify_owned_files(game.root, many).value();
    CHECK(result.checked == 250);
    CHECK(result.missing.size() == 100);
    CHECK(result.missing[99] == "99.txt");

    std::filesystem::create_directory_symlink(game.root, game.path / "link");
    CHECK(verify_owned_files(game.path / "link", game.files).error() == Error("The installation directory is a link."));
}

TEST_CASE("removing leaves what the player has changed or added, and can be done again") {
    Game game;
    // "Doom.exe" and "data/doom.wad" go, "settings.ini" and "linked.dll" stay. The file already
    // missing counts as neither, which is why five files give two and two.
    CHECK(game.remove() == "2 removed, 2 kept");
    CHECK(game.remove() == "0 removed, 2 kept");
    CHECK(text_in(game.root / "save.dat") == "level 9");
    CHECK(text_in(game.root / "settings.ini") == "as the player likes it");
    // Neither the link nor the file it leads to was touched.
    CHECK(text_in(game.path / "library.dll") == "library");
    // Even with the whole installation gone, removing succeeds with nothing to do.
    std::filesystem::remove_all(game.root);
    CHECK(game.remove() == "0 removed, 0 kept");
}

TEST_CASE("nothing is removed outside the library, or through a link into it") {
    Game game;
    const std::string outside = "This directory is outside the managed library.";
    const Path library = game.path / "games", inside = game.root;
    // The library folder itself is no installation, so it is refused just like its parent below.
    game.root = library;
    CHECK(game.remove() == outside);
    game.root = game.path;
    CHECK(game.remove() == outside);
    // This path lies in the library by name and leads to a real installation there, but a link as
    // the root is still refused.
    game.root = library / "link";
    std::filesystem::create_directory_symlink(inside, game.root);
    CHECK(game.remove() == outside);
    game.root = inside;
    game.files = {owned("../doom.exe", "engine")};
    CHECK(game.remove() == "Archive contains an unsafe Windows path.");
    // Holds after all the refusals above: none of them removed a file that matched its record.
    CHECK(std::filesystem::exists(inside / "Doom.exe"));
}
