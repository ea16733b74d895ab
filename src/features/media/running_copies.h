#pragma once
#include "base/guarded.h"
#include <map>
#include <stop_token>
#include <string>

namespace media {

// The copies that are being saved, by the digests of their files. Offline mode, which stops them, is part of the settings.
class RunningCopies {
public:
    Result<std::stop_token> begin(const std::string& sha256);
    void end(const std::string& sha256);
    Result<> stop(const std::string& sha256);                 // no copy is no error
    void stop_all();
    bool has(const std::string& sha256);

private:
    Guarded<std::map<std::string, std::stop_source>> running{Rank::leaf, "Media download busy."};
};

}
