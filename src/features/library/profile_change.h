#pragma once
#include "json/table.h"
#include <filesystem>
#include <optional>
#include <string>
#include <variant>

// What a page sends to change the ways in which a game can be started.
namespace library {

// The installed program that a launch profile belongs to.
struct ExecutableBinding {
    std::filesystem::path executable;
    std::string sha256;
    std::optional<std::uint64_t> asset_id;                    // of the release that it came with
    bool operator==(const ExecutableBinding&) const = default;
    static const json::Record table;
};

struct SaveProfile {
    std::optional<Uuid> id;                                   // none: a new one
    std::string name, arguments;
    std::optional<std::string> working_directory;
    static const json::Record table;
};
struct SelectProfile {
    std::optional<Uuid> id;                                   // none: the game's own start
    static const json::Record table;
};
struct RemoveProfile {
    Uuid id;
    static const json::Record table;
};
struct ProfileChange : std::variant<SaveProfile, SelectProfile, RemoveProfile> {
    using variant::variant;
    static const json::Choice table;
};

}
