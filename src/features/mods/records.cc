#include "mods/records.h"
#include "base/digest.h"
#include "base/uuid.h"
#include <algorithm>

namespace mods {

constinit const json::Record Mod::table = {"Mod", json::lenient, {
    json::required("id", &Mod::id),
    json::required("gameId", &Mod::game_id),
    json::required("version", &Mod::version),
    json::required("managed", &Mod::managed),
    json::required("managedNative", &Mod::managed_native),
    json::required("minimumClientVersion", &Mod::minimum_client_version)}};

std::string uuid_of(std::string_view text) {
    Uuid uuid;
    std::ranges::copy_n(sha256(text).begin(), uuid.bytes.size(), uuid.bytes.begin());
    return uuid.text();
}

}
