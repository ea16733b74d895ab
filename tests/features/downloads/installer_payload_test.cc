/*
 * Packs small Inno Setup and NSIS programs, has extract_installer_payload unpack them, and
 * compares the outcome as one line of text. That line is the executable and the files it came
 * with, or "! " and the refusal. Each run goes through Installer::extract, which also checks size
 * and digest of what lies on disk, so the cases need only state names. Unpacking needs innoextract
 * and 7zip in PATH, and the last case takes that PATH away for a moment.
 */
#include "downloads/installer_payload.h"
#include "base/digest.h"
#include "support/folder.h"
#include "support/installers.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;
using enum catalogue::InstallerPayload;

namespace {

struct Installer : TemporaryFolder {
    Path staging = path / "staging";

    // The program and all files, or the refusal.
    std::string extract(catalogue::InstallerPayload kind, const std::string& setup,
                        const archive::Progress& progress = {}) const {
        write_text(path / "setup.exe", setup);
        // The folder must be gone before each run, because an existing one is refused with "File
        // exists". This also lets one Installer serve many runs in a case.
        std::filesystem::remove_all(staging);
        const auto staged =
            extract_installer_payload(kind, path / "setup.exe", staging, "Game.exe", "v0.9.3", progress);
        if (!staged) return "! " + staged.error().text;
        // For a program at staging/Game.exe the text begins "Game.exe:". The files follow in the
        // order in which they were returned, so the expected texts depend on that order too.
        std::string told = staged->executable.lexically_relative(staging).native() + ":";
        for (auto& file : staged->files) {
            CHECK(sha256_hex(text_in(staging / file.path)) == file.sha256);
            CHECK(text_in(staging / file.path).size() == file.bytes);
            told += " " + file.path;
        }
        const auto all = std::filesystem::recursive_directory_iterator(staging);
        // The loop above finds files that are listed but missing. This count finds the opposite, a
        // file left on disk that nobody listed.
        CHECK(std::ranges::count_if(all, [](auto& entry) { return entry.is_regular_file(); }) ==
              std::ptrdiff_t(staged->files.size()));
        return told;
    }
};

// 17 is EEXIST on Linux. The same text is expected for a staging folder that is already there and
// for two packed names that clash.
const std::string exists = "! File exists (os error 17)";

}

TEST_CASE("of an Inno Setup program the game's own files are taken") {
    const Installer installer;
    // The same program is read in two ways. As inno only {app} counts, and {tmp}\app must not be
    // mistaken for it. As xerengeinno only {tmp}\xerenge counts, and its prefix is dropped from
    // the names.
    const InnoSetup setup{{{"{app}\\Game.exe", "1"}, {"{app}\\Bin\\data", "2"}, {"{tmp}\\app\\helper", "3"},
                           {"{tmp}\\xerenge\\game.exe", "4"}, {"{tmp}\\xerenge\\levels\\1", "5"}}};
    CHECK(installer.extract(inno, setup.make()) == "Game.exe: Bin/data Game.exe");
    CHECK(installer.extract(xerengeinno, setup.make()) == "game.exe: game.exe levels/1");
    // Here Game.exe is a folder with a file x in it, so no file can be the launcher.
    CHECK(installer.extract(inno, InnoSetup{{{"{app}\\Game.exe\\x", "1"}}}.make()) ==
          "! Reviewed game launcher missing from installer.");
}

TEST_CASE("an Inno Setup program that cannot be read whole and for certain is refused") {
    const Installer installer;
    const std::vector<InnoFile> game = {{"{app}\\Game.exe", "1"}};
    CHECK(installer.extract(inno, "MZ") == "! File is not an Inno installer");
    for (const char* languages : {"", "en de"})
        CHECK(installer.extract(inno, InnoSetup{{{"{app}\\Game.exe", "1", languages}}, true}.make()) ==
              "! Encrypted installers are not supported for extraction");
    CHECK(installer.extract(inno, InnoSetup{.files = game, .in_slices = true}.make()) ==
          "! this installer keeps its data in slices beside it, and slice 0 was not supplied");
    // A Linux folder could hold both spellings, but on Windows they are one file, so the second
    // must not be written beside or over the first.
    CHECK(installer.extract(inno, InnoSetup{{game[0], {"{app}\\GAME.EXE", "2"}}}.make()) == exists);
    // CON is a reserved device name on Windows, in any case and in any folder.
    CHECK(installer.extract(inno, InnoSetup{{game[0], {"{app}\\con", "2"}}}.make()) ==
          "! Archive contains an unsafe Windows path.");
    // Only the last byte changes and the length stays, so the damage cannot be noticed by size.
    std::string damaged = InnoSetup{game}.make();
    damaged.back() = '2';
    CHECK(installer.extract(inno, damaged) == "! The installer could not be unpacked.");
    CHECK(installer.extract(inno, InnoSetup{.files = game, .version = "6.3.0"}.make()) ==
          "! This installer is newer than the installed innoextract reads.");

    // Called directly, since extract() would remove the folder first. setup.exe is still the 6.3.0
    // program of the last run, so getting this refusal and not the one about a newer installer
    // shows that the folder is looked at first.
    std::filesystem::create_directories(installer.staging);
    const auto staged = extract_installer_payload(inno, installer / "setup.exe", installer.staging, "Game.exe", "");
    CHECK("! " + staged.error().text == exists);
}

TEST_CASE("of an NSIS program the update's files are taken, and it gets its version") {
    const Installer installer;
    const std::string update = ".update-staging";
    // "top" lies outside the update folder and "c" in one whose name differs in case, so neither
    // is taken. Data and data become one folder with the first spelling, and version.json is added
    // to what was packed.
    CHECK(installer.extract(gt4nsis, make_nsis({{update, "Game.exe", "1"}, {"", "top", "2"}, {update + "\\Data", "a", "3"},
                                                {update + "\\data", "b", "4"}, {".Update-Staging", "c", "5"}})) ==
          "Game.exe: Data/a Game.exe Data/b version.json");
    // The version is the tag "v0.9.3" that extract() passes, without its v.
    CHECK(text_in(installer.staging / "version.json") ==
          R"({"gt4gs":null,"gt4raradu":"0.9.3","schema":1,"settings_schema":1})");
    // The packed names must clash neither with each other nor with the version.json that is
    // written afterwards, whatever their case.
    for (auto same : {"game.exe", "Game.exe", "version.json", "Version.json"})
        CHECK(installer.extract(gt4nsis, make_nsis({{update, "Game.exe", "1"}, {update, same, "2"}})) == exists);
    CHECK(installer.extract(gt4nsis, make_nsis({{update, "Game.exe", "1"}, {update + "\\..", "Game.exe", "2"}})) ==
          "! Archive contains an unsafe Windows path.");
    CHECK(installer.extract(gt4nsis, make_nsis({{"", "Game.exe", "1"}})) ==
          "! Reviewed game launcher missing from installer.");
    CHECK(installer.extract(gt4nsis, "MZ") == "! no usable NSIS signature found in the PE overlay");
}

TEST_CASE("an installer has a limit, can be stopped, and names the package that it needs") {
    const Installer installer;
    // 2047 packed files still pass, and with version.json 2048 lie on disk. One more packed file
    // is refused.
    std::vector<NsisFile> many = {{".update-staging", "Game.exe", "1"}};
    while (many.size() < 2047) many.push_back({".update-staging", fmt::format("{}", many.size()), ""});
    CHECK(installer.extract(gt4nsis, make_nsis(many)).starts_with("Game.exe: "));
    many.push_back({".update-staging", "one more", ""});
    CHECK(installer.extract(gt4nsis, make_nsis(many)) == "! Installer has too many files.");

    const InnoSetup game{{{"{app}\\Game.exe", "1"}}};
    // An error from the progress callback ends the unpacking and is handed on with its own text.
    CHECK(installer.extract(inno, game.make(), [](auto, auto) { return fail("Paused."); }) == "! Paused.");
    // The value is copied, because the pointer from getenv need not outlive the setenv below.
    const std::string path = std::getenv("PATH");
    setenv("PATH", installer.path.c_str(), 1);
    CHECK(installer.extract(inno, game.make()) == "! Install the package innoextract to unpack this installer.");
    CHECK(installer.extract(gt4nsis, make_nsis({})) == "! Install the package 7zip to unpack this installer.");
    // PATH belongs to the whole process, so later cases would miss their tools without this. A
    // failed CHECK does not end the case, so this line is still reached.
    setenv("PATH", path.c_str(), 1);
}
