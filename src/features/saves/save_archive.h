#pragma once
#include "json/table.h"
#include "saves/freedoom.h"
#include "saves/slots.h"

// One ZIP file carries all saves of a Freedoom game to another computer or account. A manifest in it tells what each
// member is, and an archive in which anything differs from that is refused as a whole.
namespace saves {

struct FreedoomGame {
    const ReviewedInstall& install;
    std::string_view member_name;                             // members begin with it
    std::string_view archive_name;                            // proposed to the player
};
inline constexpr FreedoomGame freedoom_games[] = {
    {freedoom_phase_1, "freedoom-phase-1", "tolvu-freedoom-pc-saves.zip"},
    {freedoom_phase_2, "freedoom-phase-2", "tolvu-freedoom-phase-2-pc-saves.zip"}};

enum class SaveVersion : std::uint8_t { current, previous };  // the slot's save, or the one before it

struct Save {
    std::string filename;
    Slot slot = 0;
    SaveVersion version = SaveVersion::current;
    Uuid revision;
    std::string sha256;
    std::uint64_t bytes = 0;
    std::string updated_at;
    static const json::Record table;
};
struct ArchiveCopy {
    Save save;
    std::string content;
};
// A copy for an archive, with a revision of its own.
ArchiveCopy new_archive_copy(const FreedoomGame& game, Slot slot, SaveVersion version, std::string content,
                             std::uint64_t written_at);

inline constexpr std::uint64_t largest_save_archive = 5'242'880, most_saved_bytes = 4'194'304;

std::string pack_save_archive(const FreedoomGame& game, const std::vector<ArchiveCopy>& copies);
Result<std::vector<ArchiveCopy>> read_save_archive_file(const Path& path, const FreedoomGame& game);
// One that the service made of the account's saves.
Result<> check_cloud_save_archive(std::string_view archive);

std::string archive_member_name(const FreedoomGame& game, Slot slot, const Uuid& revision);
// Whether it is a save of just that game, as far as the save tells.
bool is_freedoom_save(const FreedoomGame& game, std::string_view content);

}

template <> inline constexpr json::Spelling json::names<saves::SaveVersion>[] = {"current", "previous"};
