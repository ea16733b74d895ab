#pragma once
#include "base/workers.h"
#include "files/files.h"
#include "shell/shell.h"
#include <mutex>

namespace windows {

// Where the player left a window, from one opening to the next and from one start to the next. It is told of every move
// and writes when the window closes, and at the end of the program. A file that cannot be used is none.
class KeptPlace {
public:
    explicit KeptPlace(files::Path file);
    ~KeptPlace() { writer.reset(), write(); }

    // For a window that is still hidden; it stays in the middle where its last place does not fit the monitors now.
    void restore(shell::Shell& shell, const std::string& window);

    // On the window thread, from `shell::Listener`.
    void moved(const shell::WindowState& window);
    void closed();

private:
    void write();

    const files::Path file;
    std::mutex mutex;
    std::optional<shell::Rectangle> place;
    std::optional<shell::Rectangle> written;                  // of the writer alone
    std::optional<Workers> writer{1};
};

}
