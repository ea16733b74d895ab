/*
 * Ties the members of the capture records to their JSON keys, with a table for each struct.
 * Reading and writing go by these tables, so a member without a row does not reach the JSON, and a
 * renamed key no longer matches what was written before. `constinit` has the tables ready before
 * any start-up code could use them.
 */
#include "capture/records.h"

namespace capture {

using json::required;

// Markers are left out when there are none, and a record without that key reads as having none.
// The other keys must be there.
constinit const json::Record Asset::table = {"Asset", json::lenient, {
    required("id", &Asset::id),
    required("file", &Asset::file),
    required("kind", &Asset::kind),
    required("gameId", &Asset::game_id),
    required("title", &Asset::title),
    required("createdAt", &Asset::created_at),
    required("seconds", &Asset::seconds),
    required("audio", &Asset::audio),
    required("owner", &Asset::owner),
    json::defaulted("markers", &Asset::markers).unless_empty()}};

// Whether start lies before end, and both within the film, is not checked here.
constinit const json::Record ClipRange::table = {"ClipRange", json::strict, {
    required("start", &ClipRange::start),
    required("end", &ClipRange::end)}};

// Unlike Asset it has the size in bytes but neither file name nor owner: pages refer to a capture
// by its id.
constinit const json::Record Listing::Item::table = {"Capture", json::strict, {
    required("id", &Item::id),
    required("kind", &Item::kind),
    required("gameId", &Item::game_id),
    required("title", &Item::title),
    required("createdAt", &Item::created_at),
    required("seconds", &Item::seconds),
    required("audio", &Item::audio),
    required("bytes", &Item::bytes),
    required("markers", &Item::markers)}};

constinit const json::Record Listing::table = {"Captures", json::strict, {
    required("items", &Listing::items),
    required("limit", &Listing::limit),
    json::defaulted("olderIn", &Listing::older_in).unless_empty()}};

// Both keys may be missing: an empty object means no audio and 60 seconds.
constinit const json::Record Options::table = {"Options", json::strict, {
    json::defaulted("audio", &Options::audio),
    json::defaulted("replaySeconds", &Options::replay_seconds)}};

constinit const json::Record RecordStatus::table = {"RecordStatus", json::strict, {
    required("armed", &RecordStatus::armed),
    required("audio", &RecordStatus::audio),
    required("audioSupported", &RecordStatus::audio_supported),
    required("installed", &RecordStatus::installed),
    required("installing", &RecordStatus::installing),
    required("message", &RecordStatus::message),
    required("mode", &RecordStatus::mode),
    required("phase", &RecordStatus::phase),
    required("recording", &RecordStatus::recording),
    required("replaySeconds", &RecordStatus::replay_seconds),
    required("screenshotBusy", &RecordStatus::screenshot_busy),
    required("seconds", &RecordStatus::seconds)}};

}
