/*
 * Checks the life of a temporary folder: making one first clears out abandoned ones with the same
 * prefix, and the object removes its own folder when it goes out of scope.
 */
#include "files/staging_folder.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using files::StagingFolder;

TEST_CASE("a staging folder goes with its user, and those of killed programs go with the next one") {
    TemporaryFolder folder;
    files::Path used;
    std::filesystem::create_directories(folder / "stage-abcdef/sub");            // left behind
    // Near misses that must survive: an abandoned folder is known by the prefix and exactly six
    // more characters, and "stage-ABCDEF" fits but is a file.
    for (auto name : {"stage-more", "stage-abcdefg", "other-abcdef"}) std::filesystem::create_directory(folder / name);
    write_text(folder / "stage-ABCDEF", "a file");
    {
        const auto first = StagingFolder::make(folder.path, "stage-"),
                   second = StagingFolder::make(folder.path, "stage-");
        REQUIRE((first && second));
        used = first->path;
        CHECK(std::filesystem::is_empty(used));
        // Making the second must not take the first for abandoned, nor give out its folder again.
        CHECK(std::filesystem::exists(second->path));
        CHECK_FALSE(std::filesystem::exists(folder / "stage-abcdef"));
        for (auto name : {"stage-more", "stage-abcdefg", "other-abcdef", "stage-ABCDEF"})
            CHECK(std::filesystem::exists(folder / name));
    }
    CHECK_FALSE(std::filesystem::exists(used));
    // A missing parent is an error and is not created.
    CHECK_FALSE(StagingFolder::make(folder / "missing", "stage-"));
}
