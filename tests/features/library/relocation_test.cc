/*
 * Checks how moving installation folders is carried into an entry: into its executables, arguments
 * and working folders, and into the relocated roots through which older names still resolve.
 * `relocate` is tried on real folders reached through a symbolic link, while `move_versions` and
 * `follow_files` work here on names that need not exist. `rebase_relocated_path` and
 * `rebase_path_arguments` then show where an old name leads once the roots are recorded.
 */
#include "library/relocation.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace library;

TEST_CASE("everything that an entry says of a moved version follows it") {
    TemporaryFolder disk;
    const Path old = disk / "old/openttd/release-1", earlier = disk / "old/openttd/release-0",
               now = disk / "new/openttd/release-9";
    // The folders moved from must exist, as the end of this case shows. The new ones are not
    // created, and the move is accepted all the same.
    std::filesystem::create_directories(old);
    std::filesystem::create_directories(earlier);
    // Gives the same installation a second name, so a path can match by its place on disk although
    // its text differs.
    std::filesystem::create_directory_symlink(disk / "old", disk / "link");
    const Path linked = disk / "link/openttd/release-1";

    Entry entry{.game_id = "openttd", .now = {.executable = old / "openttd.exe"}};
    // The second and third name a path in the moved folder and follow it. `release-12/maps` merely
    // begins with the same letters, `a=` has no leading dash and `-=x` holds no path, so these
    // stay as they are.
    entry.now.arguments = {"--fullscreen",
                           "-data=" + (old / "maps").native(),
                           (linked / "a b").native(),
                           old.native() + "2/maps",
                           "a=" + old.native(),
                           "-=x"};
    entry.now.working_directory = old;
    entry.now.managed = {{.root = old, .executable = old / "openttd.exe"},
                         {{.root = earlier, .executable = earlier / "openttd.exe"}}};
    entry.testing = {{.root = "/elsewhere/testing-1", .executable = "/elsewhere/testing-1/openttd.exe"}};
    entry.other = {
        .executable = old / "setup.exe", .arguments = {old.native()}, .working_directory = "/elsewhere"};
    // An earlier move ended at the folder that moves now.
    entry.relocated_roots = {{"/first", old.native()}};

    // The move is given by the linked name, yet paths written with the real name must follow too.
    REQUIRE(relocate(entry, {{linked, now}, {earlier, now.parent_path() / "release-8"}}));
    CHECK(entry.now.executable == now / "openttd.exe");
    CHECK(entry.now.arguments == std::vector<std::string>{"--fullscreen", "-data=" + (now / "maps").native(),
                                                          (now / "a b").native(), old.native() + "2/maps",
                                                          "a=" + old.native(), "-=x"});
    CHECK(entry.now.working_directory == now);
    CHECK(entry.now.managed->current.root == now);
    CHECK(entry.now.managed->current.executable == now / "openttd.exe");
    CHECK(entry.now.managed->previous[0].executable == now.parent_path() / "release-8/openttd.exe");
    CHECK(entry.testing->version.root == "/elsewhere/testing-1");
    CHECK(entry.other->executable == now / "setup.exe");
    CHECK(entry.other->arguments[0] == now.native());
    CHECK(entry.other->working_directory == "/elsewhere");
    // `/first` now leads straight to the newest folder instead of to the one just left. Both names
    // of the moved folder are recorded, the linked and the real one.
    CHECK(entry.relocated_roots ==
          files::RelocatedRoots{{"/first", now.native()},
                                {linked.native(), now.native()},
                                {old.native(), now.native()},
                                {earlier.native(), (now.parent_path() / "release-8").native()}});

    std::filesystem::remove_all(old);
    CHECK(relocate(entry, {{old, now}}).error().text == "The original installation is unavailable.");
}

TEST_CASE("what was named before a move is found in the next version, whose folder bears another number") {
    // The program lies in a folder inside the root that bears the version's number, as unpacked
    // archives often have.
    const auto version = [](const std::string& root, const std::string& folder) {
        return InstalledVersion{.root = root, .executable = root + '/' + folder + "/bin/boats.exe"};
    };
    Entry entry{.game_id = "boats", .now = {.managed = ManagedInstallation{version("/old/release-1", "boats-1"), {}}}};
    // The move comes first, so that the step to the next version starts from the new root and
    // extends what the move recorded.
    move_versions(entry, {{"/old/release-1", "/new/release-1"}});
    follow_files(entry, folders_of_next(entry.now.managed->current, version("/new/release-2", "boats-2")));
    // A name from before the move and one from after it both end in `boats-2`. A path outside the
    // numbered folder changes its root alone.
    for (auto [named, present] : {std::pair("/old/release-1/boats-1/saves", "/new/release-2/boats-2/saves"),
                                  std::pair("/new/release-1/boats-1/saves", "/new/release-2/boats-2/saves"),
                                  std::pair("/old/release-1/saves", "/new/release-2/saves")})
        CHECK(files::rebase_relocated_path(entry.relocated_roots, named) == present);
}

TEST_CASE("what named an earlier version, and means the played one since, does so after a move") {
    const auto version = [](const std::string& root) {
        return InstalledVersion{.root = root, .executable = root + "/bin/boats.exe"};
    };
    Entry entry{.game_id = "boats",
                .now = {.managed = ManagedInstallation{version("/old/release-2"), {version("/old/release-1")}}},
                .relocated_roots = {{"/old/release-1", "/old/release-2"}}};     // as earlier launchers wrote it
    // Release 1 moves to `/new/release-1`, but its old name already stood for release 2. That
    // older meaning must win, so it ends at `/new/release-2`.
    move_versions(entry, {{"/old/release-1", "/new/release-1"}, {"/old/release-2", "/new/release-2"}});
    CHECK(files::rebase_relocated_path(entry.relocated_roots, "/old/release-1/bin/boats.exe") ==
          "/new/release-2/bin/boats.exe");
}

TEST_CASE("path arguments follow a game that was moved") {
    const files::RelocatedRoots roots = {{"/games/old", "/games/new"}};
    // A path counts when it is the whole argument or follows the first `=` of an option with a
    // dash; in `-a=b=/games/old` the value starts with `b=`, so it stays. Paths with `..` stay as
    // well. Drive Z, in either case, and a path without a drive stand for the Unix root, and their
    // slashes keep their direction; drive C does not match.
    for (auto& [argument, moved] : {std::pair("-data=/games/old/saves", "-data=/games/new/saves"),
                                    {"/games/old/game.cfg", "/games/new/game.cfg"}, {"--flag", "--flag"},
                                    {"-a=b=/games/old", "-a=b=/games/old"}, {"/games/old/../x", "/games/old/../x"},
                                    {"data=/games/old", "data=/games/old"}, {"-x=/games/old", "-x=/games/new"},
                                    {R"(-data=Z:\games\old\saves)", R"(-data=Z:\games\new\saves)"},
                                    {"z:/games/old", "z:/games/new"}, {R"(\games\old\x)", R"(\games\new\x)"},
                                    {R"(C:\games\old)", R"(C:\games\old)"}})
        CHECK(rebase_path_arguments({argument}, roots) == std::vector<std::string>{moved});
}
