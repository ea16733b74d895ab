#pragma once
#include "desktop_api/records.h"
#include "library/records.h"

// What the player's other programs may ask of the launcher, and the JSON text that they are answered.
namespace desktop_api {

struct Call {
    const Request& request;
    Integration& integration;
    const library::Document& library;
    const std::optional<std::string>& game_in_view;           // only `overlay_status` asks for it
};
std::string answer(const Call& call);

inline constexpr std::string_view overlay_status = "overlay.status";
std::string refusal(std::string_view code);                   // as programs read it

}
