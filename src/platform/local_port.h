#pragma once
#include "files/files.h"
#include <optional>
#include <utility>
#include <vector>

// Ports of this computer for the programs that speak to the launcher: the browser that comes back from the sign-in page,
// the web view's player, the player's tools, and the launcher when it is started once more.
namespace platform {

// A free port that only this computer reaches; nothing when the system refuses it.
files::File open_local_port(int most_waiting);
std::uint16_t port_of(const files::File& socket);             // 0 when it cannot be told

// The line of a program that came to the port, or an empty one: ask again once the port is ready. Nothing when it is
// closed, and nobody can come any more. Every user of this computer reaches its ports, and reads in the list of processes
// what a browser was told: only the player's own programs get in, and who has hung up already is none of them. Others are
// sent away at once, so that they take nobody's place.
std::optional<files::File> accept(const files::File& port);
void shut(const files::File& port);                           // wakes whoever waits for it
bool is_own_program(const files::File& line);                 // at its other end

inline constexpr std::size_t largest_head = 8'192;
// What a visitor says until the head has ended, it is too large, two seconds are over, or the connection's own patience is.
std::string read_head(int connection);

// A request that changes nothing. Its texts are those of the head that it was read from.
struct LocalRequest {
    std::string_view target;                                  // begins with one "/"
    std::vector<std::pair<std::string_view, std::string_view>> headers;
    std::size_t count(std::string_view name) const;           // of headers with that name, in any case
    std::string_view header(std::string_view name) const;     // the first of them; empty when there is none
};

// Nothing unless the head is a whole GET request for exactly this port of 127.0.0.1: the names of other hosts can lead
// here too.
std::optional<LocalRequest> read_local_request(std::string_view head, std::uint16_t port);

}
