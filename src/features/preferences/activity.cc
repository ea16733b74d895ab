/*
 * Keeps the launches, played time and last sessions of each game in the preferences. Launches and
 * final reports go through State::change(), while count_play() edits the document in memory and
 * therefore checks the new total beforehand. Both kinds of report are added up by add().
 */
#include "preferences/activity.h"
#include "preferences/validation.h"

namespace preferences {
namespace {

void add(ByGame<Activity>& history, const PlayReport& report) {
    auto& activity = history[report.game];
    // A sum that does not fit stays at the largest number instead of wrapping round to a small
    // one.
    if (__builtin_add_overflow(activity.total_seconds, report.seconds, &activity.total_seconds))
        activity.total_seconds = UINT64_MAX;
    activity.last_session_seconds = report.session_seconds;
    // The newest session stands first. One report brings at most one, so dropping a single one
    // from the end keeps the list at 30.
    if (report.finished) activity.sessions.insert(activity.sessions.begin(), *report.finished);
    if (activity.sessions.size() > 30) activity.sessions.pop_back();
}

}

const Activity& game_activity(const PreferencesDocument& document, std::string_view game) {
    static const Activity says_nothing;
    const auto known = document.activity.find(game);
    return known == document.activity.end() ? says_nothing : known->second;
}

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
        for (auto& report : reports) add(next.activity, report);
    });
}

bool count_play(State& state, const PlayReport& report) {
    const auto& history = state.document().activity;
    const auto known = history.find(report.game);
    // Subtracting avoids an overflow of the sum: with a limit of 100 and 90 stored, 10 passes and
    // 11 is refused. A game without a record is refused too, so none is created here.
    if (known == history.end() || report.seconds > longest_play - known->second.total_seconds) return false;
    state.stored.touch([&](StoredPreferences& now) { add(now.document.activity, report); });
    // touch() comes first, so that the game is noted with the new revision and changes_since()
    // finds it.
    state.changed[report.game] = state.stored.revision();
    return true;
}

}
