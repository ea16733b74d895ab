/*
 * Compares where the program lies in two versions, derives which folder became which, and carries
 * a place in the old version over to the new one.
 */
#include "files/version_folders.h"
#include <doctest/doctest.h>

TEST_CASE("a place of one version is found in the next, whose folders may have other names") {
    struct Case { const char *old_program, *next_program, *place, *there; };
    // Equal folders at the end, such as "bin", are dropped whatever their case, which leaves
    // "boats-1" for "boats-2". Whole names must match, so "boats-10" stays. Where only the next
    // version has a folder, it is put in front; where only the old one has it, it is taken away,
    // if the place lies in it.
    for (auto& [old_program, next_program, place, there] : {
             Case{"boats.exe", "boats.exe", "saves/1", "saves/1"},
             {"boats-1/boats.exe", "boats-2/boats.exe", "boats-1/saves/1", "boats-2/saves/1"},
             {"boats-1/boats.exe", "boats-2/boats.exe", "boats-1", "boats-2"},
             {"boats-1/boats.exe", "boats-2/boats.exe", "boats-10/saves", "boats-10/saves"},
             {"boats-1/bin/boats.exe", "boats-2/bin/boats.exe", "boats-1/worlds/1", "boats-2/worlds/1"},
             {"boats-1/bin/boats.exe", "boats-2/Bin/boats.exe", "boats-1/worlds/1", "boats-2/worlds/1"},
             {"boats-1/bin/boats.exe", "boats-2/bin/boats.exe", "saves/1", "saves/1"},
             {"boats.exe", "bin/boats.exe", "saves/1", "bin/saves/1"},
             {"bin/boats.exe", "boats.exe", "bin/saves/1", "saves/1"},
             {"bin/boats.exe", "boats.exe", "saves/1", "saves/1"}}) {
        CAPTURE(old_program);
        CAPTURE(next_program);
        CHECK(files::place_in_next(files::version_folders(old_program, next_program), place) == files::Path(there));
    }
}
