/*
 * Checks which cartridge files are accepted and which arguments the port's program then gets. Each
 * way of verification meets a file that fits, and those that compare size or checksum also meet
 * files that do not. The file is written anew between checks, so their order matters.
 */
#include "play/cartridge.h"
#include "base/digest.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace play;
using namespace catalogue;

namespace {

// A pattern that is the same in each run: byte 100 is 10000 >> 3 = 1250, of which the low byte 226
// is kept.
std::string sample(std::size_t size) {
    std::string image(size, '\0');
    for (std::size_t i = 0; i < size; ++i) image[i] = char(i * i >> 3);
    return image;
}

}

TEST_CASE("only the image of the supported release is played") {
    const TemporaryFolder folder;
    static constexpr std::string_view extensions[] = {"z64", "sfc"};
    // The extension is in capitals, although the list has it in small letters.
    const Path rom = folder / "game.Z64";
    const auto choose = [&](auto verification, std::string_view flag) {
        const CartridgePort port{"game", verification, "Choose it", extensions, flag};
        const auto arguments = verify_cartridge_rom(port, rom);
        if (!arguments) return arguments.error().text;
        std::string line;
        for (auto& argument : *arguments) line += "<" + (argument == rom ? "ROM" : argument) + ">";
        return line;
    };
    const std::string wrong_size = "Choose it. The selected file has the wrong size.",
                      wrong = "Choose it. The selected file does not match the supported release.";
    CHECK(choose(AnyImage{}, "--rom") == "Choose it. Choose a local cartridge image.");
    write_text(rom, "x");
    CHECK(choose(AnyImage{}, "--rom") == "<--rom><ROM>");

    std::string n64 = sample(4096);
    n64.replace(0, 4, "\x80\x37\x12\x40");
    const std::string sha1 = sha1_hex(n64);
    const PinnedN64Image pinned{1, "--boot", sha1};
    write_text(rom, n64 + "xx");
    CHECK(choose(pinned, "--rom") == wrong_size);
    // The digest was taken before each pair of bytes is swapped, so the image passes only if it is
    // put back in order first.
    for (std::size_t i = 0; i < n64.size(); i += 2) std::swap(n64[i], n64[i + 1]);
    write_text(rom, n64);
    CHECK(choose(pinned, "--rom") == "<--rom><ROM><--boot>");
    // One changed bit leaves the size right and the digest wrong.
    n64.back() ^= 1;
    write_text(rom, n64);
    CHECK(choose(pinned, "--rom") == wrong);

    const std::string snes = sample(512 << 10), sha256 = sha256_hex(snes);
    // The digest covers the image without the 512 bytes that may precede it.
    for (auto& header : {std::string(), std::string(512, 'h')}) {
        write_text(rom, header + snes);
        CHECK(choose(HeaderedSnesImage{sha256}, "") == "<ROM>");
    }
    CHECK(choose(HeaderedSnesImage{sha1}, "") == wrong);
    CHECK(choose(CrcSnesImage{0}, "--game") == wrong_size);
    write_text(rom, sample(2 << 20));
    CHECK(choose(CrcSnesImage{crc32(bytes_of(sample(2 << 20)))}, "--game") == "<--game><ROM>");
    CHECK(choose(CrcSnesImage{0}, "--game") == wrong);
}
