/*
 * Turns recorded reviews, written as JSON, into manifests, and checks that one malformed id or
 * version leaves no manifest at all.
 */
#include "workshop/reviewed_requirements.h"
#include "json/read.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace workshop;

TEST_CASE("what a review recorded counts as a manifest") {
    // The inner value() requires the JSON itself to be readable, so an empty result below comes
    // from manifest_from_requirements.
    const auto read = [](std::string_view id, std::string_view required, std::string_view optional = "") {
        return manifest_from_requirements(json::read<ReviewedRequirements>(fmt::format(
            R"({{"manifest": "declared", "modId": "{}", "modVersion": "1.0.0", "minimumGameVersion": "1.2.0",
                "required": [{}], "optional": [{}]}})", id, required, optional)).value());
    };
    const auto manifest = read("core_lib", R"({"modId": "base", "minimumVersion": null},
                                              {"modId": "gfx", "minimumVersion": "2.0.0"})").value();
    CHECK(manifest.is_complete);
    CHECK(manifest.game_id == "mm");
    // A null minimum becomes the default version, and the order is kept.
    CHECK(manifest.dependencies == std::vector<mod_formats::ModDependency>{{"base", {}}, {"gfx", {2, 0, 0}}});
    // A colon, a hyphen or a leading digit spoils the id.
    for (auto id : {"core_lib:1.0.0", "core-lib", "1core"}) CHECK_FALSE(read(id, ""));
    CHECK_FALSE(read("core_lib", R"({"modId": "base", "minimumVersion": "1.0"})"));
    // Optional entries are held to the same rules as required ones.
    CHECK_FALSE(read("core_lib", "", R"({"modId": "base:1.0.0", "minimumVersion": "1.0.0"})"));
}
