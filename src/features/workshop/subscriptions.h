#pragma once
#include "files/files.h"
#include "mod_folder/records.h"
#include <map>
#include <vector>

// The packs that the player follows, in `workshop-subscriptions-v1.json`. They belong to the game: the mods folder that
// each of them names is where it last looked for them.
namespace workshop {

using files::Path;

enum class Status : std::uint8_t {
    pending, installed, publication_held, compatibility_held, game_busy, location_changed, downloads_paused, retry,
    removing, removal_held
};

// In `workshop-subscriptions-v1.json`, by the listing's id.
struct Subscription {
    std::filesystem::path mods;                               // where the game last looked for it
    std::string title;
    std::optional<mod_folder::Pack> current;
    std::optional<std::string> pending_publication_id;        // a collection wants this version, which is not there yet
    bool removing = false;
    Status status = Status::pending;
    std::optional<std::string> conflict;                      // what holds it, for the player
    std::uint64_t next_check_at = 0;                          // Unix ms
    static const json::Record table;
};

struct Folders {
    Path data;                                                // the launcher's
    std::optional<Path> mods = {};                            // the game's present one; none while it is not installed
};

using Subscriptions = std::map<std::string, Subscription, std::less<>>;       // by listing id
using VersionHolds = std::map<std::string, std::string, std::less<>>;         // listing id to the held publication's

// Says that the file is to be kept: nothing is ever written over one that cannot be read.
inline constexpr char invalid_subscriptions[] =
    "The local Workshop subscriptions file is invalid. Keep it before repairing the profile.";

inline constexpr char subscriptions_busy[] = "subscriptions_busy";              // the refusal's code

// Whether the file is there. Links and all else that is no plain file are refused.
Result<bool> find_state_file(const Path& path);
Result<Subscriptions> read_subscriptions(const Path& data_folder);

// While it lives, nobody else changes subscriptions or version holds, in any process; who tries is refused at once.
// Each change is in its file when the function that makes it returns. After a refusal it is not to be used any more.
struct LockedSubscriptions {
    Path data_folder;
    files::File lock;
    Subscriptions subscriptions;
    VersionHolds holds;                                       // changed by `version_holds.h`
    Subscription* find(std::string_view listing_id);
};
// Where the game plays from another folder by now, its packs have gone along. What is not there as it was comes anew, a
// held version too.
Result<LockedSubscriptions> open_subscriptions(const Folders& folders);
// Nothing, and no lock file, when the player never followed a pack.
Result<std::optional<LockedSubscriptions>> open_existing_subscriptions(const Folders& folders);
Result<> save_subscriptions(const LockedSubscriptions& state);
bool is_installed(const Subscription& subscription, std::string_view publication_id);

// As they are now, whoever changes them meanwhile.
Result<Subscriptions> look_at_subscriptions(const Folders& folders);

// What pages show of one.
struct SubscriptionView {
    std::string listing_id, title;
    std::optional<mod_folder::Pack> current;
    std::optional<std::string> pending_publication_id;
    bool removing = false;
    Status status = Status::pending;
    std::optional<std::string> conflict;
    std::uint64_t next_check_at = 0;
    bool version_held = false;
    std::optional<std::uint64_t> arrived_bytes = {};          // of a version that is not complete yet
    bool changing = false;                                    // somebody is at it
    static const json::Record table;
};
Result<std::vector<SubscriptionView>> list_subscriptions(const Folders& folders);

// Whether the recorded folder is still there. Refused when another one took its place.
Result<bool> check_mods_folder(const Path& mods);

// ---- what happens to a subscription

// The pin is a version that is wanted whatever the service offers, until it is installed. One without it loses its own.
Result<> follow_listing(LockedSubscriptions& state, const std::string& listing_id, const Path& mods,
                        std::string_view title, std::optional<std::string> pin = {});
// Before a download: what the launcher's end breaks off is due at the next start.
Result<> expect_install(LockedSubscriptions& state, std::string_view listing_id);
// How the last work on it ended, and with that, when it is due again.
Result<> record_check(LockedSubscriptions& state, std::string_view listing_id, Status status,
                      std::optional<mod_folder::Pack> installed = {}, std::optional<std::string> message = {});

struct DueSubscription { std::string listing_id; Subscription subscription; };
// The one that has waited longest. Removals go first, and go on while updates may not.
std::optional<DueSubscription> next_due_subscription(const LockedSubscriptions& state, bool updates_allowed);

Result<> begin_removal(LockedSubscriptions& state, std::string_view listing_id);
// Of a pack that came back after the player had left it. Nobody has followed it since.
Result<> begin_held_removal(LockedSubscriptions& state, const std::string& listing_id, const Path& mods,
                            std::string message);
Result<> hold_removal(LockedSubscriptions& state, std::string_view listing_id, std::string message);
Result<> cancel_held_removal(LockedSubscriptions& state, std::string_view listing_id);
Result<> forget_subscription(LockedSubscriptions& state, std::string_view listing_id);        // its pack is gone

// The player stays with the installed version instead of the pinned one.
Result<> clear_paused_install(LockedSubscriptions& state, std::string_view listing_id, std::string_view installed,
                              std::string_view pinned);

// Whether that publication is installed there, and nothing but `pin` is wanted instead.
Result<> ensure_installed_unchanged(const LockedSubscriptions& state, std::string_view listing_id, const Path& mods,
                                    std::string_view installed, std::string_view pin);
// Also one that a file of the player's kept out.
Result<> ensure_repairable(const LockedSubscriptions& state, std::string_view listing_id, const Path& mods);

}

template <> inline constexpr json::Spelling json::names<workshop::Status>[] = {
    "pending", "installed", "publicationHeld", "compatibilityHeld", "gameBusy", "locationChanged", "downloadsPaused",
    "retry", "removing", "removalHeld"};
