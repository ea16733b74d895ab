/*
 * Reads archives at any place through `Input`, and one after another through a chain of `Source`
 * objects. Each decoder or filter owns or shares the source below it and pulls bytes only as it
 * needs them, except `ReadAhead`, whose thread works in advance. They rest on one contract: a read
 * that gives less than asked marks the end, and nothing means failure. Loops such as `read_rest`,
 * `refill` and the CRC check depend on it.
 */
#include "archive/input.h"
#include "base/digest.h"
#include "base/relay.h"
#include "base/workers.h"
#include <algorithm>
#include <bzlib.h>
#include <isa-l/igzip_lib.h>

namespace archive {

// The size is asked before the file is moved away. The file is shared, so copies of an `Input`,
// such as the one in each `Stretch`, use the same open file.
std::optional<Input> Input::of(files::File file) {
    auto size = file.size();
    if (!size) return std::nullopt;
    Input input{std::string_view()};
    input.file = std::make_shared<files::File>(std::move(file));
    input.length = *size;
    return input;
}

bool Input::read(std::uint64_t offset, std::span<std::byte> into) const {
    // Written as a subtraction because `offset + into.size()` could overflow and pass for a small
    // number.
    if (offset > length || into.size() > length - offset) return false;
    if (file) return file->read_at(offset, into) == into.size();
    std::ranges::copy(bytes_of(memory.substr(offset, into.size())), into.begin());
    return true;
}

std::optional<std::string> Input::text(std::uint64_t offset, std::uint64_t size) const {
    // `read` checks the same, but only after the text was allocated. A damaged size must be
    // refused before that.
    if (offset > length || size > length - offset) return std::nullopt;
    std::string text(size, '\0');
    if (!read(offset, std::as_writable_bytes(std::span(text)))) return std::nullopt;
    return text;
}

std::optional<std::size_t> Stretch::read(std::span<std::byte> into) {
    // Once `left` is 0 this leaves an empty span and the read gives 0, the end. A stretch that
    // reaches beyond the archive fails instead.
    into = into.first(std::min<std::uint64_t>(into.size(), left));
    if (!input.read(offset, into)) return std::nullopt;
    offset += into.size();
    left -= into.size();
    return into.size();
}

// The buffer doubles from 4096 bytes but never grows beyond `most + 1`: the one byte more shows
// that there is too much. With `most` at 5000 it grows to 4096 and then 5001. A source of 5000
// bytes leaves one place empty and is accepted; one of 5001 fills it and is refused.
std::optional<std::string> read_rest(Source& source, std::uint64_t most) {
    std::string text;
    for (std::size_t room = 4096;; room = text.size()) {
        const std::size_t before = text.size();
        text.resize(std::min<std::uint64_t>(before + room, most + 1));
        auto got = source.read(std::as_writable_bytes(std::span(text).subspan(before)));
        if (!got || before + *got > most) return std::nullopt;
        // A full buffer does not prove the end, so it asks again. That also takes a source from
        // `check_crc` beyond its last byte, where the sum is compared.
        if (before + *got == text.size()) continue;
        text.resize(before + *got);
        return text;
    }
}

// Reads and drops, since a source cannot jump. After a false some of the bytes are gone all the
// same.
bool skip(Source& source, std::uint64_t count) {
    std::array<std::byte, 4096> dropped;
    for (std::size_t part; count > 0; count -= part) {
        part = std::min<std::uint64_t>(count, dropped.size());
        if (source.read(std::span(dropped).first(part)) != part) return false;
    }
    return true;
}

namespace {

class Inflater : public Source {
public:
    explicit Inflater(std::unique_ptr<Source> from) : packed(std::move(from)), bytes(64 * 1024) {
        // Sets the decoder up for bare deflate data, without a zlib or gzip header. Checksums are
        // left to `check_crc`.
        isal_inflate_init(&state);
    }

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        state.next_out = reinterpret_cast<std::uint8_t*>(into.data());
        state.avail_out = std::uint32_t(into.size());
        while (state.avail_out > 0 && state.block_state != ISAL_BLOCK_FINISH) {
            // After the end of the input, `refill` still succeeds with 0 bytes, because the
            // decoder may hold output that it has not given out yet.
            if (state.avail_in == 0 && !refill()) return std::nullopt;
            const auto room = state.avail_out;
            if (isal_inflate(&state) != ISAL_DECOMP_OK) return std::nullopt;
            // No input left and no output made means the data was cut off. Without this check the
            // loop would turn for ever.
            const bool is_stuck = ended && state.avail_in == 0 && state.avail_out == room;
            if (is_stuck && state.block_state != ISAL_BLOCK_FINISH) return std::nullopt;
        }
        return into.size() - state.avail_out;
    }

private:
    bool refill() {
        auto got = ended ? 0 : packed->read(bytes);
        if (!got) return false;
        // A short read marks the end, so `packed` is not asked again.
        ended = *got < bytes.size();
        state.next_in = reinterpret_cast<std::uint8_t*>(bytes.data());
        state.avail_in = std::uint32_t(*got);
        return true;
    }

    std::unique_ptr<Source> packed;
    std::vector<std::byte> bytes;
    bool ended = false;
    inflate_state state;
};

class Bzip2 : public Source {
public:
    explicit Bzip2(std::unique_ptr<Source> from) : packed(std::move(from)), bytes(64 * 1024) {
        has_failed = BZ2_bzDecompressInit(&stream, 0, 0) != BZ_OK;
    }
    ~Bzip2() override { BZ2_bzDecompressEnd(&stream); }

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        stream.next_out = reinterpret_cast<char*>(into.data());
        stream.avail_out = unsigned(into.size());
        while (stream.avail_out > 0 && !has_ended && !has_failed) {
            if (stream.avail_in == 0) {
                // A failed read and an early end both leave 0 bytes here, and both become
                // BZ_UNEXPECTED_EOF below.
                stream.avail_in = unsigned(packed->read(bytes).value_or(0));
                stream.next_in = reinterpret_cast<char*>(bytes.data());
            }
            const int result = stream.avail_in > 0 ? BZ2_bzDecompress(&stream) : BZ_UNEXPECTED_EOF;
            has_ended = result == BZ_STREAM_END;
            has_failed = !has_ended && result != BZ_OK;
        }
        // After a failure, what this call had already unpacked is withheld too.
        return has_failed ? std::nullopt : std::optional(into.size() - stream.avail_out);
    }

private:
    std::unique_ptr<Source> packed;
    std::vector<std::byte> bytes;
    bz_stream stream{};
    bool has_ended = false, has_failed = false;
};

class Front : public Source {
public:
    Front(std::shared_ptr<Source> source, std::uint64_t length) : source(std::move(source)), left(length) {}

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        // Never asks for more than `left`, so the shared source stands exactly behind the front
        // when this is used up.
        auto got = source->read(into.first(std::min<std::uint64_t>(into.size(), left)));
        left -= got.value_or(0);
        return got;
    }

private:
    std::shared_ptr<Source> source;
    std::uint64_t left;
};

class ReadAhead : public Source {
public:
    explicit ReadAhead(std::unique_ptr<Source> from) : source(std::move(from)) {
        // If no thread can be started, `read` goes straight to the source.
        has_thread = thread.start("unpack", [this](std::stop_token) { work(); });
    }
    // Stopping the relay wakes a thread that waits for room. It must happen before the member
    // `thread` is destroyed.
    ~ReadAhead() override { relay.stop(); }

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        if (!has_thread) return source->read(into);
        std::size_t done = 0;
        while (done < into.size() && !has_ended) {
            if (left.empty()) left = relay.next(0);
            // An empty block is the mark of the end. A stopped relay is told apart below, where it
            // turns the whole read into a failure.
            has_ended = left.empty();
            const std::size_t count = std::min(left.size(), into.size() - done);
            std::ranges::copy(left.first(count), into.begin() + done);
            left = left.subspan(count);
            done += count;
        }
        return relay.is_stopped() ? std::nullopt : std::optional(done);
    }

private:
    // Passes on a block of 0 bytes as the mark of the end and then leaves. A source that fails
    // stops the relay instead. `got` begins at 1 only to let the first round in.
    void work() {
        std::optional<std::size_t> got = 1;
        for (auto room = relay.room(); got > 0 && !room.empty(); room = relay.room()) {
            got = source->read(room);
            if (!got) return relay.stop();
            relay.pass(*got);
        }
    }

    std::unique_ptr<Source> source;
    Relay relay{4, 256 * 1024, 1};
    std::span<const std::byte> left;
    bool has_thread, has_ended = false;
    Worker thread;                                            // last, so that it ends first
};

class CheckedSource : public Source {
public:
    CheckedSource(std::unique_ptr<Source> source, std::uint32_t expected)
        : source(std::move(source)), expected(expected) {}

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        auto got = source->read(into);
        if (!got) return std::nullopt;
        so_far = crc32(into.first(*got), so_far);
        // Compared only on a short read. Of 100 bytes, a read of exactly 100 passes unchecked, and
        // the next one gets 0 and compares.
        if (*got < into.size() && so_far != expected) return std::nullopt;
        return got;
    }

private:
    std::unique_ptr<Source> source;
    std::uint32_t expected, so_far = 0;
};

}

std::unique_ptr<Source> first(std::shared_ptr<Source> source, std::uint64_t length) {
    return std::make_unique<Front>(std::move(source), length);
}

std::unique_ptr<Source> read_ahead(std::unique_ptr<Source> source) {
    return std::make_unique<ReadAhead>(std::move(source));
}

std::unique_ptr<Source> inflate(std::unique_ptr<Source> packed) {
    return std::make_unique<Inflater>(std::move(packed));
}

std::unique_ptr<Source> undo_bzip2(std::unique_ptr<Source> packed) {
    return std::make_unique<Bzip2>(std::move(packed));
}

std::unique_ptr<Source> check_crc(std::unique_ptr<Source> source, std::uint32_t expected) {
    return std::make_unique<CheckedSource>(std::move(source), expected);
}

}
