#pragma once
#include "capture/state.h"

// What players put on their profiles.
namespace capture {

inline constexpr std::string_view audiences[] = {"public", "friends", "private"};

// What the overlay says about a video.
struct VideoDetails {
    std::string id;                                           // drawn by the page; the same for each try
    std::uint32_t start = 0, length = 0;                      // seconds of the capture
    std::string title, description, audience;
    bool rights = false;                                      // the player may share it
    static const json::Record table;
};

// Answers the service's record of the video. One at a time.
Result<json::Value> upload_profile_video(State& state, std::string capture_id, std::string account_key,
                                         VideoDetails details, std::stop_token stop);

// The screenshot as pages send it to a profile: a JPEG as an address that holds it whole.
Result<std::string> prepare_profile_screenshot(State& state, std::string id, std::string account_key);

}
