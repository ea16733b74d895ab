#pragma once
#include "base/workers.h"
#include "files/pipe.h"
#include "platform/processes.h"

namespace platform {

// Keeps in a file what a program says, as far as there is room. The program never waits for the file, and whoever else
// holds its streams when it ends is not heard any more.
class OutputLog {
public:
    OutputLog(files::File file, std::uint64_t most);          // bytes
    void connect(Command& command) const;                     // from then on its program speaks to this
    // To its end. False when the system refuses that.
    bool follow(const Process& program);
    bool is_complete() const { return !writer.running(); }

private:
    std::size_t pass_on();
    files::File file;
    files::Pipe pipe;
    std::uint64_t room;
    Worker writer;
};

}
