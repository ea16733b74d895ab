/*
 * Finds the graphics card to report and describes what it can do. `query_graphics_adapter` walks
 * the system's card folders, reads their numbers and keeps the card whose maker is preferred.
 * `describe_upscaler_hardware` joins that card with the state of driver and SDK: first the maker
 * and the abilities are settled, then the recommended tier and the label, which both build on
 * them.
 */
#include "upscaler/hardware.h"
#include "base/text.h"
#include <algorithm>
#include <charconv>

namespace upscaler {
namespace {

using files::Path;

constexpr std::uint32_t nvidia = 0x10de, amd = 0x1002, amd_processors = 0x1022, intel = 0x8086;

// A file that cannot be read counts as empty text, which `number_in` turns into 0.
std::string line_in(const Path& file) { return std::string(trim(files::read_whole(file, 65'536).value_or(""))); }

// `from_chars` does not take a "0x" itself, so it is stepped over: "0x10de" is read as hexadecimal
// and gives 4318, while "8192" is read as decimal. Text that is no number, or is too large, leaves
// 0.
std::uint64_t number_in(const Path& file) {
    const std::string text = line_in(file);
    const bool is_hex = text.starts_with("0x");
    std::uint64_t number = 0;
    std::from_chars(text.data() + (is_hex ? 2 : 0), text.data() + text.size(), number, is_hex ? 16 : 10);
    return number;
}

// The system's own list of devices knows what their numbers mean.
std::string name_of(const Path& system, const Path& device) {
    // The link in the card's folder is followed to the device, whose last part is its PCI address:
    // "0000:01:00.0" leads to the record "+pci:0000:01:00.0". Without a record or the wanted key a
    // general name is given.
    files::Failure failure;
    const std::string place = std::filesystem::canonical(device, failure).filename();
    const std::string known = files::read_whole(system / "run/udev/data" / ("+pci:" + place), 65'536).value_or("");
    constexpr std::string_view key = "E:ID_MODEL_FROM_DATABASE=";
    for (const std::string_view line : split(known, '\n'))
        if (line.starts_with(key)) return std::string(line.substr(key.size()));
    return "Graphics card";
}

// Higher wins. Makers not listed get 0 and are still taken when no better card is there.
int preference(const Adapter& adapter) {
    switch (adapter.vendor_id) {
    case nvidia: return 3;
    case amd: return 2;
    case intel: return 1;
    default: return 0;
    }
}

// One row of the table below. A card belongs to a row if its number lies within `first` to `last`,
// both included, or if its name contains one of `names`, which must be in lower case.
struct Architecture {
    const char* name;
    std::uint32_t first, last;                                // device numbers
    std::initializer_list<const char*> names;
    bool dlss5, dlss4, frame_generation;
};
constexpr Architecture architectures[] = {
    {"NVIDIA Blackwell (RTX 50 · DLSS 5 Neural)", 0x2b00, 0x2fff, {"rtx 50", "blackwell"}, true, true, true},
    {"NVIDIA Ada Lovelace (RTX 40 · DLSS 4 + Frame Gen)", 0x2600, 0x28ff, {"rtx 40", "ada"}, false, true, true},
    {"NVIDIA Ampere (RTX 30 · DLSS 4 Transformer SR)", 0x2200, 0x25ff, {"rtx 30"}, false, true, false},
    {"NVIDIA Turing (RTX 20 · DLSS 4 Transformer SR)", 0x1e00, 0x1fff, {"rtx 20"}, false, true, false},
    {"NVIDIA GeForce (Spatial EASU/RCAS)", 0, ~0u, {}, false, false, false},
};

// The first fitting row wins, so the order of rows counts. The last one spans all numbers and must
// stay last: it makes sure that the search finds something to dereference. Number 0x2204 falls
// within 0x2200 to 0x25ff and gives Ampere.
const Architecture& architecture_of(const Adapter& adapter) {
    const std::string name = ascii_lower(adapter.name);
    return *std::ranges::find_if(architectures, [&](const Architecture& one) {
        return (adapter.device_id >= one.first && adapter.device_id <= one.last) ||
               std::ranges::any_of(one.names, [&](const char* part) { return name.contains(part); });
    });
}

// Driver and SDK must already be in `hardware`, as the test for frame generation reads them. For
// other makers than NVIDIA the abilities keep their default, false.
void describe_maker(Hardware& hardware, const Adapter& adapter) {
    const auto say = [&](const char* vendor, const char* architecture) {
        hardware.vendor = vendor;
        hardware.architecture = architecture;
    };
    switch (adapter.vendor_id) {
    case nvidia: {
        const Architecture& known = architecture_of(adapter);
        say("NVIDIA", known.name);
        hardware.dlss5_capable = known.dlss5;
        hardware.dlss4_capable = known.dlss4;
        const bool has_driver = std::ranges::any_of(hardware.ngx_driver.driver_dlls, [](auto& name) {
            return same_ignoring_ascii_case(name, "nvngx_dlssg.dll");
        });
        // The card alone is not enough: the driver's library or the loaded interposer must be
        // there too.
        hardware.frame_gen_capable =
            known.frame_generation && (has_driver || hardware.streamline_sdk.interposer_loaded);
        return;
    }
    case amd:
    case amd_processors: return say("AMD", "AMD Radeon (Spatial EASU/RCAS)");
    case intel: return say("Intel", "Intel Graphics / Arc (Spatial EASU/RCAS)");
    default: return say("Other", "Direct3D 11 Compatible GPU");
    }
}

// Goes from the most able to the plainest, so a card with both DLSS abilities gets the first
// label. It reads what `describe_maker` has set and must run after it.
const char* backend_label(const Hardware& hardware) {
    const bool is_live = hardware.streamline_sdk.receipt_verified && hardware.streamline_sdk.interposer_loaded;
    if (is_live && hardware.dlss5_capable)
        return "NVIDIA Streamline v2.14.16 (Live sl.nis GPU Compute + DLSS 5 sl.dlss_nr Ready) + D3D11 WGC";
    if (is_live && hardware.dlss4_capable)
        return "NVIDIA Streamline v2.14.16 (Live sl.nis GPU Compute + DLSS 4 sl.dlss Ready) + D3D11 WGC";
    if (is_live) return "NVIDIA Streamline v2.14.16 (Live sl.nis GPU Compute) + D3D11 WGC";
    if (hardware.dlss4_capable && hardware.ngx_driver.ngx_core_ready)
        return "D3D11 WGC · 2-Pass EASU + RCAS Super-Resolution + RTX VSR (NGX Driver Ready)";
    return "D3D11 WGC · 2-Pass EASU + RCAS Spatial Super-Resolution";
}

}

Adapter query_graphics_adapter(const Path& system) {
    std::optional<Adapter> best;
    files::Failure failure;
    // Errors go to `failure` instead of being thrown. If the folder is missing the loop ends at
    // once and the software renderer is the answer.
    for (std::filesystem::directory_iterator card(system / "sys/class/drm", failure), end; !failure && card != end;
         card.increment(failure)) {
        const std::string name = card->path().filename();
        if (!name.starts_with("card") || name.contains('-')) continue;      // "card0-HDMI-A-1" is where a screen is
        const Path device = card->path() / "device";
        // Bytes become MiB by the shift: 8589934592 gives 8192. A missing file gives 0.
        Adapter found{.vendor_id = std::uint32_t(number_in(device / "vendor")),
                      .device_id = std::uint32_t(number_in(device / "device")),
                      .vram_mb = number_in(device / "mem_info_vram_total") >> 20};
        // No maker's number means no usable entry. Among equals the first found stays; an Intel
        // card (1) gives way to an NVIDIA card (3). The name is looked up only for a card that
        // takes the lead.
        if (!found.vendor_id || (best && preference(found) <= preference(*best))) continue;
        found.name = name_of(system, device);
        best = std::move(found);
    }
    return best ? std::move(*best) : Adapter{.name = "Software renderer"};
}

Hardware describe_upscaler_hardware(const std::optional<Adapter>& adapter, enhancer::NgxStatus driver,
                                    enhancer::StreamlineStatus sdk) {
    Hardware hardware{.ngx_driver = std::move(driver), .streamline_sdk = std::move(sdk)};
    // The early return leaves numbers and abilities at their defaults, so no card is claimed.
    if (!adapter) {
        hardware.adapter_name = "Unknown Display Adapter";
        hardware.vendor = "Unknown";
        hardware.architecture = "Unverified Graphics Adapter";
        hardware.active_backend_label = "Spatial Super-Resolution Unavailable";
        return hardware;
    }
    hardware.wgc_d3d11_supported = true;
    hardware.adapter_name = trim(adapter->name);
    hardware.vendor_id = adapter->vendor_id;
    hardware.device_id = adapter->device_id;
    hardware.vram_mb = adapter->vram_mb;
    describe_maker(hardware, *adapter);
    // The best tier that the abilities allow; the spatial one needs neither of them.
    hardware.recommended_tier = hardware.dlss5_capable   ? UpscalerTier::dlss5_neural
                                : hardware.dlss4_capable ? UpscalerTier::dlss4_transformer
                                                         : UpscalerTier::spatial_fsr;
    hardware.active_backend_label = backend_label(hardware);
    return hardware;
}

}
