#pragma once
#include "shell/shell.h"

namespace app {

// The whole life of the process; answers its exit status. The shell is made only when this start opens windows.
int run(const std::vector<std::string>& arguments, const std::function<std::unique_ptr<shell::Shell>()>& make_shell);

}
