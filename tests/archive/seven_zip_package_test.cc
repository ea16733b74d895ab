/*
 * Unpacks 7z archives made in memory through `extract_7z_package` and compares the files, the
 * progress told and the sentence of a refusal. `make_7z` writes the archives, and a function given
 * to it can change how the contents are packed, for instance to damage them. A refusal has to
 * leave no staging folder at all, even when files were written before it.
 */
#include "archive/package.h"
#include "archive/package_folder.h"
#include "support/seven_zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using archive::OwnedFile;

namespace {

// `package` and `staging` are read anew at every run, so a case may point them elsewhere between
// two runs.
struct Unpacking : PackageFolder {
    using PackageFolder::PackageFolder;
    auto run(archive::Progress progress = {}, archive::SevenZipLimits limits = {}) {
        return archive::extract_7z_package(package, staging, progress, limits);
    }
    std::string refusal() { return sentence(run()); }
};

std::string lines(std::size_t size) {
    std::string text;
    // The running number makes each line different, so a piece put in the wrong place changes the
    // digest. The last line is cut to give the exact size.
    for (int i = 0; text.size() < size; ++i) text += fmt::format("line {}\n", i);
    text.resize(size);
    return text;
}

}

TEST_CASE("a 7z package becomes files, also those that several threads unpack") {
    const std::string small = lines(1000), large = lines(300'000);
    const auto package =
        make_7z({{"Data", "", true}, {"empty", ""}, {"data/small.txt", small}, {"large.txt", large}, {"last", "x"}},
                [](auto& contents) {
                    // The contents make 301,001 bytes in a row: 1000, 300,000 and 1. So the
                    // packing begins anew once inside the small file, twice inside the large one,
                    // and at 301,000, exactly where `last` begins.
                    return pack(contents, {500, 100'000, 250'000, 301'000}, false);
                });
    Unpacking unpacking(package);
    std::vector<std::pair<int, int>> told;
    auto files = unpacking.run([&](auto done, auto total) -> Result<> { told.emplace_back(done, total); return {}; });
    REQUIRE(sentence(files) == "");
    // Files with data come first and the empty one after them, though it was packed second.
    // `data/small.txt` takes the spelling of the folder entry `Data`.
    CHECK(*files == std::vector<OwnedFile>{{"Data/small.txt", sha256_hex(small), small.size()},
                                           {"large.txt", sha256_hex(large), large.size()},
                                           {"last", sha256_hex("x"), 1},
                                           {"empty", sha256_hex(""), 0}});
    CHECK(text_in(unpacking.staging / "large.txt") == large);
    CHECK(unpacking.left() == std::vector<std::string>{"Data", "Data/small.txt", "empty", "large.txt", "last"});
    // `unique` drops only neighbours that are equal, so a count that went backwards would still be
    // seen.
    told.erase(std::unique(told.begin(), told.end()), told.end());          // a slow machine is told more often
    // The total of 5 includes the folder, which is not in `files`.
    CHECK(told == std::vector<std::pair<int, int>>{{0, 5}, {1, 5}, {2, 5}, {3, 5}, {4, 5}, {5, 5}});
}

TEST_CASE("hostile and broken 7z packages leave nothing behind") {
    const std::string ambiguous = "Linked, encrypted or ambiguous 7z entries are not allowed in managed packages.";
    const std::string damaged = "The 7z package is damaged, encrypted or exceeds the metadata/decoder limit.";
    const std::string unsafe = "Archive contains an unsafe Windows path.",
                      undecodable = "Could not decode a 7z package file.";
    const std::string good = make_7z({{"a", "content"}});
    // Flips one bit in the middle of the packed data before the directory is written around it.
    // The archive still opens, and the damage shows only while unpacking.
    auto broken = [](const std::string& contents) {
        auto packing = pack(contents, {}, false);
        packing.packed[packing.packed.size() / 2] ^= 1;
        return packing;
    };
    // Names a coder that the reader does not know, in a directory that is otherwise well formed,
    // so the refusal differs from that of a damaged one.
    auto unknown = [](const std::string& contents) { return SevenZipPacking{"\1\1\x7f", contents}; };
    // The upper 16 bits of the attributes are a Unix mode: 0120777 is a symbolic link, 0040755 a
    // folder, 0100644 a plain file. The last two contradict what their entries say of themselves,
    // and that is refused, not interpreted.
    const struct { std::string archive, refusal; } cases[] = {
        {"", "The 7z package exceeds its compressed size limit."},
        {"PK\3\4", damaged},
        {good.substr(0, good.size() - 1), damaged},
        {make_7z({}), "The 7z package exceeds its entry or decoder complexity limit."},
        {make_7z({{"../a", "x"}}), unsafe},
        {make_7z({{"a/../../b", "x"}}), unsafe},
        {make_7z({{.name = "a", .is_anti = true}}), ambiguous},
        {make_7z({{.name = "a", .content = "/etc/passwd", .attributes = 0120777u << 16}}), ambiguous},
        {make_7z({{.name = "a", .content = "x", .attributes = 0x400}}), ambiguous},                   // a junction
        {make_7z({{.name = "a", .content = "x", .attributes = 0040755u << 16}}), ambiguous},
        {make_7z({{.name = "a", .is_folder = true, .attributes = 0100644u << 16}}), ambiguous},
        {make_7z({{"a/", "x"}}), ambiguous},
        {make_7z({{"a.txt", "x"}, {"A.TXT", "x"}}), "The package contains colliding Windows paths."},
        {make_7z({{"lib/x.dll", "x"}, {"Lib", "x"}}), "The package contains a file/folder path collision."},
        {make_7z({{"before", "x"}, {.name = "a", .content = "x", .crc = 1}}), undecodable},
        {make_7z({{"before", "x"}, {"a", lines(5000)}}, broken), undecodable},
        {make_7z({{"a", "x"}}, unknown), "The 7z data is damaged or exceeds its decoder limit."},
    };
    for (auto& [archive, refusal] : cases) {
        Unpacking unpacking(archive);
        CHECK(unpacking.refusal() == refusal);
        // The cases with `before` fail at their second file, when the first may already be
        // written, so the whole folder has to be removed again.
        CHECK_FALSE(std::filesystem::exists(unpacking.staging));
    }
}

TEST_CASE("a package may expand a thousandfold, but always to a mebibyte") {
    auto expanding = [](std::size_t size) {
        return make_7z({{"a", std::string(size, 'x')}}, [](auto& contents) { return pack(contents, {}, false); });
    };
    // A mebibyte in less than 1000 bytes is more than a thousandfold, and still allowed. One byte
    // more, and the ratio decides.
    CHECK(expanding(1'048'576).size() < 1000);
    CHECK(Unpacking(expanding(1'048'576)).refusal() == "");
    CHECK(Unpacking(expanding(1'048'577)).refusal() ==
          "The expanded 7z package exceeds its size or compression limit.");
}

TEST_CASE("the places must be as they are meant to be") {
    Unpacking unpacking(make_7z({{"a", "x"}}));
    // This refusal must come before the staging folder is made, or the link could not be created
    // in its place.
    CHECK(sentence(unpacking.run({}, {.decoder_kib = 65'537})) == "Unsupported reviewed decoder budget.");
    // The link leads nowhere, so a test that follows links would find nothing there. The path
    // itself has to be looked at.
    std::filesystem::create_symlink("nowhere", unpacking.staging);
    CHECK(unpacking.refusal() == "The staging directory must be new.");
    // Only the last folder of the path is created, not a missing parent.
    unpacking.staging = unpacking.path / "missing/payload";
    CHECK(unpacking.refusal() == "Could not create the new staging directory.");
    std::filesystem::create_symlink(unpacking.package, unpacking.path / "link");
    unpacking.package = unpacking.path / "link";
    // The staging path is still the impossible one, so this sentence also shows that the archive
    // is judged first.
    CHECK(unpacking.refusal() == "A linked archive cannot be installed.");
}

TEST_CASE("a refusal at the very end undoes the extraction") {
    Unpacking unpacking(make_7z({{"a", "x"}, {"b", "y"}}));
    // Refuses only at 2 of 2, when both files have been unpacked.
    CHECK(sentence(unpacking.run([](auto done, auto total) { return done < total ? Result<>() : fail("Paused."); })) ==
          "Paused.");
    CHECK_FALSE(std::filesystem::exists(unpacking.staging));
}
