#pragma once
#include "files/pipe.h"
#include "platform/processes.h"
#include <stop_token>

namespace platform {

// Keeps in a file what a program says, as far as there is room. The program never waits for the file, and whoever else
// holds its streams when it ends is not heard any more.
class OutputLog {
public:
    OutputLog(files::File file, std::uint64_t most);          // bytes
    void connect(Command& command) const;                     // from then on its program speaks to this
    // Until the program has ended, or stays although it was told to stop.
    void follow(const Process& program, const std::stop_token& stop);

private:
    std::size_t pass_on();
    files::File file;
    files::Pipe pipe;
    std::uint64_t room;
};

}
