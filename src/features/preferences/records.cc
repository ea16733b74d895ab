/*
 * Ties the fields of the preference records to their names in JSON. The tables of a layout, its
 * collections and a handoff are strict and their members required, while those of the locally kept
 * preferences are lenient and mostly defaulted. They nest as the structs do, from
 * StoredPreferences down to single games and sessions. Limits on sizes, and rules that span
 * several fields, are left to validate_preferences. All tables are constinit, so they are ready
 * before dynamic initialisation starts and can refer to each other in whatever order.
 */
#include "preferences/records.h"

namespace preferences {

using json::beside, json::defaulted, json::lenient, json::required, json::strict;

// Picture names are plain texts at this point; has_valid_local_artwork checks their form.
constinit const json::Record GameArtwork::table = {"GameArtwork", lenient, {
    defaulted("hero", &GameArtwork::hero),
    defaulted("background", &GameArtwork::background),
    defaulted("logo", &GameArtwork::logo),
    defaulted("title", &GameArtwork::title)}};

// The words for `backlog` come from the list that store_game_preferences and validation use too,
// so a new state is added in one place. The empty text is one of them, which lets a game without a
// state pass. Whether `artwork` is there has a meaning of its own: artwork_of copies the cover
// into the hero when it is absent.
constinit const json::Record GamePreferences::table = {"GamePreferences", lenient, {
    defaulted("achievements", &GamePreferences::achievements),
    defaulted("favorite", &GamePreferences::favorite),
    defaulted("wishlist", &GamePreferences::wishlist),
    defaulted("librarySaved", &GamePreferences::library_saved),
    defaulted("wishlistAddedAt", &GamePreferences::wishlist_added_at),
    defaulted("hidden", &GamePreferences::hidden),
    defaulted("ignored", &GamePreferences::ignored),
    defaulted("followed", &GamePreferences::followed),
    defaulted("collections", &GamePreferences::collections),
    defaulted("notes", &GamePreferences::notes),
    defaulted("backlog", &GamePreferences::backlog).one_of(backlog_states),
    defaulted("cover", &GamePreferences::cover),
    defaulted("artwork", &GamePreferences::artwork).unless_empty(),
    defaulted("pinned", &GamePreferences::pinned),
    defaulted("tags", &GamePreferences::tags),
    defaulted("seenRelease", &GamePreferences::seen_release)}};

// The length is kept beside the two times and not compared with them. The units differ: a start of
// 1000 and an end of 61000 are 60 seconds apart.
constinit const json::Record PlaySession::table = {"PlaySession", lenient, {
    defaulted("startedAt", &PlaySession::started_at),
    defaulted("endedAt", &PlaySession::ended_at),
    defaulted("seconds", &PlaySession::seconds),
    defaulted("exitCode", &PlaySession::exit_code),
    defaulted("playSessionId", &PlaySession::play_session_id).unless_empty()}};

// The totals stand on their own and cannot be worked out from `sessions`, as validation allows no
// more than 30 of those.
constinit const json::Record Activity::table = {"Activity", lenient, {
    defaulted("totalSeconds", &Activity::total_seconds),
    defaulted("launches", &Activity::launches),
    defaulted("lastPlayed", &Activity::last_played),
    defaulted("lastSessionSeconds", &Activity::last_session_seconds),
    defaulted("sessions", &Activity::sessions)}};

// Rules with nothing set equal CollectionRules{}, which has_valid_rules refuses. A new field joins
// that comparison by itself, but its texts need a length check there.
constinit const json::Record CollectionRules::table = {"CollectionRules", lenient, {
    defaulted("installed", &CollectionRules::installed),
    defaulted("favorite", &CollectionRules::favorite),
    defaulted("unplayed", &CollectionRules::unplayed),
    defaulted("platform", &CollectionRules::platform),
    defaulted("kind", &CollectionRules::kind),
    defaulted("backlog", &CollectionRules::backlog).one_of(backlog_states),
    defaulted("tag", &CollectionRules::tag)}};

// Name and colour have no default that could stand in, because validation refuses both when empty.
// Absent `rules` make a collection hand-picked, the kind that a bulk edit can add games to.
constinit const json::Record Collection::table = {"Collection", lenient, {
    required("id", &Collection::id),
    required("name", &Collection::name),
    required("color", &Collection::color).one_of(collection_colors),
    defaulted("rules", &Collection::rules)}};

// The games travel inside the collection, since a layout carries no game records.
constinit const json::Record PortableCollection::table = {"PortableCollection", strict, {
    required("id", &PortableCollection::id),
    required("name", &PortableCollection::name),
    required("color", &PortableCollection::color).one_of(collection_colors),
    required("rules", &PortableCollection::rules),
    required("games", &PortableCollection::games)}};

// Uses the same word lists as Settings, so apply_portable_layout can copy the texts as they are.
// The struct's own texts start empty, which is not among the allowed words, so they could not
// serve as defaults.
constinit const json::Record Layout::table = {"Layout", strict, {
    required("view", &Layout::view).one_of(library_views),
    required("sort", &Layout::sort).one_of(library_orders),
    required("density", &Layout::density).one_of(densities),
    required("homeShelves", &Layout::home_shelves),
    required("collections", &Layout::collections)}};

constinit const json::Record CollectionHandoff::table = {"CollectionHandoff", strict, {
    required("id", &CollectionHandoff::id),
    required("ownerTag", &CollectionHandoff::owner_tag)}};

// The defaults are those of the struct, so a new player starts offline and with the schedule off.
// The 16 bits of the start and end hold more than a day has minutes; is_valid_display narrows them
// to 0 to 1439.
constinit const json::Record Settings::table = {"Settings", lenient, {
    defaulted("homeShelves", &Settings::home_shelves),
    defaulted("offline", &Settings::offline),
    defaulted("view", &Settings::view).one_of(library_views),
    defaulted("sort", &Settings::sort).one_of(library_orders),
    defaulted("density", &Settings::density).one_of(densities),
    defaulted("pauseDownloadsWhilePlaying", &Settings::pause_downloads_while_playing),
    defaulted("checkUpdatesOnStart", &Settings::check_updates_on_start),
    defaulted("closeToTray", &Settings::close_to_tray),
    defaulted("downloadLimitKib", &Settings::download_limit_kib),
    defaulted("downloadSchedule", &Settings::download_schedule),
    defaulted("downloadStart", &Settings::download_start),
    defaulted("downloadEnd", &Settings::download_end)}};

constinit const json::Record DiscoveryMatch::table = {"DiscoveryMatch", lenient, {
    required("genre", &DiscoveryMatch::genre),
    required("system", &DiscoveryMatch::system)}};

// Serves both the document's shared discovery and the one that an account has of its own.
constinit const json::Record Discovery::table = {"Discovery", lenient, {
    defaulted("includeDevelopment", &Discovery::include_development),
    defaulted("useLibraryInterests", &Discovery::use_library_interests),
    defaulted("matches", &Discovery::matches),
    defaulted("managedOnly", &Discovery::managed_only),
    defaulted("platform", &Discovery::platform),
    defaulted("systems", &Discovery::systems),
    defaulted("genres", &Discovery::genres),
    defaulted("excludedGenres", &Discovery::excluded_genres),
    defaulted("excludedTags", &Discovery::excluded_tags),
    defaulted("tagExcludedProjects", &Discovery::tag_excluded_projects),
    defaulted("queue", &Discovery::queue),
    defaulted("cursor", &Discovery::cursor),
    defaulted("visited", &Discovery::visited),
    defaulted("batch", &Discovery::batch),
    defaulted("startedAt", &Discovery::started_at)}};

// The default version is 1, the one that has_supported_size accepts.
constinit const json::Record PreferencesDocument::table = {"PreferencesDocument", lenient, {
    defaulted("version", &PreferencesDocument::version),
    defaulted("games", &PreferencesDocument::games),
    defaulted("collections", &PreferencesDocument::collections),
    defaulted("activity", &PreferencesDocument::activity),
    defaulted("settings", &PreferencesDocument::settings),
    defaulted("wishlistOrder", &PreferencesDocument::wishlist_order),
    defaulted("discovery", &PreferencesDocument::discovery)}};

// The document's members stand at the top level here, next to `discoveryAccounts`, so no member of
// the document may take that name.
constinit const json::Record StoredPreferences::table = {"StoredPreferences", lenient, {
    beside(&StoredPreferences::document),
    defaulted("discoveryAccounts", &StoredPreferences::discovery_accounts).unless_empty()}};

}
