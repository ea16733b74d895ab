/*
 * Checks how an archive of OpenMW data is understood from its member paths alone, and how a ZIP's
 * end record is judged. Data roots are first derived from the paths, then members are assigned to
 * them, and an archive with anything but one clear root is refused. Further cases cover which
 * members may be imported, which names collide, and how many folders are allowed. The ZIP cases
 * patch single bytes of a valid archive, so each refusal has one cause.
 */
#include "mod_formats/openmw_archive.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace mod_formats;

namespace {

using Paths = std::vector<std::string_view>;
using Roots = std::vector<std::string>;

// The root among those to which the path belongs; "-" when to none.
std::string root_of(const Roots& roots, std::string_view path) {
    // The result is an index into roots, not a path. The empty string is a root itself, the top of
    // the archive, so "-" has to stand for none.
    const auto root = find_data_root(roots, path);
    return root ? roots[*root] : "-";
}

}

TEST_CASE("the folders that the engine can read are found by what lies in them") {
    // The root is what lies above the first known folder, whatever its case:
    // a/b/Textures/c/Meshes/d.dds gives a/b. A bare "esp" counts like a plugin at the top, but
    // "a/esp" does not.
    for (auto& [path, root] : std::initializer_list<std::pair<const char*, Roots>>{
             {"Data Files/Meshes/a.nif", {"Data Files"}}, {"MESHES/a.nif", {""}},
             {"a/b/Textures/c/Meshes/d.dds", {"a/b"}}, {"Optional/Plugin.ESP", {"Optional"}},
             {"Plugin.esp", {""}}, {"Docs/readme.txt", {}}, {"meshes", {""}}, {"esp", {""}}, {"a/esp", {}}}) {
        CAPTURE(path);
        CHECK(distinct_data_roots({path}) == root);
    }
    // The roots come sorted and without duplicates; music/a and music/b both give the empty one.
    CHECK(distinct_data_roots({"Data Files/a.esp", "00 Core/icons/a", "music/a", "music/b"}) ==
          Roots{"", "00 Core", "Data Files"});
}

TEST_CASE("a member belongs to its own data root, or to the deepest around it") {
    const Roots roots = {"", "Extras", "Extras/More"};
    CHECK(root_of(roots, "readme.txt") == "");
    CHECK(root_of(roots, "Extras/readme.txt") == "Extras");
    CHECK(root_of(roots, "Extras/More/a/readme.txt") == "Extras/More");
    // Only whole path components match, so Extras2 does not lie in Extras.
    CHECK(root_of(roots, "Extras2/readme.txt") == "");
    CHECK(root_of(roots, "textures/Extras/a.dds") == "");
    CHECK(root_of({"Extras"}, "readme.txt") == "-");
    CHECK(path_below("Extras", "Extras/a/b") == "a/b");
    CHECK(path_below("", "a/b") == "a/b");
}

TEST_CASE("an archive without choices has one data root") {
    constexpr char choices[] = "This archive has multiple install choices or no OpenMW data folder. Prepare one Data "
                               "Files folder and ZIP it before importing.";
    CHECK(find_only_data_root({"MyMod.esp", "readme.txt"}) == "");
    CHECK(find_only_data_root({"Data Files/textures/x.dds", "Data Files/MyMod.esp"}) == "Data Files");
    // No root, two separate roots and a root inside another all get the same message, and so does
    // a plugin within a textures folder.
    for (const Paths& paths : {Paths{}, {"readme.txt"}, {"A/textures/x.dds", "B/meshes/y.nif"},
                               {"Data Files/textures/x.dds", "Data Files/optional/Extra.esp"}, {"textures/a.esp"}})
        CHECK(find_only_data_root(paths).error().text == choices);
}

TEST_CASE("programs and what extends another engine are no data") {
    // Endings count without regard to case, and a bare "js" or "exe" is taken for one. An mwse
    // folder is refused at any depth, but mwse.txt is another name.
    for (auto path : {"Scripts/util.JS", "bin/tool.exe", "MWSE/lua/init.lua", "js", "exe", "a/mwse"})
        CHECK_FALSE(is_importable_member(path));
    for (auto path : {"scripts/main.lua", "docs/js", "mwse.txt", "exe/readme"}) CHECK(is_importable_member(path));
    for (auto name : {"Patch.ESP", "x.omwscripts", "esp"}) CHECK(is_content_plugin_name(name));
    // A plugin name has no folder in it, and only its last ending counts.
    for (auto name : {"data/x.esp", "x.bsa", "x.esm.bak"}) CHECK_FALSE(is_content_plugin_name(name));
}

TEST_CASE("names that differ only in case are one") {
    using enum PackageNames::Place;
    PackageNames names;
    // The slash at the end is not part of the name, so the second spelling is a duplicate and adds
    // nothing to the count.
    CHECK(names.add("Textures/"));
    CHECK_FALSE(names.add("textures"));
    CHECK(names.count() == 1);
    // A free place is taken by the call itself, together with the folders above it; the next two
    // lines run into what this one left.
    CHECK(names.place("A/B/c.dds") == free);
    CHECK(names.place("a/b/C.DDS/d") == below_a_file);
    CHECK(names.place("a/B") == taken_by_a_folder);
    // Each path brings one new folder. With A and A/B that makes 20,000, after which a file in a
    // known folder still fits but a new folder does not.
    for (int i = 0; i < 19'998; ++i) REQUIRE(names.place(fmt::format("{}/a", i)) == free);
    CHECK(names.place("a/b/d") == free);
    CHECK(names.place("one/more") == too_many_folders);
}

TEST_CASE("a ZIP archive's end record is judged before its directory is read") {
    const auto problem = [](const std::string& archive) {
        const auto checked = check_zip_directory(archive::Input(archive));
        return checked ? "" : checked.error().text;
    };
    constexpr char too_large[] = "This ZIP requires manual preparation; its directory exceeds the importer limits.";
    const std::string archive = make_zip({{"a.esp", "a"}}, "a comment");
    CHECK(problem(archive) == "");
    CHECK(problem(make_zip({})) == "");
    CHECK(problem(archive + 'a') == "The ZIP directory is invalid. ZIP64 and split archives need manual preparation.");
    // The fixed part of an end record has 22 bytes, so 21 cannot hold one.
    CHECK(problem(std::string(21, 'a')) == "Choose a ZIP archive smaller than 2 GiB.");
    // The end record starts before its 22 fixed bytes and the nine of the comment.
    const std::size_t end = archive.size() - 9 - 22;
    const auto with = [&](std::size_t offset, std::string_view bytes) {
        return std::string(archive).replace(end + offset, bytes.size(), bytes);
    };
    CHECK(problem(with(4, "\1")) == too_large);               // another disk
    CHECK(problem(with(8, "\2")) == too_large);               // entries on another disk
    // 0x2710 is 10,000, lowest byte first, in both entry counts. The archive still has one entry,
    // which shows that only the record is judged.
    CHECK(problem(with(8, "\x10\x27\x10\x27")) == "");        // 10,000 of them
    CHECK(problem(with(8, "\x11\x27\x11\x27")) == too_large);
    CHECK(problem(with(16, "\xff")) == too_large);            // a directory that ends behind its end
}
