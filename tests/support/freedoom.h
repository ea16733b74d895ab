/*
 * Makes a tiny save of the game and an installed Freedoom whose engine and levels are small files
 * of the test's own. The library entry joins the two: versions and package digests come from the
 * catalogue's review, file digests from what was just written.
 */
#pragma once
#include "base/digest.h"
#include "catalogue/review.h"
#include "library/document.h"
#include "saves/freedoom.h"
#include "support/program.h"

// A save of Crispy Doom, as small as one can be.
inline std::string doom_save(std::string_view description, char episode = 1, char map = 1) {
    std::string save(description);
    // The description is cut or padded with zeros to 24 bytes, and the version fills 17 more, up
    // to 41. Episode, map and eight zeros follow, which makes 51 bytes.
    save.resize(24);
    save.append("version 109").resize(41);
    return (save + episode + map).append(8, '\0');
}

// The reviewed Freedoom over an engine of our own, as the launcher installs it in a data folder.
inline library::Entry lay_freedoom(const files::Path& data_folder,
                                   const saves::ReviewedInstall& install = saves::freedoom_phase_1) {
    const std::string game(install.game), levels(install.levels);
    const files::Path root = data_folder / "games" / game / "release-1", folder = root / "crispy-doom";
    const auto engine = files::validate_windows_executable(write_program(folder / "crispy-doom.exe", "engine")).value();
    write_text(folder / levels, "levels");

    // Throws for a game that the review does not list, so `install` has to name a reviewed one.
    const auto& package = catalogue::distribution_review().game_assets.at(game).front();
    library::Entry entry{.game_id = game, .title = "Freedoom",
                         .now = {.executable = engine.path, .sha256 = engine.sha256, .arguments = {"-iwad", levels}}};
    entry.now.managed.emplace().current = {
        .root = root, .executable = engine.path, .version = package.tag, .asset_id = package.asset_id,
        .digest = package.sha256,
        .dependency = catalogue::Dependency{.asset_id = package.dependency->asset_id,
                                            .sha256 = package.dependency->archive_sha256},
        .files = {{"crispy-doom/crispy-doom.exe", engine.sha256, 74},
                  {"crispy-doom/" + levels, sha256_hex("levels"), 6}}};
    return entry;
}
