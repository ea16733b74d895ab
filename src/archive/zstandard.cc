/*
 * Unpacks Zstandard data as it is asked for, drawing packed bytes from another source one buffer
 * at a time. Several frames in a row give one stream, and data that stops within a frame is a
 * failure, not an early end.
 */
#include "archive/zstandard.h"
#include "base/freed_by.h"
#include <bit>
#include <vector>
#include <zstd.h>

namespace archive {
namespace {

class Zstandard : public Source {
public:
    Zstandard(std::unique_ptr<Source> from, std::uint64_t window)
        : packed(std::move(from)), bytes(ZSTD_DStreamInSize()) {
        // The limit is a power of two, rounded down: a window of 10,000,000 bytes has a bit width
        // of 24 and allows 2^23, or 8,388,608.
        ZSTD_DCtx_setParameter(context.get(), ZSTD_d_windowLogMax, std::bit_width(window) - 1);
    }

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        ZSTD_outBuffer out{into.data(), into.size(), 0};
        while (out.pos < out.size) {
            if (in.pos == in.size && !has_ended && !refill()) return std::nullopt;
            if (in.pos == in.size && has_ended && is_whole) break;
            const std::size_t before = out.pos, taken = in.pos;
            const std::size_t wanted = ZSTD_decompressStream(context.get(), &out, &in);
            // With the input at its end, a call that neither takes nor gives bytes would repeat
            // for ever. A frame cut short ends here, and so does empty input.
            const bool is_stuck = out.pos == before && in.pos == taken && has_ended;
            if (ZSTD_isError(wanted) || is_stuck) return std::nullopt;
            is_whole = wanted == 0;
        }
        return out.pos;
    }

private:
    bool refill() {
        const auto got = packed->read(bytes);
        // A short read counts as the end of the input, so `packed` must fill the buffer while it
        // has more.
        has_ended = got < bytes.size();
        in = {bytes.data(), got.value_or(0), 0};
        return got.has_value();
    }

    std::unique_ptr<ZSTD_DCtx, FreedBy<ZSTD_freeDCtx>> context{ZSTD_createDCtx()};
    std::unique_ptr<Source> packed;
    std::vector<std::byte> bytes;
    ZSTD_inBuffer in{};
    bool has_ended = false, is_whole = false;                 // the input; the frame that was read last
};

}

std::unique_ptr<Source> undo_zstandard(std::unique_ptr<Source> packed, std::uint64_t window) {
    return std::make_unique<Zstandard>(std::move(packed), window);
}

}
