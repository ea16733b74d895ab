/*
 * Ties the members of the sample records to their JSON keys. A record's table names each key and
 * says whether it is required or has a default; a choice's table names its tag and its
 * alternatives. Tables build on each other through the member types: a Journal holds Requests, and
 * each of those holds a RequestState.
 */
#include "support/sample_records.h"

namespace samples {

using json::Choice, json::Record, json::required, json::defaulted, json::lenient, json::strict;

// A missing key keeps the value from the struct, so an empty object gives the three home shelves,
// offline true and a downloadEnd of 360.
constinit const Record Settings::table = {"Settings", lenient, {
    defaulted("homeShelves", &Settings::home_shelves),
    defaulted("offline", &Settings::offline),
    defaulted("view", &Settings::view),
    defaulted("downloadLimitKib", &Settings::download_limit_kib),
    defaulted("downloadEnd", &Settings::download_end)}};

constinit const Record PlaySession::table = {"PlaySession", lenient, {
    defaulted("startedAt", &PlaySession::started_at),
    defaulted("exitCode", &PlaySession::exit_code),
    defaulted("playSessionId", &PlaySession::play_session_id).unless_empty()}};

// Both keys are required here, while Job has a default for the whole of it: a job may leave out
// "retry", but one that has it must give both.
constinit const Record RetryState::table = {"RetryState", lenient, {
    required("attempts", &RetryState::attempts),
    required("nextAt", &RetryState::next_at)}};

constinit const Record Job::table = {"Job", lenient, {
    required("id", &Job::id),
    defaulted("reused", &Job::reused).unless_empty(),
    defaulted("retry", &Job::retry),
    defaulted("adoptionSource", &Job::adoption_source).unless_empty()}};

constinit const Record Outcome::table = {"RemoteOutcome", lenient, {
    required("created_at", &Outcome::created_at),
    required("installed", &Outcome::installed)}};

// Two spellings meet in these records: the keys here and in Outcome use underscores, those of Job
// capitals. They are matched as written, so neither can be brought in line without changing the
// JSON.
constinit const Record Downloads::table = {"Document", lenient, {
    required("version", &Downloads::version),
    required("jobs", &Downloads::jobs),
    defaulted("remote_receipts", &Downloads::remote_receipts).unless_empty(),
    defaulted("remote_outcomes", &Downloads::remote_outcomes).unless_empty()}};

constinit const Record RecoveryPick::table = {"RecoveryPick", strict, {
    required("id", &RecoveryPick::id),
    required("status", &RecoveryPick::status),
    required("downloaded", &RecoveryPick::downloaded),
    required("createdAt", &RecoveryPick::created_at)}};

constinit const Record Pin::table = {"Pin", lenient, {
    required("releaseId", &Pin::release_id),
    required("name", &Pin::name),
    defaulted("executable", &Pin::executable)}};

// The enumerations are spelled in json::names, not here: Cpu::ssse3 is "ssse3-sse4.1", and
// "zararadu" is accepted as another name of a profile.
constinit const Record Recipe::table = {"Recipe", lenient, {
    required("cpuRequirement", &Recipe::cpu_requirement),
    required("managedProfile", &Recipe::managed_profile),
    required("format", &Recipe::format),
    required("pins", &Recipe::pins),
    defaulted("historicalDependencies", &Recipe::historical)}};

// The key "recipe" has to be there although the member may hold nothing.
constinit const Record Support::table = {"Support", lenient, {
    required("mode", &Support::mode),
    required("recipe", &Support::recipe)}};

constinit const Record DraftTarget::table = {"DraftTarget", lenient, {
    required("spaceId", &DraftTarget::space_id),
    required("listingId", &DraftTarget::listing_id)}};

constinit const Record Pending::table = {"RecordState::Pending", lenient, {
    required("data", &Pending::data),
    required("local_draft", &Pending::local_draft).unless_empty()}};

constinit const Record Receipt::table = {"Receipt", lenient, {
    required("state", &Receipt::state),
    required("draftNumber", &Receipt::draft_number)}};

constinit const Record Confirmed::table = {"RecordState::Confirmed", lenient, {required("receipt", &Confirmed::receipt)}};
// The names stand in the order of the variant's alternatives, Pending and then Confirmed; swapping
// one list alone would read each as the other.
constinit const Choice RequestState::table = {"RecordState", "status", "", {"pending", "confirmed"}};

// The state has no key of its own. Its "status" and the keys of its alternative stand next to
// requestKey and createdAt, so their names must not clash with these.
constinit const Record Request::table = {"Record", lenient, {
    required("requestKey", &Request::request_key),
    required("createdAt", &Request::created_at),
    json::beside(&Request::state)}};

constinit const Record Journal::table = {"Journal", lenient, {
    required("requests", &Journal::requests),
    required("drafts", &Journal::drafts)}};
// Without a tag, only the shape tells the alternatives apart: an object is a Journal, an array is
// a plain list of Requests.
constinit const Choice StoredJournal::table = {"StoredJournal", "", "", {}};

constinit const Record Save::table = {"Change::Save", strict, {
    required("id", &Save::id),
    required("name", &Save::name),
    required("arguments", &Save::arguments),
    required("workingDirectory", &Save::working_directory)}};
constinit const Record Select::table = {"Change::Select", strict, {required("id", &Select::id)}};
constinit const Record Remove::table = {"Change::Remove", strict, {required("id", &Remove::id)}};
constinit const Choice Change::table = {"Change", "action", "", {"save", "select", "remove"}};

constinit const Record Game::table = {"Game", lenient, {required("", &Game::id)}, true};
constinit const Record Discussion::table = {"DiscussionTarget", strict, {
    required("threadId", &Discussion::thread_id),
    required("postId", &Discussion::post_id)}};
constinit const Record Search::table = {"Search", lenient, {required("", &Search::parameters)}, true};
// "section" belongs to the second alternative, Artwork, which is an enumeration: {"screen":
// "section", "value": "hero"}.
constinit const Choice LibraryTarget::table = {
    "LibraryTarget", "screen", "value", {"game", "section", "discussion", "marketplace-search"}};

// The keys of "art" are the spellings of Artwork, such as "card", and "two" holds exactly two
// Pins.
constinit const Record Covers::table = {"Covers", lenient, {
    defaulted("art", &Covers::art),
    defaulted("tags", &Covers::tags),
    defaulted("games", &Covers::games),
    defaulted("two", &Covers::two)}};

}
