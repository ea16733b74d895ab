#pragma once
#include "json/table.h"
#include <optional>
#include <string>
#include <vector>

namespace capture {

enum class Kind : std::uint8_t { screenshot, recording, replay };
enum class Phase : std::uint8_t { armed, capturing, paused };                    // of a recording or replay buffer

// One capture in the index, `captures.json`. Reading checks the types only: what they mean is checked when it is used.
struct Asset {
    std::string id;                                           // lower-case UUID
    std::string file;                                         // in the captures folder
    std::string kind;                                         // one of `Kind`, or the capture cannot be used
    std::string game_id, title;
    std::string created_at;                                   // "2026-01-31T12:00:00.125+00:00"
    std::uint64_t seconds = 0;                                // of a screenshot 0
    bool audio = false;
    std::string owner;                                        // digest of the account's key
    std::vector<std::uint32_t> markers;                       // seconds
    static const json::Record table;
};

// A part of a film, in seconds from its start.
struct ClipRange {
    std::uint32_t start = 0, end = 0;
    static const json::Record table;
};

// What pages see of the captures, the newest first.
struct Listing {
    struct Item {
        std::string id;
        Kind kind = Kind::screenshot;
        std::string game_id, title, created_at;
        std::uint64_t seconds = 0;
        bool audio = false;
        std::uint64_t bytes = 0;
        std::vector<std::uint32_t> markers;
        static const json::Record table;
    };
    std::vector<Item> items;
    std::uint64_t limit = 0;
    std::optional<std::string> older_in;                      // once it is reached: older ones lie there, unlisted
    static const json::Record table;
};

// How a recording or replay buffer is wanted.
struct Options {
    bool audio = false;
    std::uint32_t replay_seconds = 60;                        // 30, 60 or 120
    static const json::Record table;
};

// What the overlay shows of all capturing.
struct RecordStatus {
    bool armed = false, audio = false, audio_supported = false, installed = false, installing = false;
    std::string message;
    std::optional<Kind> mode;                                 // of a recording or replay buffer that runs
    std::optional<Phase> phase;
    bool recording = false;
    std::uint32_t replay_seconds = 60;
    bool screenshot_busy = false;
    std::uint64_t seconds = 0;
    static const json::Record table;
};

}

template <>
inline constexpr json::Spelling json::names<capture::Kind>[] = {"screenshot", "recording", "replay"};
template <> inline constexpr json::Spelling json::names<capture::Phase>[] = {"armed", "capturing", "paused"};
