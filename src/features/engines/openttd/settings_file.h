#pragma once
#include "core/core.h"

// OpenTTD's own settings file. The launcher changes one line of it, the game's language, and leaves alone every form of
// the file that it does not fully understand.
namespace engines::openttd {

using files::Path;
using Settings = std::optional<std::string>;                  // the file's text, or that there is none yet

Result<Settings> read_settings(const Path& file);
Result<> check_settings(std::string_view text);

std::string language_in(std::string_view text);               // empty when the game chooses by itself
std::string with_language(std::string_view text, std::string_view language);

// Refuses when the file is not as it was `known` any more.
Result<> replace_settings(Store& store, const Path& file, const Settings& known, std::string_view text);
inline constexpr const char* settings_changed =
    "OpenTTD’s working folder, installation or configuration changed. Reopen Game language before saving.";

}
