/*
 * Writes a user-dirs.dirs file into a temporary configuration folder and asks for the desktop
 * folder, once for each way of writing its path.
 */
#include "platform/folders.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

TEST_CASE("the player's folders are found in the desktop's own list, with any sign in their names") {
    const TemporaryFolder home;
    // An unset variable and an empty one both become an empty string here, and both are unset
    // again at the end.
    const std::string before = std::getenv("XDG_CONFIG_HOME") ? std::getenv("XDG_CONFIG_HOME") : "";
    setenv("XDG_CONFIG_HOME", home.path.c_str(), 1);
    const auto own = platform::folder(platform::Folder::home);
    // The backslash escapes the sign after it, so `\$` gives a plain dollar and `\\` one
    // backslash.
    for (auto& [listed, folder] : {std::pair<std::string, files::Path>{"$HOME/Arbeitsfläche", own / "Arbeitsfläche"},
                                   {R"($HOME/\"My\" \$ desk)", own / R"("My" $ desk)"},
                                   {R"(/media/O'Neil/50 \\ 50)", R"(/media/O'Neil/50 \ 50)"},
                                   {"Desktop", own / "Desktop"}}) {                      // no whole path: as if it were not there
        CAPTURE(listed);
        write_text(home / "user-dirs.dirs", fmt::format("# of the player\nXDG_DESKTOP_DIR=\"{}\"\n", listed));
        CHECK(platform::folder(platform::Folder::desktop) == folder);
    }
    before.empty() ? unsetenv("XDG_CONFIG_HOME") : setenv("XDG_CONFIG_HOME", before.c_str(), 1);
}
