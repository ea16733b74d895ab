#pragma once
#include "json/table.h"
#include <array>
#include <string>

// What the launcher remembers of a mod with code of its own, in `receipt.json` among the game's mods. Such a mod is two
// files that come and go together: first the payload, then the library that it loads.
namespace mod_folder {

// Exactly one content of a file.
struct Stamp {
    std::uint64_t bytes = 0;
    std::string sha256;
    bool operator==(const Stamp&) const = default;
    static const json::Record table;
};

// One reviewed release.
struct Generation {
    std::string key;                                          // the SHA-256 of its archive
    std::string version;
    std::array<Stamp, 2> files;
    bool operator==(const Generation&) const = default;
    static const json::Record table;
};

// A file makes room before another one comes, and the payload is there only while its library is.
enum class Phase : std::uint8_t { retire_payload, retire_library, install_library, install_payload, commit };

struct NativeChange {
    std::string id;                                           // a UUID, by which its folder is named
    std::uint8_t phase = 0;                                   // the `Phase` that is to be done next
    std::optional<Generation> next;                           // nothing: the mod is removed
    std::array<std::optional<Stamp>, 2> retiring;             // what stood there when the change was recorded
    static const json::Record table;
};

struct NativeReceipt {
    std::optional<Generation> current, previous;
    bool rollback_available = false;
    std::optional<NativeChange> pending;
    static const json::Record table;
};

}
