#include "upscaler/upscaler.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/turn.h"
#include "upscaler/binding.h"
#include "upscaler/hardware.h"
#include <algorithm>
#include <malloc.h>
#include <unistd.h>

namespace upscaler {

using platform::ForeignWindow;

namespace {

constexpr std::uint8_t scales[] = {100, 77, 67, 58, 50};      // by QualityPreset, in per cent

std::optional<Adapter> adapter_of(platform::Desktop& desktop) {
    return desktop.can_redraw() ? std::optional(query_graphics_adapter()) : std::nullopt;
}

bool is_other_program(std::uint32_t pid) { return pid && pid != std::uint32_t(::getpid()); }

}

// What takes long to find out, the digests of a whole SDK, comes a moment later.
Upscaler::Upscaler(platform::Desktop& desktop, overlay::Overlay& overlay, net::Client& client,
                   const files::Path& data_folder, files::Path configuration_folder)
    : desktop(desktop), overlay(overlay), client(client), sdk_folder(data_folder / "streamline-sdk-v2"),
      configuration_folder(std::move(configuration_folder)) {
    enhancer::clean_streamline_download(sdk_folder);
    if (auto known = hardware.lock())
        **known = describe_upscaler_hardware(adapter_of(desktop), {}, {.sdk_dir = valid_utf8(sdk_folder.native())});
    waiting.run([this] { (void)refresh_hardware(); });
    desktop.when_front_changes([bell = controls.bell] { bell->ring(); });
}

// ---- what is known

Result<Hardware> Upscaler::refresh_hardware() {
    Hardware now = describe_upscaler_hardware(adapter_of(desktop), enhancer::ngx_status(),
                                              enhancer::streamline_status(sdk_folder, installing));
    const auto known = hardware.lock();
    if (!known) return fail("Upscaler state busy.");
    **known = now;
    return now;
}

Result<Status> Upscaler::upscaler_status() {
    Status now;
    now.hardware = TRY(hardware.read([](const Hardware& known) { return known; }));
    now.hardware.streamline_sdk.installing = installing;
    now.active = TRY(controls.active.read([](const auto& active) { return active; }));
    if (now.active) now.active->tuning = controls.tuning;
    return now;
}

// ---- tuning

void Upscaler::change_tuning(const LiveTuning& tuning) {
    controls.tuning = tuning;
    controls.bell->ring();
}

void Upscaler::push_profile(const GpuProfile& profile, bool with_sharpness) {
    LiveTuning tuning(profile);
    if (!with_sharpness) tuning.sharpness = controls.tuning.load().sharpness;
    change_tuning(tuning);
}

Result<Status> Upscaler::set_live_sharpness(std::uint8_t sharpness) {
    LiveTuning tuning = controls.tuning;
    tuning.sharpness = std::min<std::uint8_t>(sharpness, 100);
    change_tuning(tuning);
    return upscaler_status();
}

// ---- sessions

Result<> Upscaler::check_hardware() {
    if (TRY(hardware.read([](const Hardware& known) { return known.wgc_d3d11_supported; }))) return {};
    return fail("Windows.Graphics.Capture and Direct3D 11 are required for live viewport super-resolution.");
}

Result<Status> Upscaler::start_session(Target target, const ForeignWindow& window, const Wish& wish) {
    if (!window.id || !is_other_program(window.pid)) return fail("Invalid target game window for GPU upscaling.");
    TRY(check_hardware());
    auto thread = TRY(session.lock());
    thread->stop();

    (void)set_live_sharpness(wish.sharpness);
    ActiveSession next{.game_id = target.game_id,
                       .title = target.title,
                       .target_pid = window.pid,
                       .target_hwnd = std::int64_t(window.id),
                       .quality_preset = wish.quality_preset,
                       .render_scale_percent = scales[std::size_t(wish.quality_preset)]};
    next.backend = TRY(hardware.read([](const Hardware& known) { return known.active_backend_label; }));
    *TRY(controls.active.lock()) = std::move(next);
    const auto work = [this, target = std::move(target), window, wish](std::stop_token stop) {
        (void)bind_streamline(sdk_folder);                    // without it the session draws by its own means
        const auto ended =
            run_upscaler_session(desktop, overlay, controls, target, window, !wish.unlock_frame_rate, stop);
        ::malloc_trim(0);                                     // drivers leave up to 20 MB of each session behind
        const auto active = controls.active.lock();
        if (!active || !**active) return;
        if (ended) return (*active)->reset();
        (**active)->foreground_active = false;
        (**active)->last_error = ended.error().text;          // stays until the next start or stop
    };
    const bool has_begun = thread->start("tolvu-upscaler", work);
    thread.release();
    if (!has_begun) return stop_session(), fail("Could not start GPU super-resolution.");
    return upscaler_status();
}

Result<Status> Upscaler::attach_to_process(const Target& target, const Wish& wish, std::stop_token stop) {
    if (!is_other_program(target.program.pid)) return fail("Invalid target game process for GPU upscaling.");
    const auto deadline = steady_now() + std::chrono::seconds(45);
    for (Bell bell;;) {
        if (const auto window = find_window(desktop, target)) return start_session(target, *window, wish);
        if (steady_now() >= deadline || !bell.wait(stop, std::chrono::milliseconds(100)))
            return fail("Could not locate a visible window for the running game yet. Wait for its window to open and "
                        "click Attach Upscaler.");
    }
}

void Upscaler::attach_later(Target target, const Wish& wish) {
    waiting.run([this, target = std::move(target), wish] { (void)attach_to_process(target, wish, end.get_token()); });
}

void Upscaler::stop_session() {
    const auto thread = session.lock();
    if (!thread) return;
    (*thread)->stop();
    if (const auto active = controls.active.lock()) (*active)->reset();
}

// ---- the Streamline SDK

Result<Status> Upscaler::install_streamline_guarded(std::stop_token stop) {
    const bool is_active = TRY(controls.active.read([](const auto& active) { return active && !active->last_error; }));
    if (is_active)
        return fail("Detach the active GPU super-resolution session before installing or repairing the Streamline "
                    "SDK.");
    if (installing.exchange(true)) return fail("NVIDIA Streamline SDK installation is already in progress.");
    const auto installed = [&] {
        const Turn turn{installing};
        (void)refresh_hardware();
        return enhancer::install_streamline_sdk(sdk_folder, client, configuration_folder, stop);
    }();
    (void)refresh_hardware();
    TRY(installed);
    return upscaler_status();
}

Result<> Upscaler::ensure(std::stop_token stop) {
    if (!enhancer::read_streamline_receipt(sdk_folder)) TRY(install_streamline_guarded(stop));
    return {};
}

}
