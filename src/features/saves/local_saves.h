#pragma once
#include "json/table.h"
#include "saves/slots.h"
#include <map>

namespace saves {

struct LocalSave {
    Slot slot = 0;
    std::uint64_t bytes = 0;
    std::string digest;
    std::optional<std::string> label;
    static const json::Record table;
};
struct UnreadableSave {
    Slot slot = 0;
    std::string error;
    static const json::Record table;
};
struct SlotDescription : std::variant<LocalSave, UnreadableSave> {
    using variant::variant;
    static const json::Choice table;
};

// A save of the slot from before its previous copy.
struct LocalHistoryEntry {
    std::string digest;
    std::uint64_t bytes = 0;
    std::optional<std::uint64_t> archived_at;                 // Unix ms
    std::optional<std::string> label;
    static const json::Record table;
};

// What lies on this computer, as pages show it. Everything is missing while the folder cannot be used.
struct LocalSaves {
    std::optional<std::vector<SlotDescription>> saves, previous;
    std::optional<std::map<Slot, std::vector<LocalHistoryEntry>>> history;       // newest first
    std::optional<std::string> history_error;
    std::optional<std::string> transfer_unavailable;          // why saves can be seen, but not moved
    std::optional<std::string> unavailable;                   // why there is no folder
    static const json::Record table;
};
LocalSaves scan_local_saves(const Path& folder);

}
