#pragma once
#include "platform/processes.h"
#include <thread>

namespace platform {

// What one game is heard to play, and no other program: 48,000 samples a second for each of 2 channels, of 16 bits.
// All sounds are added up that come from the program, from what it started and from its session.
class GameSound {
public:
    static bool is_supported();                               // a sound server answers, within a millisecond as a rule
    // Proves that the sound can be had, and waits for that, six seconds at most.
    static Result<GameSound> start(const ProgramId& game);

    // Where it goes from now on; once, and soon. It begins with what is heard when somebody reads there, and keeps to
    // the clock: a quiet game gives silence. The pipe is closed when the sound ends, with this value at the latest.
    // False when the server went away meanwhile.
    bool feed(files::File pipe);
    // On its own: the server went away, or nobody read on.
    bool has_ended() const;

private:
    class Listener;
    explicit GameSound(std::shared_ptr<Listener> listener) : listener(std::move(listener)) {}
    std::shared_ptr<Listener> listener;
    std::jthread thread;
};

}
