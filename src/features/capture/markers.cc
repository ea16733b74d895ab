/*
 * Sets or clears one marker of a film and stores the change. set_marker works under the index
 * lock: it loads the index, finds the owner's film, lets apply_marker change the list in place and
 * writes the whole index back.
 */
#include "capture/markers.h"
#include "capture/library.h"
#include <algorithm>

namespace capture {

Result<> apply_marker(Markers& markers, std::uint64_t seconds, std::uint32_t second, bool is_marked) {
    constexpr std::size_t most = 24;
    if (second >= seconds) return fail("Choose a point before the recording ends.");
    // Needs a sorted list: the one search finds a duplicate and also the place where an insertion
    // keeps the order.
    const auto place = std::ranges::lower_bound(markers, second);
    const bool was_marked = place != markers.end() && *place == second;
    if (is_marked == was_marked) return {};
    if (was_marked) markers.erase(place);
    else if (markers.size() >= most) return fail("Remove a marker before adding another.");
    else markers.insert(place, second);
    return {};
}

Result<Markers> set_marker(State& state, std::string_view game_id, std::string_view id, std::uint32_t second,
                           bool is_marked) {
    const std::string owner = TRY(capture_owner(state));
    const auto lock = TRY(state.index.lock());
    TRY(check_capture_owner(state, owner));
    auto index = TRY(read_capture_index(state.root));
    Asset* film = TRY(find_asset(index, id, owner, {std::string(game_id), true}));
    TRY(resolve_capture_file(state.root, *film));
    TRY(apply_marker(film->markers, film->seconds, second, is_marked));
    // Checked again before the write, since the account may have changed after the first check.
    TRY(check_capture_owner(state, owner));
    TRY(write_capture_index(state.root, index));
    return film->markers;
}

}
