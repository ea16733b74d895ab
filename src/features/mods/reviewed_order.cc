/*
 * Orders a package behind all that it needs by walking its needs depth first. visit follows the
 * dependencies, then the providers, and appends an id to order once these are done, so the package
 * asked for comes last. path holds the ids that are still open and reveals circles, while order
 * also keeps a shared need from being visited twice. The first failure ends the walk without an
 * order.
 */
#include "mods/reviewed_order.h"
#include "mod_formats/version.h"
#include <algorithm>

namespace mods {
namespace {

bool is_recent(std::string_view version, std::string_view least) {
    const auto found = mod_formats::parse_version_triple(version), wanted = mod_formats::parse_version_triple(least);
    // A version that cannot be parsed, on either side, counts as not recent enough.
    return found && wanted && *found >= *wanted;
}

class Walk {
public:
    explicit Walk(std::span<const ReviewedPackage> packages) : packages(packages) {}

    Result<> visit(std::string_view id) {
        constexpr std::size_t deepest = 64;
        // Has to come before the test for circles and depth: a need shared by two packages is
        // already done at the second visit and is no error. With 64 ids open, one more that is not
        // done yet is refused.
        if (std::ranges::count(order, id)) return {};
        if (std::ranges::count(path, id) || path.size() == deepest)
            return fail("The reviewed mods have a circular or oversized dependency graph.");
        const auto package = std::ranges::find(packages, id, &ReviewedPackage::id);
        if (package == packages.end()) return fail("A required mod is not available as a reviewed managed package.");
        const auto identity = TRY(package->identity);
        path.push_back(id);
        for (auto& dependency : identity.dependencies) TRY(visit_dependency(package->game, dependency));
        for (auto& provider : identity.providers) TRY(visit_provider(package->game, provider));
        path.pop_back();
        order.emplace_back(id);
        return {};
    }

    std::vector<std::string> order;

private:
    Result<> visit_dependency(std::string_view game, std::string_view dependency) {
        // "abc:1.2.0" asks for the mod "abc" in version 1.2.0 or later. Without a colon the whole
        // text is the id and any version will do.
        const auto colon = dependency.find(':');
        const auto fits = [&](const ReviewedPackage& package) {
            return package.game == game && package.identity && package.identity->mod_id == dependency.substr(0, colon);
        };
        const auto found = std::ranges::find_if(packages, fits);
        // Two packages of one game with the same mod id are refused instead of taking the first. A
        // package whose identity failed does not match and so counts as missing.
        if (found == packages.end() || std::ranges::count_if(packages, fits) > 1)
            return fail("A required mod is missing or has an ambiguous identity.");
        if (colon != dependency.npos && !is_recent(found->identity->version, dependency.substr(colon + 1)))
            return fail("A required mod needs a newer reviewed version.");
        return visit(found->id);
    }

    Result<> visit_provider(std::string_view game, const ReviewedPackage::Provider& provider) {
        const auto found = std::ranges::find_if(packages, [&](auto& package) {
            return package.game == game && package.id == provider.id;
        });
        if (found == packages.end()) return fail("A required provider package is unavailable for this game.");
        // Providers are found by catalogue id, so a failed identity is met here and its own reason
        // is passed on.
        if (!is_recent(TRY(found->identity).version, provider.least_version))
            return fail("A provider dependency needs a newer reviewed version.");
        return visit(found->id);
    }

    std::span<const ReviewedPackage> packages;
    std::vector<std::string_view> path;                       // from the first package to the one that is looked at
};

}

Result<std::vector<std::string>> reviewed_install_order(std::string_view id, std::span<const ReviewedPackage> packages) {
    Walk walk(packages);
    TRY(walk.visit(id));
    return std::move(walk.order);
}

}
