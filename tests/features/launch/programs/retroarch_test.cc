/*
 * Builds a small RetroArch package and checks the profile that prepare_retroarch_profile makes
 * from it. Resources are copied from the package, and a configuration is written whose folders lie
 * inside the profile; a profile that already has a configuration of acceptable size is taken as it
 * is. The tests go through prepare(), which gives the configuration's relative path or the error
 * text. The last one rebuilds the disk as a kill would have left it and continues with a second
 * store.
 */
#include "launch/programs/retroarch.h"
#include "base/digest.h"
#include "storage/unfinished.h"
#include "support/profile.h"
#include <algorithm>
#include <doctest/doctest.h>

using namespace launch;

namespace {

struct RetroArch {
    Profile player;
    // The asset's number returns in the name of the staging folder, .tolvu-initial-resources-7,
    // which a later test creates by hand.
    library::InstalledVersion package{.root = player.folder / "package",
                                      .executable = player.folder / "package/RetroArch-Win64/retroarch.exe",
                                      .asset_id = 7};
    const Path profile = player.folder / "profile";

    RetroArch() {
        std::filesystem::create_directory(profile);
        // A file's content is its own name, which gives both the recorded digest and the size:
        // "assets/menu.png" is recorded with 15 bytes. A copied file can then be recognised by its
        // text.
        for (std::string name : {"assets/menu.png", "shaders/crt/a.glsl", "info/core.info", "cores/x.dll",
                                 "retroarch.exe"}) {
            const Path file = package.root / "RetroArch-Win64" / name;
            std::filesystem::create_directories(file.parent_path());
            write_text(file, name);
            package.files.push_back({"RetroArch-Win64/" + name, sha256_hex(name), name.size()});
        }
    }
    std::string prepare() { return prepare(player.store); }
    // Takes the store as an argument so that a freshly loaded one can work on the same profile, as
    // after a restart.
    std::string prepare(Store& store) const {
        const auto prepared = prepare_retroarch_profile(store, profile, package, {{"runner"}});
        return prepared ? prepared->lexically_relative(profile).string() : prepared.error().text;
    }
    bool has(const char* name) const { return std::filesystem::exists(profile / name); }
};

}

TEST_CASE("RetroArch's first profile has the package's resources and points into itself") {
    RetroArch retroarch;
    // An existing folder counts as the player's even when empty, so the package's
    // shaders/crt/a.glsl must not appear in it.
    std::filesystem::create_directory(retroarch.profile / "shaders");
    CHECK(retroarch.prepare() == "retroarch.cfg");
    CHECK(text_in(retroarch.profile / "assets/menu.png") == "assets/menu.png");
    CHECK(std::filesystem::is_empty(retroarch.profile / "shaders"));          // the player's own
    // The package holds cores/x.dll, but cores are not among the resources that are copied.
    CHECK(std::filesystem::is_empty(retroarch.profile / "cores"));
    const std::string text = text_in(retroarch.profile / "retroarch.cfg"), folder = retroarch.profile;
    CHECK(text.starts_with("# Tolvu initial profile. RetroArch owns subsequent preferences.\nconfig_save_on_exit = "));
    CHECK(text.find("\nsavefile_directory = \"" + folder + "/saves\"\nsavestate_directory = ") != text.npos);
    CHECK(text.ends_with("content_video_history_path = \"" + folder + "/playlists/content_video_history.lpl\"\n"));
    CHECK(std::ranges::count(text, '\n') == 34);
    for (auto& entry : std::filesystem::directory_iterator(retroarch.profile))
        CHECK_FALSE(entry.path().filename().native().starts_with("."));

    // An existing configuration is accepted up to 512 KiB, which is 524,288 bytes; one byte more
    // is refused.
    write_text(retroarch.profile / "retroarch.cfg", std::string(524'288, '#'));
    CHECK(retroarch.prepare() == "retroarch.cfg");
    write_text(retroarch.profile / "retroarch.cfg", std::string(524'289, '#'));
    CHECK(retroarch.prepare() == "Unexpected RetroArch configuration file.");
}

TEST_CASE("a profile that cannot be prepared whole gets no configuration") {
    RetroArch retroarch;
    // The new text is as long as the old one, 14 bytes, so the size cannot give the change away
    // and the digest has to.
    write_text(retroarch.package.root / "RetroArch-Win64/info/core.info", "info/CORE.info");
    const std::string changed =
        "A bundled RetroArch resource changed. Verify and repair the application before first launch.";
    CHECK(retroarch.prepare() == changed);
    // Nothing at all was copied, not even the resources that were intact.
    CHECK(std::filesystem::is_empty(retroarch.profile));
    write_text(retroarch.package.root / "RetroArch-Win64/info/core.info", "info/core.info");

    // This folder comes from the test and not from a recorded preparation, so it is not cleared
    // away but stops the setup. Compare the killed preparation below, whose leftovers are listed
    // and do not block the next start.
    std::filesystem::create_directory(retroarch.profile / ".tolvu-initial-resources-7");
    CHECK(retroarch.prepare() == "A prior RetroArch profile setup needs review before continuing.");
    std::filesystem::remove(retroarch.profile / ".tolvu-initial-resources-7");
    write_text(retroarch.profile / ".tolvu-initial-retroarch.cfg", "half");
    CHECK(retroarch.prepare() == "A prior RetroArch configuration setup needs review before continuing.");
    CHECK_FALSE(retroarch.has("retroarch.cfg"));
    std::filesystem::remove(retroarch.profile / ".tolvu-initial-retroarch.cfg");
    // The refused attempt above had already made the profile's folders. "saves" is swapped for a
    // link that leads out of the profile; removing it later deletes the link and not its target.
    std::filesystem::remove(retroarch.profile / "saves");
    std::filesystem::create_directory_symlink("/", retroarch.profile / "saves");
    CHECK(retroarch.prepare() == "Linked RetroArch profile folders need manual setup.");
    std::filesystem::remove(retroarch.profile / "saves");
    CHECK(retroarch.prepare() == "retroarch.cfg");
}

TEST_CASE("what a killed preparation leaves keeps RetroArch from nothing, and the next start removes it") {
    for (const std::string moment : {"menu.png", "retroarch.cfg"}) {
        RetroArch retroarch;
        const Path &folder = retroarch.player.folder.path, list = folder / "unfinished-v1.json",
                   killed = folder / "killed";
        // Copies the profile and the list of unfinished work at the chosen moment, then reports no
        // failure, so the real run goes on to its end. The moment must come once per run, because
        // copying the list a second time would throw.
        files::interfere([&](files::Step step, const Path& path) {
            if (step == files::Step::create && path.filename() == moment) {
                std::filesystem::copy(retroarch.profile, killed, std::filesystem::copy_options::recursive);
                std::filesystem::copy(list, folder / "listed");
            }
            return files::Failure();
        });
        CHECK(retroarch.prepare() == "retroarch.cfg");
        // The hook refers to locals of this round, so it has to be taken off before they go.
        files::interfere({});
        // The finished profile and list are replaced by the copies, which leaves the disk as if
        // the process had died at that moment.
        std::filesystem::remove_all(retroarch.profile);
        std::filesystem::rename(killed, retroarch.profile);
        std::filesystem::rename(folder / "listed", list);

        Store next{Rank::core, "Library busy.", app::load(folder).value()};
        // Preparing comes before the cleaning on purpose: leftovers must not hold up a start, even
        // while they are still there.
        CHECK(retroarch.prepare(next) == "retroarch.cfg");
        storage::finish_leftovers(next);
        for (auto& entry : std::filesystem::directory_iterator(retroarch.profile))
            CHECK_FALSE(entry.path().filename().native().starts_with("."));
    }
}
