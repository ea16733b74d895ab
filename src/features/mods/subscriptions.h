#pragma once
#include "base/guarded.h"
#include "files/files.h"
#include "json/table.h"
#include <map>

// The reviewed mods that the player keeps installed, in `source-mods-v1.json`. Who changes the file keeps all others
// from it by a lock of his own.
namespace mods {

enum class Status : std::uint8_t {
    queued, installed, needs_attention, restored, unsubscribed, unsubscribed_local_copy_kept,
    unsubscribed_game_absent_files_kept
};

struct Subscription {
    bool subscribed = false;
    std::optional<std::string> version;                       // that was installed last
    Status status = Status::queued;
    std::uint64_t checked_at = 0;                             // Unix ms; when the last run ended
    std::optional<std::string> error;                         // why it failed, for the player
    static const json::Record table;
};

struct Registry {
    std::map<std::string, Subscription, std::less<>> entries; // by the mod's id; none is ever taken out
    static const json::Record table;
};

Result<Registry> load_subscription_registry(const files::Path& data_folder);
Result<> save_subscription_registry(const files::Path& data_folder, const Registry& registry);

// The same for the running launcher, which does not forget what a full disk refuses to take: else it would fetch a mod
// that failed again and again.
class Subscriptions {
public:
    Result<Registry> load(const files::Path& data_folder) const;
    Result<> save(const files::Path& data_folder, const Registry& registry);
    // For what has happened already: also when it cannot be written it counts, until the next save.
    Result<> record(const files::Path& data_folder, const Registry& registry);

private:
    mutable Guarded<std::optional<Registry>> unwritten{Rank::leaf, "The mod subscription registry is busy."};
};

}

template <> inline constexpr json::Spelling json::names<mods::Status>[] = {
    "queued", "installed", "needs-attention", "restored", "unsubscribed", "unsubscribed-local-copy-kept",
    "unsubscribed-game-absent-files-kept"};
