/*
 * Makes a pipe whose first descriptor reads and whose second writes, both closed on exec.
 */
#include "files/pipe.h"
#include <fcntl.h>
#include <unistd.h>

namespace files {

std::expected<Pipe, Failure> make_pipe() {
    int ends[2];
    if (::pipe2(ends, O_CLOEXEC) != 0) return std::unexpected(Failure(errno, std::system_category()));
    return Pipe{File(ends[0]), File(ends[1])};
}

}
