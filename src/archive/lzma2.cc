/*
 * Unpacks LZMA2. `Lzma2` reads the header of a chunk, checks that the needed resets have happened,
 * and either copies the chunk or hands it to `Decoder`. The decoder gets its bits from `Range`,
 * adapts the chances in `Model` and writes into `History`, which also supplies the sources of
 * matches. `read` then gives the chunk out directly from the history's memory, so the next chunk
 * may be started only when `ready` is empty. Model, distances and history live on from chunk to
 * chunk until a header resets them.
 */
#include "archive/lzma2.h"
#include "archive/range_coder.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <vector>

namespace archive {
namespace {

// A number's bits from the highest on. Each has a chance for every way that leads to it; the first place is not used.
template <int bits> struct Tree { Chance chances[1 << bits]; };

// Three ranges of lengths: 2 to 9, 10 to 17 and 18 to 273. Only the first two depend on the
// position.
struct Lengths {
    Chance beyond_low, beyond_middle;
    Tree<3> low[16], middle[16];                              // by position
    Tree<8> high;
};

// Everything that the decoder learns. `Kind` is what the last few steps were: literals below 7, matches from there on.
struct Model {
    static constexpr int kinds = 12;
    Chance match[kinds][16], again[kinds], not_last[kinds], not_second[kinds], not_third[kinds], longer[kinds][16];
    Lengths match_lengths, again_lengths;
    Tree<6> slots[4];                                         // of distances, by length
    Chance middle_bits[128];
    Tree<4> lowest_bits;
    // 16 rows are enough because `set_properties` allows at most 4 bits for choosing one. Each has
    // 0x100 places for plain literals and 0x200 for those compared with the byte behind a match's
    // source.
    Chance literals[16][0x300];                               // by the byte before and the position
};
static_assert(std::is_trivially_copyable_v<Model>);

// Reads numbers from memory. There must be `spare` bytes to read behind the end.
struct Range : RangeCoder {
    // `decode` checks for the end once per step, so one step may read beyond it. A bit takes at
    // most one byte, and the longest step has 48 bits: 2 to choose, 10 for the length, 6 for the
    // slot and 30 for the distance.
    static constexpr std::size_t spare = 64;
    const std::uint8_t* in;

    // The first byte is skipped; `decode` demands that it is 0. When the packed data has fewer
    // than five bytes, `in` starts behind its end and the first step refuses it.
    explicit Range(const std::uint8_t* bytes) : in(bytes + 5) {
        for (int i = 1; i < 5; ++i) code = code << 8 | bytes[i];
    }
    [[gnu::always_inline]] void refill() { if (wants_byte()) take(*in++); }
    [[gnu::always_inline]] unsigned bit(Chance& chance) {
        refill();
        return RangeCoder::bit(chance);
    }
    // The same without a branch, for bits that nobody can foresee.
    [[gnu::always_inline]] unsigned smooth_bit(Chance& chance) {
        refill();
        // A chance is counted in 2048ths and is that of a 0. The range is split in this
        // proportion, and a `code` in the upper part means 1.
        const std::uint32_t bound = (range >> 11) * chance;
        const bool taken = code >= bound;
        range = taken ? range - bound : bound;
        code = taken ? code - bound : code;
        // Moves the chance by a thirty-second of the way. The 31 makes the shift of a negative
        // number round as `chance -= chance >> 5` would: 1024 becomes 992 after a 1.
        chance = Chance(chance + (((taken ? 31 : 2 * even) - chance) >> 5));
        return taken;
    }
    template <int bits> [[gnu::always_inline]] unsigned number(Tree<bits>& tree) {
        // The leading 1 keeps ways of different length apart. The bits 1, 0, 1 lead through places
        // 1, 3 and 6 to 13, and 13 - 8 = 5.
        unsigned way = 1;
        for (int i = 0; i < bits; ++i) way = way << 1 | smooth_bit(tree.chances[way]);
        return way - (1 << bits);
    }
    [[gnu::always_inline]] std::uint8_t literal(Chance* chances) {
        unsigned way = 1;
        while (way < 0x100) way = way << 1 | smooth_bit(chances[way]);
        return std::uint8_t(way);
    }
    // What follows a match is likely to differ from what follows its source.
    [[gnu::always_inline]] std::uint8_t literal(Chance* chances, unsigned other) {
        unsigned way = 1;
        // `alike` is 0x100 while all bits so far agree with `other`, and 0 from the first
        // difference on. The place is then in the second or third 0x100 by the bit expected, and
        // afterwards in the first, as for a plain literal.
        for (unsigned alike = 0x100; way < 0x100;) {
            other <<= 1;
            const unsigned expected = other & alike, bit = smooth_bit(chances[alike + expected + way]);
            way = way << 1 | bit;
            alike &= bit ? expected : ~expected;
        }
        return std::uint8_t(way);
    }
    [[gnu::always_inline]] unsigned lowest_first(Chance* chances, int bits) {
        // The tree is walked in the order the bits arrive, but the first bit is the lowest of the
        // value: 1, 1, 0 gives 3.
        unsigned way = 1, value = 0;
        for (int i = 0; i < bits; ++i) {
            const unsigned next = smooth_bit(chances[way]);
            way = way << 1 | next;
            value |= next << i;
        }
        return value;
    }
    [[gnu::always_inline]] unsigned even_bits(int bits) {
        unsigned value = 0;
        for (; bits > 0; --bits) {
            refill();
            range >>= 1;
            const unsigned next = code >= range;
            // `0 - next` is all ones or zero, so the subtraction needs no branch.
            code -= range & (0 - next);
            value = value << 1 | next;
        }
        return value;
    }
    // Gives the distance less one. The slot holds the two highest bits and how many follow. Slot
    // 10 has 4 more bits and covers 32 to 47, all with chances. Slot 14 has 6 and covers 128 to
    // 191: two even bits and then the lowest four with chances.
    [[gnu::always_inline]] std::uint32_t distance(Model& model, unsigned length) {
        const unsigned slot = number(model.slots[std::min(length - 2, 3u)]);
        if (slot < 4) return slot;
        const int bits = int(slot / 2 - 1);
        const std::uint32_t high = (2 | (slot & 1)) << bits;
        // Subtracting the slot packs the trees of slots 4 to 13 closely, so that all fit into 128
        // places.
        if (slot < 14) return high + lowest_first(model.middle_bits + (high - slot), bits);
        return high + (even_bits(bits - 4) << 4) + lowest_first(model.lowest_bits.chances, 4);
    }
    [[gnu::always_inline]] unsigned length(Lengths& lengths, unsigned position) {
        if (!bit(lengths.beyond_low)) return 2 + number(lengths.low[position]);
        if (!bit(lengths.beyond_middle)) return 10 + number(lengths.middle[position]);
        return 18 + number(lengths.high);
    }
};

// What was unpacked: the last of it in memory and, with a folder for it, what is older in a file.
class History {
public:
    // A chunk unpacks to at most 2 MiB, which is `largest_step`. The slack takes what a copy in
    // blocks of 16 writes beyond its end.
    static constexpr std::size_t largest_step = 1 << 21, slack = 16;            // copies may run a little too far

    // A reach above 6 MiB keeps only the last 6 MiB in memory if an unnamed file can be had in the
    // folder. Otherwise all of it stays in memory.
    History(std::uint64_t reach, const files::Path& folder) : reach(reach) {
        constexpr std::uint64_t usual = 6 << 20;
        if (reach > usual && !folder.empty())
            if (auto file = files::unnamed(folder)) older = std::move(*file);
        kept = older ? usual : reach;
        memory.resize(kept + largest_step + slack);
        end = memory.data();
    }

    // Where the next bytes go. They count once they are added.
    std::uint8_t* room(std::size_t size) {
        // When the next step does not fit, the last `kept` bytes move to the front. As `size` is
        // at most `largest_step`, there are that many by then. Pointers into the memory that were
        // given out before are no longer good afterwards.
        if (end + size + slack > memory.data() + memory.size()) {
            std::memmove(memory.data(), end - kept, kept);
            end = memory.data() + kept;
        }
        return end;
    }
    bool add(std::size_t size) {
        for (std::size_t done = 0, count; older && done < size; done += count) {
            // The file is a ring, longer than the reach by one step. A piece that crosses its end
            // is written in two parts. Without a file the loop does not run.
            const std::uint64_t place = (position + done) % (reach + largest_step);
            count = std::min<std::uint64_t>(size - done, reach + largest_step - place);
            if (older.write_at(place, std::as_bytes(std::span(end + done, count)))) return false;
        }
        end += size;
        position += size;
        return true;
    }

    std::size_t in_memory() const { return end - memory.data(); }
    // `from` counts from the last reset of the dictionary, as `position` does, not from the front
    // of the memory.
    bool read_older(std::uint64_t from, std::span<std::uint8_t> into) const {
        for (std::size_t count; !into.empty(); into = into.subspan(count), from += count) {
            const std::uint64_t place = from % (reach + largest_step);
            count = std::min<std::uint64_t>(into.size(), reach + largest_step - place);
            if (!older || older.read_at(place, std::as_writable_bytes(into.first(count))) != count) return false;
        }
        return true;
    }

    const std::uint64_t reach;
    std::uint64_t position = 0;                               // how much there is

private:
    std::uint64_t kept;
    std::vector<std::uint8_t> memory;
    std::uint8_t* end;
    files::File older;                                        // written round and round
};

class Decoder {
public:
    Decoder(std::uint64_t reach, const files::Path& folder) : history(reach, folder) {}

    // The parameters of the model, as one byte tells them.
    bool set_properties(unsigned byte) {
        // The byte is (place bits * 5 + literal place bits) * 9 + literal bits. For 93 that gives
        // 3 literal bits, 0 literal place bits and 2 place bits, so the masks are 0 and 3.
        literal_bits = byte % 9;
        const unsigned literal_place_bits = byte / 9 % 5, place_bits = byte / 45;
        literal_place_mask = (1 << literal_place_bits) - 1;
        place_mask = (1 << place_bits) - 1;
        // These limits keep every index within the 16 rows of the model. The members have already
        // changed when this is false, so the caller must give up.
        return place_bits <= 4 && literal_bits + literal_place_bits <= 4;
    }
    void reset() {
        // Treats the model as one long row of chances, so nothing but `Chance` values may be added
        // to it.
        std::ranges::fill(std::span(reinterpret_cast<Chance*>(&model), sizeof model / sizeof(Chance)), even);
        kind = 0;
        std::ranges::fill(distances, 1);
    }
    // Unpacks a chunk. Behind its end there must be bytes to spare.
    const std::uint8_t* decode(std::span<const std::uint8_t> packed, std::size_t size);

    History history;

private:
    Model model;
    unsigned literal_bits = 0, literal_place_mask = 0, place_mask = 0, kind = 0;
    std::array<std::uint32_t, 4> distances{};                 // of the last matches
};

// Works on copies of the distances and of `kind` and stores them only when the whole chunk has
// proved good. The result points into the history and holds until its next `room`. Any damage
// gives a null pointer.
const std::uint8_t* Decoder::decode(std::span<const std::uint8_t> packed, std::size_t size) {
    std::uint8_t* const begin = history.room(size);
    std::uint8_t* const end = begin + size;
    const std::uint8_t* const packed_end = packed.data() + packed.size();
    std::uint8_t* out = begin;
    std::uint8_t before = history.position > 0 ? out[-1] : 0, older = 0;
    auto [first, second, third, fourth] = distances;
    unsigned kind = this->kind;
    const std::size_t in_memory = history.in_memory();
    // The last chunk may have ended with a match. A literal that follows is compared with the byte
    // behind the match's source, which must be fetched when it is only in the file.
    if (kind >= 7 && first > in_memory && !history.read_older(history.position - first, {&older, 1})) return nullptr;

    if (packed[0] != 0) return nullptr;
    Range range(packed.data());
    while (out < end) {
        if (range.in > packed_end) return nullptr;
        const std::uint64_t position = history.position + (out - begin);
        const unsigned place = position & place_mask;
        if (!range.bit(model.match[kind][place])) {
            // The row comes from the low bits of the position and the high bits of the byte
            // before. With 3 literal bits, no place bits and 0x61 before, it is 0x61 >> 5 = 3.
            const unsigned situation = (position & literal_place_mask) << literal_bits | before >> (8 - literal_bits);
            Chance* const chances = model.literals[situation];
            const bool is_far = first > in_memory + (out - begin);
            if (kind < 7) before = range.literal(chances);
            else before = range.literal(chances, is_far ? older : out[-std::ptrdiff_t(first)]);
            *out++ = before;
            // Literals lead back to 0 within three steps: 7, 4, 1, 0 or 11, 5, 2, 0. A literal
            // after a literal is thus always below 7 and decoded without comparison.
            kind = kind < 4 ? 0 : kind < 10 ? kind - 3 : kind - 6;
            continue;
        }

        unsigned length = 1;
        if (!range.bit(model.again[kind])) {
            fourth = third, third = second, second = first;
            length = range.length(model.match_lengths, place);
            first = range.distance(model, length) + 1;
            kind = kind < 7 ? 7 : 10;
        } else {
            bool is_longer = true;
            if (!range.bit(model.not_last[kind])) {
                // A 0 here means a single byte from the last distance, and `length` stays 1.
                is_longer = range.bit(model.longer[kind][place]);
            } else if (!range.bit(model.not_second[kind])) {
                std::swap(first, second);
            } else {
                const bool is_fourth = range.bit(model.not_third[kind]);
                const std::uint32_t wanted = is_fourth ? fourth : third;
                if (is_fourth) fourth = third;
                // The distance used moves to the front and the others keep their order: 10, 20,
                // 30, 40 becomes 40, 10, 20, 30 for the fourth.
                third = second, second = first, first = wanted;
            }
            if (is_longer) length = range.length(model.again_lengths, place);
            kind = kind < 7 ? (is_longer ? 8 : 9) : 11;
        }

        // A match may not reach before the start of the dictionary, beyond the reach or over the
        // end of the chunk. A distance that wrapped to 0 turns into the largest number by the
        // subtraction and is refused as well.
        if (first - 1 >= std::min(position, history.reach) || length > std::size_t(end - out)) return nullptr;
        if (first > in_memory + (out - begin)) {
            // One byte more than the match is fetched, for `older`, which the next literal may be
            // compared with. It lands behind the match and is written over later, or falls into
            // the slack.
            if (!history.read_older(position - first, {out, length + 1})) return nullptr;
            out += length;
            older = *out;
        } else {
            const std::uint8_t* from = out - first;
            std::uint8_t* const to = out + length;
            // From 16 on, a block does not overlap its source. Nearer ones go byte by byte,
            // because they repeat what they have just written: a distance of 1 fills with one
            // byte. The blocks may run too far, so `out` is set back below.
            if (first >= 16) for (; out < to; out += 16, from += 16) std::memcpy(out, from, 16);
            else while (out < to) *out++ = *from++;
            out = to;
        }
        before = out[-1];
    }
    range.refill();
    // A good chunk uses up its packed bytes exactly and leaves the coder at 0. Anything else
    // counts as damage.
    if (range.in != packed_end || range.code != 0) return nullptr;
    distances = {first, second, third, fourth};
    this->kind = kind;
    return history.add(size) ? begin : nullptr;
}

class Lzma2 : public Source {
public:
    Lzma2(std::unique_ptr<Source> packed, std::uint64_t dictionary, const files::Path& folder)
        : packed(std::move(packed)), decoder(dictionary, folder) {}

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        std::size_t done = 0;
        while (done < into.size() && !has_ended) {
            if (ready.empty() && !next_chunk()) return std::nullopt;
            const std::size_t count = std::min(ready.size(), into.size() - done);
            std::ranges::copy(std::as_bytes(ready.first(count)), into.begin() + done);
            ready = ready.subspan(count);
            done += count;
        }
        return done;
    }

private:
    bool fill(std::span<std::uint8_t> bytes) { return packed->read(std::as_writable_bytes(bytes)) == bytes.size(); }
    bool next_chunk();

    std::unique_ptr<Source> packed;
    Decoder decoder;
    // Packed chunks have at most 65,536 bytes. The rest is for `Range`, which may read beyond the
    // end.
    std::array<std::uint8_t, 65'536 + Range::spare> chunk;
    std::span<const std::uint8_t> ready;
    // A stream must begin by resetting the dictionary, and its first packed chunk must bring the
    // properties and reset the model.
    bool needs_dictionary = true, needs_properties = true, needs_reset = true, has_ended = false;
};

bool Lzma2::next_chunk() {
    std::uint8_t head[5];
    if (!fill({head, 1})) return false;
    const unsigned control = head[0];
    // A control byte of 0 ends the stream. `ready` stays empty and `read` leaves its loop.
    has_ended = control == 0;
    if (has_ended) return true;
    const bool is_packed = control & 0x80;
    // Plain chunks have control 1 or 2 and two bytes of size; packed ones have the high bit set
    // and two more bytes for the packed size.
    if ((!is_packed && control > 2) || !fill({head + 1, is_packed ? 4u : 2u})) return false;
    std::size_t size = (head[1] << 8 | head[2]) + 1;
    if (control == 1 || control >= 0xe0) {
        // The old bytes stay in memory, but `decode` checks distances against `position`, so no
        // match can reach them.
        decoder.history.position = 0;
        needs_dictionary = false;
        needs_properties = true;
    }
    if (needs_dictionary) return false;

    const std::uint8_t* begin = nullptr;
    if (!is_packed) {
        // Plain bytes are read straight into the history, where later matches find them.
        std::uint8_t* room = decoder.history.room(size);
        if (fill({room, size}) && decoder.history.add(size)) begin = room;
    } else {
        // Five more bits for the size, which is stored less one: 0xe1, 0, 0 means 65,537 bytes.
        size += (control & 0x1f) << 16;
        const std::size_t packed_size = (head[3] << 8 | head[4]) + 1;
        // From 0xc0 on a byte with new properties follows, and from 0xa0 on the model is reset.
        // Below that the chunk goes on with what was learned, which the flags allow only after
        // both have happened.
        if (control >= 0xc0) {
            if (!fill({head, 1}) || !decoder.set_properties(head[0])) return false;
            needs_properties = false;
        }
        if (control >= 0xa0) decoder.reset(), needs_reset = false;
        if (needs_properties || needs_reset || !fill({chunk.data(), packed_size})) return false;
        begin = decoder.decode({chunk.data(), packed_size}, size);
    }
    if (!begin) return false;
    ready = {begin, size};
    return true;
}

}

// Allocates the history at once but reads nothing from `packed` until the first read.
std::unique_ptr<Source> undo_lzma2(std::unique_ptr<Source> packed, std::uint64_t dictionary,
                                   const files::Path& folder) {
    return std::make_unique<Lzma2>(std::move(packed), dictionary, folder);
}

}
