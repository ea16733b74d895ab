#pragma once
#include "support/folder.h"
#include "support/local_service.h"

// A project of the catalogue that publishes whatever a test wants: emulators need no review.
struct Project {
    static constexpr std::string_view game = "ares";

    TemporaryFolder releases, kept;
    support::LocalService service{{.folder = kept.path, .releases = (publish("v0", "nothing"), releases.path)}};

    void publish(const std::string& tag, std::string_view package) const {
        const auto folder = releases / "ares-emulator/ares" / tag;
        std::filesystem::create_directories(folder);
        write_text(folder / "ares-windows-x64.zip", package);
    }
};
