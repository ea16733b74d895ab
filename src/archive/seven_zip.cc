/*
 * Turns the directory of a 7z archive into a list of entries and the blocks of packed data that
 * hold their contents. SevenZip::open checks the first 32 bytes, loads the directory they point
 * to, unpacks it if it is itself packed, and hands the text to a Reader. The Reader goes through
 * it once from front to back, so its methods have to be called in the order in which the parts
 * stand there. Its streams() finds the blocks and their contents, which files() then deals out to
 * the entries that are not empty. A broken rule is just noted in the Reader, so callers must test
 * it before they use a result.
 */
#include "archive/seven_zip.h"
#include "base/cursor.h"
#include "base/digest.h"
#include "base/text.h"
#include <algorithm>

namespace archive {
namespace {

constexpr std::uint64_t signature_size = 32;                  // with what it says of the directory

// What introduces the parts of the directory.
enum Mark : std::uint8_t {
    // Values count on from the one before: main_streams = 4 makes files_info 5 and names 17. A
    // mark put in between would shift those behind it.
    end, header, archive_properties, main_streams = 4, files_info, pack_info, unpack_info, substreams, sizes, checksums,
    blocks, coder_sizes, stream_counts, empty_streams, empty_files, anti_files, names, attributes = 21,
    packed_header = 23
};

struct Content { std::size_t block; std::uint64_t size; std::optional<std::uint32_t> crc; };     // of one entry
struct Streams { std::vector<SevenZipBlock> blocks; std::vector<Content> contents; };

// Reads the directory. What does not fit makes the reader bad; what it has read by then counts for nothing.
class Reader {
public:
    Reader(std::string_view text, std::uint64_t most) : text(text), most(most) {}

    explicit operator bool() const { return good && text; }
    Streams streams(std::uint64_t packed_end);
    std::vector<SevenZipEntry> files(const std::vector<Content>& contents);
    void skip_properties() { while (*this && !is_next(end)) number(), text.take(number()); }
    void expect(Mark mark) { require(is_next(mark)); }
    // Takes the mark only when it fits, so that parts which may be absent can be tried one after
    // another.
    bool is_next(Mark mark) {
        if (!text.rest().starts_with(char(mark))) return false;
        text.take(1);
        return true;
    }

private:
    // Once false, it stays false. Reading may go on for a while after a failure, so loops need a
    // bound and indexes a test of their own.
    void require(bool condition) { good = good && condition; }
    std::uint8_t byte() { return text.number<std::uint8_t>(); }
    std::uint64_t number();
    std::size_t count(std::uint64_t at_most);
    std::vector<bool> bits(std::size_t count);
    // A first byte other than 0 says that all are set, and no bits follow.
    std::vector<bool> optional_bits(std::size_t count) { return byte() ? std::vector<bool>(count, true) : bits(count); }
    std::vector<std::optional<std::uint32_t>> crcs(std::size_t count);
    std::vector<SevenZipBlock::Packed> packed_streams(std::uint64_t packed_end);
    SevenZipBlock block();
    std::vector<Content> contents(const std::vector<SevenZipBlock>& blocks);
    std::string name();

    Cursor text;
    const std::uint64_t most;
    bool good = true;
};

// The leading ones of the first byte tell how many follow.
std::uint64_t Reader::number() {
    const std::uint8_t first = byte();
    std::uint64_t value = 0;
    int shift = 0;
    std::uint8_t mask = 0x80;
    // Each leading one brings a further byte, the lowest first. What stands behind the ones is the
    // top of the value: 0x81 0x02 gives 2 and 1 << 8, so 258.
    for (; first & mask; mask >>= 1, shift += 8) value |= std::uint64_t(byte()) << shift;
    // After 0xff the mask is 0 and eight bytes have filled the value. Shifting by 64 would be
    // undefined, so the first byte is left out then.
    return mask ? value | std::uint64_t(first & (mask - 1)) << shift : value;
}

// A number of things that each take a byte at least, so that no lie can fill the memory.
std::size_t Reader::count(std::uint64_t at_most) {
    const std::uint64_t value = number();
    require(value <= at_most && value <= text.rest().size());
    // Gives 0 after any failure, so that callers can size a vector with it at once.
    return *this ? value : 0;
}

std::vector<bool> Reader::bits(std::size_t count) {
    std::vector<bool> bits(count);
    std::uint8_t eight = 0;
    for (std::size_t i = 0; i < count; ++i) {
        // The highest bit comes first: 0xa0 means yes, no, yes, then five times no. Ten bits take
        // two bytes, and the last six are ignored.
        if (i % 8 == 0) eight = byte();
        bits[i] = eight & 0x80 >> i % 8;
    }
    return bits;
}

std::vector<std::optional<std::uint32_t>> Reader::crcs(std::size_t count) {
    std::vector<std::optional<std::uint32_t>> crcs(count);
    const auto is_known = optional_bits(count);
    for (std::size_t i = 0; i < count; ++i) if (is_known[i]) crcs[i] = text.number<std::uint32_t>();
    return crcs;
}

std::vector<SevenZipBlock::Packed> Reader::packed_streams(std::uint64_t packed_end) {
    // Offsets in the directory count from behind the first 32 bytes.
    std::uint64_t offset = signature_size;
    require(!__builtin_add_overflow(offset, number(), &offset) && offset <= packed_end);
    std::vector<SevenZipBlock::Packed> packed(count(most));
    if (is_next(sizes))
        for (auto& stream : packed) {
            stream = {offset, number()};
            // The offset is never beyond packed_end here, so the difference cannot wrap, while a
            // sum with an untested size could.
            require(stream.size <= packed_end - offset);
            if (!*this) return {};
            offset += stream.size;
        }
    if (is_next(checksums)) crcs(packed.size());              // the contents have their own
    expect(end);
    return packed;
}

SevenZipBlock Reader::block() {
    // The largest size_t marks an input that nothing feeds yet; no coder or packed stream has that
    // number.
    constexpr std::size_t most_coders = 32, open = -1;
    SevenZipBlock block;
    block.coders.resize(count(most_coders));
    // These point into the coders, which must not be resized from here on.
    std::vector<std::size_t*> inputs;                         // of all coders, as they are numbered
    for (auto& coder : block.coders) {
        const std::uint8_t form = byte();
        // The low four bits tell how long the method's number is. Its highest byte comes first, so
        // 03 01 01 becomes 0x030101.
        for (unsigned char part : text.take(form & 0x0f)) coder.method = coder.method << 8 | part;
        coder.inputs.assign(form & 0x10 ? count(most_coders) : 1, open);
        require(!(form & 0xc0) && !coder.inputs.empty() && (!(form & 0x10) || number() == 1));
        if (form & 0x20) coder.properties = text.take(number());
        for (auto& input : coder.inputs) inputs.push_back(&input);
    }

    std::vector<bool> is_used(block.coders.size());
    auto join = [&](std::uint64_t input, std::size_t source) {
        require(input < inputs.size() && *inputs[input] == open);
        if (*this) *inputs[input] = source;
    };
    // Of n coders, n - 1 feed another, and none feeds two. So exactly one is left, which makes the
    // content. Following the inputs down from it cannot lead into a circle, since a coder in the
    // circle would have to feed two inputs.
    for (std::size_t i = 1; i < block.coders.size(); ++i) {
        const std::uint64_t input = number(), coder = number();
        require(coder < is_used.size() && !is_used[coder]);
        if (!*this) return {};
        is_used[coder] = true;
        join(input, coder);
    }
    require(!block.coders.empty());
    if (!*this) return {};
    block.last = std::ranges::find(is_used, false) - is_used.begin();

    block.packed.resize(inputs.size() - (block.coders.size() - 1));
    const bool is_single = block.packed.size() == 1;
    // A lone packed stream comes without the number of its input, as just one is still open. With
    // two coders of one input each, the stream becomes source 2, behind coders 0 and 1.
    const auto only = std::ranges::find(inputs, open, [](auto* input) { return *input; }) - inputs.begin();
    for (std::size_t i = 0; i < block.packed.size(); ++i) join(is_single ? only : number(), block.coders.size() + i);
    return block;
}

// How the blocks are divided among the entries. Without a word on it, each holds one.
std::vector<Content> Reader::contents(const std::vector<SevenZipBlock>& blocks) {
    const bool are_told = is_next(substreams), are_counted = are_told && is_next(stream_counts);
    std::vector<std::size_t> counts(blocks.size(), 1);
    for (std::size_t total = 0; auto& entries : counts) {
        if (are_counted) entries = count(most);
        require((total += entries) <= most);
    }
    if (!*this) return {};
    const bool have_sizes = are_told && is_next(sizes);
    std::vector<Content> contents;
    for (std::size_t block = 0; block < blocks.size(); ++block) {
        // A block of 100 bytes with three entries lists two sizes, say 30 and 50, and the third
        // entry gets 20. A block without entries adds nothing.
        std::uint64_t left = blocks[block].coders[blocks[block].last].size;
        for (std::size_t i = counts[block]; i > 0; --i) {
            const std::uint64_t size = i == 1 ? left : number();      // the last one has what is left
            require(size <= left && (have_sizes || i == 1));
            // The checksum of a block covers all it holds, so it serves for an entry only when
            // that is alone.
            contents.push_back({block, size, counts[block] == 1 ? blocks[block].crc : std::nullopt});
            left -= size;
        }
    }
    if (!are_told) return contents;
    if (is_next(checksums)) {
        auto is_unknown = [](auto& content) { return !content.crc; };
        // Contents that took their checksum from the block are left out of this list. It is as
        // long as the number still missing, so `next` stays within it.
        auto known = crcs(std::ranges::count_if(contents, is_unknown));
        auto next = known.begin();
        for (auto& content : contents) if (is_unknown(content)) content.crc = *next++;
    }
    expect(end);
    return contents;
}

Streams Reader::streams(std::uint64_t packed_end) {
    Streams streams;
    const auto packed = is_next(pack_info) ? packed_streams(packed_end) : std::vector<SevenZipBlock::Packed>();
    if (is_next(unpack_info)) {
        expect(blocks);
        streams.blocks.resize(count(most));
        require(byte() == 0);                                 // else they stand elsewhere, which nobody writes
        for (auto& block : streams.blocks) if (*this) block = this->block();
        expect(coder_sizes);
        for (auto& block : streams.blocks)
            for (auto& coder : block.coders) coder.size = number();
        if (is_next(checksums)) {
            const auto known = crcs(streams.blocks.size());
            for (std::size_t i = 0; i < known.size(); ++i) streams.blocks[i].crc = known[i];
        }
        expect(end);
    }
    // Packed streams are dealt out in the order of the blocks; block() only made room for them. If
    // the first needs one and the second four, the second gets numbers 1 to 4.
    auto next = packed.begin();
    for (auto& block : streams.blocks) {
        require(block.packed.size() <= std::size_t(packed.end() - next));
        if (!*this) return {};
        for (auto& stream : block.packed) stream = *next++;
    }
    streams.contents = contents(streams.blocks);
    expect(end);
    return streams;
}

std::string Reader::name() {
    std::u16string name;
    for (char16_t unit; *this && (unit = text.number<std::uint16_t>());) name += unit;
    return from_utf16(name);
}

std::vector<SevenZipEntry> Reader::files(const std::vector<Content>& contents) {
    std::vector<SevenZipEntry> list(count(most));
    std::vector<bool> is_empty(list.size()), is_file, is_anti;
    while (*this && !is_next(end)) {
        const std::uint64_t mark = number();
        // Each part gets a reader for its own bytes alone. So a part with an unknown mark is
        // passed over, and none can read on into the next.
        Reader part(text.take(number()), most);
        const std::size_t empty = std::ranges::count(is_empty, true);
        if (mark == empty_streams) is_empty = part.bits(list.size());
        // This list and the next have bits for the empty entries only, so empty_streams must have
        // come before them.
        if (mark == empty_files) is_file = part.bits(empty);
        if (mark == anti_files) is_anti = part.bits(empty);
        if (mark == names) {
            part.require(part.byte() == 0);                   // else they stand elsewhere
            for (auto& entry : list) entry.name = part.name();
        }
        if (mark == attributes) {
            const auto is_known = part.optional_bits(list.size());
            part.require(part.byte() == 0);
            for (std::size_t i = 0; i < list.size(); ++i)
                if (is_known[i]) list[i].attributes = part.text.number<std::uint32_t>();
        }
        require(bool(part));
    }
    const std::size_t empty = std::ranges::count(is_empty, true);
    // A missing list means no for all: without empty_files, each empty entry is a folder.
    is_file.resize(empty);
    is_anti.resize(empty);
    // Keeps the walk below within the contents, as each entry that is not empty takes one.
    require(list.size() - empty == contents.size());
    if (!*this) return {};

    auto content = contents.begin();
    // Two positions move on their own. For a file, an empty folder and a file, the folder takes
    // bit 0 of the lists, and the files take contents 0 and 1.
    for (std::size_t i = 0, nothing = 0; i < list.size(); ++i) {
        if (is_empty[i]) {
            list[i].is_folder = !is_file[nothing];
            list[i].is_anti = is_anti[nothing++];
        } else {
            list[i].block = content->block;
            list[i].size = content->size;
            list[i].crc = content++->crc;
        }
    }
    return list;
}

}

std::optional<SevenZip> SevenZip::open(const Input& input, Limits limits) {
    auto start = input.text(0, signature_size);
    // The length is given because the text ends in a 0 byte, which would otherwise be cut off.
    if (!start || !start->starts_with(std::string_view("7z\xbc\xaf\x27\x1c\0", 7))) return std::nullopt;
    Cursor words(std::string_view(*start).substr(8));
    if (words.number<std::uint32_t>() != crc32(bytes_of(words.rest()))) return std::nullopt;
    const auto offset = words.number<std::uint64_t>(), size = words.number<std::uint64_t>();
    const auto crc = words.number<std::uint32_t>();
    SevenZip archive(input, limits);
    if (size == 0) return archive;

    // Bounds the directory twice: as it lies in the archive, and after unpacking.
    const std::uint64_t most = std::min(limits.decoder_kib * std::uint64_t(1024), limits.header_bytes);
    const std::uint64_t packed = input.size() - signature_size;
    // The size is tested before anything is read, and the offset before it is added to.
    auto text = size <= most && offset <= packed ? input.text(signature_size + offset, size) : std::nullopt;
    if (!text || crc32(bytes_of(*text)) != crc) return std::nullopt;
    // A packed directory must be a single block. One layer is undone, no more: what comes out has
    // to begin with the header mark, or expect() below fails.
    if (Reader outer(*text, limits.entries); outer.is_next(packed_header)) {
        const auto streams = outer.streams(input.size());
        if (!outer || streams.blocks.size() != 1) return std::nullopt;
        auto source = archive.read(streams.blocks[0]);
        auto inner = source ? read_rest(*source, most) : std::nullopt;
        const auto expected = streams.blocks[0].crc;
        if (!inner || (expected && crc32(bytes_of(*inner)) != *expected)) return std::nullopt;
        text = std::move(inner);
    }
    Reader reader(*text, limits.entries);
    reader.expect(header);
    if (reader.is_next(archive_properties)) reader.skip_properties();
    Streams streams;
    if (reader.is_next(main_streams)) streams = reader.streams(input.size());
    if (reader.is_next(files_info)) archive.list = reader.files(streams.contents);
    reader.expect(end);
    if (!reader) return std::nullopt;
    archive.block_list = std::move(streams.blocks);
    return archive;
}

}
