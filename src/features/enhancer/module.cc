/*
 * Reads the headers of Windows modules to tell whether a file is one for x64, whether it is whole
 * and which names it exports, and takes digests. Layout walks the header once and keeps the
 * sections, through which addresses in loaded memory become places in the file. Files may be
 * damaged or cut off, so a header that cannot be read ends in an empty or false answer.
 */
#include "enhancer/module.h"
#include "base/cursor.h"
#include "files/guards.h"
#include <algorithm>

namespace enhancer {
namespace {

constexpr std::uint16_t x64 = 0x8664, pe32_plus = 0x20b;
constexpr std::size_t most_sections = 96, most_names = 4'096, longest_name = 128;

// An offset past the end gives an empty view, where substr alone would throw: 10 bytes and offset
// 12 give nothing.
std::string_view from(std::string_view bytes, std::uint64_t offset) {
    return bytes.substr(std::min<std::uint64_t>(offset, bytes.size()));
}

// What follows the signature of a module for this kind of computer; empty for everything else.
std::string_view x64_header(std::string_view module) {
    if (module.size() < 64 || !module.starts_with("MZ")) return {};
    const auto header = from(module, Cursor(module.substr(60)).number<std::uint32_t>());
    if (!header.starts_with(std::string_view("PE\0\0", 4))) return {};
    Cursor fields(header.substr(4));
    return fields.number<std::uint16_t>() == x64 ? header.substr(4) : std::string_view();
}

// The members stand in the order of the file, because the constructor below fills them by four
// reads from left to right.
struct Section { std::uint32_t loaded_size, address, size, offset; };

// What the front of a module for this kind of computer tells of the rest.
class Layout {
public:
    explicit Layout(std::string_view module) : module(module) {
        // The fixed part is 20 bytes: machine, section count, 12 bytes passed over, the size of
        // the optional header and 2 bytes of flags. The section table begins right after the
        // optional header.
        Cursor header(x64_header(module));
        header.take(2);
        const auto count = header.number<std::uint16_t>();
        header.take(12);
        const auto optional_size = header.number<std::uint16_t>();
        header.take(2);
        optional = header.take(optional_size);
        for (std::size_t i = 0; i < std::min<std::size_t>(count, most_sections); ++i) {
            header.take(8);                                   // its name
            Section section{header.number<std::uint32_t>(), header.number<std::uint32_t>(),
                            header.number<std::uint32_t>(), header.number<std::uint32_t>()};
            header.take(16);
            if (!header) break;
            sections.push_back(section);
        }
        has_all = bool(header);
    }
    // The bytes that lie at an address once it is loaded.
    std::string_view at(std::uint32_t address) const {
        for (const Section& section : sections) {
            // May wrap around for a lower address, which the next line rules out first. With a
            // section at address 0x1000, offset 0x400 and size 0x200, address 0x1010 lies at 0x410
            // in the file. The view runs on to the module's end, not the section's.
            const std::uint64_t inside = std::uint64_t(address) - section.address;
            if (address >= section.address && inside < section.size) return from(module, section.offset + inside);
        }
        return {};
    }
    bool fits_into(std::uint64_t bytes) const {
        return has_all && std::ranges::all_of(sections, [&](const Section& section) {
            // Added in 64 bits, as two large 32-bit values from a damaged header would wrap and
            // seem to fit.
            return std::uint64_t(section.offset) + section.size <= bytes;
        });
    }

    std::string_view optional;                                // that header

private:
    std::string_view module;
    std::vector<Section> sections;
    bool has_all = false;
};

std::string front_of(const files::File& file, std::size_t size) {
    std::string front(size, '\0');
    front.resize(file.read_at(0, std::as_writable_bytes(std::span(front))).value_or(0));
    return front;
}

}

bool is_x64_module(const files::Path& path) {
    const auto file = files::open(path);
    return file && !x64_header(front_of(*file, 1'024)).empty();
}

bool is_whole_x64_module(const files::Path& path) {
    const auto file = files::open(path);
    // The section table must lie within these first bytes. At most 96 sections of 40 bytes are
    // read, which makes 3,840.
    return file && Layout(front_of(*file, 8'192)).fits_into(file->size().value_or(0));
}

std::vector<std::string> exported_names(std::string_view module) {
    const Layout layout(module);
    const std::string_view optional = layout.optional;
    // In this format the directories begin at 112, and the first, of exports, has an address and a
    // size of 4 bytes each: hence 120.
    if (optional.size() < 120 || Cursor(optional).number<std::uint16_t>() != pe32_plus) return {};
    Cursor directory(optional.substr(112));
    const auto exports = directory.number<std::uint32_t>();
    if (!exports || directory.number<std::uint32_t>() < 40) return {};

    Cursor table(layout.at(exports));
    // Leads to the number of names at 24. The 4 bytes skipped after it are the address of the
    // functions, and then comes that of the names.
    table.take(24);
    const std::size_t count = std::min<std::size_t>(table.number<std::uint32_t>(), most_names);
    table.take(4);
    Cursor addresses(layout.at(table.number<std::uint32_t>()));
    std::vector<std::string> names;
    for (std::size_t i = 0; i < count; ++i) {
        // A name without its ending zero within 128 bytes is left out. The check below ends the
        // loop when the address itself lay past the end.
        const auto name = layout.at(addresses.number<std::uint32_t>()).substr(0, longest_name);
        if (!addresses) break;
        if (const auto end = name.find('\0'); end != name.npos) names.emplace_back(name.substr(0, end));
    }
    return names;
}

Result<Digest> hash_module(const files::Path& path, const files::GoOn& go_on) {
    if (files::is_link(path)) return fail("Refusing to hash a symbolic link or reparse point.");
    const auto file = files::open(path);
    if (!file) return fail("Could not open DLL file for verification.");
    const auto size = file->size();
    if (!size) return fail("Could not inspect DLL metadata.");
    if (*size < 1 || *size > largest_module) return fail("DLL size is outside safe bounds.");
    auto sha256 = files::sha256_of_program(path, go_on);
    // Asked before the digest is looked at, so that a stop is told as a stop and not as a file
    // that cannot be read.
    TRY(go_on(0));
    if (!sha256) return fail("Could not read DLL bytes for hashing.");
    return Digest{std::move(*sha256), *size};
}

}
