/*
 * Puts an x86 program back together from four sources. `Bcj2` copies bytes from `rest`, and after
 * each opcode of a call or jump it asks `Decisions` whether the target was taken out. If so, it
 * fetches the target from `calls` or `jumps`, turns it from an absolute address into a relative
 * one and gives out its four bytes. The state lives in members, so a target may be split between
 * two reads.
 */
#include "archive/bcj2.h"
#include "archive/range_coder.h"
#include <array>
#include <utility>
#include <vector>

namespace archive {
namespace {

// Gives a source's bytes one at a time.
class Bytes {
public:
    explicit Bytes(std::unique_ptr<Source> source) : source(std::move(source)), bytes(16 * 1024) {}

    // False means the end or a failure; `is_damaged` tells which, and only `rest` may simply end.
    bool next(std::uint8_t& byte) {
        if (at == filled && !refill()) return false;
        byte = std::uint8_t(bytes[at++]);
        return true;
    }
    // For example, 00 00 10 05 gives 0x1005. Fewer than four bytes left is a failure.
    bool next_address(std::uint32_t& address) {               // the high byte comes first
        std::uint8_t byte = 0;
        address = 0;
        for (int i = 0; i < 4; ++i) {
            if (!next(byte)) return false;
            address = address << 8 | byte;
        }
        return true;
    }
    bool is_damaged() const { return damaged; }

private:
    bool refill() {
        auto got = source->read(bytes);
        damaged = !got;
        at = 0;
        filled = got.value_or(0);
        return filled > 0;
    }

    std::unique_ptr<Source> source;
    std::vector<std::byte> bytes;
    std::size_t at = 0, filled = 0;
    bool damaged = false;
};

// Tells for each call and jump whether its target was taken out.
class Decisions {
public:
    // Five bytes fill the range coder before the first decision. If they are not there, `good`
    // stays false and `next` has no answer from then on.
    explicit Decisions(std::unique_ptr<Source> source) : bytes(std::move(source)) {
        chances.fill(even);
        std::uint8_t byte = 0;
        for (int i = 0; i < 5; ++i) good = good && bytes.next(byte), coder.code = coder.code << 8 | byte;
    }

    // Each situation has a chance of its own that adapts: 0 to 255 for a call, by the byte before
    // its opcode, 256 for e9 and 257 for a conditional jump.
    std::optional<bool> next(std::size_t situation) {
        std::uint8_t byte = 0;
        if (coder.wants_byte()) good = good && bytes.next(byte), coder.take(byte);
        if (!good) return std::nullopt;
        return coder.bit(chances[situation]);
    }

private:
    Bytes bytes;
    RangeCoder coder;
    std::array<Chance, 258> chances;
    bool good = true;
};

class Bcj2 : public Source {
public:
    explicit Bcj2(Bcj2Sources from)
        : rest(std::move(from.rest)), calls(std::move(from.calls)), jumps(std::move(from.jumps)),
          decisions(std::move(from.decisions)) {}

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        for (std::size_t done = 0; done < into.size(); ++done) {
            // The question is put off until another byte is wanted.
            if (is_open && !decide()) return std::nullopt;
            std::uint8_t byte = std::uint8_t(target);
            if (left_of_target > 0) {
                // x86 stores the lowest byte first. These bytes do not set `is_open`, so an e8
                // inside a target is not taken for a call.
                target >>= 8;
                --left_of_target;
            } else {
                if (!rest.next(byte)) return rest.is_damaged() ? std::nullopt : std::optional(done);
                // `last` is still the byte before this one, so the third case is 0f followed by 80
                // to 8f.
                is_open = byte == 0xe8 || byte == 0xe9 || (last == 0x0f && (byte & 0xf0) == 0x80);
            }
            into[done] = std::byte(byte);
            ++position;
            before_last = std::exchange(last, byte);
        }
        return into.size();
    }

private:
    // Whether the target of the call or jump that came last was taken out, and if so, gets it.
    bool decide() {
        is_open = false;
        const bool is_call = last == 0xe8;
        const auto taken = decisions.next(is_call ? before_last : last == 0xe9 ? 256 : 257);
        if (!taken || !*taken) return taken.has_value();
        left_of_target = 4;
        const bool good = (is_call ? calls : jumps).next_address(target);
        // `position` is that of the target's first byte, and x86 counts from behind its fourth.
        // With the opcode at 0x1000 and an address of 0x2000, this is 0x2000 - 0x1005 = 0xffb,
        // given out as fb 0f 00 00. Both numbers wrap at 32 bits, so backward jumps work too.
        target -= position + 4;                               // from where it leads to how far that is
        return good;
    }

    Bytes rest, calls, jumps;
    Decisions decisions;
    std::uint32_t position = 0, target = 0;
    int left_of_target = 0;
    std::uint8_t last = 0, before_last = 0;
    bool is_open = false;
};

}

std::unique_ptr<Source> undo_bcj2(Bcj2Sources sources) { return std::make_unique<Bcj2>(std::move(sources)); }

}
