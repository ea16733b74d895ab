#pragma once
#include "downloads/records.h"
#include "library/records.h"
#include <compare>

// How eagerly a newer release of an installed game is fetched, and which downloads a game's policy holds back.
namespace downloads {

// Why a release's file may not be installed, or a job not run; nothing when it may. `entry` is the game's, if it has
// one.
std::optional<Wait> why_held(const library::Entry* entry, const catalogue::ReleaseInfo& release,
                             std::uint64_t asset_id);
std::optional<Wait> why_held(const library::Entry* entry, const Job& job);

// Whether the release has packages, none of them is the installed one, and it is no older.
bool update_available(const library::Entry& entry, const catalogue::ReleaseInfo& release);
// The file that a policy may install by itself: the only one, and of a higher version.
std::optional<std::uint64_t> policy_update_candidate(const library::Entry& entry, const catalogue::ReleaseInfo& release);

// Of versions such as "v1.10" and "V1.9.2", number by number; nothing when they are not written alike. The pages
// compare in the same way (`library/jobs.ts`).
std::optional<std::strong_ordering> compare_versions(std::string_view one, std::string_view other);

}
