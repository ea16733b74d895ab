#pragma once
#include "files/files.h"

namespace enhancer {

// Who keeps the launcher's copy of the Streamline SDK, and knows whether a game's picture is drawn with it right now.
class Sdk {
public:
    virtual ~Sdk() = default;
    virtual const files::Path& folder() const = 0;
    virtual Result<> ensure(std::stop_token stop) = 0;        // installs it unless it is there and whole
};

}
