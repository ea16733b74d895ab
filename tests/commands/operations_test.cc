/*
 * Covers the operations that pages call under names beginning with "plugin:". Operations on paths
 * are called straight from their rows, as they work on texts alone. Those on windows, monitors and
 * events go through a whole launcher with a headless shell, because their answers depend on its
 * state. Another test compares the table with the list of granted operations.
 */
#include "commands/operations.h"
#include "base/version.h"
#include "shell/access.h"
#include "support/launcher.h"
#include <doctest/doctest.h>

using namespace commands;

namespace {

// The states stay empty, which is enough for operations that need only their arguments.
std::string ask(std::string_view operation, std::string_view arguments) {
    States states;
    Window caller{"main"};
    Invocation call{states, caller, arguments};
    for (auto& row : shell_operations) {
        if (row.name != operation) continue;
        auto answer = row.answer(row, call);
        return answer ? answer->content : "! " + answer.error().text;
    }
    // Matches none of the expected answers, so a renamed or missing row fails its case.
    return "no such row";
}

}

TEST_CASE("every row is an operation that some window may call") {
    for (auto& row : shell_operations) {
        CAPTURE(row.name);
        // This looks one way only: a row that is not granted fails, but a granted name without a
        // row goes unnoticed.
        CHECK(shell::granted_operations().contains(row.name));
    }
}

TEST_CASE("paths are worked out as texts") {
    // Joining "/a/", "b/../c" and "./d/" gives "/a/c/d": the two dots take b away, and the single
    // dot and the last slash vanish. A later part that is absolute, like "/b", discards what stood
    // before it. An extension is what follows the last dot, so "b.tar.gz" has "gz", and having
    // none is an error and not an empty text.
    struct { const char* operation; const char* arguments; const char* answer; } cases[] = {
        {"plugin:path|join", R"({"paths":["/a/","b/../c","./d/"]})", R"("/a/c/d")"},
        {"plugin:path|join", R"({"paths":["a","/b"]})", R"("/b")"},
        {"plugin:path|normalize", R"({"path":"/a//b/./../"})", R"("/a")"},
        {"plugin:path|normalize", R"({"path":"/"})", R"("/")"},
        {"plugin:path|dirname", R"({"path":"/a/b/"})", R"("/a")"},
        {"plugin:path|basename", R"({"path":"/a/b.zip","ext":".zip"})", R"("b")"},
        {"plugin:path|extname", R"({"path":"/a/b.tar.gz"})", R"("gz")"},
        {"plugin:path|extname", R"({"path":"/a/b"})", "! path does not have an extension"},
        {"plugin:path|is_absolute", R"({"path":"a"})", "false"},
    };
    for (auto& [operation, arguments, answer] : cases) {
        CAPTURE(arguments);
        CHECK(ask(operation, arguments) == answer);
    }
}

TEST_CASE("pages ask about windows and monitors, and move their own window") {
    TemporaryFolder home;
    Launcher launcher(home);
    // The shell has to be told of its monitor before the questions below. The work area is 40
    // pixels lower than the screen, so the two cannot be mistaken for each other.
    launcher.say(R"({"monitors":[{"x":0,"y":0,"width":1920,"height":1080,"work":[0,0,1920,1040],"scale":1.5,"primary":true}]})");
    // The same monitor as pages see it: the four numbers of the work area become a position and a
    // size, and the name is null as none was given.
    const std::string screen = R"({"name":null,"size":{"width":1920,"height":1080},"position":{"x":0,"y":0},)"
                               R"("workArea":{"position":{"x":0,"y":0},"size":{"width":1920,"height":1040}},"scaleFactor":1.5})";
    // The rows share one launcher and run in this order. The first toggle maximizes the window and
    // the second undoes it, so moving a row can change later answers. Without a label the calling
    // window is meant. The screen covers x from 0 to 1919, so the point at 1920 lies on no
    // monitor.
    struct { const char* operation; const char* arguments; std::string answer; } cases[] = {
        {"app|name", "{}", R"("Tolvu Rarozuv")"},
        {"app|version", "{}", '"' + std::string(program_version) + '"'},
        {"app|bundle_type", "{}", "null"},
        {"window|get_all_windows", "{}", R"(["main"])"},
        {"window|outer_size", "{}", R"({"width":1280,"height":840})"},
        {"window|is_decorated", "{}", "false"},
        {"window|is_resizable", R"({"label":"main"})", "true"},
        {"window|title", R"({"label":"friends-chat"})", "! window not found"},
        {"window|title", R"({"label":5})", "! invalid args `label` for command `plugin:window|title`: invalid type: integer `5`, expected a string"},
        {"window|scale_factor", "{}", "1.5"},
        {"window|current_monitor", "{}", screen},
        {"window|available_monitors", "{}", "[" + screen + "]"},
        {"window|monitor_from_point", R"({"x":1920,"y":0})", "null"},
        {"window|toggle_maximize", "{}", "null"},
        {"window|is_maximized", "{}", "true"},
        {"window|internal_toggle_maximize", "{}", "null"},
        {"window|is_maximized", "{}", "false"},
        {"window|minimize", "{}", "null"},
        {"window|is_minimized", "{}", "true"},
        {"webview|get_all_webviews", "{}", R"([{"windowLabel":"main","label":"main"}])"},
        {"event|emit_to", R"({"target":{"kind":"AnyLabel","label":"main"},"event":"a","payload":{"b":[1]}})", "null"},
    };
    for (auto& [operation, arguments, answer] : cases) {
        CAPTURE(operation);
        CHECK(launcher.ask(std::string("plugin:") + operation, arguments) == answer);
    }
    // The last row sent this event to main, and its payload must arrive unchanged.
    CHECK(launcher.event("a") == R"({"b":[1]})");
}
