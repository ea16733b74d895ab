/*
 * Checks the rules that decide whether a job has to wait and whether a release counts as an
 * update. The helpers build an installed game, a release and a job that fit together: the
 * release's only asset has the id and digest of the installed one, so by default just the version
 * and the release id differ. The tests then change the details that their rule depends on.
 */
#include "downloads/update_policy.h"
#include <doctest/doctest.h>

using namespace downloads;
using catalogue::ReleaseInfo;
using library::UpdateMode;

namespace {

library::Entry installed(std::string version = "v1.2.9") {
    library::Entry entry{.game_id = "ares", .now = {.managed = library::ManagedInstallation()}};
    library::InstalledVersion& current = entry.now.managed->current;
    current.version = std::move(version);
    current.release_id = 1;
    current.asset_id = 10;
    current.digest = "aa";
    return entry;
}

ReleaseInfo release(std::string tag = "V1.3", std::uint64_t id = 2) {
    return {.game_id = "ares",
            .release_id = id,
            .tag = std::move(tag),
            .assets = {{.id = 10, .sha256 = "aa", .managed = true}}};
}

Job job(Origin origin, ReleaseInfo what = release()) {
    return {.game_id = "ares", .release = what, .asset = what.assets[0], .origin = origin};
}

}

TEST_CASE("a held game takes only the version that is installed") {
    library::Entry entry = installed();
    entry.updates = {.mode = UpdateMode::priority, .hold = true};
    CHECK(why_held(&entry, job(Origin::manual)) == Wait::hold);
    CHECK_FALSE(why_held(&entry, job(Origin::manual, release("v1.2.9", 1))));
    // Same tag and release id, but another digest: that is no longer the installed version, so the
    // hold applies. An added dependency has the same effect below.
    ReleaseInfo changed = release("v1.2.9", 1);
    changed.assets[0].sha256 = "bb";
    CHECK(why_held(&entry, job(Origin::manual, changed)) == Wait::hold);
    changed = release("v1.2.9", 1);
    changed.assets[0].dependency.emplace();
    CHECK(why_held(&entry, job(Origin::manual, changed)) == Wait::hold);
}

TEST_CASE("a policy admits the jobs that come no later than itself") {
    library::Entry entry = installed();
    struct Case { UpdateMode mode; bool on_launch, automatic; };
    for (auto& [mode, on_launch, automatic] :
         {Case{UpdateMode::manual, false, false}, Case{UpdateMode::on_launch, true, false},
          Case{UpdateMode::automatic, true, true}, Case{UpdateMode::priority, true, true}}) {
        entry.updates.mode = mode;
        CHECK_FALSE(why_held(&entry, job(Origin::manual)));
        // why_held gives nothing for a job that may go ahead, so its negation means admitted.
        CHECK(!why_held(&entry, job(Origin::on_launch)) == on_launch);
        CHECK(!why_held(&entry, job(Origin::automatic)) == automatic);
    }
    CHECK(why_held(nullptr, job(Origin::automatic)) == Wait::policy);
}

TEST_CASE("versions are compared number by number, when they are written alike") {
    // The release id differs from the installed one in each call, so equal tags are refused for
    // their versions and not for being the same release.
    auto is_newer = [](std::string installed_version, std::string tag) {
        return policy_update_candidate(installed(std::move(installed_version)), release(std::move(tag))).has_value();
    };
    CHECK(is_newer("v1.2.9", "V1.3"));
    CHECK(is_newer(" 1.2 ", "1.10"));
    // One has the v and the other has not, so they are not written alike and neither counts as
    // newer. The case of the letter does not matter, as v1.2.9 and V1.3 show.
    CHECK_FALSE(is_newer("v1.2", "1.3"));
    CHECK_FALSE(is_newer("1.2.3.4", "1.2.3.4"));
    CHECK_FALSE(is_newer("1.3", "1.2.9"));
    // The last number is 2 to the power of 64, one more than an unsigned 64-bit integer holds.
    // Even compared with itself, an odd version gives no result rather than equal.
    for (auto odd : {"1.2.3-beta", "1..2", "1.2.", "1.2.3.4.5", "latest", "1.18446744073709551616"})
        CHECK_FALSE(compare_versions(odd, odd));
}

TEST_CASE("an older release is no update, and takes the place of no newer one") {
    struct Case { std::string installed, tag; bool is_update; };
    for (auto& [has, tag, is_update] : std::initializer_list<Case>{{"v149", "v148", false},
                                                                   {"v1.10", "V1.9.2", false},
                                                                   {"v149", "v149", true},       // its files were replaced
                                                                   {"nightly-0105", "nightly", true},
                                                                   {"latest", "latest", true},
                                                                   {"v149", "2024.1", true}}) {
        CAPTURE(tag);
        const library::Entry entry = installed(has);
        CHECK(update_available(entry, release(tag)) == is_update);
        // A job that the player started passes each policy, so only the age of the release can
        // hold it here. Versions without an order, such as v149 and 2024.1, are let through.
        const auto held = why_held(&entry, job(Origin::manual, release(tag)));
        CHECK(held == (is_update ? std::nullopt : std::optional(Wait::older)));
    }
}

TEST_CASE("an update comes by itself only when there is one file to take") {
    const library::Entry entry = installed();
    CHECK(policy_update_candidate(entry, release()) == 10);
    ReleaseInfo other = release();
    other.prerelease = true;
    CHECK_FALSE(policy_update_candidate(entry, other));
    other = release();
    other.assets.push_back({.id = 11, .managed = true});
    CHECK_FALSE(policy_update_candidate(entry, other));
    // An unmanaged asset does not count, so asset 10 is again the only choice.
    other.assets[1].managed = false;
    CHECK(policy_update_candidate(entry, other));
    CHECK_FALSE(update_available(entry, release("v1.2.9", 1)));
    CHECK_FALSE(update_available(library::Entry(), release()));
    // Asset 10 is still there unchanged, only in second place, so the installed one has to be
    // looked for among the assets and not taken from the front.
    other = release("v1.2.9", 1);
    other.assets.insert(other.assets.begin(), {.id = 11, .managed = true});
    CHECK_FALSE(update_available(entry, other));              // the release's package for other computers
}
