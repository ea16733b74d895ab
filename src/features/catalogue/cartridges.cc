/*
 * Holds the table of ports that take a player's cartridge image, and the checks around choosing
 * one: which files fit, whether the present launch arguments allow it, and how an N64 dump is put
 * in order. A port is looked up by game first; the checks then read its extensions, flag and kind
 * of verification.
 */
#include "catalogue/cartridges.h"
#include "base/text.h"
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
    {"pc-tesmarik-automobililamborghini-raradu", AnyImage{}, "Choose your USA Automobili Lamborghini ROM", n64,
     "--rom"},
    {"pc-marrowquint-bombermanraradu", HeaderedSnesImage{}, "Choose your North American Super Bomberman ROM", snes, ""},
    {"pc-oskel-varnum-jungle-strike-snes-static-raradu", CrcSnesImage{0x335487e5},
     "Choose your USA/Canada Jungle Strike ROM", snes, "--game"},
};

const PinnedN64Image* pinned_image(const CartridgePort& port) {
    return std::get_if<PinnedN64Image>(&port.verification);
}

// Whether the arguments are of the kind that choosing a cartridge writes.
bool name_cartridge(const CartridgePort& port, std::span<const std::string> arguments) {
    if (port.rom_flag.empty()) return arguments.size() == 1 && has_cartridge_extension(port, arguments[0]);
    // The caller has already answered for an empty list, so there is a first argument.
    if (arguments[0] != port.rom_flag) return false;
    const auto* pinned = pinned_image(port);
    // For the first port in the table, --rom, /roms/a.z64 and --boot pass as three arguments; of
    // two, only the flag is checked.
    return arguments.size() == 2 || (pinned && arguments.size() == 3 && has_cartridge_extension(port, arguments[1]) &&
                                     arguments[2] == pinned->boot_flag);
}

}

Result<CartridgePort> cartridge_port(std::string_view game) {
    auto port = std::ranges::find(ports, game, &CartridgePort::game);
    if (port == std::end(ports)) return fail("This port has no reviewed cartridge launch command.");
    // The copy's texts and extensions point at constants of the program, so they stay valid after
    // the call.
    return *port;
}

bool has_cartridge_extension(const CartridgePort& port, const std::filesystem::path& path) {
    // The extension keeps its dot: /roms/A.Z64 gives .z64.
    const std::string extension = ascii_lower(path.extension().native());
    return path.is_absolute() && std::ranges::any_of(port.extensions, [&](auto accepted) {
               return extension == "." + std::string(accepted);
           });
}

Result<> check_cartridge_arguments(const CartridgePort& port, std::uint64_t installed_asset,
                                   std::span<const std::string> arguments,
                                   std::optional<std::uint64_t> arguments_asset) {
    const auto* pinned = pinned_image(port);
    // A pinned port refuses any other build even when there are no arguments yet.
    if (pinned && installed_asset != pinned->build_asset_id)
        return fail("Choose the ROM in this build's launcher, or update to a supported build.");
    if (arguments.empty()) return {};
    // For a pinned port, arguments of an unknown build fail too, since an empty optional equals no
    // number.
    if (!name_cartridge(port, arguments) || (pinned && arguments_asset != pinned->build_asset_id))
        return fail("Custom launch arguments are active. Edit the ROM path in Manage files.");
    return {};
}

bool normalize_rom_byte_order(std::span<std::byte> image) {
    // The size must be a multiple of four, or the last group to be reversed would reach beyond the
    // image.
    if (image.size() < 4 || image.size() % 4) return false;
    constexpr std::array first = {std::byte{0x80}, std::byte{0x37}, std::byte{0x12}, std::byte{0x40}};
    for (std::size_t swapped : {1, 2, 4}) {                   // bytes that a dump turned round together
        auto start = first;
        // Gives the first four bytes as each order has them: 80 37 12 40 unchanged, 37 80 40 12
        // for pairs, 40 12 37 80 for fours.
        for (std::size_t at = 0; at < 4; at += swapped) std::reverse(start.begin() + at, start.begin() + at + swapped);
        if (!std::ranges::equal(start, image.first(4))) continue;
        // Reversing a group twice restores it, so the swap that matched the start also undoes the
        // dump's order.
        if (swapped > 1)
            for (std::size_t at = 0; at < image.size(); at += swapped) std::ranges::reverse(image.subspan(at, swapped));
        return true;
    }
    return false;
}

}
