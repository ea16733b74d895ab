#pragma once
#include "files/files.h"
#include <chrono>
#include <map>
#include <vector>

namespace platform {

// Makes one steady stream of sounds that come as they like, for a program that reads it from a pipe: for every 10 ms
// that pass 10 ms of sound, silence where none came. A second has 48,000 samples of 16 bits for each of two channels.
class SteadySound {
public:
    using Time = std::chrono::steady_clock::time_point;

    explicit SteadySound(files::File pipe);                   // ours alone: it is made small, and never waits

    // Many may sound at once. What comes before somebody reads is dropped.
    void hear(std::uint32_t source, std::span<const std::int16_t> samples);
    void end(std::uint32_t source);

    // Writes what is due, and answers when to ask again. Nothing once nobody reads on.
    std::optional<Time> write_due(Time now);

private:
    struct Voice {
        std::vector<std::int16_t> waiting;
        std::size_t least_waiting = 0;                        // since the last look at the delay
        bool has_ended = false;
    };
    bool takes_more() const;
    bool write_next();
    void drop_delay();

    files::File pipe;
    std::map<std::uint32_t, Voice> voices;
    std::optional<Time> due;                                  // once the clock runs
    std::optional<Time> refused_since;                        // by the reader, who is behind
    Time next_look;
};

}
