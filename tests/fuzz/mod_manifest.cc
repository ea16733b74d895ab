/*
 * Reads a manifest, alone or from a pack, and checks its limits and that its versions and
 * dependencies survive being written and parsed again.
 */
#include "fuzz/targets.h"
#include "mod_formats/manifest.h"

// The input is a mod's archive, or the manifest in it.
void fuzz_mod_manifest(std::string_view input) {
    using namespace mod_formats;
    // Zip archives begin with "PK"; other input is taken for the manifest itself.
    const auto read = [&] -> Result<CheckedManifest> {
        if (!input.starts_with("PK")) return read_manifest(input);
        return read_pack_manifest(TRY(PackArchive::of(archive::Input(input))), "mods/sky.nrm", PackKind::mod);
    };
    const auto manifest = read();
    if (!manifest) return must(!manifest.error().text.empty());
    must(!manifest->id.empty() && manifest->id.size() <= 256 && manifest->dependencies.size() <= 64);
    must(parse_mod_version(manifest->version.text()) == manifest->version);
    // Joins each pair as id, colon and version, such as "sky:1.2.0", which must parse into the
    // same pair.
    for (auto& [id, least] : manifest->dependencies)
        must(parse_mod_dependency(id + ":" + least.text()) == ModDependency{id, least});
}
