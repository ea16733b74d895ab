#pragma once
#include "base/owned.h"
#include "notifications/feed.h"
#include "store/document.h"

// The notices that the player can read again. Whoever calls holds the library lock.
namespace notifications {

struct State {
    store::Document<History> stored;
    // Why the history stays as it is until the next start. The player is shown it, and whoever wants to change
    // something is answered it.
    std::optional<std::string> failure = {};
    Events told = {};                                         // the history was last compared with these
};

// A history that cannot be read leaves its file alone, an empty one in its place, and the reason in `failure`.
Owned<State> load_notification_history(const files::Path& data_folder);

// Puts `next` in the place of the history.
Result<> save_notification_history(State& state, History next);

// Adds what was never told before.
Result<> merge_notification_candidates(State& state, const std::vector<Candidate>& candidates);

// What the player does with one notice, with all of them, or with a switch.
enum class Action : std::uint8_t { read, unread, dismiss, read_all, category };
Result<> apply_notification_action(State& state, Action action, std::string_view id, std::optional<bool> enabled);

}

template <> inline constexpr json::Spelling json::names<notifications::Action>[] = {
    "read", "unread", "dismiss", "read-all", "category"};
