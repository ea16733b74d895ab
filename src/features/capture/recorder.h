#pragma once
#include "capture/state.h"
#include "platform/processes.h"

// The program that films games. The player installs it from the overlay: an archive that this build knows by its digest.
namespace capture {

Result<> install_recorder(const files::Path& root, net::Client& client, std::stop_token stop);
void remove_recorder_leftovers(const files::Path& root);      // of an installation whose launcher was killed

bool is_recorder_installed(const files::Path& root);          // by its record alone
// The program, if it is still the one that was installed. Reads all of it.
Result<files::Path> recorder_ready(const files::Path& root);

// Runs it, limited in its memory. It ends with the launcher. `refusal` is the answer when it cannot start.
Result<platform::Process> start_recorder(platform::Command command, const char* refusal);

}
