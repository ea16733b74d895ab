/*
 * Feeds made-up saves to the reader of each format and compares what comes back as plain text,
 * either the readings as compact JSON or "! " and the exact refusal. The first case holds one good
 * save for every adapter. Most later ones take such a save, change a few bytes or words of it and
 * expect the refusal that belongs to that change. Because the wording is compared, a save that is
 * refused for another reason than the intended one fails its test.
 */
#include "save_formats/adapters.h"
#include "files/files.h"
#include "json/read.h"
#include "support/saves.h"
#include <doctest/doctest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace saves_made_up;

namespace {

// What the save tells, without the many zeros; or the refusal.
std::string read(std::string_view adapter, std::string_view save) {
    auto readings = save_formats::read_save_progress(adapter, save);
    if (!readings) return "! " + readings.error().text;
    // Without its zeros a slot where nothing was won reads `{}`. So `[{}]` means one slot without
    // progress, while `[]` means no slot at all.
    for (auto& reading : *readings) std::erase_if(reading, [](auto& metric) { return metric.second == 0; });
    return json::compact(*readings);
}

struct Case { std::string save, result; };

void check(std::string_view adapter, const std::vector<Case>& cases) {
    CAPTURE(adapter);
    // The captured index tells which entry of a table failed, as all of them share one `CHECK`.
    for (std::size_t i = 0; i < cases.size(); ++i) {
        CAPTURE(i);
        CHECK(read(adapter, cases[i].save) == cases[i].result);
    }
}

// Overwrites bytes in place, so the length stays the same if they fit. A literal passed as `bytes`
// ends at its first zero, hence the explicit lengths where a zero is to be written.
std::string with(std::string save, std::size_t place, std::string_view bytes) {
    return save.replace(place, bytes.size(), bytes);
}
// Changes the first occurrence only. If `from` is not in the text, `find` gives `npos` and
// `replace` throws, so a case whose sample has changed fails instead of testing an unchanged save.
std::string replaced(std::string text, std::string_view from, std::string_view to) {
    return text.replace(text.find(from), from.size(), to);
}

}

TEST_CASE("a good save of every format") {
    const std::pair<std::string_view, std::string> expected[] = {
        {"mm7-lod", R"([{"arcomageTaverns":3,"gold":70000,"partyLevel":5}])"},
        {"openmw-esm", R"([{"level":12}])"},
        {"opengoal-bank",
         R"([{"completionBasisPoints":6750,"gameVersion":1,"orbs":1200,"powerCells":45,"scoutFlies":112}])"},
        {"trx-bson", R"([{"gameVersion":2,"level":9}])"},
        {"rigel-msgpack", R"([{"episode2Level":5}])"},
        {"mm-flash", R"([{"healthCapacity":48,"questItems":65600}])"},
        {"kart-eeprom", R"([{"cc0cup0":3,"cc0cup1":3,"cc0cup2":3,"cc0cup3":3,"cc0golds":4,"golds":4}])"},
        {"starship-eeprom", R"([{"clears":2,"expertMedals":2,"medals":2}])"},
        {"rsdk-udata", R"([{"native1":7,"native2":100,"nativeCount":1}])"},
        {"mania-achievements", R"([{"native255":1}])"},
        {"cavestory-profile", R"([{"maxLife":3,"weapon13":1,"weapon2":1}])"},
        {"darkforces-pilot", R"([{"completed":2,"mission1":3,"mission3":1}])"},
        {"openrct2-scores", R"([{"scenarios":1}])"},
        {"paperboat-json", R"([{"level":27,"spirits":7}])"},
        {"ghost-json", R"([{"stars":14}])"},
        {"2ship-json", R"([{"healthCapacity":16,"questItems":4294967295}])"},
        {"soh-json", R"([{"equipment":4369,"questItems":63,"skulltulas":100}])"},
        {"dfu-json", R"([{"level":8}])"}};
    // An adapter added without an expected reading stops the test here.
    REQUIRE(std::size(expected) == save_formats::adapters().size());
    for (auto& [adapter, result] : expected) {
        CAPTURE(adapter);
        const auto save = good(adapter);
        CHECK(read(adapter, save) == result);
        const auto* reader = save_formats::find_adapter(adapter);
        CHECK(reader->fits(save.size()));
        // The files of the fuzz corpus start with a letter for the adapter's place in the table,
        // `a` for the first, followed by the save. Moving an adapter within the table, or changing
        // its good save, therefore requires writing these files anew.
        const auto letter = char('a' + (reader - save_formats::adapters().data()));
        CHECK(files::read_whole(files::Path(FUZZ_CORPUS) / "saves" / adapter, 1 << 20) == letter + save);
    }

    // Rules ask for these by name, also where nothing was won yet.
    const auto metrics = [](std::string_view adapter) {
        // Counts the metrics directly, because `read` would drop those that are zero.
        return save_formats::read_save_progress(adapter, good(adapter)).value().at(0).size();
    };
    // Sixteen cups, the golds of each of the four classes, and all golds together.
    CHECK(metrics("kart-eeprom") == 16 + 4 + 1);
    CHECK(metrics("rsdk-udata") == 64 + 1);
    CHECK(metrics("mania-achievements") == 256);
    CHECK(metrics("darkforces-pilot") == 14 + 1);
}

TEST_CASE("saves of unknown adapters, and JSON that is too long or half written") {
    const std::string half_written = "! The game is writing this save, or its JSON format is not supported yet.";
    // For an unknown adapter the content decides the refusal: `{}` is whole JSON and gets the
    // first message, `MZ` is not and gets the second. Adapter names are compared with their case,
    // so `MM-FLASH` is unknown as well.
    check("other", {{"{}", "! No reviewed reader is available for this save format."}, {"MZ", half_written}});
    check("MM-FLASH", {{good("mm-flash"), half_written}});
    auto save = good("dfu-json");
    // The limit of 16 MiB is inclusive: a save filled up with spaces to exactly 16'777'216 bytes
    // is read, and one byte more is refused for its size.
    check("dfu-json", {{save.substr(0, 40), half_written},
                       {save + std::string(16'777'216 - save.size(), ' '), R"([{"level":8}])"},
                       {std::string(16'777'217, ' '), "! This JSON save exceeds the reader's size limit."}});
}

TEST_CASE("the largest JSON save is read within 250 MB, itself included") {
    // The peak of a process never falls, so it is measured in a forked child, as growth from a
    // value taken just before reading.
    const auto peak = [] {
        rusage usage;
        ::getrusage(RUSAGE_SELF, &usage);
        return usage.ru_maxrss;                               // KiB
    };
    // Most values for its length. The long integer makes the parser start again.
    std::string save = "[99999999999999999999";
    while (save.size() < 16'777'214) save += ",0";
    // The loop stops at 16'777'214 bytes or one more, so with this bracket the save is still
    // within the limit and gets parsed.
    save += ']';
    const pid_t child = ::fork();
    if (child == 0) {
        // The save already exists in the child and is not part of the growth. Its 16 MiB are
        // therefore taken off the 250, which leaves 234 MiB, or 239'616 KiB.
        const long before = peak();
        // This refusal comes only after the whole array was parsed. One for the size or for
        // half-written JSON would mean that the memory was never needed.
        const bool is_json = read("dfu-json", save) == "! Not a supported Daggerfall Unity save.";
        ::_exit(is_json && peak() - before < (250 - 16) * 1024 ? 0 : 1);
    }
    int status = 0;
    ::waitpid(child, &status, 0);
    // Also catches a child that was killed by a signal, as its status is not zero either.
    CHECK(status == 0);
}

TEST_CASE("JSON saves of other games, of cheats and of slots without a game") {
    const auto paper = good("paperboat-json"), ghost = good("ghost-json"), ship = good("2ship-json");
    const auto harkinian = good("soh-json"), daggerfall = good("dfu-json");
    // A number beyond the range and a value of the wrong type have different refusals. A fraction,
    // a negative number and a string all count as the wrong type, even `3.0`.
    check("paperboat-json", {
        {"[]", "! Not a PaperBoat / Paper Mario save."},
        {replaced(paper, "006", "007"), "! Not a PaperBoat / Paper Mario save."},
        {replaced(paper, ":27", ":28"), "! Save field /player/level is outside the supported range."},
        {replaced(paper, ":27", ":3.0"), "! Save field /player/level is missing or invalid."},
        {replaced(paper, ":27", ":-1"), "! Save field /player/level is missing or invalid."},
        {replaced(paper, ":27", R"(:"3")"), "! Save field /player/level is missing or invalid."}});

    std::string courses;
    // Each entry has seven bits set, which is seven stars, and the first ten entries are ten
    // characters long each.
    for (int i = 0; i < 25; ++i) courses += R"("WF)" + std::to_string(i) + R"(":127,)";
    // The first 90 characters of `courses` are nine entries, so 63 stars come on top of the good
    // save's 14 and make 77. All 25 entries beside the two of the sample are 27 courses, too many
    // for the table. With `BOB` alone they are 26, which the table allows, but their 175 stars
    // exceed the 120 of a standard game.
    check("ghost-json", {
        {replaced(ghost, R"("features":{"rando":1})", R"("achievementSaveData":{"cheated":true})"),
         "! Randomizer and game-marked cheated Ghostship saves are not supported by these standard-game goals."},
        {replaced(ghost, R"({"BOB":255,"CG":"x"})", "[]"), "! Missing Ghostship course-star data."},
        {replaced(ghost, "BOB", "WF"), "! Unsupported Ghostship course table."},
        {replaced(ghost, R"("BOB")", courses + R"("BOB")"), "! Unsupported Ghostship course table."},
        {replaced(ghost, R"("BOB")", courses.substr(0, 90) + R"("BOB")"), R"([{"stars":77}])"},
        {replaced(ghost, R"("BOB":255,"CG":"x")", courses + R"("BOB":1)"),
         "! This is not a supported standard 120-star save."},
        {replaced(ghost, "255", "256"), "! Invalid course-star bitfield."},
        {replaced(ghost, "255", "-1"), "! Invalid course-star bitfield."}});

    // Everything from the key `"owlSave"` to the end of the save, with the brace that closes the
    // whole object.
    const auto owl = ship.substr(ship.find(R"("owlSave")"));
    // The first case repeats the owl section under the other key. `substr` skips the ten
    // characters of `"owlSave":` and drops the last brace, and since both sections are then
    // present there are two equal readings.
    check("2ship-json", {
        {replaced(ship, R"("owlSave")", R"("newCycleSave":)" + owl.substr(10, owl.size() - 11) + R"(,"owlSave")"),
         R"([{"healthCapacity":16,"questItems":4294967295},{"healthCapacity":16,"questItems":4294967295}])"},
        {replaced(ship, "owlSave", "old"), "! No supported new-cycle or owl-save section found."},
        {replaced(ship, ",51", ""), "! This Majora's Mask slot is not initialized."},
        {replaced(ship, "newf", "name"), "! Missing Majora's Mask save identity."}});
    // Only the version and the health are out of range here; without `data` there is no section to
    // read at all.
    check("soh-json", {
        {replaced(harkinian, R"({"version":1)", R"({"version":2)"),
         "! Save field /version is outside the supported range."},
        {replaced(harkinian, ":48", ":16"), "! Save field /healthCapacity is outside the supported range."},
        {replaced(harkinian, "data", "more"), "! Missing Ship of Harkinian base save."}});
    check("dfu-json", {
        {replaced(daggerfall, "v1", "v2"), "! Not a supported Daggerfall Unity save."},
        {replaced(daggerfall, "Lysandus", ""), "! Missing Daggerfall character identity."},
        {replaced(daggerfall, ":8", ":0"),
         "! Save field /playerData/playerEntity/level is outside the supported range."}});
}

TEST_CASE("console saves: only records with their checksum count") {
    auto swapped = good("mm-flash");
    // Turns the bytes of each four-byte word around. The save must read exactly as the good one
    // does, so both byte orders are accepted.
    for (auto word = swapped.begin(); word != swapped.end(); word += 4) std::reverse(word, word + 4);
    const std::string no_slot = "! No initialized Majora's Mask save with a valid game checksum was found.";
    const std::string slot = R"([{"healthCapacity":320,"questItems":65600}])";
    // 131'071 is one byte short of 128 KiB. The slots at 16'384 and 122'880 show that a save is
    // found beyond the start of the file too. A slot with a health of 32, or with a byte changed
    // at 200, is passed over, and the refusal comes because no other slot is left.
    check("mm-flash", {
        {std::string(131'071, '\0'),
         "! Expected a 128 KiB Majora's Mask flash save; ROMs and save states are not supported."},
        {swapped, R"([{"healthCapacity":48,"questItems":65600}])"},
        {flash(16'384, 320, true), slot},
        {flash(122'880, 320), slot},
        {flash(0, 32), no_slot},
        {with(flash(0, 320), 200, "x"), no_slot}});

    const std::string none(5, '\0');
    // Each class has one byte with two bits for each cup. In the second byte 0x30 sets bits 4 and
    // 5, which gives `cc1cup2` the value 3, and a 3 counts as a gold.
    check("kart-eeprom", {
        {"", "! Expected SpaghettiKart's 512-byte EEPROM save."},
        {kart(none, {"\0\x30\0\0\3", 5}), R"([{},{"cc1cup2":3,"cc1golds":1,"golds":1}])"},
        {kart({"\0\0\0\0\4", 5}), "! The kart save checksum is invalid or unsupported."},
        {with(kart(none), 384, "\1"), "! The kart save checksum is invalid or unsupported."}});

    const auto reached = [](char planet, char lives) { return file(24, {{0, "\x80"}, {20, {planet}}, {21, {lives}}}); };
    // With 99 lives the planet reached counts as a clear, with 100 it adds none. Planet 3 is
    // refused with the same words as a wrong checksum.
    check("starship-eeprom", {
        {"", "! Expected a 512-byte Starship EEPROM save."},
        {starship("", reached(2, 99)), R"([{"clears":1}])"},
        {starship("\x40", reached(2, 100)), R"([{"medals":1}])"},
        {starship(reached(3, 99)), "! The Starship save checksum is invalid or the format is unsupported."},
        {with(starship("\x40"), 100, "x"), "! The Starship save checksum is invalid or the format is unsupported."}});
}

TEST_CASE("records of engines: sizes, signatures and values") {
    const auto cave = good("cavestory-profile"), pilots = good("darkforces-pilot");
    // Values take four bytes, so 252 is the place of the last of the 64, and 101 is one more than
    // the 100 that the good save holds.
    check("rsdk-udata", {{std::string(767, '\0'), "! Expected the engine's 768-byte UData.bin achievement record."},
                         {file(768, {{252, le32(101)}}), "! Unsupported native achievement value."}});
    // Likewise 1020 is the last of 256 values, and 2 is one more than the good save's 1.
    check("mania-achievements", {{"", "! Expected the engine's 1024-byte Achievements.bin file."},
                                 {file(1024, {{1020, le32(2)}}), "! Unsupported Sonic Mania achievement value."}});
    // The changed values lie just outside what the good save has: a life of 2 instead of 3, and
    // 0x0E, which is weapon 14 after `weapon13`.
    check("cavestory-profile", {
        {cave.substr(1), "! Unsupported Cave Story profile signature or length."},
        {cave + std::string(61, '\0'), "! Unsupported Cave Story profile signature or length."},
        {with(cave, 7, "1"), "! Unsupported Cave Story profile signature or length."},
        {with(cave, 28, "\2"), "! Invalid Cave Story maximum life."},
        {with(cave, 196, "\x0E"), "! Unsupported Cave Story weapon data."}});
    // Behind five bytes of header come records of 1067 bytes each, and the good save's pilot is in
    // the second. A zero as the first byte of that record makes it an empty one, so nothing is
    // read and nothing refused.
    check("darkforces-pilot", {
        {with(pilots, 5 + 1067, std::string(1, '\0')), "[]"},
        {with(pilots, 5 + 1067 + 54, "\4"), "! Invalid saved mission difficulty."},
        {with(pilots, 3, "\x13"), "! Unsupported Dark Forces pilot-file header or length."}});

    const std::string ends = "! The save ends before its data is complete.";
    // One record of version 1: two texts that each end with a zero, then the bytes of its numbers.
    const auto scores = [](std::string texts, std::size_t numbers) {
        return le32(1) + le32(1) + texts + std::string(numbers, 'x');
    };
    // The pairs mark the exact limits: 12 bytes of numbers are enough and 11 are not, a text may
    // have 512 characters but not 513. The second text may be empty, the first may not. A count of
    // 10'001 is refused before any record is looked for, as none follows.
    check("openrct2-scores", {
        {"\1", ends},
        {le32(3), "! Unsupported OpenRCT2 high-score version."},
        {le32(2), ends},
        {le32(2) + le32(0), "[{}]"},
        {le32(2) + le32(0) + "x", "! Unexpected trailing OpenRCT2 save data."},
        {le32(1) + le32(10'001), "! Too many scenario records."},
        {scores({"a\0\0", 3}, 12), R"([{"scenarios":1}])"},
        {scores({"a\0\0", 3}, 11), ends},
        {scores({"\0\0", 2}, 12), "! Scenario identity is missing."},
        {scores(std::string(512, 'a') + std::string(2, '\0'), 12), R"([{"scenarios":1}])"},
        {scores(std::string(513, 'a') + std::string(2, '\0'), 12), "! Unterminated save string."},
        {scores({"\xFF\0\0", 3}, 12), "! Unsupported save text encoding."}});
}

TEST_CASE("Might and Magic VII: files inside a save") {
    // The party's level is the lowest of its four members', here 3, and 1000 is the highest level
    // allowed.
    const auto header = mm7_header("d01.BLV"), party = mm7_party({1000, 1000, 3, 1000});
    const auto save = [&](std::string header, std::string party) {
        return lod({{"header.bin", header}, {"party.bin", party}, {"clock.bin", ""}});
    };
    const auto sound = save(header, party);
    const std::string reading = R"([{"arcomageTaverns":3,"gold":70000,"partyLevel":3}])";
    // Names inside the archive are compared without their case and the first match counts, so the
    // short `HEADER.BIN` changes nothing. Changes at 272, 276 and 284 hit numbers of the directory
    // itself, whose refusals differ from those for a single entry. A header and a party alone are
    // not enough: `clock.bin` has to be there, though it may be empty.
    check("mm7-lod", {
        {sound, reading},
        {lod({{"header.bin", header}, {"HEADER.BIN", "short"}, {"party.bin", party}, {"clock.bin", ""}}), reading},
        {"LO", "! Truncated game save."},
        {sound.substr(0, 83), "! Truncated game save."},
        {"RIFF" + sound.substr(4), "! Expected a Might and Magic VII LOD save."},
        {with(sound, 8, std::string_view("\0", 1)), "! Expected a Might and Magic VII LOD save."},
        {with(sound, 4, std::string(80, 'x')), "! Unterminated save identity."},
        {with(sound, 4, "\xFF"), "! Invalid save identity encoding."},
        {with(sound, 284, le16(4097)), "! Invalid MM7 save directory."},
        {with(sound, 272, le32(287)), "! Invalid MM7 save directory."},
        {with(sound, 276, le32(0xFFFF'FFFF)), "! Truncated game save."},
        {lod({{"header.bin", header, 0, 1}}), "! Invalid MM7 save entry."},
        {lod({{"header.bin", header, 31}}), "! MM7 save data overlaps its directory."},
        {lod({{"header.bin", header, 0xFFFF'FFFF}}), "! Truncated game save."},
        {lod({{"party.bin", party}}), "! MM7 save header is missing."},
        {lod({{"header.bin", header}}), "! MM7 party data is missing."},
        {lod({{"header.bin", header}, {"party.bin", party}}), "! Unsupported MM7 save structures."},
        {save(mm7_header("out.dat"), party), "! MM7 save location is invalid."},
        {save(header, mm7_party({5, 5, 5})), "! Invalid MM7 party member."},
        {save(header, mm7_party({5, 5, 5, 1001})), "! Invalid MM7 party member."},
        {save(header, mm7_party({5, 5, 5, 5}, "\2")), "! Invalid MM7 Arcomage results."}});
}

TEST_CASE("OpenMW: records before the character's") {
    const auto morrowind = esm_part("DEPE", "MORROWIND.ESM");
    const auto name = esm_part("PLNA", "Nerev"), level = esm_part("PLLE", le32(12));
    std::string before;
    // With seven records before it, `SAVE` is the eighth and is still found. The case with a
    // `GMST` in between makes it the ninth, which is too late.
    for (int i = 0; i < 7; ++i) before += esm("TES3", "x");
    const std::string no_morrowind = "! This OpenMW save does not identify a Morrowind character.";
    // A later empty `PLNA` takes the name away again, whereas a `PLLE` of the wrong size does no
    // harm after a good one. The level is judged before the game: a level of 0 is reported even
    // though `DEPE` is missing.
    check("openmw-esm", {
        {"TES", "! Not an OpenMW ESM save."},
        {before + esm("SAVE", morrowind + name + level + esm_part("PLLE", "12345678")), R"([{"level":12}])"},
        {before + esm("GMST", "") + esm("SAVE", morrowind + name + level), "! No supported OpenMW SAVE record found."},
        {openmw(name + level), no_morrowind},
        {openmw(morrowind + name + esm_part("PLNA", "") + level), no_morrowind},
        {openmw(name + esm_part("PLLE", le32(0))), "! Invalid saved Morrowind level."},
        {openmw(morrowind + name + esm_part("PLLE", "12345678")), "! Invalid saved Morrowind level."},
        {openmw(morrowind + "PLLE" + le32(0xFFFF'FFFF)), "! The save ends before its data is complete."}});
}

TEST_CASE("OpenGOAL: three games by the size of their banks") {
    // A bank of the first game, whose size and identity number have to agree; the 3 with this size
    // is refused below.
    const auto bank = [](std::vector<float> progress) { return opengoal({1, 65'536, progress}); };
    const auto sound = good("opengoal-bank");
    const std::string mismatched = "! OpenGOAL bank has mismatched headers, identity or save counters.";
    const std::string damaged = "! OpenGOAL bank checksum or progress preview does not match its saved payload.";
    const std::string invalid = "! Invalid OpenGOAL saved progress value.";
    // Percentages become hundredths, so 12.34 reads as 1234. One slightly above 100 is taken as
    // 100, while 100.5 and NaN are refused. A negative zero counts as zero, but -1 does not pass.
    // A change within the payload breaks the checksum, one in the last byte breaks the match
    // between header and trailer.
    check("opengoal-bank", {
        {opengoal({3, 131'072, {0, 0, 12.34f}}), R"([{"completionBasisPoints":1234,"gameVersion":2}])"},
        {opengoal({4, 122'880, {0, 0, 100.001f}}), R"([{"completionBasisPoints":10000,"gameVersion":3}])"},
        {opengoal({3, 65'536, {}}), mismatched},
        {with(sound, sound.size() - 1, "x"), mismatched},
        {with(sound, 1024 + 9000, "x"), damaged},
        {bank({45.5f}), "! OpenGOAL collectible count is not integral."},
        {bank({-0.0f}), R"([{"gameVersion":1}])"},
        {bank({0, -1}), invalid},
        {bank({0, 0, 0, 100.5f}), invalid},
        {bank({0, 0, 0, std::numeric_limits<float>::quiet_NaN()}), invalid},
        {"", "! Unsupported OpenGOAL save-bank size. Choose the folder containing bank0.bin–bank7.bin."}});
}

TEST_CASE("TRX: what is packed is as long as the header says") {
    // An empty BSON document has five bytes, four for its length and a closing zero. Below, a
    // stated length of 5 is therefore right and one of 6 is not.
    const auto sound = good("trx-bson"), empty = bson("");
    // Has the game's version but only a number for the level, so that reading gets as far as the
    // missing identity.
    const auto level = bson(bson_element(3, "misc", bson(bson_element(0x10, "game_version", le32(1)))) +
                            bson_element(0x10, "level_num", le32(0)));
    // The length at byte 8 is checked first against a limit, where 33'554'433 is one more than 32
    // MiB, and then against what unpacking yields. Bytes after the packed data do not matter, but
    // a single missing one does.
    check("trx-bson", {
        {sound + "more", R"([{"gameVersion":2,"level":9}])"},
        {"TRX", "! Not a reviewed TRX save format."},
        {trx(empty, 5, 12), "! This TRX save version has not been reviewed."},
        {with(sound, 8, le32(33'554'433)), "! TRX save exceeds decompression limits."},
        {sound.substr(0, sound.size() - 1), "! TRX save is incomplete."},
        {with(sound, 16, "xx"), "! TRX save compression is invalid."},
        {with(sound, 8, le32(10)), "! TRX save compression is invalid."},
        {trx(std::string(5'000'000, 'x'), 10), "! TRX decompressed length did not match its header."},
        {trx(empty, 6), "! TRX decompressed length did not match its header."},
        {trx(empty, 5), "! Save field /misc/game_version is missing or invalid."},
        {trx(level, std::uint32_t(level.size())), "! TRX level identity is missing."}});
}

TEST_CASE("RigelEngine: the slots of a profile") {
    // MessagePack written by hand: 0x82 opens a map of two entries, 0xA9 and 0xAE are texts of 9
    // and 14 bytes, and 0x90 is an empty list.
    const std::string scores = "\xAEhighScoreLists\x90", slots = "\x82\xA9saveSlots";
    // 0x91 and 0x99 are lists of one and of nine, and 0xC0 is nil, an empty slot that gives no
    // reading. Nine slots are refused even when all are empty. A slot that is a number instead of
    // a map fails at the first field looked up in it.
    check("rigel-msgpack", {
        {slots + "\x91\xC0" + scores, "[]"},
        {slots + "\x99" + std::string(9, '\xC0') + scores, "! Not a supported RigelEngine profile."},
        {"\x81\xA9saveSlots\x90", "! Missing RigelEngine profile identity."},
        {slots + "\x91\x01" + scores, "! Save field /episode is missing or invalid."},
        {good("rigel-msgpack") + "x", "! Unexpected trailing MessagePack data."}});
}
