/*
 * Checks what a scan of a game's folder reports and that the player's picture settings are stored.
 * The scan tests lay files into a fresh game, run scan_executable on its program and compare the
 * report's targets, advice and detected guards. The settings test sends commands as JSON instead
 * and reads both the answer and the file that they leave in the profile.
 */
#include "enhancer/scan.h"
#include "json/read.h"
#include "support/enhanced_game.h"
#include <doctest/doctest.h>

using namespace enhancer;

namespace {

struct Looked : EnhancedGame {
    // Only the managed flag varies between calls. A failed scan has no report, so value() ends the
    // test there.
    ScanReport look(bool is_managed = false) const {
        return scan_executable({"boats", root / "Boats.exe", is_managed, folder.path, sdk}).value();
    }
};

}

TEST_CASE("a game's libraries are found in any case, with what replaces them") {
    Looked game;
    const auto report = game.look();
    REQUIRE(report.dlss_targets.size() == 3);
    const auto &first = report.dlss_targets[0], &second = report.dlss_targets[1], &third = report.dlss_targets[2];
    CHECK(first.relative_path == "NVNGX_DLSS.dll");
    CHECK(first.feature_label == "DLSS 4 Transformer Super Resolution (NGX 310.9.16)");
    CHECK((first.is_x64 && first.sdk_replacement_available && !first.already_latest));
    CHECK(second.relative_path == "plugins/nvngx_dlssg.dll");
    // This library is not x64, so it is listed but has no replacement; that is why three targets
    // give only two upgrades.
    CHECK_FALSE((second.is_x64 || second.sdk_replacement_available));
    CHECK(third.relative_path == "plugins/sl.common.dll");
    CHECK(report.upgradable_count == 2);
    CHECK(report.dll_upgrade_allowed);
    // The same files in a managed installation are reported, but may not be replaced.
    CHECK_FALSE(game.look(true).dll_upgrade_allowed);

    // Content and saved are skipped although their case differs, and linked would count elsewhere
    // a second time if links were followed. Three targets plus the one in elsewhere make four.
    for (const char* name : {"Content", "saved", "elsewhere"}) lay(game.root / name, {{"sl.nis.dll", x64_library("")}});
    std::filesystem::create_directory_symlink(game.root / "elsewhere", game.root / "linked");
    CHECK(game.look().dlss_targets.size() == 4);              // the one that is not linked or among a game's pictures
}

TEST_CASE("each game gets the advice that fits it") {
    struct Case { FolderContent added; bool is_managed; const char *mode, *summary; };
    // The order of the advice shows here: the untouched game has two libraries to upgrade, yet a
    // guard in the first case outranks them. In the fourth the files already equal the SDK's. In
    // the last two the DLSS libraries are made unusable, FSR and XeSS are told by file name alone,
    // and EasyAntiCheat.pending does not count as a guard.
    const Case cases[] = {
        {{{"BattlEye/readme.txt", ""}, {"plugins/EQU8.sys", ""}}, false, "Anti-Cheat Safe Window Super-Resolution",
         "Detected BattlEye, EQU8 Anti-Cheat."},
        {{}, true, "Managed Package · Window Super-Resolution Ready", "Managed Tolvu installations"},
        {{}, false, "1-Click Native NVIDIA DLSS 4 / Streamline Upgrade Available", "Found 2 native"},
        {{{"NVNGX_DLSS.dll", x64_library("new resolution")}, {"plugins/sl.common.dll", x64_library("new runtime")}},
         false, "Native NVIDIA DLSS 4 Transformer / Streamline Active", "All 2 detected"},
        {{{"NVNGX_DLSS.dll", ""}, {"plugins/sl.common.dll", "none"}, {"libxess_dx11.dll", ""}, {"ffx_fsr2.dll", ""}},
         true, "Zero-Injection RTX / Streamline Window Super-Resolution",
         "Detected AMD FidelityFX Super Resolution 2+ (FSR), Intel XeSS Temporal Super Sampling"},
        {{{"NVNGX_DLSS.dll", ""}, {"plugins/sl.common.dll", "none"}, {"EasyAntiCheat.pending", ""}}, false,
         "Universal RTX / Streamline Window Super-Resolution", "This executable does not ship"},
    };
    for (auto& [added, is_managed, mode, summary] : cases) {
        Looked game;
        lay(game.root, added);
        const auto report = game.look(is_managed);
        CHECK(report.recommended_mode == mode);
        CHECK(report.recommended_summary.starts_with(summary));
    }
}

TEST_CASE("a guard against cheats is found in however large a folder") {
    Looked game;
    // A folder is listed in no fixed order, so the guard may turn up after thousands of other
    // files; a search that stopped at some count could miss it.
    for (int i = 0; i < 6'500; ++i) write_text(game.root / std::to_string(i), "");
    write_text(game.root / "BEService_x64.exe", "");
    CHECK(game.look().anti_cheat_detected == std::set<std::string>{"BattlEye"});
}

TEST_CASE("what the player wants of a game's picture is kept") {
    EnhancedGame game;
    // The rest follows the game's id inside the same JSON object. An answer that starts with "! "
    // is a refusal.
    const auto save = [&](std::string rest) {
        return game.Profile::operator()("exe_rtx_set_auto_upscale", R"({"gameId":"boats",)" + rest + "}");
    };
    const auto kept = [&] { return text_in(game.folder / "exe-rtx-v1.json"); };
    // 250 is accepted and lowered to 100, while 256 below is refused outright. The next save names
    // neither preset nor sharpness and keeps both from this one.
    CHECK(save(R"("enabled":true,"qualityPreset":"balanced","sharpness":250)").contains(R"("sharpness":100)"));
    CHECK(save(R"("enabled":false)").contains(
        R"("settings":{"autoAttachUpscaler":false,"qualityPreset":"balanced","sharpness":100,)"));
    // Taken after the two good saves, so that the three refusals can be shown to leave the file as
    // it was.
    const auto before = kept();
    CHECK(save(R"("enabled":true,"qualityPreset":"ultra")").starts_with("! "));
    CHECK(save(R"("enabled":true,"sharpness":256)").starts_with("! "));
    CHECK(game.Profile::operator()("exe_rtx_set_auto_upscale", R"({"gameId":"other","enabled":true})") ==
          "! Add or install this game first.");
    CHECK(kept() == before);
    CHECK(app::load(game.folder.path)->enhancer);             // the next start reads it
}
