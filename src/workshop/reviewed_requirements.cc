/*
 * Turns the requirements noted for a pack into the kind of manifest that mod_formats checks, so
 * that the pack can be judged without its files. The tables name the JSON keys to read.
 */
#include "workshop/reviewed_requirements.h"

namespace workshop {

constinit const json::Record ReviewedRequirements::Dependency::table = {"ReviewedDependency", json::lenient, {
    json::required("modId", &Dependency::mod_id),
    json::required("minimumVersion", &Dependency::minimum_version)}};
constinit const json::Record ReviewedRequirements::table = {"ReviewedRequirements", json::lenient, {
    json::required("modId", &ReviewedRequirements::mod_id),
    json::required("modVersion", &ReviewedRequirements::mod_version),
    json::required("minimumGameVersion", &ReviewedRequirements::minimum_game_version),
    json::required("required", &ReviewedRequirements::required),
    json::required("optional", &ReviewedRequirements::optional)}};

std::optional<CheckedManifest> manifest_from_requirements(const ReviewedRequirements& reviewed) {
    const auto texts = [](const std::vector<ReviewedRequirements::Dependency>& dependencies) {
        std::vector<std::string> list;
        // An entry with a minimum becomes `lamps:1.2.0`, one without stays `lamps`.
        for (auto& [id, least] : dependencies) list.push_back(least ? id + ":" + *least : id);
        return list;
    };
    // A colon parts an id from its minimum version, so `lamps:1.2.0` could pass for a dependency
    // here. A pack's own id carries no version and is refused with one.
    if (reviewed.mod_id.contains(':') || !mod_formats::parse_mod_dependency(reviewed.mod_id)) return std::nullopt;
    auto manifest = mod_formats::check_manifest({.id = reviewed.mod_id, .version = reviewed.mod_version,
                                                 .minimum_raradu_version = reviewed.minimum_game_version,
                                                 .game_id = std::string(workshop_mod_game),
                                                 .dependencies = texts(reviewed.required),
                                                 .optional_dependencies = texts(reviewed.optional)});
    // Set after the check; an empty result goes back as it is.
    if (manifest) manifest->is_complete = true;
    return manifest;
}

}
