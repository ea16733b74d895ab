#include "web_gaming/page_script.h"
#include "base/text.h"
#include "json/read.h"
#include "web_gaming/variables.h"
#include <algorithm>
#include <fmt/format.h>

namespace web_gaming {
namespace {

// The web player of emulators, which remembers its core under this name.
constexpr std::string_view emulators = "https://web.libretro.com/";

constexpr std::string_view script = R"js((hints, home) => {
    // It takes a screenshot. The browser would open its tools over the game.
    addEventListener('keydown', event => event.key === 'F12' && event.preventDefault(), true);
    if (home) addEventListener('keydown', event => {
        if (!event.isTrusted || !event.altKey || event.key !== 'Home') return;
        event.preventDefault();
        top.location.href = home;                             // portals show their games in frames, which have the keys
    }, true);
    if (window !== top) return;
    try {
        const own = hints.renderScale, fixed = (name, value) => Object.defineProperty(window, name, {value});
        fixed('__TOLVU_RENDER_SCALE', own);
        fixed('__TOLVU_NEURAL_HINTS__', Object.freeze({...hints}));
        if (own < 1) {
            const ratio = Math.max(0.5, Math.round((Number(devicePixelRatio) || 1) * own * 1000) / 1000);
            Object.defineProperty(window, 'devicePixelRatio', {configurable: true, get: () => ratio});
        }
        if (window.TolvuNeural) return;

        const between = (least, value, most) => Math.min(most, Math.max(least, value));
        const whole = value => Math.trunc(Number(value)) || 0;
        const scaleOf = given => between(0.5, Number(given ?? own) || 1, 1);
        const halton = (index, base) => {
            let part = 1, sum = 0;
            for (let i = Math.max(1, whole(index)); i > 0; i = Math.floor(i / base)) {
                part /= base;
                sum += part * (i % base);
            }
            return sum;
        };
        const outputOf = (size, ratio) => Math.max(2, Math.round((Number(size) || 2) * ratio));
        const renderOf = (output, scale) => {
            const size = Math.max(2, Math.round(output * scale));
            return size + size % 2;
        };
        let submittedFrames = 0, rejectedFrames = 0, lastFrame = null;
        window.TolvuNeural = Object.freeze({
            version: 1,
            isTolvuBrowser: true,
            runtimeInfo: () => ({...hints}),
            haltonJitter(frameIndex, width, height, given) {
                const phaseCount = between(8, Math.ceil(8 / scaleOf(given) ** 2), 64);
                const phase = Math.max(0, whole(frameIndex)) % phaseCount + 1;
                const x = halton(phase, 2) - 0.5, y = halton(phase, 3) - 0.5;
                return {
                    phase, phaseCount, pixelOffset: [x, y],
                    ndcOffset: [2 * x / Math.max(1, width), -2 * y / Math.max(1, height)],
                };
            },
            recommendedCanvasSize(width, height, ratio = 1, given) {
                const renderScale = scaleOf(given);
                const outputWidth = outputOf(width, ratio), outputHeight = outputOf(height, ratio);
                const renderWidth = renderOf(outputWidth, renderScale);
                const renderHeight = renderOf(outputHeight, renderScale);
                const all = outputWidth * outputHeight, drawn = Math.min(all, renderWidth * renderHeight);
                return {
                    renderWidth, renderHeight, outputWidth, outputHeight, renderScale,
                    pixelSavingsPercent: Math.max(0, Math.round((1 - drawn / Math.max(1, all)) * 100)),
                };
            },
            submitNeuralFrame(frame) {
                if (typeof frame !== 'object' || !Number.isSafeInteger(frame?.frameIndex) || frame.frameIndex < 0) {
                    ++rejectedFrames;
                    return false;
                }
                const {frameIndex, renderWidth, renderHeight, outputWidth, outputHeight} = frame;
                ++submittedFrames;
                lastFrame = {frameIndex, renderWidth, renderHeight, outputWidth, outputHeight};
                return true;
            },
            stats: () => ({submittedFrames, rejectedFrames, lastFrame}),
        });
    } catch {}
})js";

}

int render_scale(const std::optional<std::string>& told) {
    std::string_view digits = told ? std::string_view(*told) : "";
    if (digits.starts_with('+')) digits.remove_prefix(1);
    const auto per_cent = whole_number(digits);
    return per_cent ? int(std::clamp<std::uint64_t>(*per_cent, 50, 100)) : 100;
}

std::string page_script(std::string_view home) {
    using namespace variables;
    return fmt::format("({})({{isTolvuBrowser: true, upscalerTier: {}, qualityPreset: {}, renderScale: {:.2f}, "
                       "nativeUpscalerAttached: {}}}, {});",
                       script, json::compact(told(tier).value_or("auto")),
                       json::compact(told(preset).value_or("quality")), render_scale(told(scale)) / 100.0,
                       told(is_upscaled) == "1", json::compact(std::string(home)));
}

std::string core_script(std::string_view page, std::string_view core) {
    const auto fits = [](char c) { return is_letter(c) || is_digit(c) || c == '_'; };
    if (page != emulators || core.empty() || core.size() > 64 || !std::ranges::all_of(core, fits)) return "";
    return fmt::format("try {{ if (window === top && location.href === {} && localStorage.getItem('core') === null) "
                       "localStorage.setItem('core', {}); }} catch {{}}",
                       json::compact(std::string(page)), json::compact(std::string(core)));
}

}
