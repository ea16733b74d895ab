#pragma once
#include "base/workers.h"
#include "media/private_scheme.h"
#include "media/public_scheme.h"

namespace media {

// Lets the program's pages show public and private media by their addresses.
class Schemes {
public:
    Schemes(shell::Shell& shell, State& media, Store& store, net::Client& client);

private:
    Slots public_slots{4}, private_slots{4};
    Workers workers{16};                                      // refusals need no slot
};

}
