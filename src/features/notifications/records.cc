/*
 * Ties the notification records to their names in the JSON file. A notice must have all its
 * fields, while those of the history fall back on the defaults of the struct.
 */
#include "notifications/records.h"

namespace notifications {

using json::defaulted, json::required;

constinit const json::Record Notice::table = {"Notice", json::lenient, {
    required("id", &Notice::id),
    required("category", &Notice::category).one_of(categories),
    required("gameId", &Notice::game_id),
    required("title", &Notice::title),
    required("message", &Notice::message),
    required("createdAt", &Notice::created_at),
    required("readAt", &Notice::read_at)}};

// An empty object thus reads as a history that is not initialized: the next merge only marks ids
// as seen and shows nothing.
constinit const json::Record History::table = {"NotificationsDocument", json::lenient, {
    defaulted("version", &History::version),
    defaulted("initialized", &History::initialized),
    defaulted("seen", &History::seen),
    defaulted("items", &History::items),
    defaulted("enabled", &History::enabled).one_of(categories),
    defaulted("supportAlerts", &History::support_alerts),
    defaulted("discussionAlerts", &History::discussion_alerts),
    defaulted("messageAlerts", &History::message_alerts)}};

}
