#pragma once
#include "base/owned.h"
#include "base/address.h"
#include "store/document.h"
#include "web_gaming/records.h"
#include <optional>

// The web gaming settings as the player changes them. Whoever calls holds the library lock; a change that cannot be
// written changes nothing.
namespace web_gaming {

inline constexpr std::size_t longest_title = 120;             // characters
bool is_pinned_id(std::string_view id);                       // not whether there is such a game

struct State {
    store::Document<Settings> stored;
    std::string playground = {};                              // the address of Tolvu's own web game
    std::optional<std::uint64_t> no_window_at = {};           // when a browser last ended before it had one, in Unix ms
    const PinnedGame* pinned(std::string_view id) const;
};
Result<Owned<State>> load_web_gaming_settings(const files::Path& data_folder);

Result<> replace_web_gaming_profile(State& state, GpuProfile profile);
Result<> clear_web_gaming_history(State& state);

// What the player says of a game to pin. With `id` it changes a pinned one.
struct Pin {
    std::optional<std::string> id;
    std::string title, url, category;
    bool allow_cross_origin = false;
};
Result<PinnedGame> pin_web_game(State& state, const Pin& pin);
Result<> ensure_pinned(const State& state, std::string_view id);
Result<> remove_pinned_web_game(State& state, std::string_view id);
Result<> record_browser_visit(State& state, const Address& address, std::string_view title);

// The switches with which the browser draws as the profile says.
std::string browser_flags_for_profile(const GpuProfile& profile);

}
