#pragma once
#include "downloads/records.h"
#include "library/records.h"
#include <array>
#include <functional>

// How eagerly a newer release of an installed game is fetched, and which downloads a game's policy holds back.
namespace downloads {

inline constexpr std::string_view policy_reason = "Paused by this game's update policy.";

using FindEntry = std::function<const library::Entry*(std::string_view game)>;

// Why a release's file may not be installed, or a job not run; nothing when it may. `entry` is the game's, if it has
// one.
std::optional<std::string_view> held_version_block(const library::Entry* entry, const catalogue::ReleaseInfo& release,
                                                   std::uint64_t asset_id);
std::optional<std::string_view> policy_block_reason(const library::Entry* entry, const Job& job);
// Pauses the jobs that their games' policies hold back, and queues those again that were paused for it. Whether any
// changed.
bool reconcile_policy_pauses(const FindEntry& find, std::vector<Job>& jobs);

// Whether the release has packages, and none of them is the installed one.
bool update_available(const library::Entry& entry, const catalogue::ReleaseInfo& release);
// The file that a policy may install by itself: the only one, and of a higher version.
std::optional<std::uint64_t> policy_update_candidate(const library::Entry& entry, const catalogue::ReleaseInfo& release);

struct DottedVersion {
    std::string_view prefix;                                  // before the first digit
    std::array<std::uint64_t, 4> numbers{};
};
std::optional<DottedVersion> parse_dotted_version(std::string_view text);

}
