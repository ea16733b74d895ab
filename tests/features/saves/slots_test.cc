/*
 * Checks how slots are numbered and their files named, how a save's bytes become a label, and
 * which files are read as a save at all. The label comes from the bytes alone, without a file;
 * inspection works on real files in a temporary folder and gives the bytes, nothing for a missing
 * file, or an error sentence.
 */
#include "saves/slots.h"
#include "support/folder.h"
#include "support/freedoom.h"
#include <doctest/doctest.h>
#include <sys/stat.h>

using namespace saves;

TEST_CASE("saves have eight pages of eight places") {
    std::size_t count = 0;
    for (Slot slot = 0; slot < 100; ++slot) count += is_slot(slot);
    CHECK(count == all_slots.size());
    for (Slot slot : all_slots) CHECK(is_slot(slot));
    CHECK(slot_file_path("/games", 23) == "/games/doomsav23.dsg");
    CHECK(previous_copy_of("/games/doomsav3.dsg") == "/games/doomsav3.tolvu-previous.dsg");
    CHECK(history_copy_of("/games/doomsav3.dsg", "ab") == "/games/doomsav3.tolvu-previous-ab.dsg");
}

TEST_CASE("a save is told by its version, and named by the player and its map") {
    struct Case { std::string save; const char* label; };
    // The digits at offset 32 are the version: 1x9 or three zero bytes make the save unknown,
    // while eight digits with no end mark still pass. The map joins the name unless the name
    // contains it already, and stands alone for a name that is blank or not ASCII.
    const Case cases[] = {
        {doom_save("Hangar run", 1, 3), "Hangar run · E1M3"},
        {doom_save("E1M2", 1, 2), "E1M2"},
        {doom_save("E1M2 start", 1, 2), "E1M2 start"},
        {doom_save("   ", 1, 2), "E1M2"},
        {doom_save("Caf\xe9", 4, 9), "E4M9"},
        {doom_save("start", 5, 1), "start"},
        {doom_save("", 1, 0), nullptr},
        {doom_save("start").substr(0, 50), nullptr},
        {doom_save("start").replace(32, 3, "1x9"), nullptr},
        {doom_save("start").replace(32, 3, 3, '\0'), nullptr},
        {doom_save("start").replace(32, 8, "12345678"), "start · E1M1"},
    };
    for (auto& [save, label] : cases)
        CHECK(save_label(save) == (label ? std::optional<std::string>(label) : std::nullopt));
}

TEST_CASE("only an ordinary file of a fair size is read as a save") {
    TemporaryFolder folder;
    const auto inspect = [&](std::string_view name) -> std::string {
        const auto save = inspect_save_slot(folder / name);
        if (!save) return save.error().text;
        return *save ? std::to_string((*save)->size()) : "nothing";
    };
    write_text(folder / "good", doom_save("start"));
    // doom_save("start") has 51 bytes, so this file ends exactly at the limit of 524288 and the
    // next is one byte above it.
    write_text(folder / "largest", doom_save("start").append(largest_save - 51, 'x'));
    write_text(folder / "larger", doom_save("start").append(largest_save - 50, 'x'));
    write_text(folder / "empty", "");
    std::filesystem::create_symlink(folder / "good", folder / "link");
    std::filesystem::create_directory(folder / "folder");
    ::mkfifo((folder / "pipe").c_str(), 0600);
    CHECK(inspect("good") == "51");
    CHECK(inspect("largest") == "524288");
    CHECK(inspect("none") == "nothing");
    CHECK(inspect("empty") == "This slot does not contain a supported Crispy Doom save.");
    // Opening a pipe without a writer normally blocks, so the check also shows that inspection
    // does not wait on it.
    for (auto odd : {"larger", "link", "folder", "pipe"})
        CHECK(inspect(odd) == "This save slot exceeds the limit or uses a linked file.");
}
