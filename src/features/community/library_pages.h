#pragma once
#include "base/guarded.h"
#include "community/library_target.h"
#include "shell/shell.h"
#include <atomic>

namespace community {

// The way to a page of the main window from everywhere else: the wanted page waits here until the window asks for it.
class LibraryPages {
public:
    LibraryPages(shell::Shell& shell, std::optional<LibraryTarget> first) : shell(shell), wanted(Rank::leaf, "Library busy.", std::move(first)) {}

    // Brings the main window forward, made anew when it is gone, and tells it to look for its page. Without a target it
    // keeps the one that waits already.
    Result<> open(std::optional<LibraryTarget> target = {});
    Result<std::optional<LibraryTarget>> take();

private:
    shell::Shell& shell;
    Guarded<std::optional<LibraryTarget>> wanted;
    std::atomic<bool> is_opening = false;
};

}
