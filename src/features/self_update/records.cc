/*
 * Ties the members of three structs to their JSON keys, with one constant table for each struct. A
 * key and its member stand together in one entry, so renaming a key here changes what is kept on
 * disk or told. The tables are `constinit`, so they are ready before any code that runs at
 * start-up.
 */
#include "self_update/records.h"

namespace self_update {

using json::required;

constinit const json::Record Status::table = {"UpdateStatus", json::strict, {
    required("channel", &Status::channel),
    required("currentVersion", &Status::current_version),
    required("status", &Status::status),
    required("automatic", &Status::automatic),
    required("version", &Status::version),
    required("notes", &Status::notes),
    required("downloaded", &Status::downloaded),
    required("total", &Status::total),
    required("checkedAt", &Status::checked_at),
    required("error", &Status::error),
    required("errorCode", &Status::error_code).unless_empty(),
    required("restartBlocked", &Status::restart_blocked),
    required("offline", &Status::offline)}};

constinit const json::Record Options::table = {"Options", json::lenient, {
    required("automatic", &Options::automatic)}};

constinit const json::Record Staged::table = {"Staged", json::lenient, {
    required("manifest", &Staged::manifest),
    required("sha256", &Staged::sha256),
    required("size", &Staged::size)}};

}
