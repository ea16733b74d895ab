#pragma once
#include "base/workers.h"
#include "media/private_scheme.h"
#include "media/public_scheme.h"

namespace media {

// Lets the program's pages show public and private media by their addresses. Of each kind four at a time come from the
// service, which may be silent: what is here, and what is refused, waits behind none of them.
class Schemes {
public:
    Schemes(shell::Shell& shell, State& media, Store& store, net::Client& client);

private:
    Workers from_service{4}, for_player{4}, at_hand{4};       // the last hands on to the first
};

}
