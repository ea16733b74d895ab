/*
 * Installs sixteen versions of one emulator in a row, writes settings that name opened files after
 * each, and counts which versions still hold the player's files. Evenings carries the state: an
 * update installs a version, copies the content of the one before into it, records it with up to
 * three predecessors, and hands the version that drops out to the clean-up. Settings are written
 * after the update, so the clean-up of one evening meets those of the evening before. The tests
 * differ in what the settings say: lists in many notations, a line that names one old version, or
 * another game each evening.
 */
#include "storage/files_in_use.h"
#include "app/load.h"
#include "storage/locations.h"
#include "storage/state.h"
#include "support/installation.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace storage;

namespace {

// The loops count from 0 up to and including this number. At the end versions 12 to 15 are
// recorded, and the twelve older ones have been through the clean-up.
constexpr int updates = 15;
// The comma and space inside the first name are also the separator in some of the lists below, so
// splitting at separators would cut it in two.
const std::string accented = "My s\xC3\xA4ves, 1", cyrillic = "\xD0\x98";

// A player who updates an emulator again and again, and plays between.
struct Evenings : TemporaryFolder {
    const Path game = path / "games/boats";
    std::string package;                                      // the folder in which it comes, with the version for "{}"
    bool is_portable = false;                                 // or has its settings in its profile
    std::vector<library::InstalledVersion> versions;          // the oldest first

    // The program lies in bin, so two steps up is the version's root, or a folder such as
    // boats-3.0-x inside it when package is set.
    Path home(std::size_t n) const { return versions[n].executable.parent_path().parent_path(); }
    Path home() const { return home(versions.size() - 1); }
    // In the portable case this path changes with each update, and the settings copied from the
    // version before stand there until they are overwritten.
    Path settings() const {
        return (is_portable ? home() / "bin" : path / application_profiles / "boats") / "boats.conf";
    }

    // What the player has comes along. What the library forgets then is cleared.
    void update() {
        // The new version is not in the list yet, so n is the index it will get.
        const int n = int(versions.size());
        const std::string folder = package.empty() ? "" : fmt::format(fmt::runtime(package), n) + "/",
                          program = folder + "bin/boats.exe", level = folder + "data/level.dat";
        // The first number runs from 90 to 105, so release-99 is followed by release-100, and
        // sorting the names as text does not give their age.
        auto next = install(game / fmt::format("release-{}-{}", 90 + n, 1'700'000'000'000 + n), std::to_string(n), n,
                            {program.c_str(), level.c_str()});
        next.executable = next.root / program;
        versions.push_back(next);
        if (n > 0)
            std::filesystem::copy(home(n - 1), home(), std::filesystem::copy_options::recursive |
                                                           std::filesystem::copy_options::skip_existing);
        // Newest first, without the version just added: empty for n = 0, and versions 4, 3 and 2
        // for n = 5.
        const std::vector retained(versions.rbegin() + 1, versions.rbegin() + std::min(n + 1, 4));
        REQUIRE(put_game(*library::load_local_library(path).value(), "boats", {{next, retained}}));
        // Loaded after put_game, so the store knows the new record. From n = 4 on, the version
        // that has just left the record is listed as unfinished; n = 4 gives up version 0.
        Store store{Rank::core, "Library busy.", app::load(path).value()};
        if (n >= 4) REQUIRE(Unfinished::list(store, {{versions[n - 4].root, given_up(versions[n - 4])}}));
        finish_leftovers(store);
    }
    void add(const std::vector<std::string>& files) const {
        for (auto& file : files) write_file(home() / file, file);
    }
    int copies_of(const std::string& file) const {
        int copies = 0;
        for (std::size_t n = 0; n < versions.size(); ++n) copies += std::filesystem::exists(home(n) / file);
        return copies;
    }
};

// A path as a Windows program writes it.
std::string spelled(std::string path, std::string_view slash) {
    // Steps over what it has put in. With one backslash, /a/b becomes Z:\a\b; JSON needs two for
    // each slash.
    for (std::size_t at = 0; (at = path.find('/', at)) != path.npos; at += slash.size()) path.replace(at, 1, slash);
    return "Z:" + path;
}

// Makes little-endian UTF-16 with its byte order mark by putting a zero behind each byte, which is
// right for ASCII text alone.
std::string with_two_bytes(std::string_view text) {
    std::string wide = "\xFF\xFE";
    for (const char letter : text) wide.append({letter, '\0'});
    return wide;
}

}

TEST_CASE("a list of what was opened lately keeps no copy of each version") {
    using Paths = std::vector<std::string>;                   // the newest first
    using Write = std::function<std::string(const Paths&)>;
    // The number counts down from the newest, so three entries are numbered 3, 2, 1. The line is a
    // format string, hence the doubled braces for JSON.
    const auto each = [](const char* line) -> Write {
        return [line](const Paths& paths) {
            std::string text;
            for (std::size_t n = paths.size(); auto& path : paths)
                text += fmt::format(fmt::runtime(line), fmt::arg("n", n--), fmt::arg("path", path),
                                    fmt::arg("windows", spelled(path, "\\")),
                                    fmt::arg("escaped", spelled(path, "\\\\")));
            return text;
        };
    };
    // Start, separator and end are arguments and not part of the format, so braces in them stay
    // single.
    const auto in_one = [](std::string start, std::string separator, std::string end) -> Write {
        return [=](const Paths& paths) { return fmt::format("{}{}{}", start, fmt::join(paths, separator), end); };
    };
    const auto oldest_first = [](const Write& write) -> Write {
        return [write](const Paths& paths) { return write(Paths(paths.rbegin(), paths.rend())); };
    };
    struct List {
        std::string name;
        Write write;
        std::string opened = "roms/a.rom", package = "";
        bool is_portable = false;
    };
    std::vector<List> lists = {
        {"lines", each("{path}\n")},
        {"lines, the oldest first", oldest_first(each("{path}\r\n"))},
        {"numbered", each("recent{n}={windows}\n")},
        {"with a time behind", each("{windows} 17000{n}\n")},
        {"in one line", in_one("[Recent]\nfiles=", ";", "\nsize=3")},
        {"in one line, the oldest first", oldest_first(in_one("files=", ", ", ""))},
        {"addresses", in_one("files=file://", ", file://", "")},
        {"in quotes", in_one("files: ['", "', '", "']")},
        {"JSON", in_one(R"({"recent":[")", R"(",")", R"("]})")},
        {"JSON of a Windows program", each("{{\"path\": \"{escaped}\", \"played\": {n}}},\n")},
        {"XML", each(R"(<game path="{windows}" played="{n}"/>)")},
        {"two bytes for a letter", [=](const Paths& paths) { return with_two_bytes(each("{windows}\r\n")(paths)); }},
        {"escaped letters", [=](const Paths& paths) {
             std::string text = in_one("files=", ", ", "")(paths);
             for (std::size_t at = 0; (at = text.find("\xC3\xA4", at)) != text.npos;) text.replace(at, 2, "\\xe4");
             return text;
         }, accented + "/1.sav"},
        {"in one line, from the program's folder", [=](Paths paths) {
             // Cuts off what stands before the version's folder. Seen from bin, ../../ is the
             // folder that holds all versions.
             for (auto& path : paths) path.replace(0, path.find("release-"), "../../");
             return in_one("files=", ",", "")(paths);
         }},
        {"a database", in_one(std::string("\0\x17", 2), std::string("\0\x03", 2), "\x05")}};
    // Six opened paths, each with and without a package folder whose name changes with the
    // version, give twelve more cases with the settings inside the version. The empty path gives
    // the version's folder with a slash at its end.
    for (auto& opened : Paths{"roms", "roms/", accented + "/1.sav", "bin/boats.exe", "bin", ""})
        for (const char* package : {"", "boats-{}.0-x"})
            lists.push_back({"in one line", in_one("files=", ",", ""), opened, package, true});
    for (auto& [name, write, opened, package, is_portable] : lists) {
        CAPTURE(name);
        CAPTURE(opened);
        CAPTURE(package);
        CAPTURE(is_portable);
        Evenings player{.package = package, .is_portable = is_portable};
        Paths paths;
        for (int n = 0; n <= updates; ++n) {
            player.update();
            // Written once; later versions get these files through the copying in update().
            if (n == 0) player.add({"roms/a.rom", accented + "/1.sav"});
            paths.insert(paths.begin(), player.home() / opened);
            write_file(player.settings(), write(paths));
        }
        // The four recorded versions may hold a copy each, which leaves room for one more among
        // the twelve older ones.
        CHECK(player.copies_of("roms/a.rom") <= 5);
        CHECK(player.copies_of(accented + "/1.sav") <= 5);
    }
}

TEST_CASE("what a game's settings name in an earlier version stays through all updates") {
    // A line that names something in the version of one evening, in settings that list what was opened in each.
    struct Case { std::string line, listed, mine; };
    // The placeholder becomes the folder of version 5, and the last member must survive there.
    // Some lines name a file beside the wanted one, some encode the name (hexadecimal 418 is the
    // letter in cyrillic), and some, such as savestext, name nothing that exists.
    for (auto& [line, listed, mine] : {
             Case{"saves={then}/saves", "roms/a.rom", "saves/1.sav"},
             {"saves={then}/saves/", "saves/1.sav", "saves/1.sav"},
             {"saves={then}/saves", "saves/1.sav", "saves/2/1.sav"},
             {"world={then}/worlds/1/index", "roms/a.rom", "worlds/1/region/1"},
             {"game={then}/roms/b.rom", "roms/a.rom", "roms/b.sav"},
             {"saves={then}/" + accented, "roms/a.rom", accented + "/1.sav"},
             {"saves=file://{then}/My%20s%C3%A4ves,%201", "roms/a.rom", accented + "/1.sav"},
             {"<saves path=\"{then}/&#x418;\"/>", "&#x420;/a.rom", cyrillic + "/1.sav"},
             {"saves={then}/bin/../saves", "roms/a.rom", "saves/1.sav"},
             {"pictures={then}/pictures", "roms/a.rom", "pictures"},
             {"save={then}/saves/1", "saves/2", "saves/1.sav"},
             {"saves={then}/saves # where they are", "roms/a.rom", "saves/1.sav"},
             {"boats.exe --saves {then}/saves --full", "roms/a.rom", "saves/1.sav"},
             {"{then}/savestext", "roms/a.rom", "saves/1.sav"},
             {"{then}text", "roms/a.rom", "saves/1.sav"},
             {"home={then}/bin", "bin/boats.exe", "saves/1.sav"}}) {
        CAPTURE(line);
        Evenings player;
        std::string list, chosen;
        for (int n = 0; n <= updates; ++n) {
            player.update();
            if (n == 0) {
                player.add({"roms/a.rom", "roms/b.rom", "roms/b.sav", "saves/1.sav", "saves/2/1.sav", "worlds/1/index",
                            "worlds/1/region/1", accented + "/1.sav", cyrillic + "/1.sav"});
                // add() writes files, so an empty folder has to be made here.
                std::filesystem::create_directory(player.home() / "pictures");
            }
            if (n == 5) chosen = fmt::format(fmt::runtime(line), fmt::arg("then", player.home().native()));
            list += (player.home() / listed).native() + "\n";
            // The chosen line gets list entries before and behind it, so its place in the file
            // gives no hint.
            write_file(player.settings(), list + chosen + "\n" + list);
        }
        // Version 5 leaves the record at update 9 and version 6 at update 10. Both are in the
        // list, but the extra line names version 5 alone, so that line must make the difference.
        CHECK(std::filesystem::exists(player.home(5) / mine));
        CHECK_FALSE(std::filesystem::exists(player.home(6) / mine));
    }
}

TEST_CASE("each game stays with its saves where it was opened, and the others there go") {
    // Three files that share a beginning. roms/1 also begins roms/10 to roms/15, which are other
    // games.
    const auto files_of = [](int n) {
        const std::string game = fmt::format("roms/{}", n);
        return std::vector{game + ".rom", game + ".state.auto", game + "-01.state"};
    };
    Evenings player;
    std::string list;
    for (int n = 0; n <= updates; ++n) {
        player.update();
        // Earlier games come along by copying: version 3 holds games 0 to 3, while the list names
        // it for game 3 alone.
        player.add(files_of(n));
        list += (player.home() / fmt::format("roms/{}.rom", n)).native() + "\n";
        write_file(player.settings(), list);
    }
    for (int n = 0; n <= updates; ++n)
        for (auto& file : files_of(n)) CHECK(std::filesystem::exists(player.home(n) / file));
    // Version 0, where the game was opened, and the recorded versions 12 to 15 make five.
    CHECK(player.copies_of("roms/0.rom") <= 5);
}
