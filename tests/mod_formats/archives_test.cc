/*
 * Builds zip archives in memory and checks which are accepted and with what words the others are
 * refused. The plain package is checked alone first, then as the payload inside a downloaded
 * archive, then together with a native library. Sizes and digests of the reviewed state are
 * computed from the archive just built, so a freshly made download agrees with its review. A test
 * then changes one thing, in the archive or in the review, and the exact refusal shows which check
 * caught it.
 */
#include "json/read.h"
#include "mod_formats/n64_package.h"
#include "mod_formats/native_archive.h"
#include "mod_formats/source_archive.h"
#include "support/zip.h"
#include <doctest/doctest.h>

using namespace mod_formats;

namespace {

using Members = std::vector<ZipMember>;

// An empty text means accepted, also in the tables below. It works for results of different types,
// as long as their error has a text.
std::string refusal(const auto& result) { return result ? "" : result.error().text; }

const std::string about = R"({"id": "evening_sky", "version": "1.0.0", "game_id": "mm",
                              "minimum_raradu_version": "1.2.0", "dependencies": []})";

std::string payload_with(std::string about) { return make_zip({{"mod.json", about}, {"sky.txt", "0 0 1"}}); }

// An archive with its own review, which tells the truth of it.
struct Download {
    std::string archive;
    Package package;
    std::string check() const { return refusal(verify_mod_download(package, archive, "mm")); }
};

Download download(const Members& members) {
    const std::string archive = make_zip(members);
    Package package{.minimum_game_version = "1.2.0", .archive_bytes = archive.size(),
                    .archive_sha256 = sha256_hex(archive), .payload_path = "evening_sky.nrm", .nrm_id = "evening_sky",
                    .version = "1.0.0"};
    // Without a member of that name the payload's size and digest stay unset; with several, the
    // last one counts.
    for (auto& member : members)
        if (member.name == package.payload_path)
            package.payload_bytes = member.content.size(), package.payload_sha256 = sha256_hex(member.content);
    return {archive, package};
}

}

TEST_CASE("a package is judged by its directory before anything in it is unpacked") {
    const ZipMember mod{"mod.json", about};
    // Names that climb, start at the root or use backslashes, and the device name aux.txt, are
    // refused as filenames. Other spellings of Windows devices, symbolic links and repeated names
    // get the first message. Names are compared without regard to ASCII case, so Data/A.txt
    // clashes with data/a.txt, but É.txt and é.txt may stand side by side.
    const std::string unsafe = "N64 mod contains an unsafe or oversized entry.",
                      name = "The archive contains an unsafe filename.";
    // 32 MiB, the most a single member may claim. One byte more is refused, and so are two members
    // of this size along with the metadata. The members only claim it and have no content, so
    // accepting one shows that it was not unpacked.
    const std::uint32_t half = 32 << 20;
    struct Case { Members members; std::string refusal; };
    // Metadata may have 65,536 bytes: "[]" and 65,534 spaces just fit. The limit also holds for
    // what comes out of unpacking, as the row with 70,000 spaces that claims 9 shows. Here the
    // metadata need only be well-formed JSON of at most 127 levels, so a bare [] passes; what it
    // says is compared with the review elsewhere. mod.json is looked up with its case, and its
    // checksum is verified.
    for (auto& [members, expected] : std::vector<Case>{
             {{mod, {"textures/", ""}, {"É.txt", ""}, {"é.txt", ""}}, ""},
             {{mod, {"../evil", ""}}, name},
             {{mod, {"/etc/evil", ""}}, name},
             {{mod, {"a\\..\\evil", ""}}, name},
             {{mod, {"aux.txt", ""}}, name},
             {{mod, {"\x80.txt", ""}}, ""},                   // code page 437
             {{mod, {"CONOUT$.txt", ""}}, unsafe},
             {{mod, {"x/com².dat", ""}}, unsafe},
             {{mod, {"con .txt", ""}}, unsafe},
             {{mod, {"Data/A.txt", ""}, {"data/a.txt", ""}}, unsafe},
             {{mod, {"a.txt", ""}, {"a.txt", ""}}, unsafe},
             {{mod, {.name = "link", .content = "/etc", .attributes = 0120777u << 16}}, unsafe},
             {{mod, {.name = "a", .size = half}}, ""},
             {{mod, {.name = "a", .size = half + 1}}, unsafe},
             {{{.name = "a", .size = half}, {.name = "b", .size = half}, mod}, unsafe},
             {{mod, {.name = "secret", .flags = 1}}, "Invalid N64 mod entry."},
             {{{"MOD.JSON", about}}, "N64 mod metadata is missing."},
             {{{.name = "mod.json", .content = about, .crc = 1}}, "N64 mod metadata could not be read."},
             {{{"mod.json", std::string(65'537, ' ')}}, "N64 mod metadata exceeds its budget."},
             {{{.name = "mod.json", .content = std::string(70'000, ' '), .deflated = true, .size = 9}},
              "N64 mod metadata exceeds its budget."},
             {{{"mod.json", "[]" + std::string(65'534, ' ')}}, ""},
             {{{"mod.json", "{},"}}, "Invalid N64 mod metadata."},
             {{{"mod.json", std::string(127, '[') + std::string(127, ']')}}, ""},
             {{{"mod.json", std::string(128, '[') + std::string(128, ']')}}, "Invalid N64 mod metadata."}}) {
        // The last member tells most rows apart. A row needs at least one member, since back() on
        // an empty vector is undefined.
        CAPTURE(members.back().name);
        CHECK(refusal(validate_n64_mod_package(make_zip(members))) == expected);
    }
}

TEST_CASE("a package has one directory, where its end record says and within the budget") {
    const std::string good = payload_with(about), budget = "Mod ZIP directory exceeds its review budget.";
    // The end record of a zip has at least 22 bytes, so 21 can't be an archive. The next line is
    // one byte over 8 MiB.
    CHECK(refusal(validate_n64_mod_package(std::string(21, ' '))) == "Mod ZIP exceeds its byte budget.");
    CHECK(refusal(validate_n64_mod_package(std::string((8 << 20) + 1, ' '))) == "Mod ZIP exceeds its byte budget.");
    // An archive without entries has a valid directory and fails only for want of mod.json.
    CHECK(refusal(validate_n64_mod_package(make_zip({}))) == "N64 mod metadata is missing.");
    CHECK(refusal(validate_n64_mod_package(good + "x")) == "Mod ZIP directory is unavailable.");
    // The entries share one name, yet the refusal is about the directory's budget, so that is
    // checked before names are compared.
    CHECK(refusal(validate_n64_mod_package(make_zip(Members(4'097, {"a", ""})))) == budget);
    // Readers that trust the offset find another directory here than those that look before the end record.
    CHECK(refusal(validate_n64_mod_package("before it" + good)) == "Invalid N64 mod package.");
}

TEST_CASE("an archive gives its payload only when all is as it was reviewed") {
    // The payload is itself a zip, packed as a member of the outer archive. Both layers are
    // checked, and the inner one is what a successful call returns.
    const ZipMember payload{"evening_sky.nrm", payload_with(about)};
    const Download good = download({payload, {"README.md", "An evening."}});
    CHECK(verify_mod_download(good.package, good.archive, "mm") == payload.content);
    const std::string changed = "The mod archive did not match its published size and SHA-256.",
                      review = "This mod's game, version or requirements changed and need review.";
    CHECK(refusal(verify_mod_download(good.package, good.archive + " ", "mm")) == changed);
    CHECK(refusal(verify_mod_download(good.package, good.archive, "bk")) == review);

    const auto with = [&](auto change) {
        // Each change is made to a fresh copy, so that changes don't add up and the refusal
        // belongs to one of them.
        Download other = good;
        change(other.package);
        return other.check();
    };
    // Flipping the lowest bit gives another character for certain, so the digest can't match by
    // chance.
    CHECK(with([](Package& p) { p.archive_sha256[0] ^= 1; }) == changed);
    // The payload is found by its exact name, although names that differ only in case count as a
    // clash elsewhere.
    CHECK(with([](Package& p) { p.payload_path = "Evening_sky.nrm"; }) ==
          "The reviewed mod payload is missing or duplicated.");
    CHECK(with([](Package& p) { ++p.payload_bytes; }) == "The mod payload size changed.");
    CHECK(with([](Package& p) { p.payload_sha256[0] ^= 1; }) == "The mod payload did not match its published SHA-256.");
    CHECK(with([](Package& p) { p.dependencies = {"first_stars"}; }) == review);
    CHECK(with([](Package& p) { p.minimum_game_version = "1.2.1"; }) == review);

    const std::string unsafe = "The mod archive contains an unsafe entry.";
    CHECK(download({payload, {"Evening_Sky.nrm", ""}}).check() == unsafe);
    CHECK(download({payload, {"../evening_sky.nrm", ""}}).check() == "The archive contains an unsafe filename.");
    // The review matches this archive in size and digest, so it is the unpacked size of the zeros
    // that is refused.
    CHECK(download({payload, {"zeros", std::string(33 << 20, '\0'), true}}).check() == unsafe);
    CHECK(download(Members(257, payload)).check() == "Mod ZIP directory exceeds its review budget.");
    // The bytes agree with their published digest, and only opening them as an archive shows that
    // they are none.
    CHECK(download({{"evening_sky.nrm", "no archive, as it seems"}}).check() == "Mod ZIP directory is unavailable.");

    // Packs new metadata and computes the review from the result, so sizes and digests agree and
    // only the metadata can be at fault.
    const auto says = [](std::string about) { return download({{"evening_sky.nrm", payload_with(about)}}).check(); };
    const auto replaced = [&](std::string_view part, std::string_view other) {
        std::string text = about;
        // The part must occur in the metadata: replace throws when find comes back without a
        // position.
        return says(text.replace(text.find(part), part.size(), other));
    };
    // Dependencies may be an empty list or an empty map; null is neither and has a refusal of its
    // own.
    CHECK(replaced("[]", "{}") == "");
    CHECK(replaced("[]", "null") == "The mod dependencies need review.");
    CHECK(replaced("[]", R"(["first_stars"])") == review);
    CHECK(replaced(R"("1.0.0")", "1") == review);
    CHECK(says("[]") == review);
}

TEST_CASE("a mod with code of its own is the one that was reviewed, and its library comes with it") {
    const std::string mod = R"({"id": "kv", "version": "0.0.5", "game_id": "mm", "minimum_raradu_version": "1.2.0",
                                "native_libraries": {"KV": ["get", "set"]}, "dependencies": {}})";
    const auto members_with = [](const std::string& mod) {
        return Members{{"kv.nrm", make_zip({{"mod.json", mod}})}, {"KV.dll", "code"}, {"README.md", "Keys."}};
    };
    // The payload has to be the first member, as its size and digest are taken from there. The
    // policy is made anew for each call and handed to change before the archive is verified, so a
    // test can spoil a single field. The result is the library's content or the refusal, and an
    // accepted payload is compared on the way.
    const auto check = [](const Members& members, auto change) {
        const std::string archive = make_zip(members), &payload = members[0].content;
        Policy policy{.id = "kv", .game_code = "mm", .nrm_id = "kv", .version = "0.0.5",
                      .minimum_game_version = "1.2.0", .module = "KV", .exports = {"get", "set"}, .archive_bytes = archive.size(),
                      .archive_sha256 = sha256_hex(archive), .payload = {"kv.nrm", payload.size(), sha256_hex(payload)},
                      .library = {"KV.dll", 4, sha256_hex("code")},
                      .allowed_members = {"kv.nrm", "KV.dll", "kv.DLL", "README.md"}};
        change(policy);
        const auto bundle = verify_native_archive(policy, archive);
        if (bundle) CHECK(bundle->payload == payload);
        return bundle ? bundle->library : bundle.error().text;
    };
    const auto as_reviewed = [](Policy&) {};
    const Members good = members_with(mod);
    CHECK(check(good, as_reviewed) == "code");

    const std::string changed = "Native mod game, identity, requirements or exports changed.",
                      foreign = "Native mod archive contains an unreviewed or unsafe member.";
    const auto with = [&](ZipMember more) { return check({good[0], good[1], more}, as_reviewed); };
    CHECK(with({"other.txt", ""}) == foreign);
    // kv.DLL is on the list of allowed members, so it is refused not as unknown but for clashing
    // with KV.dll in all but case.
    CHECK(with({"kv.DLL", ""}) == foreign);
    CHECK(with({"../KV.dll", ""}) == "The archive contains an unsafe filename.");
    CHECK(with({.name = "README.md", .flags = 1}) == "Invalid native mod entry.");
    CHECK(check(good, [](Policy& p) { p.archive_sha256[5] ^= 1; }) ==
          "The native mod archive differs from its reviewed size or SHA-256.");
    CHECK(check(good, [](Policy& p) { p.library.sha256[5] ^= 1; }) == "Native mod member SHA-256 changed.");
    // The library really has 4 bytes. A published size of 5 is a mismatch, while 0 is turned down
    // as a size before any comparison.
    CHECK(check(good, [](Policy& p) { p.library.bytes = 5; }) == "Native mod member size changed.");
    CHECK(check(good, [](Policy& p) { p.library.bytes = 0; }) == "Native mod member exceeds its budget.");
    CHECK(check(good, [](Policy& p) { p.library.path = "KV2.dll"; }) == "Native mod member is missing.");
    // The order of exports counts: the metadata lists get before set.
    CHECK(check(good, [](Policy& p) { p.exports = {"set", "get"}; }) == changed);
    CHECK(check(good, [](Policy& p) { p.game_code = "bk"; }) == changed);
    const auto needing = [&](std::string_view needed) {
        std::string text = mod;
        // The first {} in the metadata is the value of dependencies, so nothing else is replaced.
        // The policy takes its digests from the new archive.
        return check(members_with(text.replace(text.find("{}"), 2, needed)), as_reviewed);
    };
    CHECK(needing("[]") == "code");
    CHECK(needing("null") == changed);
    CHECK(needing(R"(["first_stars"])") == changed);
}
