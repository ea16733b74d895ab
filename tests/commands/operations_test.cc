#include "commands/operations.h"
#include "shell/access.h"
#include <doctest/doctest.h>

using namespace commands;

namespace {

std::string ask(std::string_view operation, std::string_view arguments) {
    States states;
    Window caller{"main"};
    Invocation call{states, caller, arguments};
    for (auto& row : shell_operations) {
        if (row.name != operation) continue;
        auto answer = row.answer(row, call);
        return answer ? answer->content : "! " + answer.error().text;
    }
    return "no such row";
}

}

TEST_CASE("every row is an operation that some window may call") {
    for (auto& row : shell_operations) {
        CAPTURE(row.name);
        CHECK(shell::granted_operations().contains(row.name));
    }
}

TEST_CASE("paths are worked out as texts") {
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
