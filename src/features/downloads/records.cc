/*
 * Ties the records of the download queue to the JSON keys they are written and read under, and
 * turns a `Wait` into the sentence a player sees. Each table pairs a key with a pointer to a
 * member, so renaming a member leaves saved files as they are, while changing a quoted key changes
 * their format. The tables are `constinit`: they are ready before any code runs, whatever order
 * the program's other static objects start in.
 */
#include "downloads/records.h"
#include "library/records.h"

namespace downloads {

using json::defaulted, json::lenient, json::required;

constinit const json::Record RetryState::table = {"RetryState", lenient, {
    required("attempts", &RetryState::attempts),
    required("nextAt", &RetryState::next_at)}};

constinit const json::Record Job::table = {"Job", lenient, {
    required("id", &Job::id),
    required("gameId", &Job::game_id),
    required("title", &Job::title),
    required("release", &Job::release),
    required("asset", &Job::asset),
    required("status", &Job::status),
    required("downloaded", &Job::downloaded),
    defaulted("reused", &Job::reused).unless_empty(),
    required("total", &Job::total),
    required("speed", &Job::speed),
    required("progress", &Job::progress),
    required("error", &Job::error),
    defaulted("wait", &Job::wait).unless_empty(),
    required("createdAt", &Job::created_at),
    defaulted("origin", &Job::origin),
    defaulted("retry", &Job::retry),
    defaulted("adoptionSource", &Job::adoption_source).unless_empty()}};

constinit const json::Record RemoteOutcome::table = {"RemoteOutcome", lenient, {
    required("created_at", &RemoteOutcome::created_at),
    required("installed", &RemoteOutcome::installed)}};

constinit const json::Record Document::table = {"Document", lenient, {
    required("version", &Document::version),
    required("jobs", &Document::jobs),
    defaulted("remote_receipts", &Document::remote_receipts).unless_empty(),
    defaulted("remote_outcomes", &Document::remote_outcomes).unless_empty()}};

constinit const json::Record RemoteOffer::table = {"Preference", lenient, {
    required("authorization_id", &RemoteOffer::authorization_id),
    required("label", &RemoteOffer::label),
    required("until", &RemoteOffer::until)}};

// The one table here that is `strict`. `status` is plain text in this record, so reading it does
// not check it against the names of `Status`.
constinit const json::Record RecoveryPick::table = {"RecoveryPick", json::strict, {
    required("id", &RecoveryPick::id),
    required("status", &RecoveryPick::status),
    required("downloaded", &RecoveryPick::downloaded),
    required("createdAt", &RecoveryPick::created_at)}};

// The switch has no default, so that a compiler can warn when a new `Wait` has no sentence.
// `retry` leaves the switch on purpose: its sentence is also the answer for a value outside the
// enum.
std::string_view sentence_of(Wait wait) {
    switch (wait) {
        case Wait::play: return "Paused while a tracked game is running.";
        case Wait::offline: return "Paused in offline mode.";
        case Wait::hours:
            return "Waiting for your local download window. Keep the app open to continue automatically.";
        case Wait::hold: return library::hold_reason;
        case Wait::older: return "You have a newer version of this game.";
        case Wait::policy: return "Paused by this game's update policy.";
        case Wait::retry: break;
    }
    return "Waiting to retry the connection. Downloaded data is kept.";
}

}
