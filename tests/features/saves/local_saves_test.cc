/*
 * Fills a folder with current, previous and older copies of saves next to files that only resemble
 * them, and checks what scan_local_saves reports. Older copies are grouped by slot and sorted by
 * file time.
 */
#include "saves/local_saves.h"
#include "saves/slot_write.h"
#include "support/freedoom.h"
#include <doctest/doctest.h>

using namespace saves;

TEST_CASE("the older copies of a slot are listed newest first, and nothing else as one") {
    TemporaryFolder folder;
    const Path slot = slot_file_path(folder.path, 5);
    // Sets the age in hours, because files written moments apart would not give a dependable
    // order.
    const auto put = [&](const Path& path, std::string_view content, int age) {
        write_text(path, content);
        std::filesystem::last_write_time(path, std::filesystem::file_time_type::clock::now() - std::chrono::hours(age));
    };
    const std::string one = doom_save("one"), two = doom_save("two");
    const std::string a(64, 'a'), b(64, 'b'), c(64, 'c');
    write_text(slot, one);
    put(previous_copy_of(slot), two, 1);
    put(history_copy_of(slot, a), one, 3);
    put(history_copy_of(slot, b), "too short", 2);
    // One byte over the limit. At one hour old it would head the list if it counted.
    put(history_copy_of(slot, c), std::string(largest_save + 1, 'x'), 1);
    std::filesystem::create_symlink(slot, history_copy_of(slot, std::string(64, 'd')));
    // None of these is a slot as the game writes it: a leading zero, a sign, numbers outside the
    // slots, and no number.
    for (std::string odd : {"03", "+3", "8", "78", ""})
        write_text(folder / ("doomsav" + odd + ".tolvu-previous-" + a + ".dsg"), one);
    write_text(history_copy_of(slot, std::string(64, 'A')), one);
    std::filesystem::create_directory(slot_file_path(folder.path, 7));

    const auto found = scan_local_saves(folder.path);
    REQUIRE(found.history);
    REQUIRE(found.history->size() == 1);
    const auto& entries = found.history->at(5);
    REQUIRE(entries.size() == 2);
    // The digest is taken from the file name, so b is listed although its content is no save; it
    // merely has no label.
    CHECK(entries[0].digest == b);
    CHECK_FALSE(entries[0].label);
    CHECK(entries[1].digest == a);
    CHECK(entries[1].label == "one · E1M1");
    CHECK(*entries[0].archived_at > *entries[1].archived_at);
    REQUIRE(found.saves->size() == 2);
    CHECK(std::get<LocalSave>(found.saves->at(0)).digest == sha256_hex(one));
    // A directory in a slot's place is reported as unreadable instead of being left out.
    CHECK(std::get<UnreadableSave>(found.saves->at(1)).slot == 7);
    CHECK(found.previous->size() == 1);
    CHECK(found.transfer_unavailable == "Repair Freedoom Phase 1 in your library before transferring saves.");
}
