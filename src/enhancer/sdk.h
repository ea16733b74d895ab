#pragma once
#include "files/files.h"
#include <mutex>

namespace net { class Client; }

namespace enhancer {

// Who keeps the launcher's copy of the Streamline SDK, and knows whether a game's picture is drawn with it right now.
class Sdk {
public:
    virtual ~Sdk() = default;
    virtual const files::Path& folder() const = 0;
    virtual Result<> ensure(std::stop_token stop) = 0;        // installs it unless it is there and whole
};

class OwnSdk : public Sdk {
public:
    OwnSdk(const files::Path& data_folder, files::Path configuration_folder, net::Client& client);
    const files::Path& folder() const override { return place; }
    Result<> ensure(std::stop_token stop) override;

private:
    const files::Path place, configuration_folder;
    net::Client& client;
    std::mutex installing;
};

}
