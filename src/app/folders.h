#pragma once
#include "files/files.h"

namespace app {

// Where this player's launcher keeps what it must remember, and its settings for the machine.
struct Folders {
    files::Path data, configuration;

    // Makes the data folder and names it canonically, once for the whole run.
    static Result<Folders> find();
};

}
