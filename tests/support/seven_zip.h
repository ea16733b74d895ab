/*
 * Builds a 7z archive in memory, byte by byte. `make_7z` joins the contents of all members that
 * have any into one stream, lets a packing function turn it into packed bytes and a record of
 * coders, and writes start, packed stream and directory. The packing function returns both parts
 * together, so that the directory describes what was really done. `pack` is the one for LZMA2,
 * with or without the x86 filter, and takes its compression from liblzma.
 */
#pragma once
#include "base/cursor.h"
#include "base/digest.h"
#include <cstdint>
#include <functional>
#include <lzma.h>
#include <optional>
#include <string>
#include <vector>

// Makes 7z archives as text. Everything that is said of a member can be made to lie.
struct SevenZipMember {
    std::string name, content;
    bool is_folder = false, is_anti = false;
    std::uint32_t attributes = 0;
    std::optional<std::uint32_t> crc = {};
};

// How the contents are packed: the record of the coders as it stands in the directory, and what they have made.
struct SevenZipPacking {
    std::string coders, packed;
    std::size_t count = 1;                                    // of the coders, which all make as much as there is
};

// The length is given because the record ends in a zero byte, which a plain literal would lose.
inline SevenZipPacking store(const std::string& contents) { return {std::string("\1\1\0", 3), contents}; }

constexpr std::uint32_t lzma2_dictionary = 12'000'000;

// With a filter for x86 programs before it, if wanted, and references to a text before it.
inline std::string lzma2(std::string_view text, bool filtered = false, std::string_view before = {}) {
    lzma_options_lzma options;
    // The preset fills in all the options, so the dictionary settings have to come after it.
    lzma_lzma_preset(&options, 1);
    options.dict_size = lzma2_dictionary;
    options.preset_dict = reinterpret_cast<const std::uint8_t*>(before.data());
    options.preset_dict_size = std::uint32_t(before.size());
    lzma_filter filters[] = {{LZMA_FILTER_X86, nullptr}, {LZMA_FILTER_LZMA2, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
    // Twice the text and 1000 bytes more leaves room even when the text is empty or does not
    // compress: 10 bytes get 1020. The encoder sets `size` to what it used, and the rest is cut
    // off.
    std::string packed(text.size() * 2 + 1000, '\0');
    std::size_t size = 0;
    // Without the filter the list starts at its second entry, which is LZMA2 alone.
    lzma_raw_buffer_encode(filters + !filtered, nullptr, reinterpret_cast<const std::uint8_t*>(text.data()),
                           text.size(), reinterpret_cast<std::uint8_t*>(packed.data()), &size, packed.size());
    packed.resize(size);
    return packed;
}

// liblzma has no call for the bare filter, so the code is packed with filter and LZMA2 and then
// unpacked with LZMA2 only. What remains is the filtered code, as long as it was before, because
// the filter only rewrites addresses in place.
inline std::string filter_x86(std::string_view code) {
    const std::string packed = lzma2(code, true);
    lzma_options_lzma options{.dict_size = lzma2_dictionary};
    lzma_filter filters[] = {{LZMA_FILTER_LZMA2, &options}, {LZMA_VLI_UNKNOWN, nullptr}};
    std::string filtered(code.size(), '\0');
    std::size_t read = 0, size = 0;
    lzma_raw_buffer_decode(filters, nullptr, reinterpret_cast<const std::uint8_t*>(packed.data()), &read, packed.size(),
                           reinterpret_cast<std::uint8_t*>(filtered.data()), &size, filtered.size());
    return filtered;
}

// LZMA2 that begins anew at each of these places.
inline SevenZipPacking pack(const std::string& contents, const std::vector<std::size_t>& restarts, bool filtered) {
    // The filter runs over the whole before it is cut up, since it reckons addresses from the
    // start of the stream. Filtering each piece by itself would begin again at zero.
    const std::string text = filtered ? filter_x86(contents) : contents;
    SevenZipPacking packing{filtered ? std::string("\2\4\3\3\1\3\x21\x21\1\x10\0\1", 12)
                                     : std::string("\1\x21\x21\1\x10", 5),
                            "", filtered ? 2u : 1u};
    // The places must ascend and lie within the text. Two restarts make three pieces: {4, 10} in
    // 15 bytes gives 0 to 4, 4 to 10 and 10 to 15.
    for (std::size_t i = 0; i <= restarts.size(); ++i) {
        const std::size_t begin = i ? restarts[i - 1] : 0, end = i < restarts.size() ? restarts[i] : text.size();
        packing.packed += lzma2(std::string_view(text).substr(begin, end - begin));
        // Each piece was encoded as a stream of its own and ends in one byte that tells the
        // decoder to stop. Only the last may keep it, or the pieces after the first would never be
        // read.
        if (end < text.size()) packing.packed.pop_back();     // the end mark
    }
    return packing;
}

inline std::string make_7z(const std::vector<SevenZipMember>& members,
                           const std::function<SevenZipPacking(const std::string&)>& pack = store) {
    auto number = [](std::uint64_t value) {                   // in the longest form, which is as good as any
        std::string text = "\xff";
        append_number<std::uint64_t>(text, value);
        return text;
    };
    // The first flag is the highest bit. Ten flags take two bytes, and flag 9 sets 0x40 in the
    // second.
    auto bits = [](const auto& flags) {
        std::string text((flags.size() + 7) / 8, '\0');
        for (std::size_t i = 0; i < flags.size(); ++i) if (flags[i]) text[i / 8] |= char(0x80 >> i % 8);
        return text;
    };
    std::string contents, sizes, crcs, names(1, '\0'), attributes("\1\0", 2);
    std::vector<bool> empty, empty_file, anti;
    std::size_t count = 0, last_size = 0;
    for (auto& member : members) {
        // Each byte becomes a UTF-16 unit by the zero after it, so names are to be ASCII. Two
        // zeros end a name.
        for (char letter : member.name) names += letter, names += '\0';
        names += std::string(2, '\0');
        append_number<std::uint32_t>(attributes, member.attributes);
        empty.push_back(member.content.empty());
        // Members without content have no stream. `empty` has a flag for each member, but the
        // other two lists count only the empty ones: a file with content, a folder and an empty
        // file give 0 1 1 and 0 1.
        if (member.content.empty()) {
            empty_file.push_back(!member.is_folder);
            anti.push_back(member.is_anti);
            continue;
        }
        // Each size is written when the next member with content comes. Contents of 3, 5 and 7
        // bytes leave 3 and 5 here, and a reader gets the 7 from the total.
        if (count++ > 0) sizes += number(last_size);          // the last one has the rest
        last_size = member.content.size();
        contents += member.content;
        append_number<std::uint32_t>(crcs, member.crc.value_or(crc32(bytes_of(member.content))));
    }
    const SevenZipPacking packing = pack(contents);
    std::string header = "\1";
    if (count > 0) {
        header += "\4\6" + number(0) + "\1\x09" + number(packing.packed.size()) + std::string(1, '\0');
        header += "\7\x0b\1" + std::string(1, '\0') + packing.coders + "\x0c";
        // Each coder has its unpacked size in the directory, and here they are all the same.
        for (std::size_t i = 0; i < packing.count; ++i) header += number(contents.size());
        header +=
            std::string(1, '\0') + "\x08\x0d" + number(count) + "\x09" + sizes + "\x0a\1" + crcs + std::string(2, '\0');
    }
    header += "\5" + number(members.size());
    auto property = [&](char mark, const std::string& value) { header += mark + number(value.size()) + value; };
    property(14, bits(empty));
    property(15, bits(empty_file));
    property(16, bits(anti));
    property(17, names);
    property(21, attributes);
    header += std::string(2, '\0');

    // The packed stream follows the 32 bytes of the start (8, 4 and 20), so its size is also the
    // distance to the directory. The checksum of the directory goes into `start` before `start`
    // gets its own, hence this order.
    std::string start;
    append_number<std::uint64_t>(start, packing.packed.size());
    append_number<std::uint64_t>(start, header.size());
    append_number<std::uint32_t>(start, crc32(bytes_of(header)));
    std::string archive("7z\xbc\xaf\x27\x1c\0\4", 8);
    append_number<std::uint32_t>(archive, crc32(bytes_of(start)));
    return archive + start + packing.packed + header;
}
