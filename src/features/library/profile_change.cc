/*
 * Lays down the JSON keys of the requests with which a page changes launch profiles, and of the
 * program that a profile is bound to.
 */
#include "library/profile_change.h"

namespace library {

using json::required, json::strict;

constinit const json::Record ExecutableBinding::table = {"ExecutableBinding", strict, {
    required("executable", &ExecutableBinding::executable),
    required("sha256", &ExecutableBinding::sha256),
    required("assetId", &ExecutableBinding::asset_id)}};

constinit const json::Record SaveProfile::table = {"Change::Save", strict, {
    required("id", &SaveProfile::id),
    required("name", &SaveProfile::name),
    required("arguments", &SaveProfile::arguments),
    required("workingDirectory", &SaveProfile::working_directory)}};

constinit const json::Record SelectProfile::table = {"Change::Select", strict, {required("id", &SelectProfile::id)}};
constinit const json::Record RemoveProfile::table = {"Change::Remove", strict, {required("id", &RemoveProfile::id)}};
// The names follow the order of the variant's alternatives: "select" comes second, as
// `SelectProfile` does. A new kind of change needs its place in both.
constinit const json::Choice ProfileChange::table = {"Change", "action", "", {"save", "select", "remove"}};

}
