#pragma once
#include "base/result.h"
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <span>
#include <string_view>
#include <variant>

// Ports that play a cartridge image which the player supplies: how each asks for it, checks it and takes it.
namespace catalogue {

struct AnyImage {};                                           // nothing but the extension is checked
struct PinnedN64Image {
    std::uint64_t build_asset_id;                             // the one build that accepts this command
    std::string_view boot_flag;                               // follows the path
    std::string_view rom_sha1;                                // in the cartridge's own byte order
};
struct HeaderedSnesImage { std::string_view rom_sha256; };    // 512 KiB, perhaps after a copier's header; or unknown
struct CrcSnesImage { std::uint32_t rom_crc32; };             // 2 MiB

struct CartridgePort {
    std::string_view game;
    std::variant<AnyImage, PinnedN64Image, HeaderedSnesImage, CrcSnesImage> verification;
    std::string_view prompt;
    std::span<const std::string_view> extensions;
    std::string_view rom_flag;                                // precedes the path; empty: the path is the only argument
};

Result<CartridgePort> cartridge_port(std::string_view game);

// Whether an absolute path ends in one of the port's extensions.
bool has_cartridge_extension(const CartridgePort& port, const std::filesystem::path& path);
// Whether a cartridge may be chosen for the installed build: not when the player wrote launch arguments of another
// kind. `arguments_asset` is the build for which the arguments were made.
Result<> check_cartridge_arguments(const CartridgePort& port, std::uint64_t installed_asset,
                                   std::span<const std::string> arguments,
                                   std::optional<std::uint64_t> arguments_asset);

// Brings an N64 image into the cartridge's own byte order, whichever of the three a dump is in. False, and nothing
// changed, when it is none of them.
bool normalize_rom_byte_order(std::span<std::byte> image);

}
