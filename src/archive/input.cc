#include "archive/input.h"
#include "base/digest.h"
#include <algorithm>
#include <cstring>
#include <isa-l/igzip_lib.h>

namespace archive {

std::optional<Input> Input::of(files::File file) {
    auto size = file.size();
    if (!size) return std::nullopt;
    Input input{std::string_view()};
    input.file = std::make_shared<files::File>(std::move(file));
    input.length = *size;
    return input;
}

bool Input::read(std::uint64_t offset, std::span<std::byte> into) const {
    if (offset > length || into.size() > length - offset) return false;
    if (file) return file->read_at(offset, into) == into.size();
    std::ranges::copy(bytes_of(memory.substr(offset, into.size())), into.begin());
    return true;
}

std::optional<std::size_t> Stretch::read(std::span<std::byte> into) {
    into = into.first(std::min<std::uint64_t>(into.size(), left));
    if (!input.read(offset, into)) return std::nullopt;
    offset += into.size();
    left -= into.size();
    return into.size();
}

std::optional<std::string> read_rest(Source& source, std::uint64_t most) {
    std::string text;
    for (std::size_t room = 4096;; room = text.size()) {
        const std::size_t before = text.size();
        text.resize(std::min<std::uint64_t>(before + room, most + 1));
        auto got = source.read(std::as_writable_bytes(std::span(text).subspan(before)));
        if (!got || before + *got > most) return std::nullopt;
        if (before + *got == text.size()) continue;
        text.resize(before + *got);
        return text;
    }
}

namespace {

class Inflater : public Source {
public:
    explicit Inflater(std::unique_ptr<Source> packed) : packed(std::move(packed)), pieces(64 * 1024) { isal_inflate_init(&state); }

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        state.next_out = reinterpret_cast<std::uint8_t*>(into.data());
        state.avail_out = std::uint32_t(into.size());
        while (state.avail_out > 0 && state.block_state != ISAL_BLOCK_FINISH) {
            if (state.avail_in == 0 && !refill()) return std::nullopt;
            const auto room = state.avail_out;
            if (isal_inflate(&state) != ISAL_DECOMP_OK) return std::nullopt;
            if (ended && state.avail_in == 0 && state.avail_out == room && state.block_state != ISAL_BLOCK_FINISH) return std::nullopt;
        }
        return into.size() - state.avail_out;
    }

private:
    bool refill() {
        auto got = ended ? 0 : packed->read(pieces);
        if (!got) return false;
        ended = *got < pieces.size();
        state.next_in = reinterpret_cast<std::uint8_t*>(pieces.data());
        state.avail_in = std::uint32_t(*got);
        return true;
    }

    std::unique_ptr<Source> packed;
    std::vector<std::byte> pieces;
    bool ended = false;
    inflate_state state;
};

class CheckedSource : public Source {
public:
    CheckedSource(std::unique_ptr<Source> source, std::uint32_t expected) : source(std::move(source)), expected(expected) {}

    std::optional<std::size_t> read(std::span<std::byte> into) override {
        auto got = source->read(into);
        if (!got) return std::nullopt;
        so_far = crc32(into.first(*got), so_far);
        if (*got < into.size() && so_far != expected) return std::nullopt;
        return got;
    }

private:
    std::unique_ptr<Source> source;
    std::uint32_t expected, so_far = 0;
};

}

std::unique_ptr<Source> inflate(std::unique_ptr<Source> packed) { return std::make_unique<Inflater>(std::move(packed)); }

std::unique_ptr<Source> check_crc(std::unique_ptr<Source> source, std::uint32_t expected) {
    return std::make_unique<CheckedSource>(std::move(source), expected);
}

}
