#pragma once
#include "marketplace/previews/records.h"
#include "marketplace/previews/work.h"

// Brings a preview onto this computer and keeps it as it was reviewed.
namespace previews {

enum class Mode : std::uint8_t {
    install,                                                  // what is installed and whole stays
    verify,                                                   // changes nothing
    repair,
};

// The preview appears in one step, or not at all. Pages hear how far it is.
Result<InstallResult> install_preview(service::PageCall& call, shell::Shell& shell, PreviewsLock& lock, Mode mode,
                                      const Target& target, std::stop_token stop);
inline constexpr char interrupted[] = "The private preview installation was interrupted.";

}
