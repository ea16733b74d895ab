#pragma once
#include "capture/records.h"
#include "capture/target.h"

// The captures folder and its index, which says whose capture is whose. A file that it does not name is no capture.
namespace capture {

using files::Path;

// Makes it with the folders above it. Refuses a link.
Result<> ensure_capture_folder(const Path& folder);
bool leads_elsewhere(const Path& root);                       // by a link in place of the folder or the one above it
// The captures folder, with room for one more.
Result<Path> check_capture_storage(const Path& root);
std::string capture_file_name(Kind kind, const std::string& id);

Result<std::vector<Asset>> read_capture_index(const Path& root);
Result<> write_capture_index(const Path& root, const std::vector<Asset>& index);
// Where its file lies, if the record is sound and the file there.
Result<Path> resolve_capture_file(const Path& root, const Asset& asset);

// Puts it at the front of the index, unless it is there. Of more than 200 captures the oldest are forgotten; their
// files stay.
Result<> add_capture(State& state, Asset asset);

struct Capture { Asset asset; Path file; };
Result<Capture> find_capture(State& state, std::string_view id);

// Which captures are asked for: all of the player's, or one game's videos or screenshots.
struct Filter { std::optional<std::string> game_id; bool videos = false; };
Result<Capture> find_capture(State& state, std::string_view id, const Filter& filter);
// The owner's capture of that id in the index.
Result<Asset*> find_asset(std::vector<Asset>& index, std::string_view id, std::string_view owner, const Filter& filter);

Result<Listing> list_captures(State& state, const Filter& filter);
Result<> delete_capture(State& state, std::string_view id, const Filter& filter);

}
