#pragma once
#include "workshop/subscriptions.h"

// Installed versions with which the player stays, in `workshop-version-holds-v1.json`. A hold counts only while its
// version is the installed one.
namespace workshop {

Result<VersionHolds> read_version_holds(const Path& data_folder);
bool is_version_held(const VersionHolds& holds, std::string_view listing_id, const Subscription& subscription);

// Holds that publication of the listing; without one, nothing is held.
Result<> write_version_hold(LockedSubscriptions& state, std::string_view listing_id,
                            std::optional<std::string> publication_id);
// For the player, who sees `installed`.
Result<> set_version_hold(LockedSubscriptions& state, std::string_view listing_id, const std::string& installed,
                          bool held);
// An earlier version, which the listing was pinned to, has been installed: the player stays with it.
Result<> complete_pinned_install(LockedSubscriptions& state, std::string_view listing_id,
                                 const mod_folder::Pack& installed);

// Asked before another publication is installed.
Result<> ensure_version_not_held(const LockedSubscriptions& state, std::string_view listing_id,
                                 std::string_view publication_id);

}
