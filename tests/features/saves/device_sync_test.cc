/*
 * Checks the per-account record of what this PC and the cloud last agreed on, mostly by calling
 * the functions that change it and then reading it back or comparing the file's exact text. The
 * record maps slots to digests, and read_agreement narrows that map to the slots that still hold
 * for a given account and game folder. Which account played last in a folder decides how much is
 * left of it. The tests also fix what happens to records that are older, damaged or too large.
 */
#include "saves/device_sync.h"
#include "json/read.h"
#include "library/slot_owner.h"
#include "support/freedoom.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace saves;

TEST_CASE("what PC and cloud agreed on is remembered for each account") {
    TemporaryFolder folder;
    const std::string key(32, 'a'), digest(64, 'd');
    const auto file = folder / ("cloud-saves-" + key + "-v1.json");
    const auto read = [&] { return read_device_sync(folder.path, key); };
    CHECK_FALSE(read().value().automatic);
    // Without a record there is nothing to count up, and switching off what is already off is no
    // change, so neither call may create the file.
    bump_sync_generation(folder.path, key);
    CHECK(set_device_sync(folder.path, key, false));
    CHECK_FALSE(std::filesystem::exists(file));               // nothing has changed yet

    CHECK(set_device_sync(folder.path, key, true));
    CHECK(set_device_sync(folder.path, key, true));
    bump_sync_generation(folder.path, key);
    Device device = read().value();
    device.base = {{23, digest}, {0, digest}};
    CHECK(write_device_sync(folder.path, key, device));
    // Generation 2 fits one step for switching on and one for the bump, with the repeated switch
    // adding none. Slot 0 is written before 23 although it was given second, because the map is
    // sorted.
    CHECK(text_in(file) == fmt::format(
        R"({{"automatic":true,"generation":2,"base":{{"0":"{0}","23":"{0}"}},"last":null}})", digest));

    // An upload enters the digest of slot 7, while a restore without a remote save drops slot 23
    // from the base. Each transfer raises the generation by one, from 2 to 4, and the report tells
    // only of the latest one.
    record_slot_transfer(folder.path, key, "/game", 7, Remote{.slot = 7, .digest = digest}, Transfer::uploaded);
    record_slot_transfer(folder.path, key, "/game", 23, {}, Transfer::restored);
    device = read().value();
    CHECK(device.base == std::map<Slot, std::string>{{0, digest}, {7, digest}});
    CHECK(device.generation == 4);
    CHECK(device.last == Report{.at = device.last->at, .restored = 1, .manual = true});

    const Device before = device;
    // A thousand digests of 64 characters are 64,000 bytes, and quotes and commas bring them to
    // about 67,000. A file of 65,537 bytes is already refused on reading, so writing this one
    // would lock the account out of its own record. The write must fail and leave the old record
    // in place.
    device.sent[7].assign(1'000, digest);                     // more than is read
    CHECK(write_device_sync(folder.path, key, device).error().text == "Cloud sync settings could not be saved.");
    device = read().value();
    CHECK(device.base == before.base);

    device.last->conflicts = {23, 7};
    CHECK(write_device_sync(folder.path, key, device));
    CHECK(text_in(file).contains(R"("conflicts":[7,23])"));
    CHECK(read().value().last == device.last);
}

TEST_CASE("what was agreed on holds for the account that played last, and goes along with its saves") {
    TemporaryFolder folder;
    const std::string robin(32, 'a'), kim(32, 'b'), one = doom_save("one"), two = doom_save("two");
    const auto save = [&](const char* game, Slot slot, const std::string& content) {
        std::filesystem::create_directories(folder / game);
        write_text(slot_file_path(folder / game, slot), content);
    };
    const auto upload = [&](const std::string& key, Slot slot, const std::string& content) {
        record_slot_transfer(folder.path, key, folder / "game", slot,
                             Remote{.slot = slot, .digest = sha256_hex(content)}, Transfer::uploaded);
    };
    // Joins the agreed slot numbers without a separator, so "01" means slots 0 and 1, and an empty
    // text means that nothing holds.
    const auto agreed = [&](const std::string& key, const char* game) {
        std::string slots;
        const Device device = read_agreement(folder.path, key, folder / game).value();
        for (auto& [slot, digest] : device.base) slots += std::to_string(slot);
        return slots;
    };
    save("game", 0, one);
    save("game", 1, one);
    upload(robin, 0, one);
    upload(robin, 1, one);
    save("game", 1, two);                                     // and has played on
    // Slot 1 now differs from what was uploaded, yet it stays agreed: robin was the last to play
    // here, so the change counts as robin's own progress.
    CHECK(agreed(robin, "game") == "01");

    save("earlier", 0, two);
    CHECK(agreed(robin, "earlier") == "");
    library::take_saves_along(folder.path, {{folder / "game", folder / "moved"}});
    save("moved", 0, two);
    CHECK(agreed(robin, "moved") == "01");
    CHECK(agreed(robin, "game") == "01");

    // Whatever the clocks say of the accounts' files.
    REQUIRE(set_device_sync(folder.path, kim, true));
    CHECK(agreed(robin, "game") == "01");
    note_play(folder.path, kim, folder / "game", true);
    // After kim has played, robin keeps only slots whose file still has the agreed digest. Slot 0
    // is still one; slot 1 holds two where one was agreed.
    CHECK(agreed(robin, "game") == "0");                      // where nobody has saved since
    upload(kim, 1, two);
    note_play(folder.path, robin, folder / "game", false);
    CHECK(agreed(kim, "game") == "1");
    // The same rule from the other side: kim agreed on two for slot 1, so putting one there leaves
    // kim with nothing.
    save("game", 1, one);
    CHECK(agreed(kim, "game") == "");
}

TEST_CASE("a record from before slots had an owner counts for its copy of the game, unless others have synced too") {
    TemporaryFolder folder;
    const std::string robin(32, 'a'), digest(64, 'd');
    const auto agreed = [&](const char* game) { return read_agreement(folder.path, robin, game).value().base.size(); };
    // Left without its closing brace so that each case can end the object or add a folder first.
    const std::string record = R"({"automatic":true,"base":{"0":")" + digest + R"("})";
    write_text(folder / ("cloud-saves-" + robin + "-v1.json"), record + "}");
    CHECK(agreed("/game") == 1);
    write_text(folder / ("cloud-saves-" + robin + "-v1.json"), record + R"(,"folder":"/game"})");
    CHECK(agreed("/game") == 1);
    CHECK(agreed("/earlier") == 0);
    // Even an empty record of a second account is enough to make it unclear whose saves these are,
    // so the old record stops counting.
    write_text(folder / ("cloud-saves-" + std::string(32, 'b') + "-v1.json"), "{}");
    CHECK(agreed("/game") == 0);
}

TEST_CASE("a record that cannot be used is refused, and never replaced") {
    TemporaryFolder folder;
    const std::string key(32, 'a');
    const auto file = folder / ("cloud-saves-" + key + "-v1.json");
    const auto refusal = [&] { return read_device_sync(folder.path, key).error().text; };
    // In turn: cut off text, a slot that is no number, a slot with a leading zero, and a field
    // given twice. Neither a transfer nor a settings change may write over such a file, since it
    // may be all that is left of the record.
    for (std::string content :
         {"{", R"({"base":{"x":""}})", R"({"base":{"07":""}})", R"({"automatic":true,"automatic":true})"}) {
        write_text(file, content);
        CHECK(refusal() == "Local data could not be read. Keep a copy before repairing it.");
        record_slot_transfer(folder.path, key, "/game", 1, {}, Transfer::restored);
        CHECK_FALSE(set_device_sync(folder.path, key, true));
        CHECK(text_in(file) == content);
    }
    write_text(file, std::string(65'537, ' '));
    CHECK(refusal() == "The local data file exceeds its size limit.");
    std::filesystem::remove(file);
    // A directory under the record's name cannot be read as a file at all, which gets a different
    // message from bad content.
    std::filesystem::create_directory(file);
    CHECK(refusal() == "Cloud sync settings are unavailable on this PC.");
}
