#pragma once
#include "shell/shell.h"

// The pages and what they show, carried inside the program. Keys are paths below the front end's folder: "/index.html".
namespace shell {

inline constexpr std::string_view page_scheme = "app", page_origin = "app://launcher";

// Nothing when there is no such asset, or when it is damaged. Unpacked anew each time.
std::optional<std::string> asset(std::string_view key);
std::optional<std::string> unpack(std::string_view brotli);

// The script sources that a page's policy admits: "'sha256-…' 'sha256-…'".
std::string_view script_hashes(std::string_view page);

// What the handler for such a request is registered as: a scheme, or the first folder of a path beside the pages.
std::string_view handler_name(std::string_view scheme, std::string_view path);

// The answer to a request of the pages' own origin. Pages bring their policy with them.
MediaAnswer serve_page(std::string_view path);

}
