/*
 * Checks how a graphics card is described and how it is found. The first test gives
 * describe_upscaler_hardware cards as plain values and compares maker, generation, abilities and
 * recommended tier. The second builds a small copy of the system's device folders in a temporary
 * folder and lets query_graphics_adapter choose from it.
 */
#include "support/folder.h"
#include "upscaler/hardware.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace upscaler;

TEST_CASE("a graphics card is described by its maker, its number and its name") {
    struct Case {
        Adapter adapter;
        bool has_runtime;
        const char *vendor, *architecture;
        bool dlss5, dlss4, frame_generation;
        UpscalerTier tier;
    };
    using enum UpscalerTier;
    // The first two cards have the same numbers and differ in the name: "Ada" in it outweighs the
    // number, which alone gives Ampere. The third is recognised by its number and keeps its
    // abilities without the runtime.
    const Case cases[] = {
        {{"Card Ada", 0x10de, 0x2204}, true, "NVIDIA", "NVIDIA Ada Lovelace (RTX 40 · DLSS 4 + Frame Gen)",
         false, true, true, dlss4_transformer},
        {{"Card", 0x10de, 0x2204}, true, "NVIDIA", "NVIDIA Ampere (RTX 30 · DLSS 4 Transformer SR)",
         false, true, false, dlss4_transformer},
        {{"Card", 0x10de, 0x2b85}, false, "NVIDIA", "NVIDIA Blackwell (RTX 50 · DLSS 5 Neural)",
         true, true, false, dlss5_neural},
        {{"GTX 1080", 0x10de, 0x1b80}, true, "NVIDIA", "NVIDIA GeForce (Spatial EASU/RCAS)",
         false, false, false, spatial_fsr},
        {{"Card", 0x1022, 1}, true, "AMD", "AMD Radeon (Spatial EASU/RCAS)",
         false, false, false, spatial_fsr},
        {{"Software renderer"}, false, "Other", "Direct3D 11 Compatible GPU",
         false, false, false, spatial_fsr},
    };
    for (auto& one : cases) {
        CAPTURE(one.architecture);
        const auto found = describe_upscaler_hardware(one.adapter, {}, {.interposer_loaded = one.has_runtime});
        CHECK(found.vendor == one.vendor);
        CHECK(found.architecture == one.architecture);
        CHECK(found.dlss5_capable == one.dlss5);
        CHECK(found.dlss4_capable == one.dlss4);
        CHECK(found.frame_gen_capable == one.frame_generation);
        CHECK(found.recommended_tier == one.tier);
        // A loaded runtime does not change this label while its receipt is not verified. With
        // both, as in ready below, it names Streamline.
        CHECK(found.active_backend_label == "D3D11 WGC · 2-Pass EASU + RCAS Spatial Super-Resolution");
        CHECK(found.wgc_d3d11_supported);
    }
    const auto ready = describe_upscaler_hardware(cases[0].adapter, {},
                                                  {.receipt_verified = true, .interposer_loaded = true});
    CHECK(ready.active_backend_label ==
          "NVIDIA Streamline v2.14.16 (Live sl.nis GPU Compute + DLSS 4 sl.dlss Ready) + D3D11 WGC");
    // A card without even a name counts as none; the software renderer above, with a name and no
    // numbers, is still supported.
    const auto none = describe_upscaler_hardware({}, {}, {});
    CHECK(none.adapter_name == "Unknown Display Adapter");
    CHECK_FALSE(none.wgc_d3d11_supported);
}

TEST_CASE("the fastest of several graphics cards is taken, by the name that the system's list of devices has") {
    const TemporaryFolder system;
    CHECK(query_graphics_adapter(system.path).name == "Software renderer");
    // Makes what Linux shows of a PCI card: its folder with vendor, number and memory, the link to
    // it from the list of cards, and the entry of the device database. The place ties them
    // together, as it names both the folder and the entry. The values end with a line break, which
    // has to be dropped when they are read.
    const auto plug_in = [&](const char* card, const char* place, const char* vendor, const char* name) {
        const auto device = system / "sys/devices" / place;
        std::filesystem::create_directories(device);
        std::filesystem::create_directories(system / "sys/class/drm" / card);
        std::filesystem::create_directories(system / "run/udev/data");
        std::filesystem::create_directory_symlink(device, system / "sys/class/drm" / card / "device");
        write_text(device / "vendor", fmt::format("{}\n", vendor));
        write_text(device / "device", "0x73bf\n");
        write_text(device / "mem_info_vram_total", "17163091968\n");
        write_text(system / "run/udev/data" / fmt::format("+pci:{}", place),
                   fmt::format("I:1\nE:ID_MODEL_FROM_DATABASE={}\nE:OTHER=1\n", name));
    };
    // Both cards get the same memory and device number, so the choice cannot rest on these.
    plug_in("card0", "0000:00:02.0", "0x8086", "In the processor");
    plug_in("card1", "0000:03:00.0", "0x1002", "Navi 21 [Radeon]");
    // An output of the second card stands in the same list but has no device, and must not be
    // taken for a card.
    std::filesystem::create_directories(system / "sys/class/drm/card1-HDMI-A-1");
    const auto found = query_graphics_adapter(system.path);
    CHECK(found.name == "Navi 21 [Radeon]");
    CHECK(found.vendor_id == 0x1002);
    CHECK(found.device_id == 0x73bf);
    // 17163091968 bytes divided by 1'048'576 are 16'368.
    CHECK(found.vram_mb == 16'368);
}
