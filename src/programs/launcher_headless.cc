#include "app/run.h"
#include "catalogue/documents.h"
#include "shell_headless/headless.h"
#include <unistd.h>

// Reads the reference documents from the folder that DOCUMENTS names, if it names one.
int main(int count, char** arguments) {
    if (const char* folder = std::getenv("DOCUMENTS")) catalogue::take_documents_from(folder);
    return app::run({arguments + 1, arguments + count}, [] { return shell::headless(STDIN_FILENO, STDOUT_FILENO); });
}
