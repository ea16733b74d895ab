#pragma once
#include "preferences/document.h"

// How much and when games are played; whoever starts a game tells it here.
namespace preferences {

Result<> record_launch(State& state, const std::string& game, std::uint64_t at);
Result<> add_play_time(State& state, const std::string& game, std::uint64_t seconds, std::uint64_t session_seconds);
Result<> record_play_session(State& state, const std::string& game, const PlaySession& session);

}
