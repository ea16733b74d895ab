/*
 * Checks which ZIP archives are accepted as packs and how their entries are unpacked. The helpers
 * build archives that are valid but for one detail: a byte changed near the end, a ZIP64 record
 * that disagrees with the plain one, or an entry whose stated size, checksum or method is wrong.
 * An archive is judged when it is opened, an entry only when it is read. A refused entry yields no
 * partial content.
 */
#include "mod_formats/pack_archive.h"
#include "support/folder.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <zstd.h>

using mod_formats::PackArchive;

namespace {

bool opens(const std::string& archive) { return PackArchive::of(archive::Input(archive)).has_value(); }

// Offsets count from the end because the end record lies there. The text must have at least
// from_end bytes, or replace throws.
std::string changed(std::string text, std::size_t from_end, std::string_view bytes) {
    return text.replace(text.size() - from_end, bytes.size(), bytes);
}

// The records that large archives have, which repeat the plain one.
std::string with_large_records(std::string archive, std::uint64_t record_size = 44, std::uint64_t entries = 1) {
    // The last 22 bytes are the end record only if the archive has no comment, so the archives
    // passed in must have none.
    const std::string end = archive.substr(archive.size() - 22);
    archive.resize(archive.size() - 22);
    const std::uint64_t place = archive.size();
    // Twelve bytes into the end record lie the directory's size and then its offset, and they must
    // be read in that order.
    Cursor plain(std::string_view(end).substr(12));
    const std::uint64_t size = plain.number<std::uint32_t>(), offset = plain.number<std::uint32_t>();
    append_number<std::uint32_t>(archive, 0x06064b50);
    // The size leaves out the signature and itself: 12 bytes of versions and disk numbers and four
    // numbers of 8 bytes make 44.
    append_number<std::uint64_t>(archive, record_size);
    archive += std::string(12, '\0');
    for (auto number : {entries, entries, size, offset}) append_number<std::uint64_t>(archive, number);
    append_number<std::uint32_t>(archive, 0x07064b50);
    append_number<std::uint32_t>(archive, 0);
    // The locator says where the large record starts, which is where the plain end record was
    // before.
    append_number<std::uint64_t>(archive, place);
    append_number<std::uint32_t>(archive, 1);
    return archive + end;
}

std::string zstandard(std::string_view content, int window_log = 20) {
    ZSTD_CCtx* context = ZSTD_createCCtx();
    ZSTD_CCtx_setParameter(context, ZSTD_c_windowLog, window_log);
    std::string packed(ZSTD_compressBound(content.size()), '\0');
    ZSTD_outBuffer out{packed.data(), packed.size(), 0};
    ZSTD_inBuffer in{content.data(), content.size(), 0};
    ZSTD_compressStream2(context, &out, &in, ZSTD_e_flush);   // the frame does not tell its size, so the window counts
    ZSTD_compressStream2(context, &out, &in, ZSTD_e_end);
    ZSTD_freeCCtx(context);
    // The buffer was made for the worst case, and only the first out.pos bytes were written.
    packed.resize(out.pos);
    return packed;
}

}

TEST_CASE("only what a well-formed pack looks like is opened at all") {
    const std::string good = make_zip({{"a", "one"}});
    CHECK(opens(good));
    CHECK(opens(make_zip({{"a", "one"}}, "a comment")));
    CHECK(opens(make_zip(std::vector<ZipMember>(1, {"a", ""}))));
    CHECK_FALSE(opens(""));
    CHECK_FALSE(opens(good + "x"));
    CHECK_FALSE(opens("x" + good));                           // the directory lies elsewhere then
    // 18 bytes before the end is offset 4 of the end record, the number of the disk.
    CHECK_FALSE(opens(changed(good, 18, "\1")));              // split
    // This changes only the second of the two counts, so the record says one entry here and two in
    // all.
    CHECK_FALSE(opens(changed(good, 12, "\2")));              // entries here, and in all
    CHECK_FALSE(opens(make_zip({{"a", "one"}, {"a", "two"}})));

    CHECK(opens(with_large_records(good)));
    // The record still has 44 bytes, so 45 is one too many. The next line has two entries where
    // the plain record has one.
    CHECK_FALSE(opens(with_large_records(good, 45)));
    CHECK_FALSE(opens(with_large_records(good, 44, 2)));

    std::vector<ZipMember> many(30'000);
    for (std::size_t i = 0; i < many.size(); ++i) many[i].name = std::to_string(i);
    // 30,000 entries are the most that open; one more is refused.
    CHECK(opens(make_zip(many)));
    many.push_back({"one more", ""});
    CHECK_FALSE(opens(make_zip(many)));
}

TEST_CASE("a pack is a plain file") {
    TemporaryFolder folder;
    write_text(folder / "pack.rtz", make_zip({{"a", "one"}}));
    // The target is relative to the link's own folder, so the link does lead to a good pack and is
    // refused for being a link.
    std::filesystem::create_symlink("pack.rtz", folder / "link.rtz");
    std::filesystem::create_directory(folder / "folder.rtz");
    CHECK(PackArchive::open(folder / "pack.rtz"));
    for (auto name : {"link.rtz", "folder.rtz", "missing.rtz"})
        CHECK(PackArchive::open(folder / name).error().text == "The pack's metadata could not be checked.");
}

TEST_CASE("entries are read whole or not at all, packed with Zstandard too") {
    const std::string text(5000, 'a');
    const std::string packed = zstandard(text), demanding = zstandard(text, 27);
    // The content is already packed, so the method, the checksum and the size of the unpacked text
    // have to be given by hand.
    const ZipMember member{.name = "a", .content = packed, .method = 93, .crc = crc32(bytes_of(text)), .size = 5000};
    const auto read = [](const ZipMember& member, std::uint64_t most = 5000) {
        const std::string archive = make_zip({member});
        const auto pack = PackArchive::of(archive::Input(archive));
        return pack->read(pack->zip().entries()[0], {most, 5000}).value_or("refused");
    };
    // Changes one field in a copy, so that member stays valid for the next check.
    const auto with = [&](auto ZipMember::*field, auto value) {
        ZipMember changed = member;
        changed.*field = value;
        return changed;
    };
    CHECK(read({"a", text}) == text);
    CHECK(read({"a", text, true}) == text);
    CHECK(read(member) == text);
    CHECK(read(member, 4999) == "refused");
    CHECK(read(with(&ZipMember::crc, 1)) == "refused");
    CHECK(read(with(&ZipMember::size, 4999)) == "refused");
    // The limit is raised to 6000 so that the wrong size is the reason for the refusal, not the
    // limit.
    CHECK(read(with(&ZipMember::size, 5001), 6000) == "refused");
    // The lowest flag bit marks an encrypted entry, and method 12 on the next line is bzip2.
    CHECK(read(with(&ZipMember::flags, 1)) == "refused");
    CHECK(read(with(&ZipMember::method, 12)) == "refused");
    CHECK(read(with(&ZipMember::content, packed.substr(0, packed.size() - 3))) == "refused");
    CHECK(read(with(&ZipMember::content, demanding)) == "refused");             // it wants 128 MiB of memory
}
