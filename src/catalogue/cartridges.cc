/*
 * Tells how a port is started with a cartridge image, and puts the bytes of N64 images into one
 * order. `cartridge_port` looks the game up in a fixed table, while `normalize_rom_byte_order`
 * works on the image in place.
 */
#include "catalogue/cartridges.h"
#include <algorithm>
#include <array>

namespace catalogue {
namespace {

constexpr std::string_view n64[] = {"z64", "n64", "v64"};
constexpr std::string_view snes[] = {"sfc", "smc"};

constexpr CartridgePort ports[] = {
    {"pc-brisquel-paxdino", PinnedN64Image{784762670, "--boot", "9f8cb190831945f6f707aa8c2b20e04fa4276795"},
     "Choose your USA Turok: Rage Wars ROM", n64, "--rom"},
    {"pc-brisquel-dinotale", PinnedN64Image{784895223, "--play", "b13072fef6c6df48c07d8822c01e5bc59036f6da"},
     "Choose your USA Yoshi's Story ROM", n64, "--rom"},
    {"pc-tesmarik-automobililamborghini-raradu", AnyImage{}, "Choose your USA Automobili Lamborghini ROM", n64, "--rom"},
    {"pc-marrowquint-bombermanraradu", HeaderedSnesImage{}, "Choose your North American Super Bomberman ROM", snes, ""},
    {"pc-oskel-varnum-jungle-strike-snes-static-raradu", CrcSnesImage{}, "Choose your USA/Canada Jungle Strike ROM", snes, "--game"},
};

}

Result<CartridgePort> cartridge_port(std::string_view game) {
    auto port = std::ranges::find(ports, game, &CartridgePort::game);
    if (port == std::end(ports)) return fail("This port has no reviewed cartridge launch command.");
    return *port;
}

bool normalize_rom_byte_order(std::span<std::byte> image) {
    // The remainder matters as much as the length: groups of up to four bytes are turned round
    // below, and the last one must not reach past the end.
    if (image.size() < 4 || image.size() % 4) return false;
    constexpr std::array first = {std::byte{0x80}, std::byte{0x37}, std::byte{0x12}, std::byte{0x40}};
    // The first four bytes tell the order: 80 37 12 40 is left as it is, 37 80 40 12 is turned in
    // pairs, 40 12 37 80 in fours. With any other start the image stays unchanged and the answer
    // is false.
    for (std::size_t swapped : {1, 2, 4}) {                   // bytes that a dump turned round together
        auto start = first;
        for (std::size_t at = 0; at < 4; at += swapped) std::reverse(start.begin() + at, start.begin() + at + swapped);
        if (!std::ranges::equal(start, image.first(4))) continue;
        if (swapped > 1) for (std::size_t at = 0; at < image.size(); at += swapped) std::ranges::reverse(image.subspan(at, swapped));
        return true;
    }
    return false;
}

}
