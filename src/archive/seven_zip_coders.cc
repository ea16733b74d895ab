/*
 * Builds the decoders that turn a block's packed bytes back into its contents, and finds where
 * unpacking can begin in the middle. SevenZip::read starts a Decoding at the coder that makes the
 * content. This goes down through the inputs to stretches of the archive, and each decoder then
 * draws on those below it as it is read. LZMA and the filters are left to liblzma. For LZMA2,
 * runs() goes from chunk head to chunk head and unpacks nothing but a little code below an x86
 * filter; read() takes one of its runs to unpack just that part.
 */
#include "archive/bcj2.h"
#include "archive/lzma2.h"
#include "archive/seven_zip.h"
#include "base/cursor.h"
#include <algorithm>
#include <lzma.h>

namespace archive {
namespace {

// Numbers as Reader::block() puts them together. A method that decode() does not name must stand
// in `filters`, or the block cannot be read.
enum Method : std::uint64_t {
    copy = 0, lzma2 = 0x21, lzma = 0x030101, deflate = 0x040108, bzip2 = 0x040202, aes = 0x06f10701,
    delta = 0x03, x86 = 0x04, old_x86 = 0x03030103, bcj2 = 0x0303011b, arm64 = 0x0a
};

constexpr struct Filter { std::uint64_t method; lzma_vli id; } filters[] = {
    {delta, LZMA_FILTER_DELTA}, {x86, LZMA_FILTER_X86}, {old_x86, LZMA_FILTER_X86}, {arm64, LZMA_FILTER_ARM64}};

using Coder = SevenZipBlock::Coder;

// Undoes LZMA packing, and a filter above it.
class LzmaSource : public Source {
public:
    explicit LzmaSource(std::unique_ptr<Source> packed) : packed(std::move(packed)), bytes(64 * 1024) {}
    ~LzmaSource() override {
        lzma_end(&stream);
        // Stops at the end mark that add() sets, so it also works after an add() that failed.
        lzma_filters_free(chain, nullptr);
    }

    // The filter is added first, the packing method last.
    bool add(lzma_vli id, std::string_view properties) {
        auto& link = chain[added++];
        // The end mark is set before the properties are decoded, so that the chain is closed even
        // if that fails. With three links there is room for two calls.
        chain[added].id = LZMA_VLI_UNKNOWN;
        link.id = id;
        const auto* bytes = reinterpret_cast<const std::uint8_t*>(properties.data());
        return lzma_properties_decode(&link, nullptr, bytes, properties.size()) == LZMA_OK;
    }
    // Belongs to the link added last, and fits only when that was LZMA and add() succeeded.
    // Changes must come before start().
    lzma_options_lzma& options() { return *static_cast<lzma_options_lzma*>(chain[added - 1].options); }
    bool start() { return lzma_raw_decoder(&stream, chain) == LZMA_OK; }

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        stream.next_out = reinterpret_cast<std::uint8_t*>(into.data());
        stream.avail_out = into.size();
        while (stream.avail_out > 0 && !has_ended) {
            if (stream.avail_in == 0 && !input_ended) {
                auto got = packed->read(bytes);
                if (!got) return std::nullopt;
                // A source that gives less than was asked for is at its end. From then on liblzma
                // is told to finish, so that data cut short ends in an error and not in an endless
                // loop.
                input_ended = *got < bytes.size();
                stream.next_in = reinterpret_cast<std::uint8_t*>(bytes.data());
                stream.avail_in = *got;
            }
            const auto result = lzma_code(&stream, input_ended ? LZMA_FINISH : LZMA_RUN);
            has_ended = result == LZMA_STREAM_END;
            if (!has_ended && result != LZMA_OK) return std::nullopt;
        }
        return into.size() - stream.avail_out;
    }

private:
    std::unique_ptr<Source> packed;
    std::vector<std::byte> bytes;
    lzma_stream stream = LZMA_STREAM_INIT;
    lzma_filter chain[3] = {{LZMA_VLI_UNKNOWN, nullptr}};
    std::size_t added = 0;
    bool input_ended = false, has_ended = false;
};

// Puts what a source has into the stored chunks of LZMA2: liblzma runs its filters only above a packing method.
class Stored : public Source {
public:
    explicit Stored(std::unique_ptr<Source> source) : source(std::move(source)) {}

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        std::size_t done = 0;
        // After the source has ended, the rest of the last chunk still has to go out.
        while (done < into.size() && (at < chunk.size() || !has_ended)) {
            if (at == chunk.size() && !refill()) return std::nullopt;
            const std::size_t count = std::min(into.size() - done, chunk.size() - at);
            std::copy_n(chunk.begin() + at, count, into.begin() + done);
            done += count;
            at += count;
        }
        return done;
    }

private:
    bool refill() {
        constexpr std::size_t head = 3, most = 65'536;
        // The chunk is empty only before the first call, as each later one finds data or the
        // closing 0 in it.
        const int kind = chunk.empty() ? 1 : 2;               // the first one starts a dictionary
        chunk.resize(head + most);
        auto got = source->read(std::span(chunk).subspan(head));
        if (!got) return false;
        has_ended = *got < most;
        chunk.resize(*got > 0 ? head + *got : 0);
        // The size is stored less one, high byte first. Five bytes become 01 00 04, the five
        // themselves and the closing 00; a full chunk has ff ff.
        if (*got > 0) chunk[0] = std::byte(kind), chunk[1] = std::byte((*got - 1) >> 8), chunk[2] = std::byte(*got - 1);
        // When the source's size is a multiple of 65,536, its end shows only at the call after the
        // last data, and the chunk is then this byte alone.
        if (has_ended) chunk.push_back(std::byte(0));
        at = 0;
        return true;
    }

    std::unique_ptr<Source> source;
    std::vector<std::byte> chunk;
    std::size_t at = 0;
    bool has_ended = false;
};

constexpr std::uint64_t largest_chunk = 2 * 1'048'576;        // of LZMA2, unpacked
constexpr std::size_t most_runs = 4096;                       // of a block: what begins anew more often gains nothing

std::uint64_t dictionary(const Coder& coder) {
    Cursor properties(coder.properties);
    const unsigned form = properties.number<std::uint8_t>();
    if (coder.method == lzma) return properties.number<std::uint32_t>();
    // LZMA2 packs the size into one byte: 24 gives 2 << 23, which is 16 MiB, and 25 gives 3 << 23,
    // which is 24 MiB. The bound of 40 keeps the shift within 64 bits for any byte.
    return form == 40 ? 0xffffffff : std::uint64_t(2 | (form & 1)) << std::min(form / 2 + 11, 40u);
}

std::uint64_t decoder_kib(const Coder& coder) {
    if (coder.method == lzma2) return (dictionary(coder) + 15) / 1024 + 104;
    // The byte 0x5d is 93, which leaves 3, so lc is 3 and lp is 0. Literals then take 0x600 << 3
    // bytes or 12 KiB, and with a dictionary of 8 MiB the sum is 8,214 KiB. The cast keeps bytes
    // from 0x80 on from turning negative.
    const unsigned literals = std::uint8_t(coder.properties.empty() ? 0 : coder.properties[0]) % 45;        // lc + 9 lp
    return 10 + dictionary(coder) / 1024 + (0x600 << (literals % 9 + literals / 9)) / 1024;
}

std::unique_ptr<Source> undo_lzma(const Coder& coder, std::unique_ptr<Source> packed) {
    auto source = std::make_unique<LzmaSource>(std::move(packed));
    if (!source->add(LZMA_FILTER_LZMA1EXT, coder.properties)) return nullptr;
    auto& options = source->options();
    // Nothing can refer back further than the content is long, so a small one needs little memory.
    // This has to happen before start(), which sets up the decoder from the options.
    options.dict_size = std::uint32_t(std::min<std::uint64_t>(options.dict_size, coder.size));
    options.ext_flags = LZMA_LZMA1EXT_ALLOW_EOPM;             // its end may be marked or not
    lzma_set_ext_size(options, coder.size);
    if (!source->start()) return nullptr;
    return source;
}

std::unique_ptr<Source> undo_filter(const Coder& coder, std::unique_ptr<Source> filtered, std::uint64_t offset) {
    auto filter = std::ranges::find(filters, coder.method, &Filter::method);
    std::string properties = coder.properties;
    // The x86 filter works with addresses that depend on the position, so when it starts inside
    // the content it must be told where.
    if (offset > 0) append_number<std::uint32_t>(properties, offset);
    auto source = std::make_unique<LzmaSource>(std::make_unique<Stored>(std::move(filtered)));
    // The table is tested first, so that `filter` is not followed past its end; unknown and
    // encrypted methods get their nullptr here. The property byte 0 of LZMA2 means 4 KiB, which is
    // enough because stored chunks refer to nothing.
    const bool good = filter != std::end(filters) && source->add(filter->id, properties) &&
                      source->add(LZMA_FILTER_LZMA2, std::string_view("\0", 1)) && source->start();
    if (!good) return nullptr;
    return source;
}

// Joins the decoders of a block, from its content down to the packed streams.
struct Decoding {
    const Input& input;
    const SevenZipBlock& block;
    const SevenZipRun& run;
    const std::uint64_t most_kib;
    const files::Path& folder;

    std::unique_ptr<Source> stream(std::size_t number) const {
        // Numbers go on from the coders to the packed streams: with two coders, 2 is the first
        // packed stream.
        if (number >= block.coders.size()) {
            const auto& packed = block.packed[number - block.coders.size()];
            return std::make_unique<Stretch>(input, packed.offset + run.packed_offset, packed.size - run.packed_offset);
        }
        auto source = decode(block.coders[number]);
        // A coder may have more to give than the run wants, so what it makes is cut at the run's
        // size.
        return source ? first(std::move(source), std::min(block.coders[number].size, run.size)) : nullptr;
    }

    std::unique_ptr<Source> decode(const Coder& coder) const {
        std::vector<std::unique_ptr<Source>> inputs;
        for (auto number : coder.inputs)
            if (!inputs.emplace_back(stream(number))) return nullptr;
        if (inputs.size() != (coder.method == bcj2 ? 4 : 1)) return nullptr;
        switch (coder.method) {
        case copy: return std::move(inputs[0]);
        case deflate: return inflate(std::move(inputs[0]));
        case bzip2: return undo_bzip2(std::move(inputs[0]));
        case bcj2:
            return undo_bcj2({std::move(inputs[0]), std::move(inputs[1]), std::move(inputs[2]), std::move(inputs[3])});
        case lzma: return decoder_kib(coder) > most_kib ? nullptr : undo_lzma(coder, std::move(inputs[0]));
        case lzma2: {
            if (decoder_kib(coder) > most_kib) return nullptr;
            // Nothing refers to what lies before the run. A run may end inside a chunk, which is unpacked whole.
            const std::uint64_t near = run.skipped + run.size + largest_chunk;
            // With a dictionary of 64 MiB, a run of 10 MiB that skips nothing gets by with 12 MiB.
            const std::uint64_t reach = std::min({dictionary(coder), coder.size, near});
            auto source = undo_lzma2(std::move(inputs[0]), reach, folder);
            // What comes before the stretch must still be unpacked, since later data may refer to
            // it, and is then dropped.
            return skip(*source, run.skipped) ? std::move(source) : nullptr;
        }
        default: return undo_filter(coder, std::move(inputs[0]), run.offset);
        }
    }
};

// The mask ignores the lowest bit, so both 0xe8 and 0xe9 fit.
bool is_branch(char byte) { return (std::uint8_t(byte) & 0xfe) == 0xe8; }       // an x86 call or jump

}

bool SevenZipBlock::is_encrypted() const {
    return std::ranges::find(coders, aes, &Coder::method) != coders.end();
}

// LZMA holds its dictionary in memory, or the whole content if that is smaller. LZMA2 counts as a
// fixed amount, however large its dictionary, because older data goes to the folder. Other coders
// count as nothing.
std::uint64_t SevenZipBlock::memory() const {
    constexpr std::uint64_t of_lzma2 = 10 * 1'048'576;
    std::uint64_t bytes = 0;
    for (auto& coder : coders) {
        if (coder.method == lzma) bytes += std::min(dictionary(coder), coder.size);
        if (coder.method == lzma2) bytes += of_lzma2;
    }
    return bytes;
}

std::unique_ptr<Source> SevenZip::read(const SevenZipBlock& block) const {
    return read(block, {0, block.coders[block.last].size, 0});
}

std::unique_ptr<Source> SevenZip::read(const SevenZipBlock& block, const SevenZipRun& run,
                                       const files::Path& folder) const {
    return Decoding{input, block, run, limits.decoder_kib, folder}.stream(block.last);
}

// How far into a run of filtered x86 code the filter knows nothing any more of what came before: after five bytes
// without a call or jump.
std::optional<std::uint64_t> SevenZip::settled(const SevenZipBlock& block, const SevenZipRun& run) const {
    // Reads what the filter would be given, not what it makes, so the last coder must take its
    // input from another coder.
    const std::size_t unfiltered = block.coders[block.last].inputs[0];
    const SevenZipRun front{run.offset, 4096, run.packed_offset};
    auto source = Decoding{input, block, front, limits.decoder_kib, {}}.stream(unfiltered);
    const auto code = source ? read_rest(*source, 4096) : std::nullopt;
    for (std::size_t at = 0, calm = 0; code && at < code->size(); ++at) {
        calm = is_branch((*code)[at]) ? 0 : calm + 1;
        // For e8 00 00 00 00 90 the count goes from 0 to 5, and the answer is 6. If 4096 bytes
        // bring no such place, runs() does not cut here.
        if (calm == 5) return at + 1;
    }
    return std::nullopt;
}

// LZMA2 comes in chunks, and some forget all that was before. The head of each tells where the next begins.
std::vector<SevenZipRun> SevenZip::runs(const SevenZipBlock& block) const {
    const Coder& last = block.coders[block.last];
    const std::vector whole{SevenZipRun{0, last.size, 0}};
    const bool is_filtered = (last.method == x86 || last.method == old_x86) && last.inputs[0] < block.coders.size();
    const Coder& packing = is_filtered ? block.coders[last.inputs[0]] : last;
    // Only LZMA2 alone or directly below an x86 filter is cut; everything else stays one run.
    if (packing.method != lzma2 || block.coders.size() != 1u + is_filtered) return whole;

    std::vector<SevenZipRun> runs = whole;
    std::size_t beginnings = 0;
    for (std::uint64_t packed = 0, offset = 0; offset < last.size;) {
        const auto head = input.text(block.packed[0].offset + packed, 5);
        if (!head || packed >= block.packed[0].size) return whole;
        auto byte = [&](int i) { return std::uint32_t(std::uint8_t((*head)[i])); };
        const bool is_packed = byte(0) & 0x80, has_properties = byte(0) >= 0xc0;
        // A head that fits no chunk, or a closing 0 before the content is complete, also discards
        // the cuts made so far.
        if (!is_packed && byte(0) != 1 && byte(0) != 2) return whole;
        // The chunk at offset 0 already begins the first run. At most 4,095 later beginnings are
        // looked at, so there are never more than 4,096 runs.
        if (const bool forgets = byte(0) >= 0xe0 || byte(0) == 1; forgets && offset > 0 && ++beginnings < most_runs) {
            SevenZipRun next{offset, last.size - offset, packed};
            // Without a filter, a run can start right at its chunk. With one, a chunk at 1,000,000
            // that settles after 6 bytes starts a run at 1,000,006, and the run before it goes on
            // up to there. If it does not settle, the run before simply continues.
            if (auto skipped = is_filtered ? settled(block, next) : 0; skipped && *skipped < next.size) {
                next = {offset + *skipped, next.size - *skipped, packed, *skipped};
                runs.back().size = next.offset - runs.back().offset;
                runs.push_back(next);
            }
        }
        const std::uint32_t unpacked = byte(1) << 8 | byte(2);
        // Sizes are stored less one. The head e0 ff ff 0f ff stands for 65,536 bytes unpacked;
        // packed, the chunk takes 5 for the head, 1 for the properties and 4,096 of data, so the
        // next one is 4,102 further on.
        offset += 1 + (is_packed ? (byte(0) & 0x1f) << 16 | unpacked : unpacked);
        packed += is_packed ? 6 + has_properties + (byte(3) << 8 | byte(4)) : 4 + unpacked;
    }
    return runs;
}

}
