/*
 * Gives a player two finished captures, a film and a screenshot, together with the index that
 * lists them. `has_recorder` must come first: it installs the recorder and lays the captures, and
 * `record_with` then puts a script in the recorder's place.
 */
#pragma once
#include "base/digest.h"
#include "json/read.h"
#include "support/player.h"
#include "support/stand_in_recorder.h"
#include <fmt/format.h>

inline constexpr std::string_view film = "0b0e8a5c-4b57-4c1e-9d2e-5f3f6a7b8c9d",
                                  picture = "1c1f9b6d-5c68-4d2f-8e3f-6a4a7b8c9d0e";

// Somebody with a film of five minutes and a screenshot, whose recorder is one of ours.
struct Filmmaker : Player {
    const std::filesystem::path root = data() / "game-capture-v1", captures = root / "captures", words = home / "words",
                                film_file = captures / fmt::format("tolvu-replay-{}.mp4", film),
                                picture_file = captures / fmt::format("tolvu-shot-{}.png", picture);

    // Returns false, with nothing laid, when the recorder cannot be installed; a test has to look
    // at the result before it uses the captures.
    bool has_recorder() {
        if ((*this)("overlay_recorder_install", "{}", "game-overlay") != "null") return false;
        std::filesystem::create_directories(captures);
        write_text(film_file, "film");
        write_text(picture_file, "picture");
        const auto status = json::read<json::Value>((*this)("native_auth_status")).value();
        // Captures carry the digest of the account key as their owner, so it is taken from the
        // player who is signed in now.
        const std::string owner = sha256_hex(*status.find<std::string>("accountKey"));
        const auto asset = [&](std::string_view id, std::string_view file, std::string_view kind, int seconds) {
            return fmt::format(R"({{"id":"{}","file":"{}","kind":"{}","gameId":"boats","title":"Boats","createdAt":)"
                               R"("2026-01-31T12:00:00+00:00","seconds":{},"audio":true,"owner":"{}"}})",
                               id, file, kind, seconds, owner);
        };
        // The index names files without their folder. The film lasts 300 seconds, which is five
        // minutes, and the screenshot 0.
        write_text(root / "captures.json",
                   fmt::format("[{},{}]", asset(film, film_file.filename().native(), "replay", 300),
                               asset(picture, picture_file.filename().native(), "screenshot", 0)));
        return true;
    }
    // `script` finds the clip's name in "$file".
    void record_with(std::string_view script) { replace_recorder(root, script); }
};
