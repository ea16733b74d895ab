#pragma once
#include "catalogue/records.h"
#include "library/records.h"
#include "platform/runner.h"

// Applications that the launcher manages keep their settings apart from every copy that the player installed: in a
// folder among the launcher's data, or in a file beside their program.
namespace launch {

using files::Path;

// The folder of an application's settings in there, made when it is missing.
Result<Path> application_profile_folder(const Path& data_folder, std::string_view id);

// Whether one of the player's own arguments tells the application where its settings are.
bool chooses_profile(catalogue::ManagedProfile kind, const std::vector<std::string>& arguments);

// Points the application at its folder.
Result<> add_application_profile(platform::Command& command, const library::Entry& entry,
                                 catalogue::ManagedProfile kind, const Path& data_folder,
                                 const platform::Runner& runner);

// For the few that look beside their program.
Result<> ensure_portable_settings(const library::Entry& entry, const Path& program_folder);

}
