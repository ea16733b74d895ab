#include "app/run.h"
#include "shell_headless/headless.h"
#include <unistd.h>

int main(int count, char** arguments) {
    return app::run({arguments + 1, arguments + count}, [] { return shell::headless(STDIN_FILENO, STDOUT_FILENO); });
}
