/*
 * Plays whole sessions through the launcher's commands, with real files on disk and a local folder
 * in the place of the download site. One session adds a game, upgrades its libraries, applies a
 * pack and undoes both, comparing the folder with its first content. The other keeps a process
 * running in the game's folder and expects refusals that leave the files alone. Commands that open
 * a file dialog get their answer queued beforehand.
 */
#include "json/read.h"
#include "platform/processes.h"
#include "support/enhanced_game.h"
#include "support/player.h"
#include "support/soon.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

struct Releases {
    TemporaryFolder folder;
    std::string archive;

    // The zip lies under the path that the release download asks for. Each library's content is
    // made from its own name, so a test can tell which one arrived.
    Releases() {
        std::vector<ZipMember> members;
        for (const char* name : {"sl.interposer.dll", "sl.common.dll", "sl.dlss.dll", "sl.nis.dll", "nvngx_dlss.dll",
                                 "nvngx_dlss.license.txt", "nis.license.txt"})
            members.push_back({.name = fmt::format("bin/x64/{}", name), .content = x64_library(name)});
        archive = make_zip(members);
        lay(folder.path, {{"NVIDIA-RTX/Streamline/v2.14.16/streamline-sdk-v2.14.16.zip", archive}});
    }
};

}

TEST_CASE("somebody adds a game, gives it newer libraries and a pack, and has it back as it was") {
    const Releases releases;
    Player player(releases.folder.path);
    const FolderContent original = {{"Boats.exe", windows_program()}, {"nvngx_dlss.dll", x64_library("old")}};
    const auto root = player.home / "Boats";
    lay(root, original);
    // Has to run before the command that opens the dialog. Doubled braces are how the format
    // string writes single ones.
    const auto picks = [&](const files::Path& path) {
        player.launcher->say(fmt::format(R"({{"dialog":{}}})", json::compact(path.native())));
    };
    picks(root / "Boats.exe");
    const auto entry =
        json::read<json::Value>(player("import_executable", R"({"title":"Boats","autoEnableRtx":true})"));
    const std::string named = fmt::format(R"({{"gameId":"{}"}})", *entry->find<std::string>("gameId"));
    const auto does = [&](std::string_view command) { return player(command, named); };
    CHECK(does("exe_rtx_inspect").contains(R"("autoAttachUpscaler":true)"));

    CHECK(does("exe_rtx_inspect").contains(R"("streamlineSdkReviewed":false)"));
    // Fails as long as no size and hash of the archive are configured, even though the zip is
    // already in its place.
    CHECK(does("exe_rtx_apply_dlss_upgrade") ==
          "! Could not download NVIDIA Streamline SDK from GitHub Releases. Check your connection and try again.");
    // Size and hash come from the generated zip. The running player picks them up with its next
    // command, without a restart.
    write_text(Launcher::configuration(player.home) / "streamline.json",
               fmt::format(R"({{"bytes":{},"sha256":"{}"}})", releases.archive.size(), sha256_hex(releases.archive)));
    CHECK(does("exe_rtx_inspect").contains(R"("streamlineSdkReviewed":true)"));
    CHECK(does("exe_rtx_apply_dlss_upgrade").contains(R"("alreadyLatestCount":1)"));
    CHECK(text_in(root / "nvngx_dlss.dll") == x64_library("nvngx_dlss.dll"));

    write_text(player.home / "pack.zip", make_zip({{"dxgi.dll", x64_library("hook")}}));
    // A dialog closed without a choice gives null, which is not an error.
    player.launcher->say(R"({"dialog":null})");
    CHECK(does("exe_rtx_import_experimental_pack") == "null");
    picks(player.home / "pack.zip");
    CHECK(does("exe_rtx_import_experimental_pack").contains(R"("sourceName":"pack.zip")"));
    CHECK(does("exe_rtx_apply_experimental_pack").contains(R"("experimentalActive":true)"));
    // The program, its library, the pack's dxgi.dll and the tuning file make four.
    CHECK(content_of(root).size() == 4);                      // with its tuning
    // Undone in reverse order: first the pack, then the libraries beneath it.
    CHECK(does("exe_rtx_remove_experimental_pack").contains(R"("experimentalActive":false)"));
    CHECK(does("exe_rtx_restore_original_dlls").contains(R"("backupPresent":false)"));
    CHECK(content_of(root) == original);
}

TEST_CASE("while a program works in a game's folder, none of its files change") {
    EnhancedGame game;
    game.bring_pack();
    const auto refuse = [&](std::string_view command, std::string_view refusal) {
        // The process touches no file of the game; having its working folder there is enough for
        // the refusal. It sleeps far longer than the command takes.
        platform::Command sleeper{.program = "sleep", .arguments = {"30"}, .folder = game.root};
        auto process = platform::Process::start(sleeper).value();
        const auto before = game.now();
        CHECK(game(command) == refusal);
        CHECK(game.now() == before);
        process.stop();
        // The next command would be refused too if the process were still there, so its end is
        // awaited.
        REQUIRE(soon([&] { return process.has_ended(); }));
    };
    refuse("exe_rtx_apply_dlss_upgrade",
           "! Game DLL is currently locked by another process. Close the game before upgrading DLSS.");
    refuse("exe_rtx_apply_experimental_pack",
           "! A game DLL is locked by another process. Close the game before applying the experimental pack.");
    // Applied for real now that the process is gone, so that the removal below has something to
    // refuse.
    CHECK(game("exe_rtx_apply_experimental_pack").starts_with("{"));
    refuse("exe_rtx_remove_experimental_pack",
           "! Game file is locked. Close the game first and click Remove Experimental Pack again.");
    CHECK(game("exe_rtx_remove_experimental_pack").starts_with("{"));
    CHECK(game.now() == game.original);
}
