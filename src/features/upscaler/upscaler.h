#pragma once
#include "enhancer/sdk.h"
#include "enhancer/streamline.h"
#include "net/client.h"
#include "upscaler/session.h"

namespace upscaler {

// How a session begins. The rest of the tuning stays as it was pushed last.
struct Wish {
    QualityPreset quality_preset;
    std::uint8_t sharpness;
    bool unlock_frame_rate;
};

// Draws one game's picture at a time anew, and keeps the launcher's copy of the Streamline SDK.
class Upscaler final : public enhancer::Sdk {
public:
    Upscaler(platform::Desktop& desktop, overlay::Overlay& overlay, net::Client& client,
             const files::Path& data_folder, files::Path configuration_folder);
    ~Upscaler() override { end.request_stop(); }              // the session ends, and who waits for a game's window

    Result<Status> upscaler_status();                         // what is known; never a new look at the hardware
    Result<Hardware> refresh_hardware();

    // A session that runs shows both at once. It may have a sharpness of its own, which stays until the player changes
    // just that.
    void push_profile(const GpuProfile& profile, bool with_sharpness = true);
    Result<Status> set_live_sharpness(std::uint8_t sharpness);

    // In place of the session that runs. A target that cannot be drawn leaves that one alone.
    Result<Status> start_session(Target target, const platform::ForeignWindow& window, const Wish& wish);
    // Waits up to 45 seconds for the game's window.
    Result<Status> attach_to_process(const Target& target, const Wish& wish, std::stop_token stop);
    void attach_later(Target target, const Wish& wish);       // the same without anybody who waits
    void stop_session();

    const files::Path& folder() const override { return sdk_folder; }
    bool is_reviewed() const override { return enhancer::is_streamline_reviewed(configuration_folder); }
    Result<> ensure(std::stop_token stop) override;
    Result<Status> install_streamline_guarded(std::stop_token stop);

private:
    void change_tuning(const LiveTuning& tuning);
    Result<> check_hardware();

    platform::Desktop& desktop;
    overlay::Overlay& overlay;
    net::Client& client;
    const files::Path sdk_folder, configuration_folder;
    Controls controls;
    Guarded<Hardware> hardware{Rank::leaf, "Upscaler hardware state busy."};
    std::atomic<bool> installing = false;
    Guarded<Worker> session{Rank::feature, "Upscaler session busy."};         // held while one ends and the next begins
    std::stop_source end;
    Workers waiting{8};
};

}
