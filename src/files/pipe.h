#pragma once
#include "files/files.h"

namespace files {

// What is written to `to` is read from `from`. A program that we start has neither end unless it is given one.
struct Pipe { File from, to; };
std::expected<Pipe, Failure> make_pipe();

}
