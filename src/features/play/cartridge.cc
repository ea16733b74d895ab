/*
 * Starts a port with a cartridge image that the player chose, once the image has proved to be the
 * supported one. `play_cartridge` looks at the library under the store's lock, lets go of it while
 * the file is read and verified, then locks again, repeats the check, stores the new arguments and
 * launches. The kind of verification in the catalogue's port picks the overloads for size and
 * content, and `verify` runs them in that order.
 */
#include "play/cartridge.h"
#include "base/digest.h"
#include "base/text.h"
#include "downloads/updates.h"
#include "launch/start.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "storage/busy.h"

namespace play {
namespace {

using catalogue::PinnedN64Image, catalogue::HeaderedSnesImage, catalogue::CrcSnesImage;
using Bytes = std::span<std::byte>;

constexpr std::uint64_t largest_n64 = 64 << 20, headered_snes = 512 << 10, copier_header = 512, crc_snes = 2 << 20;

// By the way in which a port's image is verified: which sizes it can have, and whether the content is that of the
// supported release.
bool has_right_size(const PinnedN64Image&, std::uint64_t size) {
    // Whole words of four bytes, from one word up to 64 MiB.
    return size > 3 && size <= largest_n64 && size % 4 == 0;
}
bool has_right_size(const HeaderedSnesImage&, std::uint64_t size) {
    // 524288 bytes, or 524800 with the copier header in front.
    return size == headered_snes || size == headered_snes + copier_header;
}
bool has_right_size(const CrcSnesImage&, std::uint64_t size) { return size == crc_snes; }

bool is_supported(const PinnedN64Image& port, Bytes image) {
    // The bytes are reordered in place before they are hashed, so dumps in different byte orders
    // can match the same digest. This is why `Bytes` is writable.
    return catalogue::normalize_rom_byte_order(image) && sha1_hex(text_of(image)) == port.rom_sha1;
}
bool is_supported(const HeaderedSnesImage& port, Bytes image) {
    // Hashes the last 512 KiB, which leaves out a copier header. `last` needs at least that many
    // bytes, so the size has to be checked before.
    return port.rom_sha256.empty() || sha256_hex(text_of(image.last(headered_snes))) == port.rom_sha256;
}
bool is_supported(const CrcSnesImage& port, Bytes image) { return crc32(image) == port.rom_crc32; }

// For this kind the plain function is preferred to the template below, so the file is not opened.
Result<> verify(const catalogue::AnyImage&, const Path&, const std::string&) { return {}; }
Result<> verify(const auto& verification, const Path& rom, const std::string& prompt) {
    auto file = files::open_following(rom);
    if (!file) return fail("Could not open the selected ROM.");
    const auto size = file->size();
    if (!size) return fail("Could not inspect the ROM.");
    if (!has_right_size(verification, *size)) return fail(prompt + ". The selected file has the wrong size.");
    // Asks for one byte more than the size, so that a file that has grown since shows up in the
    // comparison below, just as one that has shrunk.
    auto image = file->read_rest(*size + 1);
    if (!image) return fail("Could not read the ROM.");
    if (image->size() != *size) return fail("The ROM changed while it was being read.");
    if (!is_supported(verification, std::as_writable_bytes(std::span(*image))))
        return fail(prompt + ". The selected file does not match the supported release.");
    return {};
}

// The game as it is installed, when a cartridge may be chosen for it now.
Result<library::Entry> entry_for_cartridge(const Core& core, const catalogue::CartridgePort& port) {
    TRY(storage::ensure_game_not_busy(core, port.game));
    const library::Entry* entry = core.library->find(port.game);
    if (!entry || !entry->now.managed) return fail("Install this port in Tolvu first.");
    TRY(check_cartridge_arguments(port, entry->now.managed->current.asset_id, entry->now.arguments,
                                  entry->cartridge_arguments_asset));
    // A copy, which the caller can change and put back.
    return *entry;
}

}

Result<std::vector<std::string>> verify_cartridge_rom(const catalogue::CartridgePort& port, const Path& rom) {
    const std::string prompt(port.prompt);
    files::Failure failure;
    // With `failure` given, a path that cannot be examined counts as no regular file instead of
    // throwing.
    if (!has_cartridge_extension(port, rom) || !std::filesystem::is_regular_file(rom, failure))
        return fail(prompt + ". Choose a local cartridge image.");
    TRY(std::visit([&](auto& verification) { return verify(verification, rom, prompt); }, port.verification));
    if (!is_valid_utf8(rom.native())) return fail("Unrecognized ROM path.");

    std::vector<std::string> arguments = {rom};
    // The flag goes before the path and the boot flag after it: flag, image, boot flag.
    if (!port.rom_flag.empty()) arguments.emplace(arguments.begin(), port.rom_flag);
    if (auto* pinned = std::get_if<PinnedN64Image>(&port.verification)) arguments.emplace_back(pinned->boot_flag);
    return arguments;
}

Result<std::uint32_t> play_cartridge(Store& store, const std::string& game, const Path& rom) {
    const auto port = TRY(catalogue::cartridge_port(game));
    auto core = TRY(store.lock());
    TRY(entry_for_cartridge(*core, port));
    // Reading and hashing can take a while, and others need the store meanwhile.
    core.release();
    auto arguments = TRY(verify_cartridge_rom(port, rom));    // reads all of it
    launch::read_program_ahead(store, game);

    auto core_again = TRY(store.lock());
    // The game may have been removed, updated or become busy while the lock was free, so the first
    // check no longer counts and its entry was not kept.
    library::Entry entry = TRY(entry_for_cartridge(*core_again, port));
    library::set_arguments(entry, std::move(arguments));
    if (auto* pinned = std::get_if<PinnedN64Image>(&port.verification))
        entry.cartridge_arguments_asset = pinned->build_asset_id;
    TRY(put_library_entry(*core_again->library, std::move(entry)));
    // Comes after the entry was put into the library: when an update holds the game back, the
    // chosen image stays for the next Play.
    TRY(downloads::refuse_play_before_update(*core_again, game));
    return launch::start_entry(*core_again, TRY(launch::entry_to_start(*core_again, game)));
}

}
