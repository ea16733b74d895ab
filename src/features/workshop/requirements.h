#pragma once
#include "mod_formats/manifest.h"
#include <functional>
#include <span>

namespace workshop {

using mod_formats::CheckedManifest;

// The Workshop's game, as mods name it.
inline constexpr std::string_view workshop_mod_game = "mm";

// The installed version of the game, when it is certain. Asked only when a mod names the oldest one that it runs on.
using VersionSource = std::function<std::optional<std::string>()>;

// A mod that is about to join others.
struct Candidate {
    const CheckedManifest& manifest;
    std::optional<std::string> replaced_id = {};              // of its copy that is installed now
    bool is_missed = false;                                   // others lack it now, and can only gain by it
    std::string_view game_id;                                 // that manifests must name, if any
};

// Whether everything that the candidate and those who depend on it require is there. Tells the first problem.
Result<> check_mod_requirements(const Candidate& candidate, std::span<const CheckedManifest> others,
                                const VersionSource& installed_version);

}
