/*
 * Reads the catalogue's documents as the program does and checks them against each other: games,
 * installer recipes, pinned files, mod adapters, cartridge ports and browser editions have to name
 * the same ids. The later cases check the code that decides on them, by taking an entry that is
 * accepted and changing one thing at a time. A failure in the earlier cases usually points to an
 * entry in the data, and the captured id tells which.
 */
#include "base/text.h"
#include "catalogue/browser_editions.h"
#include "catalogue/cartridges.h"
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include "catalogue/mod_adapters.h"
#include "catalogue/official.h"
#include "catalogue/project_links.h"
#include "catalogue/projects.h"
#include "catalogue/recipes.h"
#include "catalogue/review.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <set>

using namespace catalogue;

// The documents of data/ are edited by hand and by tools/review. These cases say what must hold between them.

TEST_CASE("every game of the catalogue says what it is and how it comes to the player") {
    // The list is dereferenced twice below, so the case has to stop here if it could not be read.
    REQUIRE(catalogue_list());
    std::set<std::string_view> seen;
    for (const Game& game : **catalogue_list()) {
        CAPTURE(game.id);
        // insert() reports false for an id that was there before, so a duplicate fails here.
        CHECK(seen.insert(game.id).second);
        CHECK(game.id.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == game.id.npos);
        CHECK_FALSE(game.title.empty());
        CHECK_FALSE(game.genre.empty());
        CHECK_FALSE(game.description.empty());
        CHECK(is_one_of(game.category, {"Games", "Emulators", "Tools", "Apps"}));
        CHECK(is_one_of(game.status, {"available", "source-only", "experimental", "build-kit", "development"}));
        // A game may lack a source only while it is in development. With a source, its GitHub
        // repository must be found from the id.
        if (game.source.empty()) CHECK(game.status == "development");
        else CHECK(github_repository(game.id));
        if (game.setup_guide) CHECK(developer_setup_guide(game.id));
        // A new game therefore needs an entry in the installer registry and in the project index
        // as well.
        CHECK(find_support(game.id));
        CHECK(project_index_ids().contains(game.id));
    }
}

TEST_CASE("the installer registry obeys its rules") {
    auto checked = validate_installer_registry();
    CHECK_MESSAGE(checked, checked.error().text);
}

TEST_CASE("every release that the project index names can be installed where the launcher has a recipe") {
    for (const auto& [id, support] : installer_registry()) {
        if (!support.recipe || id == "paper-boats") continue;
        if (is_one_of(id, {"doukutsu-rs", "zelda64", "jak-and-daxter-opengoal", "jak-ii-opengoal"}))
            continue;                                         // no file is known, or not all that belongs to it
        CAPTURE(id);
        CHECK(has_reviewed_distribution(*find_game(id)));
        CHECK_FALSE(support.recipe->pins.empty());
        for (const Pin& pin : support.recipe->pins) {
            // The recipe has its own test for file names, and it must accept the very files that
            // it pins.
            CHECK(recipe_approves_file(*support.recipe, pin.name));
            CHECK(is_sha256_text(pin.sha256));
            // Either a tag or a release id is needed to tell which release a pin belongs to.
            CHECK((pin.tag || pin.release_id > 0));
        }
    }
}

TEST_CASE("reviewed files are named in full, and their games are in the catalogue") {
    for (const auto& [id, assets] : distribution_review().game_assets) {
        CAPTURE(id);
        CHECK(find_game(id));
        for (const ReviewedAsset& asset : assets) {
            CHECK(is_sha256_text(asset.sha256));
            // The slash makes the name the whole last part of the address; without it "game.zip"
            // would also match "my-game.zip".
            CHECK(asset.url.ends_with("/" + asset.name));
        }
    }
    for (const auto& [id, pins] : official_distributions()) {
        CAPTURE(id);
        CHECK(find_game(id));
        for (const OfficialPin& pin : pins) {
            CHECK(is_sha256_text(pin.sha256));
            CHECK(pin.url.starts_with("https://"));
            CHECK(pin.url.ends_with("/" + pin.name));
        }
    }
}

TEST_CASE("the official builds are the newest reviewed ones") {
    // The titles contain versions, so a newer build in the data needs a new title here.
    struct Case { const char* name; const char* title; };
    for (auto& [name, title] : {Case{"dolphin", "Dolphin 2609b"}, Case{"retroarch", "RetroArch 1.22.2"},
                                Case{"openttd", "OpenTTD 15.3"}}) {
        auto release = reviewed_official_release(name);
        REQUIRE(release);
        CHECK(release->name == title);
        CHECK(release->assets.at(0).managed);
        CHECK_FALSE(release->prerelease);
    }
    CHECK(reviewed_official_release("Dolphin").error() == Error("Unknown official distribution adapter."));
}

TEST_CASE("tables of the program name games that exist") {
    for (auto id : {"pc-brisquel-paxdino", "pc-brisquel-dinotale", "pc-tesmarik-automobililamborghini-raradu",
                    "pc-marrowquint-bombermanraradu", "pc-oskel-varnum-jungle-strike-snes-static-raradu"}) {
        CHECK(cartridge_port(id));
        CHECK(find_game(id));
    }
    REQUIRE(load_mod_adapters());
    for (const ModAdapter& adapter : **load_mod_adapters()) CHECK(find_game(adapter.game_id));
    // The lookup gives a result that holds a pointer, hence the star before the arrow.
    CHECK((*adapter_for_kind("banjo-nrm"))->game_id == "banjo-raraduiled");
    CHECK(adapter_for_game("nanosaur").error() == Error("This game has no native raradu mod adapter."));
    auto editions = json::read<std::map<std::string, BrowserEdition>>(document("browser-editions.json"));
    REQUIRE(editions);
    for (const auto& [id, edition] : *editions) {
        CAPTURE(id);
        CHECK(find_game(id));
        CHECK(browser_edition_url(id));
        // An edition without a source needs an address but no setup guide.
        if (edition.source) CHECK(browser_setup_guide(id));
    }
}

TEST_CASE("odd entries of the project index are passed over") {
    // Only objects with a text as id count, so 5, {} and the id 7 drop out. Further members do no
    // harm, and the second "b" merges with the first.
    CHECK(read_project_ids(R"([{"id": "b"}, 5, {}, {"id": 7}, {"id": "a", "more": []}, {"id": "b"}])") ==
          ProjectIds{"a", "b"});
    // A document that is no list gives no ids instead of an error.
    CHECK(read_project_ids(R"({"id": "a"})").empty());
}

TEST_CASE("only reviewed files of games are offered") {
    ReviewedAsset reviewed = distribution_review().game_assets.find("nanosaur")->second.at(0);
    const Game& nanosaur = *find_game("nanosaur");
    // This file agrees with its reviewed entry in every field, so each refusal below comes from
    // the one thing that was changed.
    const ReleaseAsset file{.id = reviewed.asset_id, .name = reviewed.name, .size = reviewed.size, .url = reviewed.url,
                            .sha256 = reviewed.sha256};
    CHECK(is_reviewed_release_asset(nanosaur, reviewed.tag, file));
    CHECK_FALSE(is_reviewed_release_asset(nanosaur, "v1.4.5", file));
    // Every change is made to a fresh copy, so that changes do not add up from one check to the
    // next.
    auto changed = [&](auto change) {
        ReleaseAsset other = file;
        change(other);
        return is_reviewed_release_asset(nanosaur, reviewed.tag, other);
    };
    CHECK_FALSE(changed([](ReleaseAsset& a) { a.url += "?"; }));
    // A missing digest is refused too, not only a different one.
    CHECK_FALSE(changed([](ReleaseAsset& a) { a.sha256.reset(); }));
    CHECK_FALSE(changed([](ReleaseAsset& a) { a.dependency.emplace(); }));
    CHECK(is_reviewed_release_asset(*find_game("dolphin"), "", {}));      // emulators need no review
    // The exemption above depends on the category, and an unknown category does not get it.
    CHECK_FALSE(is_reviewed_release_asset({.category = "Other"}, "", file));
    CHECK_FALSE(has_reviewed_distribution(*find_game("banjo-raraduiled")));

    // This file brings no digest of its own. It is looked up by the game, the tag and what the
    // host says about the file, and both games share the one archive.
    ReleaseAsset levels{.id = 148625434, .name = "freedoom-0.13.0.zip", .size = 24143781};
    levels.url = "https://github.com/freedoom/freedoom/releases/download/v0.13.0/" + levels.name;
    for (auto game : {"freedoom-1", "freedoom-2"}) {
        const std::string* digest = reviewed_asset_sha256(game, "v0.13.0", levels);
        REQUIRE(digest);
        CHECK(digest->starts_with("3f9b264f"));
    }
    // One byte more than the known size, and no digest is given for the file.
    ++levels.size;
    CHECK_FALSE(reviewed_asset_sha256("freedoom-1", "v0.13.0", levels));

    // Ids and sizes that only the host knows may be any; tag, name, content and address may not.
    const ReviewedAsset& angband = distribution_review().game_assets.find("angband")->second.at(0);
    // The id 5 and the size 6 are made up, while name, address and digest are taken from the
    // entry.
    ReleaseAsset other{.id = 5, .name = angband.name, .size = 6, .url = angband.url, .sha256 = angband.sha256};
    CHECK(is_reviewed_release_asset(*find_game("angband"), angband.tag, other));
    CHECK_FALSE(is_reviewed_release_asset(*find_game("angband"), "4.2.7", other));
    // A well-formed digest that belongs to another game's file must not pass.
    other.sha256 = reviewed.sha256;
    CHECK_FALSE(is_reviewed_release_asset(*find_game("angband"), angband.tag, other));
    // A document without its main member is an error that names the member, and does not pass for
    // a review with no files.
    CHECK(json::read<DistributionReview>("{}").error().text == "missing field `gameAssets`");
}
