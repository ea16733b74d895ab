/*
 * Checks how a downloaded program takes the place of the installed one. A candidate is first run
 * and has to report the expected version; after that a second call switches to it. Small shell
 * scripts stand for launchers, and the folder's file count shows whether a rejected or interrupted
 * candidate has been cleared away.
 */
#include "self_update/activation.h"
#include "base/version.h"
#include "support/folder.h"
#include "support/killed.h"
#include "support/launcher.h"
#include <doctest/doctest.h>
#include <sys/stat.h>

namespace {

std::string program_of(std::string_view version) { return "#!/bin/sh\necho " + std::string(version) + "\n"; }

// A program that runs, in a folder of its own.
struct Installed : TemporaryFolder {
    files::Path program = path / "tolvu";
    Installed() { write_text(program, program_of("1.0.0")); }
    int files() const { return int(std::distance(std::filesystem::directory_iterator(path), {})); }
};

}

TEST_CASE("only a program that starts here, as the version that it should be, takes the old one's place") {
    const Installed here;
    const auto replace = [&](std::string_view package) {
        return self_update::try_next_program(here.program, package, "1.1.0") &&
               self_update::switch_to_next_program(here.program);
    };
    // In turn: another version, the right answer with exit code 1, the right answer without its
    // line end, the right answer before a death by signal, a bare ELF mark and an empty file.
    for (const std::string& package : {program_of("1.0.9"), program_of("1.1.0; exit 1"), program_of("-n 1.1.0"),
                                       program_of("1.1.0; kill -9 $$"), std::string("\x7f""ELF"), std::string()}) {
        CAPTURE(package);
        CHECK_FALSE(replace(package));
        CHECK(text_in(here.program) == program_of("1.0.0"));
        CHECK(here.files() == 1);
    }
    CHECK(replace(program_of("1.1.0")));
    CHECK(text_in(here.program) == program_of("1.1.0"));
    CHECK(here.files() == 1);
    struct stat now{};
    ::stat(here.program.c_str(), &now);
    CHECK((now.st_mode & 0777) == 0755);
}

TEST_CASE("a program that lacks one function of the system's libraries is refused, though it would only need it later") {
    const Installed here;
    std::string launcher = text_in(Launcher::built());
    CHECK(self_update::try_next_program(here.program, launcher, program_version));
    // The new name is as long as the old, 17 bytes, so nothing else in the binary moves. With lazy
    // binding such a program could start and fail at the first call, so a mere start proves too
    // little.
    launcher.replace(launcher.find("curl_multi_wakeup"), 17, "curl_multi_wakeux");
    CHECK_FALSE(self_update::try_next_program(here.program, launcher, program_version));
    CHECK(here.files() == 1);
}

TEST_CASE("a program is replaced whole or not at all, whenever the launcher is killed") {
    const std::string before = program_of("1.0.0"), after = program_of("1.1.0");
    for (int step = 1, killed = true; killed; ++step) {
        const Installed here;
        killed = killed_at(step, [&] {
            if (self_update::try_next_program(here.program, after, "1.1.0"))
                self_update::switch_to_next_program(here.program);
        });
        CAPTURE(step);
        const std::string stands = text_in(here.program);
        CHECK((stands == before || stands == after));
        // A kill may leave the candidate behind; clearing it has to bring the folder back to one
        // file, whichever step was cut.
        self_update::remove_next_program(here.program);
        CHECK(here.files() == 1);
        if (!killed) CHECK(stands == after);
    }
}
