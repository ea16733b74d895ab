#pragma once
#include "upscaler/records.h"

namespace upscaler {

struct Adapter {
    std::string name;
    std::uint32_t vendor_id = 0, device_id = 0;
    std::uint64_t vram_mb = 0;                                // 0: the driver does not tell
};
// The fastest graphics card, as far as its maker tells. Without a card the processor draws. `system` is the folder that
// holds all others.
Adapter query_graphics_adapter(const files::Path& system = "/");

// `adapter`: none where nothing can be drawn.
Hardware describe_upscaler_hardware(const std::optional<Adapter>& adapter, enhancer::NgxStatus driver,
                                    enhancer::StreamlineStatus sdk);

}
