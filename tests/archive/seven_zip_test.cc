/*
 * Tests the 7z reader itself, without writing files: `open` reads the directory, and `read`
 * unpacks a whole block or one of the runs into which `runs` divides it. Stored samples cover the
 * coders of 7-Zip and its encryption; archives made here cover restarts, memory and the limits of
 * the directory. The samples hold what `program` returns for 2000 bytes, so a change to that
 * function makes them useless.
 */
#include "archive/seven_zip.h"
#include "support/seven_zip.h"
#include <algorithm>
#include <doctest/doctest.h>

using archive::Input;
using archive::SevenZip;

namespace {

constexpr SevenZip::Limits usual{65'536, 10'000, 2'097'152};

// Something like an x86 program: calls, jumps and conditional jumps to a few places, and other bytes between them.
std::string program(std::size_t size) {
    std::string code;
    for (std::uint32_t state = 1; code.size() < size;) {
        state = (state * 1'103'515'245 + 12'345) & 0x7fffffff;
        // Of the eight kinds, 0 and 1 are calls, 2 a jump, 3 a conditional jump, and 4 to 7 other
        // bytes without a target.
        const unsigned kind = state >> 16 & 7;
        code.append(state >> 20 & 3, '\x90');
        code += kind < 2 ? "\xe8" : kind == 2 ? "\xe9" : kind == 3 ? "\x0f\x84" : "\x8b\x45";
        // The target is 0, 300, 600, 900 or 1200, written relative to the end of these four bytes:
        // at 100, a call to 300 gets 300 - 104 = 196. The filters turn such distances into
        // addresses, which then repeat. A jump backwards wraps around, as x86 expects.
        if (kind < 4) append_number<std::uint32_t>(code, (state >> 24) % 5 * 300 - (code.size() + 4));
    }
    code.resize(size);
    return code;
}

std::string sample(const std::string& name) {
    return files::read_whole(files::Path(FUZZ_CORPUS) / "seven_zip" / (name + ".7z"), 10'000).value();
}

std::string content(const SevenZip& archive, const archive::SevenZipBlock& block, const archive::SevenZipRun& run) {
    // Failures become words in the result, so a comparison shows which of the two steps failed.
    auto source = archive.read(block, run);
    return source ? archive::read_rest(*source, run.size).value_or("damaged") : "unreadable";
}

}

TEST_CASE("what 7-Zip packs with its coders is unpacked") {
    for (std::string name : {"bcj", "bcj2", "bzip2", "delta", "deflate"}) {
        CAPTURE(name);
        const auto text = sample(name);
        const auto archive = SevenZip::open(Input(text), usual);
        REQUIRE(archive);
        REQUIRE(archive->entries().size() == 1);
        CHECK(archive->entries()[0].name == "code.exe");
        CHECK(archive->entries()[0].size == 2000);
        auto source = archive->read(archive->blocks()[0]);
        REQUIRE(source);
        CHECK(archive::read_rest(*source, 2000) == program(2000));
    }
}

TEST_CASE("encryption is seen, or hides the whole directory") {
    const auto text = sample("encrypted");
    const auto archive = SevenZip::open(Input(text), usual);
    REQUIRE(archive);
    CHECK(archive->blocks()[0].is_encrypted());
    // Where only the contents are encrypted, the directory can be read and just the block is
    // refused. With encrypted names `open` itself fails.
    CHECK_FALSE(archive->read(archive->blocks()[0]));
    CHECK_FALSE(SevenZip::open(Input(sample("encrypted_names")), usual));
}

TEST_CASE("a block that begins anew in places is unpacked from each of them, filtered or not") {
    const std::string code = program(50'000);
    std::vector<std::size_t> restarts;
    // 997 goes into 50,000 fifty times, so there are 50 restarts. The test asks for more than 40
    // runs, which leaves room for some to be joined.
    for (std::size_t at = 997; at < code.size(); at += 997) restarts.push_back(at);
    for (bool filtered : {false, true}) {
        const auto text =
            make_7z({{"code.exe", code}}, [&](auto& contents) { return pack(contents, restarts, filtered); });
        const auto archive = SevenZip::open(Input(text), usual);
        REQUIRE(archive);
        const auto& block = archive->blocks()[0];
        const auto runs = archive->runs(block);
        CHECK(runs.size() > 40);
        std::string joined;
        // Reads the runs from last to first, so none can lean on what an earlier one left behind.
        for (auto run = runs.rbegin(); run != runs.rend(); ++run) joined.insert(0, content(*archive, block, *run));
        CHECK(joined == code);
    }
}

TEST_CASE("a short run ends in a chunk that refers further back than the run is long") {
    const std::string part = program(30'000), code = part + part + part;
    // The only restart is at 1000, while the text repeats at a distance of 30,000.
    const auto text = make_7z({{"code.exe", code}}, [&](auto& contents) { return pack(contents, {1000}, true); });
    const auto archive = SevenZip::open(Input(text), usual);
    REQUIRE(archive);
    const auto& block = archive->blocks()[0];
    const auto runs = archive->runs(block);
    REQUIRE(runs.size() == 2);
    CHECK(content(*archive, block, runs[0]) + content(*archive, block, runs[1]) == code);
}

TEST_CASE("a decoder gets no more memory than allowed") {
    auto with_dictionary = [](char size) {                    // in steps of LZMA2: 30 is 128 MiB
        return make_7z({{"a", "content"}}, [=](auto& contents) {
            auto packing = pack(contents, {}, false);
            // The last byte of the coder's description is the dictionary size. The contents stay
            // tiny, so only the size that is claimed can lead to a refusal.
            packing.coders.back() = size;
            return packing;
        });
    };
    // 26 means 32 MiB and fits into 64. 28 means 64 MiB, which leaves nothing of 65,536 KiB for
    // the rest of the decoder, but fits into 262,144. 41 is beyond the last size that LZMA2 knows,
    // 40, so no budget helps.
    for (auto [size, kib, readable] : {std::tuple(char(26), 65'536u, true),
                                       {char(28), 65'536u, false},
                                       {char(28), 262'144u, true},
                                       {char(41), 524'288u, false}}) {
        const auto text = with_dictionary(size);
        const auto archive = SevenZip::open(Input(text), {kib, 10, 10'000});
        // The directory opens in all four cases; the memory for the contents is judged only by
        // `read`.
        REQUIRE(archive);
        CHECK((archive->read(archive->blocks()[0]) != nullptr) == readable);
    }
}

TEST_CASE("the directory may not exceed its limits") {
    const auto text = make_7z({{"a", "one"}, {"b", "two"}, {"c", ""}});
    // Three entries under a limit of 3 pass, and the empty one counts. Then each limit in turn is
    // set too low: entries, bytes of the directory, and memory, where 0 KiB already stops `open`.
    CHECK(SevenZip::open(Input(text), {65'536, 3, 1000}));
    CHECK_FALSE(SevenZip::open(Input(text), {65'536, 2, 1000}));
    CHECK_FALSE(SevenZip::open(Input(text), {65'536, 3, 100}));
    CHECK_FALSE(SevenZip::open(Input(text), {0, 3, 1000}));
}
