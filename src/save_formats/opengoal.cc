/*
 * Picks the layout by the file's size alone, checks both headers, the payload's checksum and the
 * copied preview, and only then reads progress out of the payload. The fixed offsets used after
 * the size has matched fall inside header or payload, so they need no bounds checks of their own.
 * Counts are stored as floats too, and go through the same range check as the completion.
 */
#include "save_formats/bytes.h"
#include "save_formats/readers.h"
#include <algorithm>
#include <bit>
#include <cmath>

// OpenGOAL: a header, what is saved, and the header again.
namespace save_formats {
namespace {

constexpr std::size_t header_size = 1024;
constexpr std::uint32_t mark = 0x1234'5678;

struct Game {
    std::uint64_t version;
    std::size_t payload;                                      // bytes
    std::uint32_t identity;
    std::size_t completion;                                   // its place
};
// With two headers of 1024 bytes added, the file sizes are 67584, 133120 and 124928. They have to
// stay distinct, since the search takes the first that fits.
constexpr Game games[] = {{1, 65'536, 1, 32}, {2, 131'072, 3, 28}, {3, 122'880, 4, 28}};

std::uint32_t checksum(std::string_view payload) {
    std::uint32_t sum = 0;
    for (Cursor words(payload); !words.rest().empty();) {
        // A top bit that is shifted out comes back as a flip of all 32 bits. Two zero words give
        // 0x12345678, then 0x2468ACF0 ^ 0x12345678 = 0x365CFA88.
        const std::uint32_t carry = sum >> 31 ? ~0u : 0;
        sum = sum << 1 ^ words.number<std::uint32_t>() ^ mark ^ carry;
    }
    return sum;
}

Result<double> read_opengoal_float(std::string_view payload, std::size_t offset, float most) {
    const auto value = std::bit_cast<float>(number_at<std::uint32_t>(payload, offset));
    // Written as a negated range so that NaN, for which both comparisons are false, is refused
    // too.
    if (!(value >= 0 && value <= most)) return fail("Invalid OpenGOAL saved progress value.");
    return value;
}

Result<std::uint64_t> read_count(std::string_view payload, std::size_t offset, float most) {
    const double value = TRY(read_opengoal_float(payload, offset, most));
    if (value != std::floor(value)) return fail("OpenGOAL collectible count is not integral.");
    return std::uint64_t(value);
}

}

Result<Readings> read_opengoal_bank(std::string_view save) {
    const auto game = std::ranges::find(games, save.size(), [](auto& game) { return game.payload + 2 * header_size; });
    if (game == std::end(games))
        return fail("Unsupported OpenGOAL save-bank size. Choose the folder containing bank0.bin–bank7.bin.");
    const auto header = save.substr(0, header_size), payload = save.substr(header_size, game->payload);
    const auto counter = number_at<std::uint32_t>(header, 0);
    const bool matches = save.ends_with(header) && counter != 0 && number_at<std::uint32_t>(header, 8) == mark &&
                         number_at<std::uint32_t>(header, 1020) == counter &&
                         number_at<std::uint32_t>(payload, 4) == game->identity;
    if (!matches) return fail("OpenGOAL bank has mismatched headers, identity or save counters.");
    const auto preview = header.substr(12, 64);
    if ((checksum(payload) ^ number_at<std::uint32_t>(header, 4)) != 0xEDD1'E666 || preview != payload.substr(16, 64))
        return fail("OpenGOAL bank checksum or progress preview does not match its saved payload.");
    if (number_at<std::uint32_t>(payload, 12) > game->payload - 80)
        return fail("Invalid OpenGOAL saved payload length.");

    const double completion = TRY(read_opengoal_float(payload, game->completion, 100.001f));
    // The fraction is cut off, not rounded: 45.678 becomes 4567. The small excess allowed above
    // 100 goes the same way, so the result is at most 10000.
    ProgressReading reading{{"gameVersion", game->version}, {"completionBasisPoints", std::uint64_t(completion * 100)}};
    if (game->version == 1) {
        reading["powerCells"] = TRY(read_count(payload, 20, 101));
        reading["orbs"] = TRY(read_count(payload, 24, 2000));
        reading["scoutFlies"] = TRY(read_count(payload, 28, 112));
    }
    return Readings{reading};
}

}
