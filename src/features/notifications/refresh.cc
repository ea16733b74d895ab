/*
 * Compares the present events with those last told and merges what is new into the history. The
 * library lock is taken once for the snapshot and again for the merge, and the candidates are
 * built in between.
 */
#include "notifications/refresh.h"
#include "library/document.h"
#include "notifications/history.h"
#include "preferences/document.h"

namespace notifications {

void refresh_notification_history(Store& store) {
    const auto cache = store.read([](const Core& core) { return &*core.releases; });
    if (!cache) return;
    (void)(*cache)->releases();                               // they may still be read: nobody else waits for that

    auto core = store.lock();
    if (!core) return;
    Events events = events_of(**core);
    if (events == (*core)->notifications->told) return;
    const auto library = (*core)->library->stored.share();
    const auto preferences = (*core)->preferences->stored.share();
    // The shared pointers keep the documents alive after this, even if others replace them
    // meanwhile.
    core->release();
    const auto candidates = build_notification_feed(events, *library, preferences->document);

    auto again = store.lock();
    if (!again) return;
    State& state = *(*again)->notifications;
    // Set before the merge, so that a failed one is not tried again with the same events.
    state.told = std::move(events);
    if (auto merged = merge_notification_candidates(state, candidates); !merged)
        state.failure =
            "Notification history could not be saved. Existing records were kept. " + merged.error().text;
}

}
