#pragma once
#include "base/workers.h"
#include "files/files.h"
#include <functional>

namespace app {

using Arguments = std::vector<std::string>;                   // the command line, without the program's path

// One launcher runs for a data folder: the one that holds the folder's lock file. A later start hands it the command
// line and ends.
class Instance {
public:
    enum class Role : std::uint8_t { first, handed_over };
    Result<Role> claim(const files::Path& data_folder, const Arguments& arguments);
    // Calls `started` with the command line of every later start. The thread is the caller's, so that it ends before
    // whatever `started` needs.
    void listen(Worker& thread, std::function<void(const Arguments&)> started);

private:
    files::File lock, socket;
};

}
