/*
 * Checks the launch of ports that read a cartridge image: the lookup by id, the byte order of the
 * image, and which arguments of the player leave room for a chosen cartridge.
 */
#include "base/digest.h"
#include "catalogue/cartridges.h"
#include <doctest/doctest.h>
#include <vector>

using namespace catalogue;

TEST_CASE("a port is found by its exact id") {
    auto port = cartridge_port("pc-brisquel-paxdino");
    REQUIRE(port);
    CHECK(std::get<PinnedN64Image>(port->verification).boot_flag == "--boot");
    CHECK(cartridge_port("pc-marrowquint-bombermanraradu")->rom_flag.empty());
    for (auto id : {"PC-brisquel-paxdino", "pc-brisquel-paxdino ", "zelda64"})
        CHECK(cartridge_port(id).error() == Error("This port has no reviewed cartridge launch command."));
}

TEST_CASE("the three dumps of a cartridge become the same image") {
    using namespace std::literals;
    // The image is a copy that is reordered in place. An unknown one gets "? " in front, so one
    // comparison shows both the verdict and the bytes.
    auto normal = [](std::string image) {
        bool known = normalize_rom_byte_order(std::as_writable_bytes(std::span(image)));
        return (known ? "" : "? ") + image;
    };
    // The literal is split because a hex escape would otherwise swallow the letters after it.
    const std::string cartridge = "\x80\x37\x12\x40"s "abcd";
    CHECK(normal(cartridge) == cartridge);
    // Bytes swapped in pairs turn "abcd" into "badc"; words of four turned round make it "dcba".
    CHECK(normal("\x37\x80\x40\x12"s "badc") == cartridge);
    CHECK(normal("\x40\x12\x37\x80"s "dcba") == cartridge);
    // The last one has a known start but six bytes, which is no whole number of words. All three
    // must come back unchanged.
    for (auto& odd : {""s, "\x12\x40\x80\x37"s, "\x37\x80\x40\x12"s "ba"}) CHECK(normal(odd) == "? " + odd);
}

TEST_CASE("a cartridge can be chosen unless the player wrote arguments of another kind") {
    using Words = std::vector<std::string>;
    const auto free = *cartridge_port("pc-tesmarik-automobililamborghini-raradu"),
               pinned = *cartridge_port("pc-brisquel-paxdino"),
               bare = *cartridge_port("pc-marrowquint-bombermanraradu");
    const std::uint64_t build = std::get<PinnedN64Image>(pinned.verification).build_asset_id;
    CHECK(check_cartridge_arguments(free, 1, {}, {}));
    CHECK(check_cartridge_arguments(free, 1, Words{"--rom", "anything"}, {}));
    CHECK(check_cartridge_arguments(bare, 1, Words{"/roms/GAME.SFC"}, {}));
    // The pinned port takes its boot flag only when the arguments were written for this very
    // build; the same words without that build fail below.
    CHECK(check_cartridge_arguments(pinned, build, Words{"--rom", "/a.z64", "--boot"}, build));
    CHECK_FALSE(check_cartridge_arguments(pinned, build + 1, {}, {}));
    CHECK_FALSE(check_cartridge_arguments(pinned, build, Words{"--rom", "/a.z64", "--boot"}, {}));
    CHECK_FALSE(check_cartridge_arguments(free, 1, Words{"--rom", "/a.z64", "--boot"}, {}));
    CHECK_FALSE(check_cartridge_arguments(free, 1, Words{"--fullscreen"}, {}));
    // A port without a flag takes a single absolute path and nothing else.
    CHECK_FALSE(check_cartridge_arguments(bare, 1, Words{"relative.sfc"}, {}));
    CHECK_FALSE(check_cartridge_arguments(bare, 1, Words{"/a.sfc", "more"}, {}));
}
