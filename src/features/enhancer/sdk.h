#pragma once
#include "files/files.h"

namespace enhancer {

// Who keeps the launcher's copy of the Streamline SDK, and changes it only while no game's picture is drawn with it.
class Sdk {
public:
    virtual ~Sdk() = default;
    virtual const files::Path& folder() const = 0;
    virtual bool is_reviewed() const = 0;                     // only then can it be fetched
    virtual Result<> ensure(std::stop_token stop) = 0;        // installs it unless it is there and whole
};

}
