/*
 * Opens an archive from memory and checks that its entries, blocks and runs agree on their sizes,
 * after the checksums in its head were made to fit.
 */
#include "archive/seven_zip.h"
#include "base/cursor.h"
#include "base/digest.h"
#include "base/text.h"
#include "fuzz/targets.h"

std::string approved_seven_zip(std::string_view input) {
    std::string text(input);
    if (text.size() < 32) return text;
    Cursor start(input.substr(12));
    const auto offset = start.number<std::uint64_t>(), size = start.number<std::uint64_t>();
    auto put = [&](std::size_t at, std::string_view checked) {
        std::string crc;
        append_number<std::uint32_t>(crc, crc32(bytes_of(checked)));
        text.replace(at, 4, crc);
    };
    // The head takes 32 bytes and the offset counts from its end. Comparing by subtraction cannot
    // overflow and keeps substr within the text: with 40 bytes, offsets up to 8 pass. A size that
    // is too large is cut off by substr.
    if (offset <= text.size() - 32) put(28, input.substr(32 + offset, size));
    // Must come last, since these 20 bytes include the checksum just written at 28.
    put(8, std::string_view(text).substr(12, 20));
    return text;
}

// The input is an archive.
void fuzz_seven_zip(std::string_view input) {
    const std::string text = approved_seven_zip(input);
    const auto archive = archive::SevenZip::open(archive::Input(text), {4096, 1000, 1 << 20});
    if (!archive) return;
    std::vector<std::uint64_t> contents(archive->blocks().size());
    for (auto& entry : archive->entries()) {
        must(is_valid_utf8(entry.name) && (entry.block || entry.size == 0));
        if (entry.block) contents.at(*entry.block) += entry.size;
    }
    for (std::size_t i = 0; i < contents.size(); ++i) {
        const auto& block = archive->blocks()[i];
        const std::uint64_t size = block.coders.at(block.last).size;
        // Entries fill their block exactly, such as 3 and 5 bytes in a block of 8, unless none of
        // them has content there.
        must(contents[i] == 0 || contents[i] == size);
        std::uint64_t reached = 0;
        for (auto& run : archive->runs(block)) {
            // Runs lie end to end from zero, without gap or overlap.
            must(run.offset == reached);
            reached += run.size;
        }
        must(reached == size);
        // Packed content may well be damaged, so a failure to read it is accepted.
        if (auto content = archive->read(block)) (void)archive::read_rest(*content, 1 << 20);
    }
}
