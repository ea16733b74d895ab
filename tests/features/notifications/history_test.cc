/*
 * Checks the stored history of notices: what counts as news, how much is kept, which files are
 * refused and what the player can do with a notice. Candidates are merged into a loaded state,
 * which keeps the notices to show apart from the ids it has seen. The very first merge only
 * records ids and shows nothing, so most cases need one merge before the one they test. Changes
 * are saved to a file in a temporary folder, and loading again shows what was really written.
 */
#include "base/clock.h"
#include "base/digest.h"
#include "json/read.h"
#include "notifications/history.h"
#include "support/folder.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace notifications;

namespace {

// The name serves as the title and, as a digest, as the id, so a case can find a notice again by
// hashing the name.
Candidate event(std::string_view name, std::uint64_t when = 1000, bool concerns_player = true) {
    return {{sha256_hex(name), "downloads", "zelda64", std::string(name), "", when, 0}, concerns_player};
}

std::vector<std::string> titles(const State& state) {
    std::vector<std::string> titles;
    for (auto& notice : state.stored->items) titles.push_back(notice.title);
    return titles;
}

using Texts = std::vector<std::string>;

}

TEST_CASE("what there was at the first start is no news; what comes later is told once") {
    TemporaryFolder folder;
    auto state = load_notification_history(folder.path);
    // The first merge marks old as seen without showing it, which is why it is missing from the
    // titles below as well.
    CHECK(merge_notification_candidates(*state, {event("old")}));
    CHECK(titles(*state).empty());
    CHECK(merge_notification_candidates(
        *state, {event("old"), event("a"), event("b", 2000), event("of no concern", 3000, false)}));
    // The newest comes first, and the event that does not concern the player is not shown.
    CHECK(titles(*state) == Texts{"b", "a"});
    CHECK(apply_notification_action(*state, Action::dismiss, sha256_hex("b"), {}));

    // Loaded afresh, so the checks that follow depend on what was saved and not on what was in
    // memory.
    state = load_notification_history(folder.path);
    const auto before = std::filesystem::last_write_time(folder / "notifications-v1.json");
    // A dismissed notice does not come back. Neither does the event that once did not concern the
    // player, although it does now: its id was recorded all the same.
    CHECK(merge_notification_candidates(*state, {event("b", 2000), event("of no concern")}));
    CHECK(titles(*state) == Texts{"a"});
    // Nothing was new, so the file was not even written again.
    CHECK(std::filesystem::last_write_time(folder / "notifications-v1.json") == before);
}

TEST_CASE("the history keeps the newest notices, and remembers what still happens") {
    TemporaryFolder folder;
    auto state = load_notification_history(folder.path);
    std::vector<Candidate> first, later;
    for (int i = 0; i < 3999; ++i) first.push_back(event(fmt::format("first {}", i)));
    for (int i = 0; i < 199; ++i) later.push_back(event(fmt::format("later {}", i), 1000 + i));
    CHECK(merge_notification_candidates(*state, first));
    // The oldest event is offered once more, so it still happens and has to be remembered.
    later.push_back(first[0]);
    CHECK(merge_notification_candidates(*state, later));
    // 3999 and 199 ids make 4198, so 198 have to go. The first one stays because it was offered
    // again, and first 1 to first 198 are forgotten, which puts first 199 in second place.
    CHECK(state->stored->seen.size() == 4000);
    CHECK(state->stored->seen[0] == first[0].notice.id);
    CHECK(state->stored->seen[1] == first[199].notice.id);

    // The 199 later notices and these three make 202, and the two oldest go: the one from time 1
    // and later 0 from time 1000. That leaves later 1 at the end.
    later.insert(later.end(), {event("new", 9000), event("newer", 9001), event("older than all", 1)});
    CHECK(merge_notification_candidates(*state, later));
    CHECK(state->stored->items.size() == 200);
    CHECK(state->stored->items.front().title == "newer");
    CHECK(state->stored->items.back().title == "later 1");
}

TEST_CASE("a history that cannot be used is kept as it is, and says why nothing changes") {
    // The digest is in capitals, and the history is still accepted with it.
    const std::string notice = fmt::format(
        R"({{"id":"{}","category":"updates","gameId":"a","title":"","message":"","createdAt":1,"readAt":0}})",
        std::string(64, 'A'));
    const auto with = [&](std::string_view members) { return fmt::format(R"({{"initialized":true,{}}})", members); };
    const std::string unreadable = "Local data could not be read. Keep a copy before repairing it.",
                      invalid = "Notification history is invalid. Keep a copy before repairing it.";
    // Each content comes with its refusal, which is empty if the file opens. Unknown members are
    // let through at the top but not among the categories, which have to be complete. With the
    // braces the last two contents have 4194305 and 4194304 bytes: 4 MiB is the most that is read.
    const std::pair<std::string, std::string> files[] = {
        {with(fmt::format(R"("items":[{}],"later":1)", notice)), ""},
        {with(fmt::format(R"("items":[{0},{0}])", notice)), invalid},
        {with(R"("items":[{"id":"a"}])"), unreadable},
        {with(R"("enabled":{"downloads":true,"updates":true})"), invalid},
        {with(R"("enabled":{"downloads":true,"updates":true,"achievements":true,"more":true})"), invalid},
        {with(R"("seen":["a"])"), invalid},
        {with(R"("version":2)"), invalid},
        {"{" + std::string(4'194'303, ' ') + "}", "The local data file exceeds its size limit."},
        {"{" + std::string(4'194'302, ' ') + "}", ""},
    };
    for (auto& [content, refusal] : files) {
        CAPTURE(content.substr(0, 200));
        TemporaryFolder folder;
        const auto file = folder / "notifications-v1.json";
        write_text(file, content);
        auto state = load_notification_history(folder.path);
        if (refusal.empty()) {
            CHECK_FALSE(state->failure);
            continue;
        }
        const std::string failure =
            "Notification history could not be opened. The original file was kept. " + refusal;
        // The failure stays in the state. Merging still counts as a success, while an action gives
        // the failure back as its refusal, and neither touches the file.
        CHECK(state->failure == failure);
        CHECK(merge_notification_candidates(*state, {event("new")}));
        CHECK(apply_notification_action(*state, Action::read_all, "", {}).error().text == failure);
        CHECK(text_in(file) == content);
    }
}

TEST_CASE("the player reads notices, puts them away and chooses which ones are told at once") {
    Profile profile;
    const std::string a = sha256_hex("a"), gone = "! Notification is no longer in history.";
    const auto act = [&](std::string_view action, std::string_view id, std::string_view more = "") {
        // A command answers "null" when it has nothing to tell, and "! " with the reason when it
        // is refused.
        return profile("notification_action", fmt::format(R"({{"action":"{}","id":"{}"{}}})", action, id, more));
    };
    State& state = *(*profile.store.lock())->notifications;
    // An empty merge uses up the first start, so that the two events of the next one are news. The
    // newer a is then at 0 and b at 1.
    CHECK(merge_notification_candidates(state, {}));
    CHECK(merge_notification_candidates(state, {event("a", 2000), event("b")}));
    const auto read_at = [&](std::size_t which) { return state.stored->items[which].read_at; };

    CHECK(act("read", a) == "null");
    const auto before = read_at(0);
    CHECK(before > 0);
    {
        // With the clock five seconds ahead, a time that is set anew can be told from one that was
        // kept. Reading all leaves the time of notices already read, while reading a single one
        // sets it again.
        ClocksAhead later(std::chrono::seconds(5));
        CHECK(act("read-all", "") == "null");
        CHECK(read_at(0) == before);
        CHECK(read_at(1) > before);
        CHECK(act("read", a) == "null");
        CHECK(read_at(0) > before);
    }
    CHECK(act("unread", a) == "null");
    CHECK(read_at(0) == 0);
    CHECK(act("dismiss", a) == "null");
    for (auto action : {"dismiss", "read", "unread"}) CHECK(act(action, a) == gone);
    CHECK(act("READ", a) == "! Unknown notification action.");

    // The missing choice is told first, although the category is wrong too.
    CHECK(act("category", "Downloads") == "! Choose whether to enable the category.");
    CHECK(act("category", "Downloads", R"(,"enabled":false)") == "! Choose a notification category.");
    CHECK(act("category", "downloads", R"(,"enabled":false)") == "null");
    // Messages are switched by the same action but are not among the enabled categories: the
    // snapshot has them as messageAlerts.
    CHECK(act("category", "messages", R"(,"enabled":true)") == "null");
    const auto notices = *json::read<json::Value>(profile("snapshot"))->find("notifications");
    CHECK(*notices.find("enabled")->find<bool>("downloads") == false);
    CHECK(*notices.find("enabled")->find<bool>("updates") == true);
    CHECK(*notices.find<bool>("messageAlerts") == true);
}
