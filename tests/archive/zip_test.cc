#include "archive/zip.h"
#include "archive/zip_writer.h"
#include "support/zip.h"
#include <doctest/doctest.h>

using archive::Input;
using archive::Zip;
using archive::ZipWriter;

namespace {

std::string written(int members, ZipWriter::Sizes sizes) {
    std::string text;
    const auto put = [&](std::uint64_t offset, std::string_view bytes) {
        text.resize(std::max(text.size(), offset + bytes.size()));
        text.replace(offset, bytes.size(), bytes);
        return true;
    };
    ZipWriter writer(put, sizes);
    for (int i = 0; i < members; ++i) writer.add("folder/" + std::to_string(i), "one two");
    CHECK(writer.finish());
    return text;
}

std::string content(const Zip& zip, std::string_view name) {
    auto* entry = zip.find(name);
    auto source = entry ? zip.read(*entry) : nullptr;
    return source ? archive::read_rest(*source, 1'000'000).value_or("damaged") : "missing";
}

}

TEST_CASE("what is written can be read, also beyond the limits of the plain form") {
    using enum ZipWriter::Sizes;
    for (auto [members, sizes] : {std::pair(0, plain), {3, plain}, {3, large}, {70'000, plain}, {70'000, large}}) {
        auto text = written(members, sizes);
        if (members > 0xffff) text.replace(text.size() - 18, 4, 4, '\xff');      // the disks, as some write them
        auto zip = Zip::open(Input(text));
        REQUIRE(zip);
        CHECK(zip->entries().size() == std::size_t(members));
        CHECK(content(*zip, "folder/2") == (members ? "one two" : "missing"));
        CHECK(content(*zip, "folder") == "missing");
    }
}

TEST_CASE("a member stays stored, without attributes and with its fixed date") {
    auto text = written(1, ZipWriter::Sizes::large);
    auto zip = Zip::open(Input(text));
    auto& entry = zip->entries()[0];
    CHECK(entry.method == 0);
    CHECK_FALSE(entry.unix_mode());
    CHECK(text.substr(10, 4) == std::string("\0\0\x21\0", 4));
}

TEST_CASE("members are filled in any order, and keep their files' times") {
    std::string text(10'000, 0);
    ZipWriter writer([&](auto offset, auto bytes) { return text.replace(offset, bytes.size(), bytes), true; },
                     ZipWriter::Sizes::large);
    auto &first = writer.add("a", 3, 986'774'400), &second = writer.add("b", 3, 1ll << 40);
    for (auto* member : {&second, &first}) {
        text.replace(member->data, 3, "two");
        member->crc = crc32(bytes_of("two"));
    }
    REQUIRE(writer.finish());
    text.resize(text.rfind("PK\5\6") + 22);
    auto zip = Zip::open(Input(text));
    REQUIRE(zip);
    CHECK(content(*zip, "b") == "two");
    CHECK(zip->find("a")->modified == 986'774'400);
    CHECK_FALSE(zip->find("b")->modified);                    // the field ends in 2038
}

TEST_CASE("names that are no UTF-8 are read as code page 437") {
    auto text = make_zip({{"Ma\xe4" "ana", "x"}, {"Mañana", "x"}, {"\x81 \xe1 \xff", "x"}});
    auto zip = Zip::open(Input(text));
    REQUIRE(zip);
    CHECK(zip->entries()[0].name() == "MaΣana");
    CHECK(zip->entries()[1].name() == "Mañana");
    CHECK(zip->entries()[2].name() == "ü ß \u00a0");
}

TEST_CASE("a name in Unicode counts when it stands for the stored one") {
    const std::string stored = "\x80", euro = "€";
    auto field = [&](std::string_view name) {
        std::string content = "\1";
        append_number<std::uint32_t>(content, crc32(bytes_of(name)));
        content += euro;
        std::string extra = "up";
        append_number<std::uint16_t>(extra, content.size());
        return extra + content;
    };
    const auto text = make_zip({{.name = stored, .content = "x", .extra = field(stored)},
                                {.name = stored, .content = "x", .extra = field("another")}});
    const auto zip = Zip::open(Input(text));
    REQUIRE(zip);
    CHECK(zip->entries()[0].name() == euro);
    CHECK(zip->entries()[1].name() == "Ç");
}

TEST_CASE("something may stand before an archive, and a comment after it") {
    auto text = "#!/bin/sh\n" + make_zip({{"a", "content", true}}, "a comment that names PK\5\6 itself");
    auto zip = Zip::open(Input(text));
    REQUIRE(zip);
    CHECK(content(*zip, "a") == "content");
}

TEST_CASE("no damaged byte passes off other content") {
    const std::string first = "the content of the first member", second = "second";
    const auto good = make_zip({{"a", first, true}, {"b", second}});
    for (std::size_t at = 0; at < good.size(); ++at)
        for (int change : {1, 2, 8, 0x80, 0xff}) {
            auto text = good;
            text[at] = char(text[at] ^ change);
            auto zip = Zip::open(Input(text));
            if (!zip) continue;
            for (auto& entry : zip->entries()) {
                auto source = zip->read(entry);
                auto read = source ? archive::read_rest(*source, 1000) : std::nullopt;
                CHECK((!read || *read == first || *read == second));
            }
        }
}
