/*
 * Checks the order in which reviewed packages are installed, with small package lists built in
 * memory. The order helper turns both outcomes of reviewed_install_order into one string, so a
 * case can expect either the ids joined by spaces or the exact text of a refusal.
 */
#include "mods/reviewed_order.h"
#include <doctest/doctest.h>
#include <fmt/ranges.h>

using namespace mods;

namespace {

using Texts = std::vector<std::string>;
using Providers = std::vector<ReviewedPackage::Provider>;

// Its mod bears the same id.
ReviewedPackage package(std::string id, Texts dependencies = {}, Providers providers = {}, std::string game = "zelda64") {
    // Each package has version 1.2.3 behind a leading v, and the least versions asked for below
    // are measured against that.
    return {id, game, ReviewedPackage::Identity{id, "v1.2.3", std::move(dependencies), std::move(providers)}};
}

std::string order(std::string_view id, const std::vector<ReviewedPackage>& packages) {
    const auto order = reviewed_install_order(id, packages);
    return order ? fmt::format("{}", fmt::join(*order, " ")) : order.error().text;
}

}

TEST_CASE("packages are installed after what they need") {
    CHECK(order("a", {package("a")}) == "a");
    // Both a and b need c, yet c comes out once and ahead of both, although a names b first.
    CHECK(order("a", {package("a", {"b", "c"}), package("b", {"c"}), package("c")}) == "c b a");
    // An equal version is new enough, for the dependency b as well as for the provider p.
    CHECK(order("a", {package("a", {"b:1.2.3"}, {{"p", "1.2.3"}}), package("p"), package("b")}) == "b p a");
    // The second b belongs to another game, so it does not make the id ambiguous.
    CHECK(order("a", {package("a", {"b"}), package("b"), package("b", {}, {}, "other")}) == "b a");
}

TEST_CASE("packages that cannot be had are told by the first reason") {
    CHECK(order("b", {package("a")}) == "A required mod is not available as a reviewed managed package.");
    CHECK(order("a", {package("a", {"b"}), package("b", {"a"})}) ==
          "The reviewed mods have a circular or oversized dependency graph.");
    const std::string ambiguous = "A required mod is missing or has an ambiguous identity.";
    CHECK(order("a", {package("a", {"b"}), package("b", {}, {}, "other")}) == ambiguous);
    CHECK(order("a", {package("a", {"b"}), package("b"), package("b")}) == ambiguous);
    // 1.2.4 is newer than 1.2.3, while "1.2" and an empty version are refused for lacking their
    // three parts.
    for (auto least : {"b:1.2.4", "b:1.2", "b:"})
        CHECK(order("a", {package("a", {least}), package("b")}) == "A required mod needs a newer reviewed version.");
    CHECK(order("a", {package("a", {}, {{"p", "2.0.0"}}), package("p")}) ==
          "A provider dependency needs a newer reviewed version.");
    CHECK(order("a", {package("a", {}, {{"p", "1.0.0"}}), package("p", {}, {}, "other")}) ==
          "A required provider package is unavailable for this game.");
    // A package may carry an error in place of its identity, and that text is passed on unchanged.
    CHECK(order("a", {{"a", "zelda64", fail("No.")}}) == "No.");
}

TEST_CASE("a chain of 64 packages is the longest") {
    std::vector<ReviewedPackage> chain;
    // Package i needs i + 1, and 65 needs nothing. From 2 the chain has 64 packages, from 1 it has
    // 65, which is one too many.
    for (int i = 1; i < 65; ++i) chain.push_back(package(fmt::to_string(i), {fmt::to_string(i + 1)}));
    chain.push_back(package("65"));
    CHECK(order("2", chain).starts_with("65 64"));
    CHECK(order("1", chain) == "The reviewed mods have a circular or oversized dependency graph.");
}
