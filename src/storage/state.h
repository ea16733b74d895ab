#pragma once
#include <atomic>
#include <cstdint>
#include <map>
#include <memory>
#include <set>
#include <string>

namespace storage {

// A move of a game to another library folder, while it runs. The mover and whoever asks about it share this.
struct Move {
    std::atomic<std::uint64_t> copied = 0, total = 0;         // bytes; the total is 0 until everything was looked at
    std::atomic<bool> cancelled = false;
    std::atomic<bool> finishing = false;                      // too late to cancel
};

// What the library lock guards of the library's folders and of the work on them.
struct State {
    std::set<std::string, std::less<>> operations;            // games that are being backed up or restored
    std::map<std::string, std::shared_ptr<Move>, std::less<>> moves;
};

}
