#pragma once
#include <cstdint>
#include <string>

namespace platform {

// The title of another program's window, which that program writes too: ours is put back whenever it changed.
class WindowTitle {
public:
    explicit WindowTitle(std::uint32_t pid);                  // the program's; without a screen nothing ever happens
    WindowTitle(const WindowTitle&) = delete;
    ~WindowTitle();

    void set(std::string title);
    // Looks for the window, or whether our title still stands. Wanted whenever `descriptor` can be read, and now and
    // then while the window is awaited.
    void watch();
    int descriptor() const;                                   // -1 without a screen
    bool awaits_window() const;

private:
    void* screen = nullptr;                                   // its `Display`
    unsigned long window = 0;
    const std::uint32_t pid;
    std::string title;
};

}
