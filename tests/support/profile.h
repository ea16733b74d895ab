#pragma once
#include "app/load.h"
#include "support/ask.h"
#include "support/folder.h"

// A player's data folder with what the features share over it, as a start of the launcher leaves them; and its commands.
struct Profile {
    TemporaryFolder folder;
    Store store{Rank::core, "Library busy.", app::load(folder.path).value()};
    commands::States states;

    Profile() { states.add(store); }
    std::string operator()(std::string_view command, std::string_view arguments = "{}") const { return ask(states, command, arguments); }
};
