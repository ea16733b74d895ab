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

Result<> record_play(State& state, std::span<const PlayReport> reports) {
    return state.change([&](PreferencesDocument& next) {
        for (auto& [game, seconds, session_seconds, finished] : reports) {
            auto& activity = next.activity[game];
            if (__builtin_add_overflow(activity.total_seconds, seconds, &activity.total_seconds))
                activity.total_seconds = UINT64_MAX;
            activity.last_session_seconds = session_seconds;
            if (finished) activity.sessions.insert(activity.sessions.begin(), *finished);
            if (activity.sessions.size() > 30) activity.sessions.pop_back();
        }
    });
}

}
