/*
 * Builds the bytes of Inno Setup and NSIS installers in memory, from a list of files and their
 * contents. Both makers gather the contents in `data`, noting each file's offset there before
 * appending it. The leading parts are put together last, because they hold the sizes and offsets
 * of what follows them.
 */
#pragma once
#include "base/cursor.h"
#include "base/digest.h"
#include "base/text.h"
#include <string>
#include <vector>

// Makes small Windows setup programs as text: only what their readers look at, nothing compressed.

namespace installers {

inline void add(std::string& to, std::initializer_list<std::uint32_t> numbers) {
    for (std::uint32_t number : numbers) append_number<std::uint32_t>(to, number);
}
inline std::string numbers(std::initializer_list<std::uint32_t> all) {
    std::string text;
    add(text, all);
    return text;
}
inline std::string checksum(std::string_view text) { return numbers({crc32(bytes_of(text))}); }
inline std::string zeros(std::size_t count) { return std::string(count, '\0'); }

}

struct InnoFile { std::string destination, content, languages = {}; };
struct InnoSetup {
    std::vector<InnoFile> files;                              // "{app}\\Bin\\Game.exe"
    bool encrypted = false;
    std::string version = "6.0.0";                            // of the data
    bool in_slices = false;                                   // the data would lie in files beside it

    std::string make() const;
};

inline std::string InnoSetup::make() const {
    using namespace installers;
    // Length in bytes, then each character followed by a zero byte: "ab" gives 4, a, 0, b, 0. This
    // is UTF-16 as long as the text is ASCII.
    const auto wide = [](std::string_view ascii) {
        std::string text = numbers({std::uint32_t(ascii.size() * 2)});
        for (char c : ascii) text += {c, '\0'};
        return text;
    };
    const auto repeated = [](std::string text, int times) {
        std::string all;
        while (times-- > 0) all += text;
        return all;
    };
    // Cuts the data into pieces of at most 4096 bytes, each after its own checksum. 5000 bytes
    // become pieces of 4096 and 904, so the head, which has a checksum too, says 5008.
    const auto block = [](const std::string& data) {
        std::string pieces;
        for (std::size_t at = 0; at < data.size(); at += 4096)
            pieces += checksum(data.substr(at, 4096)) + data.substr(at, 4096);
        const std::string head = numbers({std::uint32_t(pieces.size())}) + '\0';
        return checksum(head) + head + pieces;
    };

    const std::uint32_t count = files.size();
    std::string flags = zeros(6);
    // `encrypted` shows in three places that must agree: this flag, a byte in each file's record,
    // and a tail of 12 zeros instead of 8.
    if (encrypted) flags[4] = 1 << 4;
    std::string header = repeated(wide("Sample"), 2) + repeated(wide(""), 32) +
                         numbers({0, 0, 0, 0, 0, 0, 0, count, count, 0, 0, 0, 0, 0, 0, 0}) + zeros(28) + '\0' +
                         numbers({100, 100}) + zeros(1 + 28 + 8) + numbers({1}) + zeros(11 + 8) + flags;
    std::string places, data;
    for (std::uint32_t i = 0; const auto& [destination, content, languages] : files) {
        header += wide("") + wide(destination) + repeated(wide(""), 4) + wide(languages) + repeated(wide(""), 3) +
                  zeros(20) + numbers({i++, 0}) + zeros(8) + "\xff\xff" + zeros(5);
        // The offset is taken before this file is appended. After a first content of 5 bytes the
        // second begins at 9: the four bytes in front of a content count in the offset, but not in
        // the size.
        places += numbers({0, 0, std::uint32_t(data.size()), 0, 0, std::uint32_t(content.size()), 0,
                           std::uint32_t(content.size()), 0});
        const std::string sha1 = sha1_hex(content);
        for (std::size_t at = 0; at < sha1.size(); at += 2)
            places += char(hexadecimal_value(sha1[at]) << 4 | hexadecimal_value(sha1[at + 1]));
        append_number<std::uint64_t>(places, 133'000'000'000'000'000);
        places += zeros(8) + (encrypted ? '\x40' : '\0') + '\0';
        data += "zlb\x1a" + content;
    }
    header += zeros(encrypted ? 12 : 8);

    std::string setup = "Inno Setup Setup Data (" + version + ") (u)";
    setup.resize(64);
    setup += block(header) + block(places);
    // 48 bytes of stub, 12 that point to the table at 0x3c (48 + 12), and 48 for the table, whose
    // 44 bytes are padded: `setup` begins at 108.
    const std::uint32_t start = 0x30 + 12 + 48;
    std::string table = std::string("nS5W7dT\x83\xaa\x1b\x0fj") +
                        numbers({1, 0, 0, 0, 0, start, in_slices ? 0 : std::uint32_t(start + setup.size())});
    std::string program = "MZ";
    program.resize(0x30);
    program += "Inno" + numbers({0x3c, ~0x3cu}) + table + checksum(table);
    program.resize(start);
    return program + setup + data;
}

struct NsisFile { std::string folder, name, content; };       // the folder lies below the one that is installed into

inline std::string make_nsis(const std::vector<NsisFile>& files) {
    using namespace installers;
    std::string strings(1, '\0'), entries, data;
    const auto text = [&](const std::string& said) {
        const std::uint32_t at = strings.size();
        strings += said + '\0';
        return at;
    };
    for (auto& [folder, name, content] : files) {
        add(entries, {11, text("\x03\x95\x80" + (folder.empty() ? "" : "\\" + folder)), 1, 0, 0, 0, 0});
        add(entries, {20, 0, text(name), std::uint32_t(data.size()), 0, 0, 0});
        data += numbers({std::uint32_t(content.size())}) + content;
    }
    add(entries, {1, 0, 0, 0, 0, 0, 0});
    // 17 numbers take 68 bytes, and with the 232 the entries begin at 300. One file makes three
    // entries of 28 bytes, so the strings then begin at 384.
    const std::uint32_t start = 4 + 8 * 8 + 232, count = files.size() * 2 + 1,         // 232: settings, passed over
                        at_strings = start + entries.size(), end = at_strings + strings.size();
    std::string header = numbers({0, start, 0, start, 0, start, count, at_strings, 0, end, 0, end, 0, end, 0, end, 0});
    header.resize(start);
    header += entries + strings;
    const std::string body = numbers({std::uint32_t(header.size())}) + header + data;
    // 28 is the length of what stands before `body`: two numbers, twelve letters, two numbers. The
    // total counts it and the four closing zeros.
    return numbers({0, 0xdeadbeef}) + "NullsoftInst" +
           numbers({std::uint32_t(header.size()), std::uint32_t(28 + body.size() + 4)}) + body + zeros(4);
}
