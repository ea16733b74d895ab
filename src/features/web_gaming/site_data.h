#pragma once
#include "files/files.h"
#include <chrono>

// What web games keep in the browser: cookies, saves. Each has a folder of its own; the gaming browser has one for all
// that it opens.
namespace web_gaming {

inline constexpr std::string_view browser_session = "_web-browser-session";

// Where it lies, unless the id could name another place.
Result<files::Path> site_data_folder(const files::Path& data_folder, std::string_view id);

// Whoever shows a game holds its site data's lock, also the browser, which may outlive its player by a moment. Two
// browsers in one folder would be one, and outside of the second game's rules.
Result<files::File> lock_site_data(const files::Path& folder, std::chrono::milliseconds patience);

// Deletes it. That takes a while, so nobody calls it with the library lock in hand.
Result<> clear_browser_storage(const files::Path& data_folder, std::string_view id);

}
