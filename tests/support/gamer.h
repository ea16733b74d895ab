#pragma once
#include "json/read.h"
#include "support/player.h"
#include "support/soon.h"
#include <fmt/format.h>

inline constexpr std::string_view over_game = "game-overlay";

// Somebody who has the sample game, on a desktop with one program's window.
struct Gamer : Player {
    Gamer() { play_with("sleep 0.1"); }
    // What the game does again and again, until its files are gone.
    void play_with(std::string_view script) {
        const auto game = fmt::format(R"(while [ -e "$0" ]; do {}; done)", script);
        write_text(Launcher::configuration(home) / "runner.json",
                   fmt::format(R"({{"command":["sh","-c",{}]}})", json::compact(game)));
    }
    void show(std::string_view pid, int window = 1, std::string_view place = "[100,60,1280,720]",
              bool is_full_screen = false) {
        const auto shown = fmt::format(R"({{"id":{},"pid":{},"title":"Boats","place":{},"fullScreen":{}}})", window,
                                       pid, place, is_full_screen);
        launcher->look(fmt::format(R"("desktop":{{"front":{},"windows":[{}]}})", window, shown));
    }
    void press(std::string_view keys = "ctrl-shift-k") {
        launcher->look(fmt::format(R"("keys":"{}")", keys));
        launcher->look(R"("keys":"")");
    }
    std::string configure(std::string_view config) {
        return (*this)("overlay_configure", fmt::format(R"({{"config":{}}})", config));
    }
    json::Value status() { return json::read<json::Value>((*this)("overlay_status")).value(); }
    std::string error() {
        const auto now = status();
        const auto* text = now.find<std::string>("error");
        return text ? *text : "";
    }
    // Where the overlay lies; nothing while it is not there.
    std::string overlay() {
        const auto windows = json::read<std::vector<json::Value>>(launcher->look(R"("windows":true)")).value();
        for (auto& it : windows)
            if (*it.find<std::string>("label") == over_game)
                return fmt::format("{},{} {}x{}{}", json::compact(*it.find("x")), json::compact(*it.find("y")),
                                   json::compact(*it.find("width")), json::compact(*it.find("height")),
                                   *it.find("focused") == json::Value(true) ? " focused" : "");
        return "";
    }
    std::string front() {
        return json::compact(*json::read<json::Value>(launcher->look(R"("desktop":true)")).value().find("front"));
    }
    std::string context() { return (*this)("overlay_context", "{}", over_game); }
    // Another press, and one more if the overlay was still at work with the last: then it counts for nothing.
    template <class F> bool press_until(F holds, std::string_view keys = "ctrl-shift-k") {
        press(keys);
        return soon(holds, std::chrono::seconds(5)) || (press(keys), soon(holds));
    }
};
