/*
 * Applies one action of the player to a copy of the notification history and saves the copy as a
 * whole. If the action fails, nothing is saved and the stored history stays as it was. The id
 * names a notice or, for `category`, a switch; `read_all` ignores it.
 */
#include "base/clock.h"
#include "notifications/history.h"
#include <algorithm>

namespace notifications {
namespace {

bool* switch_named(History& history, std::string_view name) {
    if (name == "support") return &history.support_alerts;
    if (name == "discussions") return &history.discussion_alerts;
    if (name == "messages") return &history.message_alerts;
    // Looked up without inserting: a new key would make the history invalid, which allows exactly
    // the known categories.
    const auto category = history.enabled.find(name);
    return category == history.enabled.end() ? nullptr : &category->second;
}

Result<> act(History& history, Action action, std::string_view id, std::optional<bool> enabled) {
    if (action == Action::read_all) {
        // Notices that were read before keep their time.
        for (Notice& notice : history.items) if (notice.read_at == 0) notice.read_at = now_unix_ms();
        return {};
    }
    if (action == Action::category) {
        if (!enabled) return fail("Choose whether to enable the category.");
        bool* chosen = switch_named(history, id);
        if (!chosen) return fail("Choose a notification category.");
        *chosen = *enabled;
        return {};
    }
    const auto notice = std::ranges::find(history.items, id, &Notice::id);
    if (notice == history.items.end()) return fail("Notification is no longer in history.");
    // The id stays in `seen`, so a dismissed notice does not come back.
    if (action == Action::dismiss) history.items.erase(notice);
    else notice->read_at = action == Action::read ? now_unix_ms() : 0;
    return {};
}

}

Result<> apply_notification_action(State& state, Action action, std::string_view id, std::optional<bool> enabled) {
    History next = *state.stored;
    TRY(act(next, action, id, enabled));
    return save_notification_history(state, std::move(next));
}

}
