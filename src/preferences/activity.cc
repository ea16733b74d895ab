/*
 * Keeps each game's launches, play time and latest sessions in the preferences, each function
 * making its changes in a single `State::change`. A game without activity gets an empty one on
 * first use.
 */
#include "preferences/activity.h"

namespace preferences {

Result<> record_launch(State& state, const std::string& game, std::uint64_t at) {
    return state.change([&](PreferencesDocument& next) {
        auto& activity = next.activity[game];
        ++activity.launches;
        activity.last_played = at;
        activity.last_session_seconds = 0;
    });
}

Result<> add_play_time(State& state, const std::string& game, std::uint64_t seconds, std::uint64_t session_seconds) {
    return state.change([&](PreferencesDocument& next) {
        auto& activity = next.activity[game];
        // The builtin stores the wrapped sum even when it overflows, so the largest value replaces
        // it: the total stops there instead of starting again near 0.
        if (__builtin_add_overflow(activity.total_seconds, seconds, &activity.total_seconds))
            activity.total_seconds = UINT64_MAX;
        activity.last_session_seconds = session_seconds;
    });
}

Result<> record_play_session(State& state, const std::string& game, const PlaySession& session) {
    return state.change([&](PreferencesDocument& next) {
        auto& activity = next.activity[game];
        activity.last_session_seconds = session.seconds;
        activity.sessions.insert(activity.sessions.begin(), session);
        // The newest is first, so a 31st session pushes out the oldest.
        if (activity.sessions.size() > 30) activity.sessions.pop_back();
    });
}

}
