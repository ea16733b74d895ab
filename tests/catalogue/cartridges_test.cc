/*
 * Checks that a port is looked up by its exact id and that a dump is brought to one byte order,
 * using literal inputs alone.
 */
#include "base/digest.h"
#include "catalogue/cartridges.h"
#include <doctest/doctest.h>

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
    auto normal = [](std::string image) {
        bool known = normalize_rom_byte_order(std::as_writable_bytes(std::span(image)));
        return (known ? "" : "? ") + image;
    };
    // The literal is split because a, b, c and d are hex digits and would be read as part of the
    // escape.
    const std::string cartridge = "\x80\x37\x12\x40"s "abcd";
    CHECK(normal(cartridge) == cartridge);
    CHECK(normal("\x37\x80\x40\x12"s "badc") == cartridge);
    CHECK(normal("\x40\x12\x37\x80"s "dcba") == cartridge);
    // Nothing at all, an unknown header and six bytes that do not fill whole words must all come
    // back unchanged.
    for (auto& odd : {""s, "\x12\x40\x80\x37"s, "\x37\x80\x40\x12"s "ba"}) CHECK(normal(odd) == "? " + odd);
}
