#pragma once
#include "support/signer.h"
#include "support/web_server.h"
#include <filesystem>

namespace support {

// Offers a launcher's program as the newest release of the launcher, as tools/release makes them. The program is asked
// for its version each time, so one that was built anew is a new release as soon as its version is higher.
class OwnRelease {
public:
    OwnRelease(std::filesystem::path program, Signer signer, std::string origin);
    Reply answer(const Asked& asked) const;                   // there is none while the program does not start

private:
    const std::filesystem::path program;
    const Signer signer;
    const std::string origin;                                 // of the host for updates
};

}
