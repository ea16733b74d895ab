#pragma once
#include "capture/state.h"
#include "community/chat_window.h"
#include "marketplace/publishing/builds.h"
#include "self_update/updates.h"

namespace self_update {

// The exit status of the shell's loop after which the program starts anew.
inline constexpr int restart_status = 64;

// Restarts the launcher into the update that is ready. It is refused while something would be lost or left half done,
// and then nothing has changed.
struct Restart {
    shell::Shell& shell;
    Store& store;
    LauncherUpdates& updates;
    community::ChatWindow& chat;
    uploads::Uploads& uploads;
    publishing::BuildUploads& builds;
    overlay::Overlay& overlay;
    capture::State& captures;

    Result<> to_update() const;

private:
    Result<> install() const;
    Result<> switch_to(const StagedUpdate& update) const;
};

}
