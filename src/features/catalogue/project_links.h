#pragma once
#include "base/result.h"
#include <string>
#include <string_view>

namespace net { struct Endpoints; }

// The rules that web addresses out of the documents pass before anything is opened or fetched.
namespace catalogue {

inline constexpr std::string_view github = "https://github.com/";

// A page that may be opened in the player's browser, written the normal way.
Result<std::string> public_documentation_url(std::string_view address);
// Whether a link of a chart leads to the maker's own sites or to GitHub. With `allow_root_relative` also "/path".
bool is_allowed_public_link(std::string_view link, bool allow_root_relative, const net::Endpoints& endpoints);
// "OWNER/NAME" of the repository that publishes the game's releases.
Result<std::string> github_repository(std::string_view game);
// The page on which the game's developer tells how to set it up.
Result<std::string> developer_setup_guide(std::string_view game);

}
