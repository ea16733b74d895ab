#pragma once
#include "base/text.h"
#include <cstdlib>
#include <optional>

// How the launcher tells its browser player what to show, and how: by variables of the environment. With them goes the
// number of the launcher's process.
namespace web_gaming::variables {

inline constexpr const char *url = "TOLVU_BROWSER_TARGET_URL",
                            *title = "TOLVU_BROWSER_TARGET_TITLE",
                            *leads_anywhere = "TOLVU_BROWSER_ALLOW_CROSS_ORIGIN",             // "1" or "0"
                            *launcher = "TOLVU_BROWSER_HOST_PID",
                            *tier = "TOLVU_BROWSER_UPSCALER_TIER",
                            *preset = "TOLVU_BROWSER_QUALITY_PRESET",
                            *is_upscaled = "TOLVU_BROWSER_UPSCALER_ATTACHED",                 // "1" or "0"
                            *scale = "TOLVU_BROWSER_RENDER_SCALE",                            // per cent
                            *switches = "WEBVIEW2_ADDITIONAL_BROWSER_ARGUMENTS",
                            *site_data = "WEBVIEW2_USER_DATA_FOLDER";

inline std::optional<std::string> told(const char* name) {
    const char* value = std::getenv(name);
    return value && is_valid_utf8(value) ? std::optional<std::string>(value) : std::nullopt;
}

}
