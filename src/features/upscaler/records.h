#pragma once
#include "enhancer/streamline.h"
#include "web_gaming/records.h"

// The upscaler draws a running game's picture anew, sharper and with better light. What pages know of it.
namespace upscaler {

using web_gaming::GpuProfile, web_gaming::NeuralPreset, web_gaming::QualityPreset, web_gaming::UpscalerTier;

struct Hardware {
    std::string adapter_name, vendor;
    std::uint32_t vendor_id = 0, device_id = 0;
    std::uint64_t vram_mb = 0;
    std::string architecture;
    bool dlss5_capable = false, dlss4_capable = false, frame_gen_capable = false;
    bool wgc_d3d11_supported = false;                         // pictures can be drawn anew on this desktop
    enhancer::NgxStatus ngx_driver;
    enhancer::StreamlineStatus streamline_sdk;
    UpscalerTier recommended_tier = UpscalerTier::spatial_fsr;
    std::string active_backend_label;
    static const json::Record table;
};

// How the picture is drawn, as the player changes it meanwhile. Small enough to be swapped without a lock.
struct alignas(8) LiveTuning {
    std::uint8_t sharpness = 75;                              // this and the neural values: per cent
    NeuralPreset neural_preset = NeuralPreset::off;
    std::uint8_t neural_intensity = 58, neural_local_tone = 0, neural_structure = 0, neural_skin_hud_protect = 82;
    bool split_compare = false;

    LiveTuning() = default;
    explicit LiveTuning(const GpuProfile& profile);
    bool operator==(const LiveTuning&) const = default;
    static const json::Record table;
};

using Size = std::array<std::uint32_t, 2>;

struct ActiveSession {
    std::string game_id, title;
    std::uint32_t target_pid = 0;                             // of the window that is drawn anew
    std::int64_t target_hwnd = 0;
    std::string backend;
    QualityPreset quality_preset = QualityPreset::quality;
    std::uint8_t render_scale_percent = 100;
    LiveTuning tuning;                                        // as it is asked for now: `Controls` has it
    Size capture_size = {}, output_size = {};
    std::uint64_t frames_upscaled = 0;
    double fps = 0, gpu_pass_ms = 0;
    bool foreground_active = false;                           // the player sees it now
    std::optional<std::string> last_error;                    // what ended it
    static const json::Record table;
};

struct Status {
    Hardware hardware;
    std::optional<ActiveSession> active;
    static const json::Record table;
};

// What the overlay shows of it.
struct SessionState {
    Status upscaler;
    GpuProfile profile;
    bool target_available = false;                            // the overlay lies over a game
    std::optional<std::string> target_game_id, target_title;
    bool attached_to_current = false;
    static const json::Record table;
};

}
