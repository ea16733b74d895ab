/*
 * Finds the page of a reviewed mod and the mods that it requires. For a page, the OpenMW, source
 * and, where the policy allows, native lists are joined in this order; the first entry with the id
 * counts, and its address must lead to a listed source host. Requirements come from the OpenMW
 * list alone.
 */
#include "mods/sources.h"
#include <algorithm>

namespace mods {
namespace {

// Where a mod comes from.
struct ModSource {
    std::string id, url, evidence;
    static const json::Record table;
};

struct ModRequirements {
    std::string id, game_id;
    std::vector<std::string> dependencies;
    static const json::Record table;
};

// The source and native lists are also read as Mod, which has other fields, so this record has to
// put up with fields that it does not name.
constinit const json::Record ModSource::table = {"ModSource", json::lenient, {
    json::required("id", &ModSource::id),
    json::required("url", &ModSource::url),
    json::required("evidence", &ModSource::evidence)}};

constinit const json::Record ModRequirements::table = {"ModRequirements", json::lenient, {
    json::required("id", &ModRequirements::id),
    json::required("gameId", &ModRequirements::game_id),
    json::defaulted("dependencies", &ModRequirements::dependencies)}};

Result<> append(std::vector<ModSource>& sources, std::string_view list, const char* otherwise) {
    // Parsed in full before anything is moved, so a broken list adds no entries.
    auto more = json::read<std::vector<ModSource>>(list);
    if (!more) return fail(otherwise);
    std::ranges::move(*more, std::back_inserter(sources));
    return {};
}

}

Result<std::string> reviewed_mod_source(const Reviewed& reviewed, std::string_view id, bool evidence) {
    std::vector<ModSource> sources;
    TRY(append(sources, reviewed.openmw_mods, "The reviewed mod catalogue is unavailable."));
    TRY(append(sources, reviewed.source_mods, "The reviewed source-mod catalogue is unavailable."));
    const Policy policy = TRY(load_native_policy(reviewed));
    // The launcher's version is not asked here, unlike in reviewed_source_mods: a page can be
    // found for a mod that needs a newer launcher.
    if (policy.enabled && policy.native_qualified)
        TRY(append(sources, reviewed.native_mods, "The reviewed native mod catalogue is unavailable."));
    const auto mod = std::ranges::find(sources, id, &ModSource::id);
    if (mod == sources.end()) return fail("Choose a mod from the reviewed catalogue.");
    const std::string& page = evidence ? mod->evidence : mod->url;
    const auto address = Address::parse(page);
    if (!address) return fail("Invalid mod source.");
    if (!leads_to(*address, reviewed.hosts.sources)) return fail("This mod source is not supported.");
    return page;
}

Result<std::vector<std::string>> reviewed_mod_requirements(const Reviewed& reviewed, std::string_view id,
                                                           std::string_view game) {
    const auto mods = json::read<std::vector<ModRequirements>>(reviewed.openmw_mods);
    if (!mods) return fail("The reviewed mod requirements are unavailable.");
    // The id and the game must both match; an id listed for another game yields an empty list.
    for (const ModRequirements& mod : *mods)
        if (mod.id == id && mod.game_id == game) return mod.dependencies;
    return {};
}

}
