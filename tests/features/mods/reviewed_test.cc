/*
 * Checks how the lists of reviewed mods and the native policies are read, how a mod is resolved to
 * what gets installed, which newer packages may replace a known one, and which pages may be
 * opened. The cases put JSON text into a Reviewed and look at the value or the refusal that comes
 * back. Many of them start from a text that is accepted and change a single part of it, so that a
 * refusal can be put down to that change.
 */
#include "mods/reviewed.h"
#include "base/version.h"
#include "mods/sources.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace mods;

namespace {

// An empty string stands for success, so comparing with "" tests that nothing was refused and
// shows the reason if something was.
std::string refusal(const auto& result) { return result ? "" : result.error().text; }

// Accepted as it stands. The cases replace the first match of a part, so the order of members
// matters here: "100" has to be found first in archiveBytes and "1.1.0" in minimumGameVersion.
const std::string package = R"({"kind": "zelda64-nrm", "minimumGameVersion": "1.1.0",
    "archiveUrl": "https://mods.tolvu.example/package/download/Robin/Sky/1.0.0/", "archiveBytes": 100,
    "archiveSha256": ")" + std::string(64, 'a') + R"(", "payloadPath": "sky.nrm", "payloadBytes": 90,
    "payloadSha256": ")" + std::string(64, 'b') + R"(", "nrmId": "sky", "version": "1.0.0"})";

// The text in more follows the last member, so it has to begin with a comma. The evidence has a
// plain http address, which the case about pages relies on.
std::string row(std::string_view id, std::string_view more = "") {
    return fmt::format(R"({{"id": "{}", "gameId": "zelda64", "version": "1.0.0", "title": "A mod",
                           "url": "https://mods.tolvu.example/{}", "evidence": "http://github.com/{}"{}}})",
                       id, id, id, more);
}

// The text with one part replaced by another.
std::string with(std::string_view text, std::string_view part, std::string_view other) {
    std::string changed(text);
    // Without this, a part that is no longer in the text would leave it unchanged, and a check
    // could pass or fail for the wrong reason.
    REQUIRE(changed.contains(part));
    // Only the first match is replaced.
    return changed.replace(changed.find(part), part.size(), other);
}

}

TEST_CASE("the shipped lists read, with the one native mod under its policy") {
    const Reviewed shipped;
    const auto mod = find_supported_managed_mod(shipped, "thunderstore-wendmark-kv");
    REQUIRE(mod);
    const auto identity = resolve_install_identity(shipped, *mod);
    REQUIRE(identity);
    CHECK(identity->mod_id == "Wendmark_KV");
    CHECK(identity->version == "0.0.5");
    const auto all = reviewed_source_mods(shipped).value();
    for (auto& one : all) {
        CAPTURE(one.id);
        CHECK(refusal(resolve_install_identity(shipped, one)) == "");
        // Both pages of each shipped mod have to be openable: its own and the one with the
        // evidence.
        for (bool evidence : {false, true}) CHECK(refusal(reviewed_mod_source(shipped, one.id, evidence)) == "");
    }
    // The last argument chooses between the mod's own page and that of its evidence.
    CHECK(reviewed_mod_source(shipped, "nexus-45096", false) == "https://www.nexusmods.com/morrowind/mods/45096");
    CHECK(reviewed_mod_source(shipped, "nexus-45096", true) == "https://modding-openmw.com/mods/");
}

TEST_CASE("a policy of another layout blocks every mod, and one that is off only the native ones") {
    Reviewed reviewed;
    const std::string mods = "[" + row("sky", R"(, "managed": )" + package) + "]";
    reviewed.source_mods = mods;
    // Loaded before any policy text is replaced, so it is the shipped policy that the texts below
    // are made from.
    const Policy policy = load_native_policy(reviewed).value();
    // The compact form has no space after a colon, and the parts replaced below have to match that
    // to the letter.
    const std::string policies = json::compact(std::vector{policy}),
                      size = fmt::format(R"("archiveBytes":{})", policy.archive_bytes);
    // Gives the number of mods, or the refusal. The list itself holds only sky, so "2" means that
    // the native mod was added and "1" that it was left out without an error.
    const auto native = [&](const std::string& text) {
        Reviewed other = reviewed;
        other.native_policies = text;
        const auto all = reviewed_source_mods(other);
        return all ? std::to_string(all->size()) : all.error().text;
    };
    CHECK(native(policies) == "2");
    // The version of the running program is just enough. A later one, such as 9999.0.0, switches
    // the native mod off but leaves sky in the list.
    CHECK(native(with(policies, "0.23.0", program_version)) == "2");
    CHECK(native(with(policies, "0.23.0", "9999.0.0")) == "1");
    CHECK(native(with(policies, "0.23.0", "any")) == "2");
    CHECK(native(with(policies, R"("nativeQualified":true)", R"("nativeQualified":false)")) == "1");
    CHECK(native("[]") == "Native mod policies need review.");
    CHECK(native(with(policies, "Wendmark-KV", "wendmark-KV")) == "Native mod layout needs review.");
    // 16777216 bytes are 16 MiB, the largest archive that is accepted; one byte more is refused.
    CHECK(native(with(policies, size, R"("archiveBytes":16777216)")) == "2");
    CHECK(native(with(policies, size, R"("archiveBytes":16777217)")) == "Native mod layout needs review.");
    CHECK(native(with(policies, R"("KV_Get",)", "")) == "Native mod layout needs review.");
    // An unknown member already fails when the text is read, hence another message than for a
    // layout that differs.
    CHECK(native(with(policies, R"("enabled")", R"("more": 1, "enabled")")) ==
          "Native mod review data is unavailable.");
    // Ids are compared with regard to case, so "Sky" does not find sky.
    CHECK(refusal(find_supported_managed_mod(reviewed, "Sky")) == "Choose a supported managed mod.");
}

TEST_CASE("lists are read strictly where they say what is installed") {
    const auto read = [](std::string_view list) {
        Reviewed reviewed;
        reviewed.source_mods = list;
        return refusal(reviewed_source_mods(reviewed));
    };
    const auto managed = [&](std::string_view package) {
        return read("[" + row("sky", fmt::format(R"(, "managed": {})", package)) + "]");
    };
    const std::string refused = "Reviewed mods are unavailable.";
    // A null package counts as none at all, whereas null for the dependencies inside a package is
    // refused below.
    CHECK(managed("null") == "");
    CHECK(managed(package) == "");
    // Sizes have to be whole numbers that are not negative: the string "100", 100.0 and -1 are all
    // refused.
    CHECK(managed(with(package, "100", "\"100\"")) == refused);
    CHECK(managed(with(package, "100", "100.0")) == refused);
    CHECK(managed(with(package, "100", "-1")) == refused);
    CHECK(managed(with(package, R"("kind")", R"("title": 1, "kind")")) == refused);
    CHECK(managed(with(package, R"("kind")", R"("dependencies": null, "kind")")) == refused);
    // A member that is given twice is refused, even with the same value.
    CHECK(read("[" + row("sky", R"(, "id": "sky")") + "]") == refused);
    CHECK(read("[] x") == refused);
    // A mod may also be written as an array of its members in order. Five values are one too few;
    // with the sixth the row is read, and null will do for the last three.
    CHECK(read(R"([["sky", "zelda64", "1.0.0", null, null]])") == refused);
    CHECK(read(R"([["sky", "zelda64", "1.0.0", null, null, null]])") == "");
}

TEST_CASE("a mod is installed by the adapter of its own game") {
    const Reviewed reviewed;
    const auto resolve = [&](std::string_view text) {
        return refusal(resolve_install_identity(reviewed, json::read<Mod>(text).value()));
    };
    const std::string sky = row("sky", R"(, "managed": )" + package),
                      ambiguous = "This mod package has an ambiguous game or install format.";
    CHECK(resolve(sky) == "");
    // This kind is known but belongs to another game than the mod's zelda64, so it is ambiguous.
    // An unknown kind gets the message about a different adapter.
    CHECK(resolve(with(sky, "zelda64-nrm", "banjo-nrm")) == ambiguous);
    CHECK(resolve(with(sky, "zelda64-nrm", "other")) == "This package needs a different mod adapter.");
    CHECK(resolve(with(sky, R"("managed")", R"("managedNative": "sky", "managed")")) == ambiguous);
    // A mod without any package is taken for a native one, and then fails the comparison with the
    // policy.
    CHECK(resolve(row("sky")) == "The native mod identity differs from its reviewed policy.");
}

TEST_CASE("a newer package is taken only as the same mod of the same author") {
    const Hosts hosts = Reviewed().hosts;
    // The version stands both in the address and in the package, and the two have to agree, so
    // both are raised.
    const std::string newer =
        with(with(package, "Sky/1.0.0", "Sky/1.1.0"), R"("version": "1.0.0")", R"("version": "1.1.0")");
    const auto review = [&](const std::string& offered, const std::string& known = package) {
        const auto read = [](const std::string& text) { return json::read<Package>(text).value(); };
        return refusal(review_mod_update(read(offered), read(known), hosts));
    };
    CHECK(review(newer) == "");
    // 443 is the default port of https, so naming it leaves the host the same. Port 8443 is
    // refused below.
    CHECK(review(with(newer, "example/", "example:443/")) == "");
    // The first match is the least game version, which goes from 1.1.0 to 1.2.0. It may rise with
    // an update but not fall, as 1.0.9 shows below.
    CHECK(review(with(newer, "1.1.0\",", "1.2.0\",")) == "");
    // An address without a scheme gets its own message, which tells whether the offered or the
    // known package is at fault.
    CHECK(review(with(newer, "https://mods", "mods")) == "Invalid mod download.");
    CHECK(review(newer, with(package, "https://mods", "mods")) == "Invalid reviewed mod download.");
    // Each pair spoils one thing in a package that is otherwise accepted: the author, the address,
    // its agreement with the version, the kind, the id, the payload's name, the least game
    // version, a size, the spelling of a digest or the dependencies. The refusal is the same for
    // all of them.
    for (auto& [part, other] : std::vector<std::pair<std::string, std::string>>{
             {"Robin", "Alex"}, {"https:", "http:"}, {"example/", "example:8443/"}, {"1.1.0/", "1.1.0/?"},
             {"1.1.0/", "1.1.0/#a"}, {"1.1.0/", "1.1.0"}, {"//mods", "//me@mods"}, {"//mods", "//one.mods"},
             {"Sky/1.1.0", "Sky/1.2.0"}, {"zelda64-nrm", "banjo-nrm"}, {R"("sky")", R"("moon")"},
             {"sky.nrm", "moon.nrm"},
             {R"("minimumGameVersion": "1.1.0")", R"("minimumGameVersion": "1.0.9")"},
             {R"("minimumGameVersion": "1.1.0")", R"("minimumGameVersion": "1.1")"}, {"100", "0"}, {"90", "8388609"},
             {"aaaa", "AAAA"}, {R"("kind")", R"("dependencies": ["stars"], "kind")"}}) {
        CAPTURE(other);
        CHECK(review(with(newer, part, other)) ==
              "The mod update does not match its reviewed game, author or package format.");
    }
    // A known package may leave the game version open, and an update may then name one. An update
    // that leaves it open itself is refused even so.
    const std::string unversioned = with(package, R"("minimumGameVersion": "1.1.0")", R"("minimumGameVersion": "any")");
    CHECK(review(newer, unversioned) == "");
    CHECK(review(with(newer, R"("minimumGameVersion": "1.1.0")", R"("minimumGameVersion": "any")"), unversioned) != "");
}

TEST_CASE("only pages of known hosts are opened for reviewed mods, exactly as they are stored") {
    Reviewed reviewed;
    // Sky stands in both lists, and only the row in the first has a dependency. The hosts of moon
    // and sun differ from that of sky in case and by a subdomain.
    const std::string openmw = "[" + row("sky", R"(, "dependencies": ["stars"])") + "]",
                      mods = "[" + row("sky") + "," + with(row("moon"), "https://mods", "https://MODS") + "," +
                             with(row("sun"), "https://mods", "https://one.mods") + "]";
    reviewed.openmw_mods = openmw;
    reviewed.source_mods = mods;
    const auto page = [&](std::string_view id, bool evidence = false) {
        const auto found = reviewed_mod_source(reviewed, id, evidence);
        return found ? *found : found.error().text;
    };
    // The host is matched without regard to case, but the address is returned as it was stored,
    // capitals included.
    CHECK(page("moon") == "https://MODS.tolvu.example/moon");
    CHECK(page("sun") == "This mod source is not supported.");
    CHECK(page("moon", true) == "This mod source is not supported.");
    CHECK(page("Moon") == "Choose a mod from the reviewed catalogue.");
    using Ids = std::vector<std::string>;
    // The game asked for is compared with the gameId of the row, which is zelda64 even in the
    // openmw list. Asking for openmw therefore finds nothing.
    CHECK(reviewed_mod_requirements(reviewed, "sky", "zelda64") == Ids{"stars"});
    CHECK(reviewed_mod_requirements(reviewed, "sky", "openmw") == Ids{});
}
