/*
 * Checks how the language line in OpenTTD's configuration is edited, which files are refused, and
 * how a changed text is written back. The edit itself works on strings and is compared byte for
 * byte. Reading and replacing use real files, where a replacement also has to name the content
 * that the caller saw before.
 */
#include "engines/openttd/settings_file.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace engines::openttd;

TEST_CASE("OpenTTD's settings keep every byte but the line of the language") {
    // Only the first section spelled exactly [misc] counts; without one, a new section goes to the
    // end. A missing line is put right below the header. It ends in \r\n if the text is empty or
    // has that ending anywhere, otherwise in \n. A line that already names the language keeps its
    // quotes.
    struct { const char *before, *language, *after; } cases[] = {
        {"", "german.lng", "[misc]\r\nlanguage = german.lng\r\n"},
        {"[misc]\nlanguage = english.lng\nx = 1\n", "german.lng", "[misc]\nlanguage = german.lng\nx = 1\n"},
        {"[misc]\r\n  \"language\"= \"a.lng\"\r\n", "", "[misc]\r\n  language = \"\"\r\n"},
        {"[misc]\nlanguage = \"a.lng\"\n", "a.lng", "[misc]\nlanguage = \"a.lng\"\n"},
        {"[misc]\nlanguages = 1\n[gui]\nlanguage = b.lng\r\n", "a.lng",
         "[misc]\nlanguage = a.lng\r\nlanguages = 1\n[gui]\nlanguage = b.lng\r\n"},
        {"[misc]\n[misc]\nlanguage = b.lng\n", "a.lng", "[misc]\nlanguage = a.lng\n[misc]\nlanguage = b.lng\n"},
        {"x = 1\n[misc]", "a.lng", "x = 1\n[misc]\nlanguage = a.lng\n"},
        {"[gui]\nx = 1", "a.lng", "[gui]\nx = 1\n[misc]\nlanguage = a.lng\n"},
        {"[Misc]\nlanguage = b.lng\n", "a.lng", "[Misc]\nlanguage = b.lng\n[misc]\nlanguage = a.lng\n"},
    };
    for (auto& [before, language, after] : cases) {
        CAPTURE(before);
        CHECK(with_language(before, language) == after);
        CHECK(language_in(after) == language);
    }
}

TEST_CASE("settings of OpenTTD that are not fully understood stay as they are") {
    // With "x = " this makes a line of 1022 characters, the longest that is accepted; one more is
    // refused below.
    CHECK(check_settings("x = " + std::string(1018, 'a') + "\n"));
    for (std::string text : {"x = " + std::string(1019, 'a') + "\n", std::string("\xef\xbb\xbf[misc]"),
                             std::string("a\0b", 3)})
        CHECK(check_settings(text).error().text ==
              "OpenTTD’s configuration uses an unsupported format. Change its language in the game.");
    CHECK(check_settings("\xff").error().text == "OpenTTD’s configuration is not in its supported UTF-8 format.");

    TemporaryFolder folder;
    const auto file = folder / "openttd.cfg";
    // A missing file is no error: the result holds an empty optional.
    CHECK_FALSE(read_settings(file).value());
    // Exactly 4 MiB is still read, one byte more is not. Newlines alone keep the limit on line
    // length out of this.
    write_text(file, std::string(4 << 20, '\n'));
    CHECK(read_settings(file).value()->size() == 4 << 20);
    write_text(file, std::string((4 << 20) + 1, '\n'));
    const char* unusual = "OpenTTD’s configuration must be a regular local settings file.";
    CHECK(read_settings(file).error().text == unusual);
    std::filesystem::create_symlink("openttd.cfg", folder / "link.cfg");
    CHECK(read_settings(folder / "link.cfg").error().text == unusual);
    CHECK(read_settings(folder.path).error().text == unusual);
}

TEST_CASE("settings of OpenTTD are replaced only as they were seen") {
    Profile player;
    const auto folder = player.folder / "Documents/OpenTTD", file = folder / "openttd.cfg";
    CHECK(replace_settings(player.store, file, {}, "first"));
    // An empty expectation means that there must be no file yet, so it fails once the first text
    // is there.
    CHECK(replace_settings(player.store, file, {}, "second").error().text == settings_changed);
    CHECK(replace_settings(player.store, file, "other", "second").error().text == settings_changed);
    std::filesystem::permissions(file, std::filesystem::perms(0600));
    CHECK(replace_settings(player.store, file, "first", "second"));
    CHECK(text_in(file) == "second");
    CHECK(std::filesystem::status(file).permissions() == std::filesystem::perms(0600));
    // No temporary file stays beside the settings.
    CHECK(std::distance(std::filesystem::directory_iterator(folder), {}) == 1);
}
