/*
 * Checks the comparison of two paths, then the collection that finds a path by that comparison and
 * gives back the spelling it learned first. Both must agree, so each pair in the table goes
 * through both.
 */
#include "files/known_paths.h"
#include <doctest/doctest.h>

using namespace files;

TEST_CASE("paths are the same where Windows takes them for one") {
    struct { const char *one, *other; bool are_same; } cases[] = {
        {"Saves/Slot1.sav", "saves/SLOT1.SAV", true},
        {"Über/ÉTÉ.sav", "über/été.sav", true},
        {"ΣΟΦΟΣ.sav", "σοφος.sav", true},                     // one capital for both kinds of "s"
        {"ΣΟΦΟΣ.sav", "σοφοσ.sav", true},
        {"Straße", "STRASSE", false},
        {"\u212A", "k", false},                               // the sign for kelvin
        {"ı.sav", "I.sav", false},
        {"𐐀", "𐐨", false},
        {"\xE4.sav", "\xF6.sav", false},                      // of an old system, in no known encoding
        {"a/b", "a-b", false}};
    for (auto& [one, other, are_same] : cases) {
        CAPTURE(std::string(one));
        CHECK(is_same_path(one, other) == are_same);
        KnownPaths known;
        known.add(one);
        CHECK((known.find(other) != nullptr) == are_same);
    }
}

TEST_CASE("a path is spelled as what is known of it") {
    KnownPaths known;
    CHECK(known.add("Bin/Data/level.dat"));
    CHECK(known.add("bin/Game.exe"));
    // Adding a file made its folders known too, so "Bin/Data" is already there in another
    // spelling.
    CHECK_FALSE(known.add("BIN/data"));
    // The folder keeps its first spelling, "Bin", though this file was added under "bin".
    CHECK(*known.find("bin/game.exe") == "Bin/Game.exe");
    CHECK(known.find("bin/game.ini") == nullptr);
    // Only the known beginning, "Bin/Data", is respelled; the rest stays as given.
    CHECK(known.spelled("bin/DATA/New/slot.sav") == "Bin/Data/New/slot.sav");
    // "Bin" is known at the top only, not inside "Other".
    CHECK(known.spelled("Other/bin") == "Other/bin");
}
