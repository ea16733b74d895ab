#pragma once
#include "files/files.h"

// What web games keep in the browser: cookies, saves. Each has a folder of its own; the gaming browser has one for all
// that it opens.
namespace web_gaming {

inline constexpr std::string_view browser_session = "_web-browser-session";

// Where it lies, unless the id could name another place.
Result<files::Path> site_data_folder(const files::Path& data_folder, std::string_view id);
Result<> clear_browser_storage(const files::Path& data_folder, std::string_view id);

}
