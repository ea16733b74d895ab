#pragma once
#include "catalogue/records.h"
#include <filesystem>
#include <map>

// The download queue: `downloads-v1.json`.
namespace downloads {

enum class Status : std::uint8_t {
    queued, scheduled,                                        // waiting for the worker
    downloading, verifying, extracting, activating,           // in its hands
    paused, complete, cancelled, failed
};
// Who asked: the player, or the game's update policy.
enum class Origin : std::uint8_t { manual, on_launch, automatic };

// Why a download does not go on, or what else is to come does not.
enum class Wait : std::uint8_t {
    play, offline, hours,                                     // a game is played; the player's settings
    hold, older, policy,                                      // the game's update policy; it would replace a newer version
    retry                                                     // the server is asked again in a while
};
std::string_view sentence_of(Wait wait);                      // to a player who has to do something about it

struct RetryState {
    std::uint8_t attempts = 0;
    std::uint64_t next_at = 0;                                // Unix ms; 0: no wait
    static const json::Record table;
};

struct Job {
    std::string id;                                           // "download-…"
    std::string game_id;
    std::string title;
    catalogue::ReleaseInfo release;
    catalogue::ReleaseAsset asset;                            // the file of the release that is installed
    Status status = Status::queued;
    std::uint64_t downloaded = 0;                             // bytes on disk, of the package and its companion
    std::uint64_t reused = 0;                                 // bytes that did not have to be fetched
    std::uint64_t total = 0;
    std::uint64_t speed = 0;                                  // bytes a second
    std::uint64_t progress = 0;                               // percent, while extracting and activating
    std::string error;                                        // the last failure, or why it waits
    std::optional<Wait> wait;                                 // the same for whoever acts on it
    std::uint64_t created_at = 0;
    Origin origin = Origin::manual;
    RetryState retry;
    std::optional<std::filesystem::path> adoption_source;     // a folder with the game, to be taken over
    static const json::Record table;
};

constexpr bool is_finished(Status status) { return status == Status::complete || status == Status::cancelled; }
constexpr bool is_active(Status status) { return !is_finished(status) && status != Status::failed; }
constexpr bool is_waiting(Status status) { return status == Status::queued || status == Status::scheduled; }
constexpr bool goes_on(Status status) { return is_active(status) && status != Status::paused; }      // by itself
constexpr bool is_running(Status status) { return goes_on(status) && !is_waiting(status); }

// Whether its game's update policy keeps it back. It goes on by itself when that changes.
constexpr bool is_held(const Job& job) {
    return job.status == Status::paused &&
           (job.wait == Wait::hold || job.wait == Wait::older || job.wait == Wait::policy);
}

// How an install request from the player's account ended.
struct RemoteOutcome {
    std::uint64_t created_at = 0;
    bool installed = false;
    static const json::Record table;
};

struct Document {
    std::uint32_t version = 1;
    std::vector<Job> jobs;                                    // earlier ones first
    std::map<Uuid, std::uint64_t> remote_receipts;            // requests that were taken, and when
    std::map<Uuid, RemoteOutcome> remote_outcomes;
    static const json::Record table;
};

// This computer on the website, where the player can ask it for installs: `remote-install-v1.json`.
struct RemoteOffer {
    Uuid authorization_id;                                    // of the remembered sign-in that it was made for
    std::string label;                                        // the computer's name
    std::int64_t until = 0;                                   // Unix ms; every look at the website makes it later
    bool operator==(const RemoteOffer&) const = default;
    static const json::Record table;
};

// What the player does with one download, and with all.
enum class Action : std::uint8_t { pause, resume, cancel };
enum class ActionForAll : std::uint8_t { pause, resume, recover };               // recover: those that he picked

// How a page names a job and the state in which the player saw it.
struct RecoveryPick {
    std::string id, status;
    std::uint64_t downloaded = 0, created_at = 0;
    static const json::Record table;
};

}

template <>
inline constexpr json::Spelling json::names<downloads::Status>[] = {
    "queued",     "scheduled", "downloading", "verifying", "extracting",
    "activating", "paused",    "complete",    "cancelled", "failed"};
template <> inline constexpr json::Spelling json::names<downloads::Wait>[] = {
    "play", "offline", "hours", "hold", "older", "policy", "retry"};
template <> inline constexpr json::Spelling json::names<downloads::Action>[] = {"pause", "resume", "cancel"};
template <> inline constexpr json::Spelling json::names<downloads::ActionForAll>[] = {
    "pause_all", "resume_all", "recover_selected"};
template <> inline constexpr json::Spelling json::names<downloads::Origin>[] = {"manual", "on-launch", "automatic"};
