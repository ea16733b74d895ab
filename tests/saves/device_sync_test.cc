/*
 * Tests the record of cloud sync that is kept for each account as a JSON file in a folder. The
 * cases change it by switching sync on, by counting generations and by recording transfers, then
 * look at the file's text or read it back. They also cover when one account's record stops
 * counting, and what happens to a file that cannot be read.
 */
#include "saves/device_sync.h"
#include "base/clock.h"
#include "json/read.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <thread>

using namespace saves;

TEST_CASE("what PC and cloud agreed on is remembered for each account") {
    TemporaryFolder folder;
    const std::string key(32, 'a'), digest(64, 'd');
    const auto file = folder / ("cloud-saves-" + key + "-v1.json");
    // Reads from the folder at each call, so that checks see what was stored and not an earlier
    // copy.
    const auto read = [&] { return read_device_sync(folder.path, key); };
    CHECK_FALSE(read().value().automatic);
    bump_sync_generation(folder.path, key);
    CHECK(set_device_sync(folder.path, key, false));
    CHECK_FALSE(std::filesystem::exists(file));               // nothing has changed yet

    // Two switches and one count leave the generation at 2 below, so not every call adds to it.
    CHECK(set_device_sync(folder.path, key, true));
    CHECK(set_device_sync(folder.path, key, true));
    bump_sync_generation(folder.path, key);
    Device device = read().value();
    // Given as 23 and 0, but the file lists slot 0 first.
    device.base = {{23, digest}, {0, digest}};
    CHECK(write_device_sync(folder.path, key, device));
    CHECK(text_in(file) == fmt::format(
        R"({{"automatic":true,"generation":2,"base":{{"0":"{0}","23":"{0}"}},"last":null}})", digest));

    // The upload adds slot 7 and the restore without a digest takes slot 23 out. Each raises the
    // generation by one, from 2 to 4, and the last report tells of the restore alone.
    record_slot_transfer(folder.path, key, "/game", 7, digest, Transfer::uploaded);
    record_slot_transfer(folder.path, key, "/game", 23, {}, Transfer::restored);
    device = read().value();
    CHECK(device.base == std::map<Slot, std::string>{{0, digest}, {7, digest}});
    CHECK(device.generation == 4);
    // The time cannot be known beforehand, so it is taken from the report itself.
    CHECK(device.last == Report{.at = device.last->at, .restored = 1, .manual = true});

    device.last->conflicts = {23, 7};
    CHECK(write_device_sync(folder.path, key, device));
    CHECK(text_in(file).contains(R"("conflicts":[7,23])"));
    CHECK(read().value().last == device.last);
}

TEST_CASE("what was agreed on holds for the same copy of the game, until another account syncs") {
    TemporaryFolder folder;
    const std::string robin(32, 'a'), kim(32, 'b'), digest(64, 'd');
    const auto upload = [&](const std::string& key, Slot slot, const char* game) {
        record_slot_transfer(folder.path, key, game, slot, digest, Transfer::uploaded);
        std::this_thread::sleep_for(std::chrono::milliseconds(20));             // as exact as the times of files may be
    };
    const auto agreed = [&](const std::string& key) { return read_device_sync(folder.path, key).value().base.size(); };
    upload(robin, 0, "/game");
    upload(robin, 1, "/game");
    CHECK(agreed(robin) == 2);
    // Kim's upload to the same game voids what was agreed with Robin, whose count falls from 2 to
    // 0. Robin's next upload starts again with slot 2 alone.
    upload(kim, 0, "/game");
    CHECK(agreed(kim) == 1);
    CHECK(agreed(robin) == 0);
    upload(robin, 2, "/game");
    CHECK(agreed(robin) == 1);
    // Another folder is another copy of the game: slot 2 no longer counts and slot 3 stands alone,
    // or there would be 2.
    upload(robin, 3, "/earlier");
    CHECK(agreed(robin) == 1);
}

TEST_CASE("a record that cannot be used is refused, and never replaced") {
    TemporaryFolder folder;
    const std::string key(32, 'a');
    const auto file = folder / ("cloud-saves-" + key + "-v1.json");
    const auto refusal = [&] { return read_device_sync(folder.path, key).error().text; };
    // Broken JSON, a slot that is no number, a slot with a leading zero, and a key given twice.
    for (std::string content :
         {"{", R"({"base":{"x":""}})", R"({"base":{"07":""}})", R"({"automatic":true,"automatic":true})"}) {
        write_text(file, content);
        CHECK(refusal() == "Local data could not be read. Keep a copy before repairing it.");
        record_slot_transfer(folder.path, key, "/game", 1, {}, Transfer::restored);
        CHECK_FALSE(set_device_sync(folder.path, key, true));
        // Neither the transfer nor the switch may write over a file that could not be read, as it
        // may be all that is left of the record.
        CHECK(text_in(file) == content);
    }
    // One byte more than 64 KiB. Spaces are no JSON either, so the message shows that the size is
    // looked at first.
    write_text(file, std::string(65'537, ' '));
    CHECK(refusal() == "The local data file exceeds its size limit.");
    std::filesystem::remove(file);
    // A folder in the file's place exists but cannot be read as a file, which gives a third
    // message.
    std::filesystem::create_directory(file);
    CHECK(refusal() == "Cloud sync settings are unavailable on this PC.");
}
