#pragma once
#include "base/result.h"
#include "json/table.h"
#include <filesystem>

// What the launcher remembers of each pack among a game's mods.
namespace mod_folder {

// One published version of a pack, and exactly its file.
struct Pack {
    std::string publication_id;
    std::string version;
    std::string archive_sha256;
    std::uint64_t archive_bytes = 0;
    bool operator==(const Pack&) const = default;
    static const json::Record table;
};
Result<> validate_pack(const Pack& pack);
bool has_same_file(const Pack& a, const Pack& b);             // whichever publications they are

// A player's own file that was recorded before a repair replaces it bears this version. It alone may be empty.
inline constexpr std::string_view local_copy = "Local copy before repair";
Result<> validate_recorded_pack(const Pack& pack);

struct Change {
    std::optional<Pack> next;                                 // nothing: the pack is removed
    bool retire_owned = false;                                // the current pack's file stood there, and makes room
    bool ready = false;                                       // goes on after a crash; otherwise it is undone
    bool operator==(const Change&) const = default;
    static const json::Record table;
};

// `receipt.json` of each pack.
struct Receipt {
    std::optional<Pack> current;                              // what the pack's file holds
    std::optional<Change> pending;
    bool operator==(const Receipt&) const = default;
    static const json::Record table;
};

// By which files of a mod are named: the first half of the text's SHA-256, in the form of a UUID.
std::string uuid_of(std::string_view text);

// Sentences that several steps of a change share.
inline constexpr char files_conflict[] =
    "A local file conflicts with this Workshop pack. Tolvu preserved the local files.";
inline constexpr char change_unfinished[] =
    "The Workshop change could not finish. Close anything using the pack and retry.";
inline constexpr char change_in_progress[] = "change_in_progress";             // the refusal's code
// The pages know these two by heart (`library/mods.ts`): they are stored too, without a code.
inline constexpr char no_local_folder[] = "The game's local folder is unavailable.";
inline constexpr char paused_by_settings[] = "downloads are paused by your launcher settings.";  // behind whose they are

}
