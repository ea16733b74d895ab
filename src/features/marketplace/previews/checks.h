#pragma once
#include "files/known_paths.h"
#include "marketplace/previews/records.h"

// What stands between a preview that somebody names and a program that runs.
namespace previews {

inline constexpr std::uint64_t most_files = 5'000;

Result<> check_target(const Target& target);                  // whether there can be such a preview
Result<> check_recipe(const Target& target, const Recipe& recipe);        // whether it is the target's, and can be had

// Whether the recipe's program is among the files, and its path as they spell it: packages may name a folder in two
// ways, which are one on Windows.
bool has_program(std::span<const files::OwnedFile> files, const Recipe& recipe);
std::string program_path(std::span<const files::OwnedFile> files, const Recipe& recipe);

// Whether the file at `path` still is what was reviewed.
Result<bool> is_unchanged(const Path& path, const files::OwnedFile& reviewed, const files::GoOn& go_on);

// What the package brought is the player's all the same when it is a save or a setting by its name: games write there.
bool is_players_file(const Path& path);

// What lies in a preview's files, as it is spelled there.
Result<files::KnownPaths> names_in(const Path& folder, const files::GoOn& go_on = files::always);
// Where a reviewed file lies now. The player's may be spelled in another way since its game wrote it anew.
Result<Path> place_of(const files::OwnedFile& reviewed, const Path& folder, const files::KnownPaths& names);

// Whether a preview's folder holds what was reviewed. The player's files may have changed, and whatever else lies there
// is his, too; whether his may also be gone depends on who asks. When something changed, the refusal has the code
// `repair_needed`.
enum class PlayersFiles : bool { may_be_gone, are_there };
Result<> verify_installed_preview(const Path& preview, const Recipe& recipe, PlayersFiles players,
                                  const files::GoOn& go_on);
inline constexpr char repair_needed[] = "preview_repair_needed";

bool is_canonical_id(std::string_view text);                  // a UUID as the service gives them, in lower case
bool is_supported(std::string_view architecture);

}
