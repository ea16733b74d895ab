#pragma once
#include "shell/shell.h"

namespace shell {

// A shell without a screen: windows are records, and a script plays the player and the pages. It reads a JSON object a
// line from one descriptor and writes a JSON object a line to the other; see `Line` for what it may say. The end of
// the input is a normal quit, once everything that was asked has its answer.
std::unique_ptr<Shell> headless(int input, int output);

}
