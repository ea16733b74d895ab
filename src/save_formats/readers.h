/*
 * Declares one function for each save format, all with the same result type, so that callers can
 * treat them alike once the format is known. The first group takes a view of JSON, the others a
 * string view of the save.
 */
#pragma once
#include "json/read.h"
#include "save_formats/adapters.h"

// The reader of each format. Whatever is wrong with a save is told in one message, and nothing of it is used.
namespace save_formats {

Result<Readings> read_paperboat(const json::View& save);
Result<Readings> read_ghostship(const json::View& save);
Result<Readings> read_2ship(const json::View& save);
Result<Readings> read_ship_of_harkinian(const json::View& save);
Result<Readings> read_daggerfall_unity(const json::View& save);

Result<Readings> read_mm_flash(std::string_view save);
Result<Readings> read_kart_eeprom(std::string_view save);
Result<Readings> read_starship_eeprom(std::string_view save);

Result<Readings> read_rsdk_achievements(std::string_view save);
Result<Readings> read_mania_achievements(std::string_view save);
Result<Readings> read_cave_story(std::string_view save);
Result<Readings> read_dark_forces_pilots(std::string_view save);
Result<Readings> read_openrct2_scores(std::string_view save);

Result<Readings> read_mm7(std::string_view save);
Result<Readings> read_openmw(std::string_view save);
Result<Readings> read_opengoal_bank(std::string_view save);
Result<Readings> read_trx(std::string_view save);
// Unlike the four just above, which give exactly one reading on success, this one gives a reading
// for each slot in use, so the list may be empty.
Result<Readings> read_rigel_profile(std::string_view save);

}
