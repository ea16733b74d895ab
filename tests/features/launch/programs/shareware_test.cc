/*
 * Installs the free Diablo and Duke Nukem II episodes from a local service that answers for their
 * hosts. An episode is described by a pin with its address and digests; the installers compare
 * what they download, or already find on disk, with it. Diablo's file goes beside the engine's
 * executable, while Duke's archive is unpacked into a folder that is handed to RigelEngine as a
 * launch argument. The tests cover success, files of the player's own, lack of room, bad answers
 * and kills at successive steps.
 */
#include "launch/programs/shareware.h"
#include "base/digest.h"
#include "base/text.h"
#include "launch/state.h"
#include "library/document.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include "support/installation.h"
#include "support/killed.h"
#include "support/local_service.h"
#include "support/profile.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <set>

using namespace launch;
using files::Path, support::Reply;

namespace {

const std::string diablo = "spawn of sorrow",
                  duke = make_zip({{"DUKE2/NUKEM2.F4", "four"}, {"DUKE2/NUKEM2.CMP", "all", true}});
// Size and digest are derived from the text that the service sends, 15 bytes here, so an honest
// answer passes.
const DiabloEpisode diablo_pin{"https://github.com/diasurgical/assets/releases/download/v5/spawn.mpq", diablo.size(),
                               sha256_hex(diablo)};
// The archive has a digest of its own, and the files in it have theirs with their sizes, so an
// unpacked folder can be checked without the archive.
const DukeEpisode duke_pin{"https://mirror.test/DUKE2.zip", 0, sha256_hex(duke),
                           {{"DUKE2/NUKEM2.F4", sha256_hex("four"), 4}, {"DUKE2/NUKEM2.CMP", sha256_hex("all"), 3}}};

// The episodes' hosts, as good as they are.
struct Mirrors {
    // Declared before the service, which uses this folder and so has to be destroyed first.
    TemporaryFolder kept;
    support::LocalService service{
        {.folder = kept.path, .hosts = {"github.com", "mirror.test", "far.mirror.test", "elsewhere.test"}}};
    Mirrors() {
        service.script("GET " + diablo_pin.url, {200, diablo});
        // Duke's download leads through a redirect to a subdomain of the pinned host, which is
        // followed. Other targets are refused in a later test.
        service.script("GET " + duke_pin.url, {302, "", {{"Location", "https://far.mirror.test/1/DUKE2.zip"}}});
        service.script("GET https://far.mirror.test/1/DUKE2.zip", {200, duke});
    }
};

// A player with both engines.
struct Engines : Profile {
    const Path beside = folder / "games/devilutionx/1/bin", episode = folder / "shareware/rigelengine";

    Engines() {
        auto core = store.lock().value();
        REQUIRE(core->preferences->change([](auto& next) { next.settings.offline = false; }));
        for (std::string game : {"devilutionx", "rigelengine"}) {
            auto installed = install(folder / "games" / game / "1", "1", 1, {"bin/game.exe"});
            // Puts the executable in bin, so that the folder beside the engine differs from the
            // installation's root and a file placed in the wrong one would show.
            installed.executable = installed.root / "bin/game.exe";
            REQUIRE(put_game(*core->library, game, library::ManagedInstallation{installed}));
        }
        write_text(folder / "runner.json", R"({"command":["runner"]})");
        core->launch->configuration_folder = folder.path;
    }
    // Success and failure both come back as text, with "! " before an error. The client is made
    // anew for each call and sends its requests to the local service.
    std::string get_diablo(Mirrors& mirrors) {
        net::Client client(mirrors.service.endpoints());
        const auto told = install_diablo_episode(store, client, diablo_pin, {});
        return told ? *told : "! " + told.error().text;
    }
    std::string get_duke(Mirrors& mirrors) {
        net::Client client(mirrors.service.endpoints());
        const auto told = install_duke_episode(store, client, duke_pin, {});
        return told ? *told : "! " + told.error().text;
    }
    std::vector<std::string> arguments() { return store.lock().value()->library->find("rigelengine")->now.arguments; }
};

// With an error code the iterator over a missing folder is simply at its end, so the result is an
// empty set and not an exception.
std::set<std::string> names_in(const Path& folder) {
    std::set<std::string> names;
    std::error_code none;
    for (auto& entry : std::filesystem::directory_iterator(folder, none)) names.insert(entry.path().filename());
    return names;
}

}

TEST_CASE("a free episode is placed where its engine looks, once") {
    Mirrors mirrors;
    Engines player;
    const auto lacks = [&](auto game) { return lacks_free_episode(*player.store.lock().value(), game).value(); };
    CHECK((lacks("devilutionx") && lacks("rigelengine") && !lacks("openttd")));
    CHECK(player.get_diablo(mirrors) == "Diablo shareware is ready. Launch DevilutionX to play.");
    CHECK(text_in(player.beside / "spawn.mpq") == diablo);
    const std::string ready = "Duke Nukem II shareware is ready. Launch RigelEngine to play episode one.";
    CHECK(player.get_duke(mirrors) == ready);
    // The archive's own DUKE2 folder is dropped; its files lie directly in the episode's folder.
    CHECK(names_in(player.episode) == std::set<std::string>{"NUKEM2.CMP", "NUKEM2.F4"});
    CHECK(player.arguments() == std::vector<std::string>{player.episode});
    CHECK_FALSE((lacks("devilutionx") || lacks("rigelengine")));

    player.set_offline(true);                                 // what is there needs no network
    CHECK(player.get_diablo(mirrors) == "The verified shareware episode is already installed.");
    CHECK(player.get_duke(mirrors) == ready);
    auto core = player.store.lock().value();
    library::Entry entry = *core->library->find("rigelengine");
    entry.now.arguments = {"--windowed"};
    REQUIRE(put_library_entry(*core->library, entry));
    // The calls below lock the store themselves, so this lock must be gone before them.
    core.release();
    // Arguments set by the player are not replaced. The answer names the folder instead, so that
    // the player can add it.
    CHECK(player.get_duke(mirrors) == "Episode one is installed in " + player.episode.string() +
                                          ". Your custom launch arguments are active.");
    CHECK(player.arguments() == std::vector<std::string>{"--windowed"});
}

TEST_CASE("what the player has in an episode's place stays as it is") {
    Mirrors mirrors;
    Engines player;
    // As long as the real episode, so the digest alone tells them apart.
    write_text(player.beside / "spawn.mpq", std::string(diablo.size(), 'x'));
    CHECK(player.get_diablo(mirrors) ==
          "! A different spawn.mpq already exists. Move it yourself to install the verified episode.");
    // This file is right, but NUKEM2.CMP is missing. An incomplete folder is refused as a whole
    // and not filled up.
    write_file(player.episode / "NUKEM2.F4", "four");
    CHECK(player.get_duke(mirrors) == "! The existing shareware folder contains missing or changed data. Move the "
                                      "folder before reinstalling.");
    CHECK(names_in(player.episode) == std::set<std::string>{"NUKEM2.F4"});
    CHECK(mirrors.service.asked().empty());

    std::filesystem::remove_all(player.episode);
    std::filesystem::remove(player.beside / "spawn.mpq");
    player.set_offline(true);
    CHECK(player.get_diablo(mirrors) == "! Enable online features to download the shareware episode.");
    CHECK(player.get_duke(mirrors) == "! Enable online features to download shareware.");
    // The player is still offline, yet the answer is about the engine: its presence is checked
    // before the network setting.
    for (std::string game : {"devilutionx", "rigelengine"})
        REQUIRE(remove_game(*player.store.lock().value()->library, game));
    CHECK(player.get_diablo(mirrors) == "! Install DevilutionX in Tolvu first.");
    CHECK(player.get_duke(mirrors) == "! Install RigelEngine in Tolvu first.");
}

TEST_CASE("no episode is fetched for a disk that has no room for it") {
    Mirrors mirrors;
    Engines player;
    net::Client client(mirrors.service.endpoints());
    DiabloEpisode diablo_episode = diablo_pin;
    DukeEpisode duke_episode = duke_pin;
    // More than a drive can hold, but at half the range a reserve can still be added without the
    // sum wrapping round to a small number.
    diablo_episode.bytes = duke_episode.files[0].bytes = UINT64_MAX / 2;
    for (auto& told : {install_diablo_episode(player.store, client, diablo_episode, {}),
                       install_duke_episode(player.store, client, duke_episode, {})})
        CHECK(told.error().text.ends_with(" MiB on the drive for the shareware episode and try again."));
    // The room is checked before the first request, so nothing was asked of the hosts.
    CHECK(mirrors.service.asked().empty());
}

TEST_CASE("a mirror that lies, redirects or breaks off leaves nothing") {
    Mirrors mirrors;
    Engines player;
    using enum Reply::Fault;
    const std::string unreachable_diablo = "! Could not download the Diablo shareware episode.",
                      unreachable_duke = "! Could not download the Duke Nukem II shareware archive.",
                      interrupted = "! Shareware download interrupted.",
                      other_diablo = "! The shareware download did not match the verified release.",
                      other_duke = "! The shareware download did not match the verified archive.";
    const auto redirect = [](std::string to) { return Reply{302, "", {{"Location", to}}}; };
    struct Case { Reply answer; std::string diablo, duke; };
    // Both episodes get the same answer at their pinned address. A body one byte too long counts
    // as a mismatch, and one that breaks off as an interruption. A 404 is unreachable for Diablo,
    // while for Duke it ends as an archive that does not match. The redirects lead to a foreign
    // host, to plain HTTP, to another port and, for Duke, back to the same address.
    for (auto& [answer, diablo_told, duke_told] : std::vector<Case>{
             {{200, "short"}, other_diablo, other_duke},
             {{200, diablo + "x"}, other_diablo, other_duke},
             {{404, "gone"}, unreachable_diablo, other_duke},
             {{.fault = hangs_up}, unreachable_diablo, unreachable_duke},
             {{.body = diablo, .fault = cut_off}, interrupted, interrupted},
             {redirect("https://elsewhere.test/"), unreachable_diablo, unreachable_duke},
             {redirect("http://mirror.test/"), unreachable_diablo, unreachable_duke},
             {redirect("https://mirror.test:444/"), unreachable_diablo, unreachable_duke},
             {redirect(duke_pin.url), unreachable_diablo, unreachable_duke}}) {
        INFO(answer.status << " " << answer.body << (answer.headers.empty() ? "" : answer.headers[0].second));
        mirrors.service.script("GET " + diablo_pin.url, answer);
        mirrors.service.script("GET " + duke_pin.url, answer);
        CHECK(player.get_diablo(mirrors) == diablo_told);
        CHECK(player.get_duke(mirrors) == duke_told);
        CHECK(names_in(player.beside) == std::set<std::string>{"game.exe"});
        // Even the parent folder must be gone, and the launch arguments stay empty because they
        // are set after a successful installation.
        CHECK_FALSE(std::filesystem::exists(player.folder / "shareware"));
        CHECK(player.arguments().empty());
    }
}

TEST_CASE("killed at any step, an episode is whole or absent, and the next try brings it") {
    Mirrors mirrors;
    for (const bool is_diablo : {true, false}) {
        int step = 1;
        // Goes on until a step number is no longer reached and the installation runs to its end.
        // Each round has a new player, so one kill does not affect the next.
        for (bool killed = true; killed; ++step) {
            INFO((is_diablo ? "Diablo" : "Duke Nukem II") << " killed at step " << step);
            Engines player;
            killed = killed_at(step, [&] { is_diablo ? player.get_diablo(mirrors) : player.get_duke(mirrors); });
            // Loads the same folder into a second store, as the next launcher would, and lets it
            // clear what the killed one had recorded as unfinished.
            Store next{Rank::core, "Library busy.", app::load(player.folder.path).value()};
            storage::finish_leftovers(next);
            const Path place = is_diablo ? player.beside : player.folder / "shareware";
            // Just final names may be left, so a partial download under a temporary name would
            // fail here.
            for (auto& name : names_in(place)) CHECK(is_one_of(name, {"game.exe", "spawn.mpq", "rigelengine"}));
            const auto told = is_diablo ? player.get_diablo(mirrors) : player.get_duke(mirrors);
            // The kill may have come before or after the episode was in place, so either success
            // message will do.
            CHECK_FALSE(told.starts_with("!"));
        }
        // Guards against a loop that tests nothing. The step is raised once more after the round
        // that was not killed, so with four kills it ends at 6, the lowest value that passes.
        CHECK(step > 5);
    }
}
