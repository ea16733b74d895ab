#pragma once
#include "files/files.h"

namespace platform {

// The player's account on this computer.
struct User {
    std::string name;                                         // empty when the system does not know
    files::Path home = "/";
};
const User& user();

}
