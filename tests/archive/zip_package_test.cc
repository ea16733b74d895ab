/*
 * Unpacks ZIP archives made in memory through `extract_zip_package` and compares files, progress
 * and refusals. What the directory gives away is refused before anything is written; what shows
 * only in the data, on the disk or through the caller's progress ends an extraction that has
 * begun. Such an end may leave files in the staging folder, so a case that runs again clears it
 * first. The last case makes the disk fail through a hook that all file access shares, and has to
 * take it away again.
 */
#include "archive/package.h"
#include "archive/package_folder.h"
#include "support/zip.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

using archive::OwnedFile;

namespace {

struct Unpacking : PackageFolder {
    using PackageFolder::PackageFolder;
    auto run(archive::Progress progress = {}, archive::ZipLimits limits = {}) {
        return archive::extract_zip_package(package, staging, progress, limits);
    }
    std::string refusal() { return sentence(run()); }
};

std::string noise(std::size_t size) {                         // does not deflate
    std::string text(size, '\0');
    std::uint32_t state = 1;
    // Takes the top byte of the state, since the low bits of such a generator repeat quickly. The
    // fixed start gives the same bytes in every run.
    for (char& byte : text) byte = char((state = state * 1'664'525 + 1'013'904'223) >> 24);
    return text;
}

std::string long_text(std::size_t size) {
    std::string text;
    for (int i = 0; text.size() < size; ++i) text += fmt::format("line {} of a text that deflates\n", i);
    text.resize(size);
    return text;
}

// Changes only the size that the member declares; its content stays as it was.
ZipMember lying(ZipMember member, std::uint32_t size) { member.size = size; return member; }

}

TEST_CASE("a ZIP package becomes files, told in the order of its directory with their digests") {
    const std::string large = long_text(40'000'000), packed = noise(300'000);          // the first is read ahead
    // Backslashes separate folders too. `Data` is a folder by its DOS attribute 0x10 alone,
    // without a slash at the end, and `data/b.txt` goes into it under its spelling.
    Unpacking unpacking(make_zip({{"bin\\Game.exe", large, true},
                                  {.name = "Data", .content = "", .attributes = 0x10, .system = 0},
                                  {"data/b.txt", "b"},
                                  {"readme", ""},
                                  {"Data/a.bin", packed, true}}));
    std::vector<std::pair<int, int>> told;
    auto files = unpacking.run([&](auto done, auto total) -> Result<> { told.emplace_back(done, total); return {}; });
    REQUIRE(files);
    // The empty file keeps its place in the order, and the folder is not listed, though it counts
    // in the total of 5.
    CHECK(*files == std::vector<OwnedFile>{{"bin/Game.exe", sha256_hex(large), large.size()},
                                           {"Data/b.txt", sha256_hex("b"), 1},
                                           {"readme", sha256_hex(""), 0},
                                           {"Data/a.bin", sha256_hex(packed), packed.size()}});
    CHECK(unpacking.left() ==
          std::vector<std::string>{"Data", "Data/a.bin", "Data/b.txt", "bin", "bin/Game.exe", "readme"});
    CHECK(text_in(unpacking.staging / "bin/Game.exe") == large);
    CHECK(text_in(unpacking.staging / "Data/a.bin") == packed);
    told.erase(std::unique(told.begin(), told.end()), told.end()); // a long entry is told again and again
    CHECK(told == std::vector<std::pair<int, int>>{{0, 5}, {1, 5}, {2, 5}, {3, 5}, {4, 5}, {5, 5}});
}

TEST_CASE("hostile and broken ZIP packages are refused before anything is written") {
    const std::string not_supported = "The package is not a supported ZIP archive.",
                      directory = "Could not read the ZIP directory.";
    const std::string unsafe = "Archive contains an unsafe Windows path.",
                      collide = "The package contains colliding Windows paths.";
    const std::string exploding = "The expanded package exceeds its size or compression limits.";
    const std::string good = make_zip({{"a", "first"}, {"b", "second"}});
    // The fourth case cuts out the 8 bytes before the end record, which is 22 bytes long, so the
    // directory is shorter than the record says. Further down, `C:a` is relative to a drive, and
    // `aux` names a device on Windows even with an ending. `Ä` and `ä` show that case is ignored
    // beyond ASCII. The last member declares one byte more than a gibibyte.
    const struct { std::string archive, refusal; } cases[] = {
        {"", not_supported},
        {"PK, but no archive at all", not_supported},
        {good + "x", not_supported},
        {good.substr(0, good.size() - 30) + good.substr(good.size() - 22), not_supported},
        {make_zip({}), "The package contains too many files."},
        {make_zip({{"a", "x", false, 1}}), directory}, // encrypted
        {make_zip({{.name = "a", .content = "x", .method = 14}}), directory},
        {make_zip({{"a", "x"}, {.name = "b", .content = "x", .begin = 0}}), directory}, // shares the data of another
        {make_zip({{.name = "a", .content = "x", .packed_size = 60}, {"b", "x"}}), directory}, // reaches into the next
        {make_zip({{.name = "a", .content = "/etc/passwd", .attributes = 0120777u << 16}}),
         "Symbolic links are not allowed in managed packages."},
        {make_zip({{"../a", "x"}}), unsafe},
        {make_zip({{"b/..\\..\\a", "x"}}), unsafe},
        {make_zip({{"/a", "x"}}), unsafe},
        {make_zip({{"C:a", "x"}}), unsafe},
        {make_zip({{"aux.txt", "x"}}), unsafe},
        {make_zip({{"Data/File.txt", "x"}, {"data/file.TXT", "x"}}), collide},
        {make_zip({{"Ä", "x"}, {"ä", "x"}}), collide},
        {make_zip({{"a/"}, {"a", "x"}}), collide},
        {make_zip({lying({"a", "x"}, 1'073'741'825)}), exploding},
    };
    for (auto& [archive, refusal] : cases) {
        Unpacking unpacking(archive);
        CHECK(unpacking.refusal() == refusal);
        // `left` gives nothing for a missing folder as well as for an empty one, so this says only
        // that no entry was written.
        CHECK(unpacking.left().empty());
    }
}

TEST_CASE("an entry may grow a thousandfold, and the whole as far as the caller allows") {
    const std::string exploding = "The expanded package exceeds its size or compression limits.",
                      text = long_text(3'000'000);
    // 1,048 bytes that claim to become 1,048,577 are just over a thousandfold, which would be
    // 1,048,000. They are not even deflated data, so the refusal comes from the declared numbers,
    // before any decoding.
    CHECK(Unpacking(make_zip({{.name = "a", .content = std::string(1'048, 'x'), .method = 8, .size = 1'048'577}}))
              .refusal() == exploding);
    CHECK(Unpacking(make_zip({{"a", std::string(1'048'576, '\0'), true}})).refusal() == "");
    Unpacking unpacking(make_zip({{"a", text, true}, {"b", "x"}}));
    // Both files together need one byte more than this.
    CHECK(unpacking.run({}, {.bytes = text.size()}).error().text == exploding);
    // The next run asks for a new staging folder, and the refused one may have left its own.
    std::filesystem::remove_all(unpacking.staging);
    CHECK(unpacking.run({}, {.entries = 1}).error().text == "The package contains too many files.");
    std::filesystem::remove_all(unpacking.staging);
    // Both limits are met exactly, and that is still allowed.
    CHECK(unpacking.run({}, {.entries = 2, .bytes = text.size() + 1}));
}

TEST_CASE("data that is not what the directory says ends the extraction") {
    const std::string wrong_size = "A ZIP entry did not match its declared size.",
                      unreadable = "Could not extract a package file.";
    // Noise does not shrink, so 500 bytes end in the middle of the deflated data.
    auto truncated = deflated(noise(1000)).substr(0, 500);
    // Four bytes are declared as 3 and as 5, so both too much and too little data must be noticed,
    // and too much also where nothing is deflated.
    const struct { ZipMember member; std::string refusal; } cases[] = {
        {lying({"a", "four", true}, 3), wrong_size},
        {lying({"a", "four", true}, 5), wrong_size},
        {lying({"a", "four"}, 3), wrong_size},
        {{.name = "a", .content = "x", .crc = 1}, unreadable},
        {{.name = "a", .content = "no deflated data", .method = 8}, unreadable},
        {{.name = "a", .content = truncated, .method = 8, .size = 1000}, unreadable},
    };
    // The good entry in front means that the extraction is under way when the bad one is reached.
    for (auto& [member, refusal] : cases) CHECK(Unpacking(make_zip({{"before", "x"}, member})).refusal() == refusal);
}

TEST_CASE("a file where a folder is needed is met in the order of the entries") {
    // `a` and `A/b` are different names, so the search for colliding names does not stop them.
    // Whichever comes first takes the place: after the file the folder cannot be made, after the
    // folder the file cannot.
    CHECK(Unpacking(make_zip({{"a", "x"}, {"A/b", "x"}})).refusal() == "Could not create a package folder.");
    CHECK(Unpacking(make_zip({{"A/b", "x"}, {"a", "x"}})).refusal() ==
          "A staging file already exists or cannot be written.");
}

TEST_CASE("the staging folder must be new and the package there") {
    Unpacking unpacking(make_zip({{"a", "x"}}));
    std::filesystem::create_directories(unpacking.staging);
    // Even an empty folder is refused.
    CHECK(unpacking.refusal() == "The staging directory must be new.");
    // Has to go first, or its refusal would hide that of the missing package.
    std::filesystem::remove(unpacking.staging);
    std::filesystem::remove(unpacking.package);
    CHECK(unpacking.refusal() == "Downloaded archive is unavailable.");
}

TEST_CASE("names may not hold more folders than a package may have entries") {
    const auto members = [](int count) {
        std::string folders;
        // A member needs 201 folders of its own, since its number comes first in the path. 250
        // members need 50,250 and are refused; 100 need 20,100 and pass.
        for (int i = 0; i < 200; ++i) folders += "a/";
        std::vector<ZipMember> all;
        for (int i = 0; i < count; ++i) all.push_back({fmt::format("{}/{}b", i, folders), ""});
        return all;
    };
    CHECK(Unpacking(make_zip(members(250))).refusal() == "The package contains too many files.");
    Unpacking unpacking(make_zip(members(100)));
    CHECK(unpacking.run([](auto, auto) { return fail("Cancelled."); }).error().text == "Cancelled.");
    // `is_empty` throws for a missing folder, so the staging folder itself must have been made and
    // stay.
    CHECK(std::filesystem::is_empty(unpacking.staging));      // the folders are made only while it may go on
}

TEST_CASE("a refused progress stops the extraction with its sentence") {
    std::vector<ZipMember> members;
    for (int i = 0; i < 1000; ++i) members.push_back({fmt::format("{}", i), "x"});
    Unpacking unpacking(make_zip(members));
    // Refuses once 10 of the 1000 entries are done. Those ten files stay where they are; clearing
    // up is left to the caller.
    auto result = unpacking.run([](auto done, auto) { return done < 10 ? Result<>() : fail("Paused."); });
    CHECK(result.error().text == "Paused.");
    CHECK(unpacking.left().size() == 10);
}

TEST_CASE("a disk that fails is told by what could not be done") {
    using files::Step;
    const struct { Step step; std::string refusal; } cases[] = {
        {Step::create, "A staging file already exists or cannot be written."},
        {Step::write, "Could not extract a package file."},
        {Step::flush, "Could not flush a package file."},
    };
    for (auto& [step, refusal] : cases) {
        Unpacking unpacking(make_zip({{"a", "x"}, {"b", "x"}}));
        // The hook fails one kind of step with a full disk and lets the others pass. It refers to
        // `step` of this round, so it may not outlive it.
        files::interfere([&](Step now, auto&) {
            return now == step ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        CHECK(unpacking.refusal() == refusal);
        // Takes the hook away, or later tests would fail as well. The line above uses `CHECK`, not
        // `REQUIRE`, so this is reached even when the sentence is wrong.
        files::interfere({});
    }
}
