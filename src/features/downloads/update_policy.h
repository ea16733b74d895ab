#pragma once
#include "downloads/records.h"
#include "library/records.h"
#include <compare>
#include <functional>

// How eagerly a newer release of an installed game is fetched, and which downloads a game's policy holds back.
namespace downloads {

inline constexpr std::string_view policy_reason = "Paused by this game's update policy.",
                                  older_reason = "You have a newer version of this game.";

using FindEntry = std::function<const library::Entry*(std::string_view game)>;

// Why a release's file may not be installed, or a job not run; nothing when it may. `entry` is the game's, if it has
// one.
std::optional<std::string_view> held_version_block(const library::Entry* entry, const catalogue::ReleaseInfo& release,
                                                   std::uint64_t asset_id);
std::optional<std::string_view> policy_block_reason(const library::Entry* entry, const Job& job);
// Pauses the jobs that their games' policies hold back, and queues those again that were paused for it. Whether any
// changed.
bool reconcile_policy_pauses(const FindEntry& find, std::vector<Job>& jobs);

// Whether the release has packages, none of them is the installed one, and it is no older.
bool update_available(const library::Entry& entry, const catalogue::ReleaseInfo& release);
// The file that a policy may install by itself: the only one, and of a higher version.
std::optional<std::uint64_t> policy_update_candidate(const library::Entry& entry, const catalogue::ReleaseInfo& release);

// Of versions such as "v1.10" and "V1.9.2", number by number; nothing when they are not written alike. The pages
// compare in the same way (`library/jobs.ts`).
std::optional<std::strong_ordering> compare_versions(std::string_view one, std::string_view other);

}
