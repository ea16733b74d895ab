#pragma once
#include "support/folder.h"
#include <chrono>
#include <stdexcept>
#include <thread>

// Stands in for the player's runner of Windows programs: notes what it is given, and runs until it is told to end.
class StubRunner {
public:
    explicit StubRunner(const std::filesystem::path& configuration_folder) : script(configuration_folder / "runner") {
        write_text(script, R"(
            { printf '%s\n' "$PWD" "$@"; echo; env; } > "$0.note"; mv "$0.note" "$0.started"
            while [ -e "$0" ] && [ ! -e "$0.end" ]; do sleep 0.01; done
            code=$(cat "$0.end"); rm -f "$0.end"; exit "$code"
        )");
        write_text(configuration_folder / "runner.json", R"({"command":["/bin/sh",")" + script.string() + "\"]}");
    }

    // What the last program got, once it runs: folder, program and arguments, an empty line, and the environment.
    std::string started() {
        wait_for(".started", true);
        std::string text = text_in(file(".started"));
        std::filesystem::remove(file(".started"));
        return text;
    }
    // The program touches nothing any more when this returns.
    void end(std::string_view code = "0") {
        write_text(file(".code"), code);
        std::filesystem::rename(file(".code"), file(".end"));
        wait_for(".end", false);
    }

private:
    std::filesystem::path file(std::string_view ending) const { return std::filesystem::path(script) += ending; }
    void wait_for(std::string_view ending, bool exists) const {
        for (int i = 0; std::filesystem::exists(file(ending)) != exists; ++i) {
            if (i == 15'000) throw std::runtime_error("the program does not start or end");
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }

    std::filesystem::path script;
};
