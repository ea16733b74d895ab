#pragma once
#include "support/gamer.h"
#include "support/pictures.h"
#include "support/stand_in_recorder.h"
#include <doctest/doctest.h>

// Somebody in the sample game, whose recorder is one of ours.
struct Photographer : Gamer {
    const std::filesystem::path root = data() / "game-capture-v1", captures = root / "captures";
    std::string game;

    bool play() {
        if (!install_sample()) return false;
        configure(R"({"enabled":true})");
        game = (*this)("launch_game", R"({"gameId":"paper-boats"})");
        show(game);
        return true;
    }
    std::string in_overlay(std::string_view command, std::string_view arguments = "{}") {
        return (*this)(command, arguments, over_game);
    }
    // `script` finds the picture's name in "$file" and a good one in "$picture".
    void record_with(std::string_view script) {
        const auto picture = root / "picture.png";
        write_text(picture, png(1280, 720));
        replace_recorder(root, fmt::format("picture={}\n{}", picture.native(), script));
    }
    // Presses the button of the overlay, and answers how it went.
    std::string take_from_overlay(const std::function<void()>& then) {
        REQUIRE(press_until([&] { return overlay().ends_with("focused"); }));
        CHECK(in_overlay("overlay_screenshot") == "null");
        then();
        return outcome();
    }
    std::string outcome() {
        REQUIRE(soon([&] { return status()["screenshotBusy"] == json::Value(false); }));
        return std::get<std::string>(status()["message"]);
    }
    json::Object status() { return json::read<json::Object>(in_overlay("overlay_record_status")).value(); }
    std::ptrdiff_t files() { return std::distance(std::filesystem::directory_iterator(captures), {}); }
};
