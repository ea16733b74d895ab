/*
 * Checks how mod metadata is read, from the smallest piece to the largest: version texts,
 * dependency texts, the JSON manifest, and then the manifest inside an archive or a folder. Limits
 * are tested in pairs, the last size that passes and the first that fails. Failures are compared
 * by their message, which separates a manifest that cannot be read from one whose values are
 * malformed. The archive cases take the pack's kind from its path, and the folder cases work on
 * real files in a temporary folder.
 */
#include "mod_formats/manifest.h"
#include "support/folder.h"
#include "support/packs.h"
#include <doctest/doctest.h>

using namespace mod_formats;

namespace {

constexpr char unreadable[] = "The pack's metadata could not be checked.";
constexpr char invalid[] = "The pack’s dependency or version metadata is invalid.";

// Gives the id on success and the message on failure, so that one comparison covers both outcomes.
std::string id_or_problem(std::string_view manifest) {
    const auto read = read_manifest(manifest);
    return read ? read->id : read.error().text;
}

std::string repeated(std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

}

TEST_CASE("versions of mods have three numbers") {
    using Case = std::pair<const char*, const char*>;
    // An empty wanted text means that the parser must refuse. Leading zeros go and suffixes are
    // dropped, so 01.2.3 and 1.2.3-beta.1 both become 1.2.3. Each number ends at 65535, and a
    // control character is refused even in the suffix.
    for (auto [text, wanted] : {Case("1.2.3", "1.2.3"), {"01.2.3", "1.2.3"}, {"1.2.3-beta.1", "1.2.3"},
                                {"1.2.3+a.b", "1.2.3"}, {"65535.65535.65535", "65535.65535.65535"}, {"1.2", ""}, {"1..3", ""}, {"1.2.", ""},
                                {"1.2.-1", ""}, {"v1.2.3", ""}, {"1.2.x", ""}, {"1.2.65536", ""}, {"1.2.3.4", ""},
                                {"+1.2.3", ""}, {"1.2.3-\t", ""}, {"", ""}}) {
        CAPTURE(text);
        const auto version = parse_mod_version(text);
        CHECK((version ? version->text() : "") == wanted);
    }
    // The whole text may have 80 characters: the six of "1.2.3-" and 74 more.
    CHECK(parse_mod_version("1.2.3-" + std::string(74, 'x')));
    CHECK_FALSE(parse_mod_version("1.2.3-" + std::string(75, 'x')));
}

TEST_CASE("a dependency is an id, perhaps with the oldest version that will do") {
    CHECK(parse_mod_dependency("some_mod") == ModDependency{"some_mod", {}});
    CHECK(parse_mod_dependency("_x:1.0.0") == ModDependency{"_x", {1, 0, 0}});
    CHECK(parse_mod_dependency("A1:0.1.2-rc.1") == ModDependency{"A1", {0, 1, 2}});
    CHECK(parse_mod_dependency(std::string(120, 'a')));
    for (std::string text : {"", "1mod", "some-mod", "some_mod:", "some_mod:1.0", ":1.0.0"})
        CHECK_FALSE(parse_mod_dependency(text));
    CHECK_FALSE(parse_mod_dependency(std::string(121, 'a')));
}

TEST_CASE("a manifest needs an id and nothing else") {
    // An unknown member such as colour is ignored. A missing version leaves the default one and
    // makes the manifest incomplete, but is no error.
    const auto bare = read_manifest(R"({"id": "sky", "colour": 3})").value();
    CHECK(bare.id == "sky");
    CHECK_FALSE(bare.is_complete);
    CHECK(bare.version == ModVersion());
    const auto whole = read_manifest(mod_manifest("sky", "1.2.3", R"(, "dependencies": ["b:1.0.0", "a"])")).value();
    CHECK(whole.is_complete);
    CHECK(whole.version == ModVersion{1, 2, 3});
    // Dependencies keep the order of the manifest, and one without a version gets the default
    // version.
    CHECK(whole.dependencies == std::vector<ModDependency>{{"b", {1, 0, 0}}, {"a", {}}});
    CHECK(whole.game_id == "mm");

    // Doubled braces are how fmt writes single ones, so the text put in becomes further members
    // after the id.
    const auto with = [](std::string_view more) { return fmt::format(R"({{"id": "sky", {}}})", more); };
    CHECK(id_or_problem(with(R"("dependencies": {}, "version": null)")) == "sky");
    // A repeated member or a value of the wrong JSON type makes the manifest unreadable. The next
    // group has the right types but malformed contents, and gets the other message.
    for (auto more : {R"("id": "sky")", R"("dependencies": null)", R"("dependencies": {"a": 1})",
                      R"("dependencies": [1])", R"("version": 1)", R"("authors": "me")"})
        CHECK(id_or_problem(with(more)) == unreadable);
    for (auto more : {R"("version": "1.0")", R"("minimum_raradu_version": "1")", R"("dependencies": ["a-b"])",
                      R"("optional_dependencies": ["a:"])", R"("game_id": "m\tm")"})
        CHECK(id_or_problem(with(more)) == invalid);
    const auto needing = [&](int required, int optional) {
        // The last "a" stands in the format itself, without a comma, so both counts must be at
        // least 1.
        return with(fmt::format(R"("dependencies": [{}"a"], "optional_dependencies": [{}"a"])",
                                repeated(R"("a", )", required - 1), repeated(R"("a", )", optional - 1)));
    };
    // 40 and 24 make 64 entries, which pass although they all name the same mod; a 65th is
    // refused.
    CHECK(id_or_problem(needing(40, 24)) == "sky");
    CHECK(id_or_problem(needing(40, 25)) == invalid);

    CHECK(id_or_problem("{}") == unreadable);
    CHECK(id_or_problem(R"({"id": "a\tb"})") == unreadable);
    // The messages are far shorter than 256 characters, so this size can only be that of the id.
    CHECK(id_or_problem(R"({"id": ")" + std::string(256, 'a') + "\"}").size() == 256);
    CHECK(id_or_problem(R"({"id": ")" + std::string(257, 'a') + "\"}") == unreadable);
    // Nesting this deep has to end in an error, even in a member that nothing reads.
    CHECK(id_or_problem(R"({"id": "a", "x": )" + repeated("[", 10'000) + repeated("]", 10'000) + "}") == unreadable);
}

TEST_CASE("a pack of textures without a manifest is called by its file") {
    const auto read = [](const std::string& archive, const char* path) {
        return read_pack_manifest(PackArchive::of(archive::Input(archive)).value(), path, kind_of_pack(path));
    };
    const std::string below = make_zip({{"folder/mod.json", mod_manifest("sky")}});
    const auto stand_in = read(below, "mods/HD Textures.rtz").value();
    CHECK(stand_in.id == "HD Textures");
    CHECK(stand_in.is_complete);
    CHECK(read(below, "mods/HD Textures.NRM").error().text == unreadable);
    CHECK(read(make_mod(mod_manifest("sky")), "a.nrm").value().id == "sky");
    const std::string manifest = mod_manifest("sky");
    // Spaces after the JSON bring the manifest to exactly 65,536 bytes without changing its
    // meaning; the next line has one byte more.
    CHECK(read(make_mod(manifest + std::string(65'536 - manifest.size(), ' ')), "a.nrm"));
    CHECK(read(make_mod(manifest + std::string(65'537 - manifest.size(), ' ')), "a.nrm").error().text == unreadable);
}

TEST_CASE("a mod may be a folder with a manifest") {
    TemporaryFolder folder;
    const auto make = [&](const char* name, std::string_view manifest) {
        std::filesystem::create_directory(folder / name);
        write_text(folder / name / "mod.json", manifest);
        return folder / name;
    };
    const auto good = make("good", mod_manifest("sky"));
    CHECK(read_folder_manifest(good).value()->manifest.id == "sky");
    // The malformed version gives the general message here, unlike in read_manifest.
    CHECK(read_folder_manifest(make("bad", R"({"id": "a", "version": "1"})")).error().text == unreadable);
    const auto long_one = make("long", mod_manifest("sky") + std::string(65'536, ' '));
    CHECK(read_folder_manifest(long_one).error().text == unreadable);
    // A folder without mod.json is a success that holds nothing, not an error, and so is a link to
    // a good folder.
    CHECK_FALSE(read_folder_manifest(folder.path).value());
    std::filesystem::create_directory_symlink(good, folder / "link");
    CHECK_FALSE(read_folder_manifest(folder / "link").value());
    // The name must be free first, because create_symlink fails when something already has it.
    std::filesystem::remove(good / "mod.json");
    std::filesystem::create_symlink(long_one / "mod.json", good / "mod.json");
    CHECK(read_folder_manifest(good).error().text == unreadable);
}
