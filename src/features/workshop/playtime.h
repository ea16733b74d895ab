#pragma once
#include "core/core.h"
#include "json/value.h"
#include "launch/launch.h"
#include <set>

// How long the Workshop's game was played with each published pack, in `workshop-playtime-v1.json`. Reviews may tell.
namespace workshop {

// The packs with which a game was started, while it runs.
struct PlaytimeSession : launch::Follower {
    explicit PlaytimeSession(std::set<std::string> publications) : publications(std::move(publications)) {}
    void played(Core& core, std::uint64_t seconds, bool is_last) override;
    std::optional<std::string> failure() const override { return refusal; }

    const std::set<std::string> publications;
    std::uint64_t counted_seconds = 0;                        // that are in the file already
    std::optional<std::string> refusal;                       // why the last ones are not
};

// Asked right before the start, without the library lock. Nothing for other games, and when no pack is in use or a
// change of the packs goes on.
std::shared_ptr<PlaytimeSession> begin_playtime(Store& store, std::string_view game);

// Adds what was played since the last time: every 10 seconds, and at the end. What cannot be written is added later.
Result<> record_playtime(PlaytimeSession& session, const files::Path& data_folder, std::uint64_t seconds,
                         bool has_ended);

Result<std::uint64_t> workshop_review_playtime(Store& store, std::string publication_id);       // whole minutes

// Whether a review that the player sends claims no more than that.
Result<> check_review_playtime(const files::Path& data_folder, const json::Value& feedback);

}
