#pragma once
#include "platform/processes.h"
#include <future>
#include <thread>

namespace platform {

// What one game is heard to play, and no other program: 48,000 samples a second, 2 channels, 16 bits, lowest byte first.
// All sounds are added up that come from the program, from what it started and from its session.
class GameSound {
public:
    static bool is_supported();                               // a sound server answers; cheap enough to ask each second
    // Proves that the sound can be had, and waits for that, six seconds at most.
    static Result<GameSound> start(const ProgramId& game);
    GameSound(GameSound&&) = default;
    ~GameSound();                                             // the pipe is closed then

    // Where it goes from now on, once and within five seconds. It begins with what is heard when somebody reads there, and
    // keeps to the clock: a quiet game gives silence. False when it has ended already.
    bool feed(files::File pipe);
    // On its own: the server went away, or nobody read on.
    bool has_ended() const;

private:
    struct Link;
    GameSound() = default;
    std::shared_ptr<Link> link;
    std::jthread thread;
};

}
