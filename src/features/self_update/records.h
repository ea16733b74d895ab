#pragma once
#include "json/table.h"

// What the launcher keeps and tells of its own updates.
namespace self_update {

enum class Step : std::uint8_t {
    idle, checking, current, downloading, ready, installing, paused, error,
    offline                                                   // only told: in place of all but `ready` and `installing`
};

struct Status {
    std::string channel = "rarozuv";
    std::string current_version;
    Step status = Step::idle;
    bool automatic = true;
    std::optional<std::string> version;                       // that is offered, or ready
    std::string notes;                                        // of that version
    std::uint64_t downloaded = 0;
    std::optional<std::uint64_t> total;
    std::optional<std::uint64_t> checked_at;                  // Unix ms
    std::optional<std::string> error;
    std::string error_code;
    std::optional<std::string> restart_blocked;               // what the player has to end first
    bool offline = false;
    bool operator==(const Status&) const = default;
    static const json::Record table;
};

// `settings.json`
struct Options {
    bool automatic = true;
    static const json::Record table;
};

// `staged.json`, beside the package that it tells of.
struct Staged {
    json::Value manifest;                                     // the release, as the feed told it
    std::string sha256;
    std::uint64_t size = 0;
    static const json::Record table;
};

}

template <>
inline constexpr json::Spelling json::names<self_update::Step>[] = {
    "idle", "checking", "current", "downloading", "ready", "installing", "paused", "error", "offline"};
