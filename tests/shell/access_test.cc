/*
 * Checks which window may use which operation of the shell, and which links a window may open.
 * Operation and window are judged together, and a refusal carries a text that names what was
 * refused.
 */
#include "shell/access.h"
#include <doctest/doctest.h>

using namespace shell;

TEST_CASE("each window has the shell's operations that it needs") {
    // The same operation appears with different windows, as closing is for "main" but not for
    // "game-pin". "main2" makes sure that a window's name is compared whole and not by its
    // beginning.
    struct { const char* operation; const char* window; bool admitted; } cases[] = {
        {"plugin:window|close", "main", true},
        {"plugin:window|close", "game-pin", false},
        {"plugin:window|start_dragging", "game-pin", true},
        {"plugin:window|maximize", "main", false},
        {"plugin:window|title", "main2", false},
        {"plugin:window|title", "social", false},
        {"plugin:event|listen", "tolvu-tray-menu", true},
        {"plugin:event|emit", "tolvu-tray-menu", false},
        {"plugin:opener|open_url", "game-overlay", false},
        {"plugin:opener|open_path", "main", false},
        {"plugin:dialog|open", "main", false},
        {"plugin:updater|check", "main", false},
    };
    for (auto& [operation, window, admitted] : cases) {
        CAPTURE(operation);
        CAPTURE(window);
        CHECK(admit_operation(operation, window).has_value() == admitted);
    }
    CHECK(admit_operation("plugin:window|show", "main").error() == "Command plugin:window|show not allowed by ACL");
}

TEST_CASE("pages open web links only") {
    CHECK(admit_link("https://example.org/a/b", "main"));
    CHECK(admit_link("http://example.org", "friends-chat"));
    CHECK(admit_link("mailto:a@example.org", "main").error() == "Not allowed to open url mailto:a@example.org");
    // The link itself is fine here: the window is what is refused.
    CHECK_FALSE(admit_link("https://example.org", "game-overlay"));
}
