/*
 * Ties the JSON names of a mod's fields to the members of Mod, for the lists of reviewed mods.
 */
#include "mods/records.h"

namespace mods {

constinit const json::Record Mod::table = {"Mod", json::lenient, {
    json::required("id", &Mod::id),
    json::required("gameId", &Mod::game_id),
    json::required("version", &Mod::version),
    json::required("managed", &Mod::managed),
    json::required("managedNative", &Mod::managed_native),
    json::required("minimumClientVersion", &Mod::minimum_client_version)}};

}
