/*
 * Makes the community that the local service begins with and keeps its meetings in the future. The
 * tables pair JSON names with members, and the embedded beginning.json is read through them.
 * World::beginning() then turns minutes before the beginning into Unix milliseconds, down through
 * posts and nested items. meet_again() reckons with these absolute times, so it can only follow.
 */
#include "support/world.h"
#include "base/clock.h"
#include "base/embedded.h"
#include "json/read.h"
#include "support/replies.h"
#include <ctime>

extern "C" const Embedded made_up_community[];

namespace support {

using json::defaulted, json::required;

constinit const json::Record Person::table = {"Person", json::strict, {
    required("handle", &Person::handle), required("name", &Person::name), required("about", &Person::about),
    defaulted("relation", &Person::relation), defaulted("status", &Person::status),
    defaulted("gameId", &Person::game_id), defaulted("revision", &Person::revision)}};

constinit const json::Record Clip::table = {"Clip", json::strict, {
    required("id", &Clip::id), required("title", &Clip::title), defaulted("film", &Clip::film).unless_empty(),
    defaulted("gone", &Clip::gone).unless_empty()}};

constinit const json::Record Post::table = {"Post", json::strict, {
    defaulted("id", &Post::id).unless_empty(), required("author", &Post::author), required("at", &Post::at),
    required("text", &Post::text), defaulted("clip", &Post::clip).unless_empty()}};

constinit const json::Record Thread::table = {"Thread", json::strict, {
    required("id", &Thread::id), required("title", &Thread::title), defaulted("unread", &Thread::unread),
    required("posts", &Thread::posts)}};

constinit const json::Record Item::table = {"Item", json::strict, {
    required("id", &Item::id), defaulted("title", &Item::title).unless_empty(),
    defaulted("about", &Item::about).unless_empty(), defaulted("text", &Item::text).unless_empty(),
    defaulted("author", &Item::author).unless_empty(), defaulted("projectId", &Item::project_id).unless_empty(),
    defaulted("catalogueId", &Item::catalogue_id).unless_empty(), defaulted("at", &Item::at).unless_empty(),
    defaulted("when", &Item::when).unless_empty(), defaulted("seen", &Item::seen).unless_empty(),
    defaulted("count", &Item::count).unless_empty(), defaulted("kept", &Item::kept).unless_empty(),
    defaulted("draft", &Item::draft).unless_empty(), defaulted("reported", &Item::reported).unless_empty(),
    defaulted("revision", &Item::revision), defaulted("posts", &Item::posts).unless_empty(),
    defaulted("items", &Item::items).unless_empty(), defaulted("games", &Item::games).unless_empty()}};

constinit const json::Record World::table = {"World", json::strict, {
    required("people", &World::people), required("messages", &World::messages), required("coming", &World::coming),
    required("items", &World::items), defaulted("done", &World::done)}};

namespace {

// In milliseconds: a week is 168 * 3,600,000 = 604,800,000, so four of them would already overflow
// 32 bits.
constexpr std::int64_t minute = 60'000, hour = 60 * minute, week = 168 * hour;

// With 90 a post is an hour and a half old, with -30 it comes in half an hour. To be done once per
// list, as a second pass would take milliseconds for minutes. Ids that the file gives are kept.
void date(std::vector<Post>& posts, std::int64_t now) {
    for (auto& post : posts) {
        post.at = now - post.at * minute;
        if (post.id.empty()) post.id = Uuid::random().text();
    }
}

// Groups meet at eight in the evening.
std::int64_t evening_of(std::int64_t at) {
    // From here only the local day counts: a time after eight goes back to eight of the same day.
    const std::time_t seconds = at / 1000;
    std::tm day{};
    localtime_r(&seconds, &day);
    day.tm_hour = 20;
    day.tm_min = day.tm_sec = 0;
    // Lets mktime() find out whether summer time holds at eight; on the day of a change, the flag
    // for AT could be an hour off.
    day.tm_isdst = -1;
    return std::int64_t{std::mktime(&day)} * 1000;
}

void date(Item& item, std::int64_t now) {
    item.at = now - item.at * minute;
    // Left out, it is 0 minutes and becomes the beginning itself, so what was written before is
    // not new to the player.
    item.seen = now - item.seen * minute;
    // 0 means no time and has to stay 0. The division drops what is over a full hour: -90 at 18:13
    // gives 19:43 and then 19:00.
    if (item.when) item.when = (now - item.when * minute) / hour * hour;      // nobody meets at 19:43
    date(item.posts, now);
    for (auto& part : item.items) {
        // First the part's minutes become a time, since evening_of() expects milliseconds; the
        // other way round it would get a day near 1970.
        date(part, now);
        if (part.when) part.when = evening_of(part.when);
    }
}

}

std::int64_t now() { return static_cast<std::int64_t>(now_unix_ms()); }

World World::beginning() {
    World world = json::read<World>(find_embedded(made_up_community, "beginning.json")->text()).value();
    // Read once, so that all times keep the distances that the file gives them.
    const std::int64_t beginning = now();
    for (auto& thread : world.messages) date(thread.posts, beginning);
    date(world.coming, beginning);
    for (auto& [area, all] : world.items) for (auto& item : all) date(item, beginning);
    return world;
}

// Rounds up to whole weeks: a meeting ten days ago moves by two and is four days ahead, one
// exactly a week ago moves to this moment. The player's own events stay in the past, and so do
// events without a time.
void World::meet_again() {
    const std::int64_t present = now();
    for (auto& group : items["community-groups"])
        for (auto& event : group.items)
            if (event.when && event.when < present && event.author != self())
                event.when += (present - event.when + week - 1) / week * week;
}

Person* World::person(std::string_view handle) {
    return find(people, &Person::handle, handle);
}

}
