/*
 * Decides whether a candidate pack fits the mods beside it. All manifests are first made known by
 * id, then a depth-first walk starts at the candidate and afterwards at the mods that require it.
 * The walk stops at the first problem: a missing or doubled mod, another game, a version that is
 * too old, or a cycle. One `Walk` serves all starts, so a mod that was finished once is not
 * checked again.
 */
#include "workshop/requirements.h"
#include "base/text.h"
#include <algorithm>
#include <fmt/format.h>
#include <ranges>
#include <unordered_map>

namespace workshop {
namespace {

using mod_formats::ModVersion, mod_formats::ModDependency;

// Walks from mod to mod along their dependencies, each mod once.
class Walk {
public:
    Walk(std::string_view game_id, const VersionSource& installed_version)
        : game_id(game_id), source(installed_version) {}

    void know(const CheckedManifest& mod) {
        // A second mod with the same id clears the manifest instead of replacing it, so `find`
        // reports the duplicate rather than picking one. The key is a view into the manifest's id,
        // so the manifests must outlive the walk.
        auto [known, is_new] = mods.try_emplace(mod.id, Known{&mod});
        if (!is_new) known->second.manifest = nullptr;
    }

    Result<> check_from(std::string_view start) {
        // A stack of its own instead of recursion, so a long chain of dependencies cannot exhaust
        // the call stack.
        std::vector<Visit> stack = {{start, false}};
        while (!stack.empty()) {
            const auto [id, is_leaving] = stack.back();
            stack.pop_back();
            if (is_leaving) {
                // Popped only after the dependencies pushed above it, so the mod is done once they
                // are.
                mods.at(id).state = State::done;
                continue;
            }
            const auto found = mods.find(id);
            const State state = found == mods.end() ? State::unseen : found->second.state;
            // Two mods may share a dependency. The second finds it done, which is not a cycle.
            if (state == State::done) continue;
            // If A needs B and B needs A, A is popped again while its leaving entry still waits
            // below, and is in progress.
            if (state == State::in_progress)
                return fail(fmt::format("Required mods form a dependency cycle at {}. "
                                        "Choose releases with compatible requirements.", first_characters(id, 120)));
            // Fails for an unknown id, so `found` points at an entry from here on.
            const CheckedManifest& mod = *TRY(find(id));
            TRY(check_game(mod));
            found->second.state = State::in_progress;
            stack.push_back({id, true});
            // Reversed because the last one pushed is popped first: dependencies are walked in the
            // order the manifest lists them.
            for (auto& dependency : std::views::reverse(mod.dependencies)) {
                TRY(check_dependency(mod, dependency));
                stack.push_back({dependency.id, false});
            }
        }
        return {};
    }

private:
    enum class State : std::uint8_t { unseen, in_progress, done };
    struct Known { const CheckedManifest* manifest; State state = State::unseen; };    // none: several have the id
    struct Visit { std::string_view id; bool is_leaving; };

    Result<const CheckedManifest*> find(std::string_view id) const {
        const auto found = mods.find(id);
        if (found == mods.end()) return fail(fmt::format("Install the required raradu mod {} and retry.", id));
        if (!found->second.manifest)
            return fail(fmt::format("More than one local mod uses ID {}. Resolve the duplicate and retry.",
                                    first_characters(id, 120)));
        return found->second.manifest;
    }

    Result<> check_game(const CheckedManifest& mod) {
        // A mod that names no game is accepted for this one.
        if (mod.game_id && *mod.game_id != game_id)
            return fail(fmt::format("{} targets another game. Choose a pack for this game.",
                                    first_characters(mod.id, 120)));
        // The default version stands for no minimum, and the installed version is not asked for
        // then.
        if (mod.minimum_game_version == ModVersion()) return {};
        const std::string needs = fmt::format("{} requires game version {} or newer.", first_characters(mod.id, 80),
                                              mod.minimum_game_version.text());
        // A version that was found is kept for the following mods. If none was found, the next mod
        // with a minimum asks again.
        if (!installed) installed = ask_for_version();
        if (!installed) return fail(needs + " Install a verified game release in Tolvu and retry.");
        if (*installed < mod.minimum_game_version)
            return fail(fmt::format("{} Version {} is installed.", needs, installed->text()));
        return {};
    }

    std::optional<ModVersion> ask_for_version() const {
        const auto text = source ? source() : std::nullopt;
        // The comparison is worth 1 or 0, so "v1.2.0" is read as "1.2.0" and "1.2.0" stays whole.
        return text ? mod_formats::parse_mod_version(std::string_view(*text).substr(text->starts_with('v')))
                    : std::nullopt;
    }

    Result<> check_dependency(const CheckedManifest& mod, const ModDependency& dependency) const {
        const auto found = find(dependency.id);
        if (!found)
            return fail(fmt::format("{} needs a dependency. {}", first_characters(mod.id, 70), found.error().text));
        // Tested before the version, so an incomplete manifest is reported as such and not as too
        // old.
        if (!(*found)->is_complete)
            return fail(fmt::format("Update {} to a release with a complete raradu mod manifest.", dependency.id));
        if ((*found)->version < dependency.least)
            return fail(fmt::format("{} requires {} version {} or newer. Version {} is installed.",
                                    first_characters(mod.id, 80), dependency.id, dependency.least.text(),
                                    (*found)->version.text()));
        return {};
    }

    std::string_view game_id;
    const VersionSource& source;
    std::optional<ModVersion> installed;
    std::unordered_map<std::string_view, Known> mods;
};

}

Result<> check_mod_requirements(const Candidate& candidate, std::span<const CheckedManifest> others,
                                const VersionSource& installed_version) {
    const CheckedManifest& mod = candidate.manifest;
    // An incomplete manifest passes as long as it lists no dependencies.
    if (!mod.is_complete && !mod.dependencies.empty())
        return fail("This pack needs a complete raradu mod manifest before its requirements can be checked.");
    Walk walk(candidate.game_id, installed_version);
    walk.know(mod);
    // All of them before the first walk, or a duplicate or a dependency further down the list
    // would be missed.
    for (auto& other : others) walk.know(other);

    const auto is_candidate = [&](const ModDependency& dependency) {
        // Mods that name the id being replaced are checked too, since the change also affects them
        // when the new pack has another id.
        return dependency.id == mod.id || dependency.id == candidate.replaced_id;
    };
    TRY(walk.check_from(mod.id));
    // Then only the candidate's own requirements count, and the mods that need it are not walked.
    if (candidate.is_missed) return {};
    for (auto& other : others)
        if (other.is_complete && std::ranges::any_of(other.dependencies, is_candidate)) TRY(walk.check_from(other.id));
    return {};
}

}
