#pragma once
#include "files/files.h"
#include "json/table.h"

// What the player's other programs say to the launcher, and what it keeps of them.
namespace desktop_api {

struct Request {
    std::string token, method;
    std::optional<std::string> title, body, after, conversation_handle;
    std::optional<bool> include_build, include_setup_package;
    static const json::Record table;
};

// What a game shows in the overlay that lies over it.
struct Panel {
    std::string body;
    std::optional<std::string> conversation_handle;           // of somebody to whom the player can write from there
    std::string title;
    static const json::Record table;
};

// A program that the player has let in, for as long as the same account is signed in.
struct Integration {
    std::optional<std::string> game;                          // that it is; none: a tool, which may read the library
    std::uint64_t identity = 0;                               // of the account, as `account::Sessions` has it
    std::shared_ptr<const files::File> port;                  // shut when this ends
    std::optional<Panel> panel = {};
};

}
