/*
 * Tells the JSON code which keys the receipt and its parts have and which member each one fills.
 * The records nest: a receipt holds releases and a pending change, and both of those hold stamps.
 * Receipts already on disk use these keys, so a renamed one no longer matches them.
 */
#include "mod_folder/native_receipt.h"

namespace mod_folder {

// constinit has the tables ready before any code runs at start-up.
constinit const json::Record Stamp::table = {"Stamp", json::strict, {
    json::required("bytes", &Stamp::bytes),
    json::required("sha256", &Stamp::sha256)}};

constinit const json::Record Generation::table = {"Generation", json::strict, {
    json::required("key", &Generation::key),
    json::required("version", &Generation::version),
    json::required("files", &Generation::files)}};

constinit const json::Record NativeChange::table = {"Change", json::strict, {
    json::required("id", &NativeChange::id),
    json::required("phase", &NativeChange::phase),
    json::required("next", &NativeChange::next),
    json::required("retiring", &NativeChange::retiring)}};

constinit const json::Record NativeReceipt::table = {"Receipt", json::strict, {
    json::required("current", &NativeReceipt::current),
    json::required("previous", &NativeReceipt::previous),
    json::required("rollback_available", &NativeReceipt::rollback_available),
    json::required("pending", &NativeReceipt::pending)}};

}
