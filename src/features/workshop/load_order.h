#pragma once
#include "workshop/mod_settings.h"
#include "workshop/subscriptions.h"

// The order in which the game loads the Workshop's packs: of two that replace the same texture, the earlier one counts.
// The game keeps it among its settings, together with the other mods, which stay where they are.
namespace workshop {

struct OrderedPack {
    std::string listing_id, title;
    mod_folder::Pack pack;
    bool enabled = false;
    std::size_t position = 0;                                 // among all mods
};

struct OrderSnapshot {
    std::string settings;                                     // as the game or the last change wrote them
    json::Value document;                                     // the same, read
    std::vector<OrderedPack> packs;                           // in their order
    std::uint64_t pending = 0;                                // installed packs that the game has not taken in yet
    UndoHistory history;
    std::string revision;                                     // another one after any change to the above
};
// Nothing before the game has written its settings.
Result<std::optional<OrderSnapshot>> read_order_snapshot(const Path& mods, const Subscriptions& subscriptions);

// What pages show, and what they ask for.
struct LoadOrder {
    struct Item {
        bool enabled = false;
        std::string listing_id, title, version;
        static const json::Record table;
    };
    bool can_undo = false, needs_game_setup = false;
    std::vector<Item> packs;
    std::uint64_t pending = 0;
    std::string revision;
    static const json::Record table;
};

struct Move {
    enum class Direction : std::uint8_t { higher, lower };
    std::string listing_id;
    Direction direction = Direction::higher;
    static const json::Record table;
};
struct UndoMove { static const json::Record table; };
struct OrderChange : std::variant<Move, UndoMove> {
    using variant::variant;
    static const json::Choice table;
};
struct OrderUpdate {
    std::string revision;                                     // of the order that the player saw
    OrderChange change;
    static const json::Record table;
};

// Without an update it tells the order; with one, the order after the change.
Result<LoadOrder> workshop_load_order(Store& store, std::optional<OrderUpdate> update);

}

template <> inline constexpr json::Spelling json::names<workshop::Move::Direction>[] = {"higher", "lower"};
