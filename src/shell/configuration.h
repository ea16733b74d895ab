#pragma once
#include "shell/shell.h"
#include <array>

// What is fixed about this program when it is built.
namespace shell {

struct Identity { std::string_view name, program, identifier, package, description; };
inline constexpr Identity identity = {
    .name = "Tolvu Rarozuv",
    .program = "quellspire-rarozuv",
    .identifier = "com.glimmerfall.launcher.rarozuv",
    .package = "tolvu-launcher",
    .description = "Tolvu desktop game library and community launcher",
};

inline constexpr std::string_view deep_link_scheme = "tolvu-rarozuv";
inline constexpr std::string_view media_scheme = "raradu-media", private_media_scheme = "raradu-private";

// On the host for updates, asked in this order. Packages must be signed, and their version with them.
inline constexpr std::array<std::string_view, 2> update_feeds = {"/rarozuv/latest.json", "/rarozuv/feeds/legacy.json"};

inline const WindowOptions main_window = {
    .label = "main",
    .title = "Tolvu Rarozuv · Games, creators & good company.",
    .page = "/index.html",
    .has_places = true,
    .width = 1280,
    .height = 840,
    .least_width = 900,
    .least_height = 640,
    .decorated = false,
};

// The only site that frames of a page show.
inline constexpr std::string_view framed_site = "https://www.youtube-nocookie.com";

// What pages may load, beside the scripts that `serve_page` adds. Videos of the program's own schemes come from the media
// port, whose number is another one each time.
inline constexpr std::string_view page_policy =
    "default-src 'self'; "
    "img-src 'self' data: https://community.tolvu.example/api/game-artwork/ "
    "https://community.tolvu.example/api/marketplace/catalogue-media https://community.tolvu.example/api/creators/media "
    "https://shared.akamai.steamstatic.com https://*.gog-statics.com https://i.ytimg.com https://embed-ssl.wistia.com "
    "raradu-media: http://raradu-media.localhost raradu-private: http://raradu-private.localhost; "
    "frame-src https://www.youtube-nocookie.com; "
    "media-src 'self' blob: http://127.0.0.1:* https://embed-ssl.wistia.com https://video.akamai.steamstatic.com "
    "raradu-media: http://raradu-media.localhost raradu-private: http://raradu-private.localhost; "
    "style-src 'self' 'unsafe-inline'; "
    "connect-src 'self' https://video.akamai.steamstatic.com https://community.tolvu.example/api/v1/games/ "
    "https://community.tolvu.example/api/v1/game-updates ipc: http://ipc.localhost raradu-media: raradu-private:";
static_assert(page_policy.contains(framed_site));

}
