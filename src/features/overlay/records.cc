/*
 * Ties the keys that the pages and the settings file use to the members of the overlay's records.
 * A renamed key has to be changed at its other end too.
 */
#include "overlay/records.h"

namespace overlay {

using json::defaulted, json::required, json::strict;

// Both members are `defaulted`, unlike those of the other tables here; the struct's own values
// leave the overlay switched off.
constinit const json::Record Config::table = {"OverlayConfig", strict, {
    defaulted("enabled", &Config::enabled),
    defaulted("shortcut", &Config::shortcut)}};

constinit const json::Record Status::table = {"OverlayStatus", strict, {
    required("config", &Status::config),
    required("registered", &Status::registered),
    required("error", &Status::error),
    required("supported", &Status::supported),
    required("awaitingWindow", &Status::awaiting_window),
    required("attachedWindow", &Status::attached_window)}};

// The table sets no limits. `opacity` could hold up to 255 here, and `validate_panel` narrows it
// to 35 to 100 before a note is pinned.
constinit const json::Record Panel::table = {"Panel", strict, {
    required("gameId", &Panel::game_id),
    required("title", &Panel::title),
    required("body", &Panel::body),
    required("timer", &Panel::timer),
    required("opacity", &Panel::opacity)}};

// Carries a whole `Panel` inside, as `PinnedNote::snapshot` fills it.
constinit const json::Record PanelSnapshot::table = {"PanelSnapshot", strict, {
    required("panel", &PanelSnapshot::panel),
    required("arranging", &PanelSnapshot::arranging)}};

constinit const json::Record Playing::table = {"OverlayPlaying", strict, {
    required("gameId", &Playing::game_id),
    required("title", &Playing::title),
    required("seconds", &Playing::seconds),
    required("attached", &Playing::attached),
    required("launched", &Playing::launched)}};

constinit const json::Record Context::table = {"OverlayContext", strict, {
    required("playing", &Context::playing),
    required("shortcut", &Context::shortcut),
    required("preview", &Context::preview),
    required("ended", &Context::ended)}};

}
