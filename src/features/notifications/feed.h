#pragma once
#include "achievements/journal.h"
#include "catalogue/achievements.h"
#include "catalogue/releases.h"
#include "library/records.h"
#include "notifications/records.h"
#include "preferences/records.h"

struct Core;

namespace notifications {

// A download that is over.
struct Ending {
    std::string job, game, title;
    std::string tag;                                          // of the release that was installed
    std::optional<std::string> error;                         // none: it is installed
    bool operator==(const Ending&) const = default;
};

// Everything that notices tell of, as it stands at one moment. What is equal gives the same notices.
struct Events {
    std::vector<Ending> endings;
    std::shared_ptr<const catalogue::Releases> releases;
    std::shared_ptr<const achievements::Journal> journal;
    bool operator==(const Events&) const = default;
};
Events events_of(const Core& core);

struct Candidate {
    Notice notice;
    bool concerns_player = true;                              // otherwise it only counts as told
};

// A candidate for each event, whether or not it was told before. They hold to the history's rules, whatever stands in
// the texts and times that they are made of.
std::vector<Candidate> build_notification_feed(
    const Events& events, const library::Document& library, const preferences::PreferencesDocument& preferences,
    const catalogue::AchievementRegistry& registry = catalogue::achievement_registry());

}
