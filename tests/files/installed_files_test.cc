/*
 * Scans real folders on disk and checks both outcomes: a listing of folders and files, or an error
 * whose text says what is wrong and whose "about" says where. The first case compares a whole
 * listing, order included. The second puts one entry at a time into an otherwise acceptable
 * installation, then turns to the root itself and to a callback that ends the scan.
 */
#include "files/installed_files.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <sys/stat.h>

using namespace files;

namespace {

// An empty string stands for a scan that succeeded, so one comparison covers both outcomes.
std::string problem(const Path& root, const GoOn& go_on = always) {
    auto listing = scan_installed_files(root, go_on);
    return listing ? "" : listing.error().text;
}

}

TEST_CASE("an installation is listed folder by folder, without the launcher's own files") {
    TemporaryFolder folder;
    CHECK(scan_installed_files(folder.path)->folders == std::vector<std::string>{""});
    std::filesystem::create_directories(folder / "a/.quellspire-data");
    std::filesystem::create_directories(folder / "a-b");
    for (auto name : {"z", "a/b", "a-b/c", "a/.quellspire-setup.log", "a/.quellspire-data/more"})
        write_text(folder / name, "12");
    // One and a half seconds after the epoch: the listing is compared with this exact time below,
    // so a scan that rounded to whole seconds would fail.
    const auto changed = std::chrono::file_clock::from_sys(std::chrono::sys_time(std::chrono::milliseconds(1500)));
    std::filesystem::last_write_time(folder / "z", changed);

    auto listing = scan_installed_files(folder.path).value();
    CHECK(listing.folders == std::vector<std::string>{"", "a", "a-b"});
    REQUIRE(listing.files.size() == 3);
    // The order goes by the parts of a path. As plain text "a-b/c" would come before "a/b", since
    // '-' sorts below '/'.
    CHECK(listing.files[0].path == "a/b");
    CHECK(listing.files[1].path == "a-b/c");
    CHECK(listing.files[2] == InstalledFile{"z", 2, changed});
}

TEST_CASE("an installation with something that cannot be carried is refused") {
    TemporaryFolder folder;
    std::filesystem::create_directories(folder / "game/sub");
    const Path game = folder / "game";
    const auto refusal_of = [&](const char* name, auto make) {
        make((game / "sub" / name).c_str());
        const auto listing = scan_installed_files(game);
        // Removed before the checks, so that the next entry is the only one that can be refused.
        // For a link this removes the link itself.
        std::filesystem::remove_all(game / "sub" / name);
        REQUIRE(!listing);
        CHECK(listing.error().about == fmt::format("sub/{}", name));
        return listing.error().text;
    };
    const auto file = [](const char* path) { write_text(path, ""); };
    CHECK(refusal_of("link", [](auto path) { std::filesystem::create_symlink("nowhere", path); }) ==
          "A linked file or folder inside this installation needs separate handling.");
    CHECK(refusal_of("pipe", [](auto path) { ::mkfifo(path, 0600); }) == "An installed file is not a regular file.");
    // The byte 0xFF occurs nowhere in valid UTF-8.
    CHECK(refusal_of("\xff", file) == "A file has an unsupported name.");
    CHECK(refusal_of("nul.txt", file) == "Archive contains an unsafe Windows path.");
    CHECK(refusal_of("a\\b", file) == "Archive contains an unsafe Windows path.");
    // With the entries gone the same folder passes, so each refusal above came from its entry
    // alone.
    CHECK(problem(game) == "");
    CHECK(problem(folder / "none") == "An installed folder could not be read.");

    std::filesystem::create_directory_symlink(game, folder / "linked");
    CHECK(problem(folder / "linked/sub") == "Tolvu library folders must be ordinary local folders without links.");
    // The error names the link above the scanned folder, not the folder that was asked for.
    CHECK(scan_installed_files(folder / "linked/sub").error().about == (folder / "linked").native());
    // The folder holds no files by now, yet the callback is still asked, and its error comes back
    // unchanged.
    CHECK(problem(game, [](std::uint64_t) { return fail("Enough."); }) == "Enough.");
}
