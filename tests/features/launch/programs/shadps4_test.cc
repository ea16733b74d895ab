/*
 * Checks how an installed shadPS4 is entered in its launcher's files: versions.json lists it,
 * qt_ui.ini selects it, and tolvu-managed-engine.json remembers the paths that were selected for
 * the player. That journal lets a later start tell its own selection, which it may replace, from
 * the player's, which it must keep. The tests plant or damage these files, call prepare() and
 * compare the texts. The last one kills an update at successive steps and expects the next start
 * to complete it.
 */
#include "launch/programs/shadps4.h"
#include "base/digest.h"
#include "catalogue/recipes.h"
#include "support/killed.h"
#include "support/program.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace launch;
using catalogue::shadps4_core;

namespace {

// The launcher's folder is left out of the constructor, so tests that plant files must create it
// first, and the others show that preparing makes it.
struct ShadPs4 : TemporaryFolder {
    Path profile = path / "profile", files = profile / "launcher";

    ShadPs4() { std::filesystem::create_directory(profile); }
    // The core's content is its version, so two versions have different digests. The digest is
    // read back from disk and matches until a test rewrites the file.
    library::InstalledVersion install(const std::string& version) const {
        const Path core = write_program(path / version / shadps4_core, version);
        return {.root = path / version, .version = version,
                .files = {{std::string(shadps4_core), sha256_hex(text_in(core)), 0}}};
    }
    std::string engine(std::string_view version) const { return path / version / shadps4_core; }
    std::string prepare(const library::InstalledVersion& installed, const platform::Runner& runner = {{"runner"}}) const {
        const auto prepared = prepare_shadps4_profile(profile, installed, runner);
        return prepared ? "" : prepared.error().text;
    }
    std::string settings() const { return text_in(files / "qt_ui.ini"); }
    std::string versions() const { return text_in(files / "versions.json"); }
};

std::string chosen(std::string_view engine) { return fmt::format("versionSelected=\"{}\"\n", engine); }

}

TEST_CASE("the installed shadPS4 is entered in its launcher and chosen there") {
    const ShadPs4 emulator;
    CHECK(emulator.prepare(emulator.install("v1")) == "");
    CHECK(std::filesystem::is_directory(emulator.profile / "user"));
    CHECK(emulator.settings() == "[version_manager]\n" + chosen(emulator.engine("v1")));
    CHECK(emulator.versions() == fmt::format(R"([
  {{
    "codename": "v1",
    "date": "Tolvu managed",
    "name": "Tolvu managed shadPS4",
    "path": "{}",
    "type": 2
  }}
])", emulator.engine("v1")));
    CHECK(text_in(emulator.files / "tolvu-managed-engine.json") ==
          fmt::format("{{\n  \"version\": 1,\n  \"paths\": [\n    \"{}\"\n  ]\n}}", emulator.engine("v1")));

    // Under Wine the Unix root is drive Z:, so the path needs that prefix for a Windows launcher
    // to find it. The managed entry is replaced rather than added to, which is why v1 disappears.
    CHECK(emulator.prepare(emulator.install("v2"), {{"wine"}}) == "");
    CHECK(emulator.settings() == "[version_manager]\n" + chosen("Z:" + emulator.engine("v2")));
    CHECK_FALSE(emulator.versions().contains("v1"));
}

TEST_CASE("what the player has in shadPS4's launcher stays") {
    const ShadPs4 emulator;
    std::filesystem::create_directory(emulator.files);
    // Unknown keys must survive the rewriting with their values as they are: 1.0 does not become
    // 1, and null is kept.
    write_text(emulator.files / "versions.json", R"([{"type": 0, "name": "Mine", "extra": [1.0, null]}])");
    // The key is matched by case, so "versionselected" is someone else's line and stays beside the
    // new one. Line ends come out as plain newlines.
    write_text(emulator.files / "qt_ui.ini", "[version_manager]\r\nversionselected=x\r\n\r\n[gui]\r\nsize = 1\r\n");
    CHECK(emulator.prepare(emulator.install("v1")) == "");
    CHECK(emulator.settings() ==
          "[version_manager]\nversionselected=x\n\n" + chosen(emulator.engine("v1")) + "[gui]\nsize = 1\n");
    CHECK(emulator.versions().contains("    \"extra\": [\n      1.0,\n      null\n    ],\n    \"name\": \"Mine\""));

    // The same key under [other] does not count. The one under [version_manager] names an engine
    // that is not in the journal, so it is the player's choice and the file stays byte for byte
    // the same.
    const std::string own =
        "[other]\nversionSelected=a\n[version_manager]\nversionSelected = \"C:\\\\own\\\\shadPS4.exe\"";
    write_text(emulator.files / "qt_ui.ini", own);
    CHECK(emulator.prepare(emulator.install("v2")) == "");
    CHECK(emulator.settings() == own);
    // The managed entry still moves to v2 in the list; it is merely not selected.
    CHECK(emulator.versions().contains(emulator.engine("v2")));

    // The launcher may write our choice in its own way.
    write_text(emulator.files / "qt_ui.ini",
               fmt::format("[version_manager]\nversionSelected=\"//?/{}\"", emulator.engine("v1")));
    // v1 is in the journal from the first preparation. It must be recognised behind the "//?/"
    // prefix, or the update would take it for the player's choice and leave the old engine
    // selected.
    CHECK(emulator.prepare(emulator.install("v2")) == "");
    CHECK(emulator.settings() == "[version_manager]\n" + chosen(emulator.engine("v2")));
}

TEST_CASE("files that shadPS4's launcher could not have written are left for the player to repair") {
    const ShadPs4 emulator;
    const auto installed = emulator.install("v1");
    std::filesystem::create_directory(emulator.files);
    // Plants one bad file, checks that the refusal left its content alone, and removes it so that
    // the next case starts without it.
    const auto refusal = [&](const char* file, std::string_view content) {
        write_text(emulator.files / file, content);
        const std::string said = emulator.prepare(installed);
        CHECK(text_in(emulator.files / file) == content);
        std::filesystem::remove(emulator.files / file);
        return said;
    };
    // Gives a list of empty entries, at least one: versions(3) is [{},{},{}]. The extra text is
    // appended as it stands, so it must bring its own comma.
    const auto versions = [](int number, const std::string& more = "") {
        std::string list = "[{}";
        for (int i = 1; i < number; ++i) list += ",{}";
        return list + more + "]";
    };
    const std::string reserved = R"(,{"name": "Tolvu managed shadPS4"})", journal = R"({"version": 1, "paths": ["a"]})",
                      odd_list = "Unexpected shadPS4 version list.",
                      taken = "The reserved Tolvu engine entry is occupied. Rename it in shadPS4 before using the "
                              "managed entry.",
                      odd_file = "A shadPS4 profile file is linked, occupied or exceeds its limit. Keep a copy before "
                                 "repairing it.";
    CHECK(refusal("versions.json", " ") == "Keep a copy of the invalid shadPS4 version list before repairing it.");
    CHECK(refusal("versions.json", "[1]") == odd_list);
    CHECK(refusal("versions.json", versions(201)) == odd_list);
    // Without a journal, an entry with the reserved name can only be taken for the player's, so it
    // is not overwritten.
    CHECK(refusal("versions.json", versions(1, reserved)) == taken);
    CHECK(refusal("qt_ui.ini", "\xff") == "The shadPS4 profile is not valid UTF-8.");
    CHECK(refusal("qt_ui.ini", std::string(524'289, 'x')) == odd_file);
    CHECK(refusal("qt_ui.ini", std::string(524'288, 'x')) == odd_file);                        // no room for the choice
    // Two selections are refused even though they agree, as it would be unclear which line to
    // replace.
    CHECK(refusal("qt_ui.ini", "[version_manager]\nversionSelected=a\n[version_manager]\nversionSelected=a") ==
          "Duplicate shadPS4 engine selections require manual review.");
    CHECK(refusal("tolvu-managed-engine.json", R"({"version": 1})") == "Invalid managed shadPS4 selection journal.");
    CHECK(refusal("tolvu-managed-engine.json", R"({"version": 2, "paths": []})") ==
          "Unexpected managed shadPS4 selection journal.");
    // Each refusal removed just the file it had planted. An empty folder therefore shows that
    // preparing wrote none of the others before it gave up.
    CHECK(std::filesystem::is_empty(emulator.files));

    write_text(emulator.files / "tolvu-managed-engine.json", journal);
    CHECK(refusal("versions.json", versions(1, reserved + reserved)) == taken);
    // The first round adds the managed entry, so the second one reads 201 entries. That number was
    // refused above, when all of them were the player's.
    write_text(emulator.files / "versions.json", versions(200));
    for (int play = 0; play < 2; ++play) CHECK(emulator.prepare(installed) == "");             // ours does not count
}

TEST_CASE("a shadPS4 that changed since it was installed is not started") {
    const ShadPs4 emulator;
    const auto installed = emulator.install("v1");
    const std::string changed = "The managed shadPS4 core has changed. Verify and repair it before Play.";
    auto unrecorded = installed;
    unrecorded.files.clear();
    CHECK(emulator.prepare(unrecorded) == "Managed shadPS4 core is absent from the installation record.");
    // The record still has the digest of "v1", so the rewritten core no longer matches it.
    write_program(emulator.engine("v1"), "v2");
    CHECK(emulator.prepare(installed) == changed);
    std::filesystem::rename(emulator.engine("v1"), emulator / "elsewhere");
    std::filesystem::create_symlink(emulator / "elsewhere", emulator.engine("v1"));
    CHECK(emulator.prepare(installed) == changed);
    // The core is checked before anything is written, so not even the user folder was made.
    CHECK(std::filesystem::is_empty(emulator.profile));
}

TEST_CASE("an update of shadPS4 is chosen by the next start when the first one was killed") {
    // Kills the update at step 1, 2 and so on, with a new profile for each, until a step number
    // lies beyond the last step and the update runs through.
    for (int step = 1;; ++step) {
        const ShadPs4 emulator;
        for (int version = 1; version <= 8; ++version)        // all that are remembered
            CHECK(emulator.prepare(emulator.install(std::to_string(version))) == "");
        // The selection is now the version that was entered first, which simple ageing would drop
        // to make room for "9". Were it forgotten before the settings changed, a kill in between
        // would make it look like the player's own choice, and "9" would not be selected.
        CHECK(emulator.prepare(emulator.install("1")) == ""); // and back to the first
        const auto update = emulator.install("9");
        const bool was_killed = killed_at(step, [&] { (void)emulator.prepare(update); });
        CHECK(emulator.prepare(update) == "");
        CHECK(emulator.settings() == "[version_manager]\n" + chosen(emulator.engine("9")));
        CHECK(emulator.versions().contains(emulator.engine("9")));
        for (auto& file : std::filesystem::directory_iterator(emulator.files))
            CHECK(file.path().extension() != ".tolvu-pending");
        if (!was_killed) break;
    }
}
