#pragma once
#include "mod_folder/records.h"
#include "workshop/requirements.h"

// Holds a pack against all other mods in its folder, before it goes live there and before it is removed.
namespace workshop {

using files::Path;

// The mods that a check read, as they were.
class Judged {
public:
    using Refusal = std::unexpected<Error> (*)(const Path& mod);
    explicit Judged(Refusal refuse) : refuse(refuse) {}
    void add(Path mod, Path file, const files::Look& look) { mods.emplace_back(std::move(mod), std::move(file), look); }

    // Ask right before the pack goes live or leaves. Names a mod that changed since.
    Result<> ensure_unchanged() const;

private:
    struct Mod { Path path, file; files::Look look; };
    std::vector<Mod> mods;
    Refusal refuse;
};

struct PackCheck {
    Path staged;                                              // the whole pack, waiting
    Path pack_file;                                           // where it will lie, among the other mods
    std::string overlap_scope;                                // binds what the player accepts to this kind of install
    mod_folder::Pack pack;
    std::optional<std::string> accepted_overlap;              // the token of the overlap that the player has read
    bool is_repair = false;                                   // it was there: problems of other mods do not keep it out
    std::string game_id;                                      // in the mods' manifests
    VersionSource installed_version;
};
// A refusal is mostly one that is held.
Result<Judged> check_pack_compatibility(const PackCheck& check);

// The same for a pack that was not downloaded yet, as far as its manifest goes. Refuses with plain sentences.
Result<> check_local_requirements(const Path& mods, std::string_view listing_id, const CheckedManifest& candidate,
                                  const VersionSource& installed_version);

// Whether no other mod requires the pack, or the mod of that id that lies there.
Result<Judged> check_pack_removal(const Path& pack_file, std::string_view game_id);
Result<Judged> check_dependents_before_removal(const Path& pack_file, std::string_view game_id,
                                               std::string_view mod_id);

}
