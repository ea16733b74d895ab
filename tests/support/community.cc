/*
 * Answers the questions of the community pages from a made-up `World` held in memory.
 * `Community::answer` sends each one through `answer_now` to the function for its area, then
 * compares the whole world as text with what was last written and saves it if it differs. So the
 * functions for the areas change the world freely and need not save anything themselves. Pictures
 * and the notebook are kept apart from the world, the notebook in a file of its own. The first
 * person in the world is the player, and what others see of a person is an item in the area "hub"
 * whose id is the handle.
 */
#include "support/community.h"
#include "base/embedded.h"
#include "base/text.h"
#include "files/files.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/items.h"
#include "support/replies.h"
#include <algorithm>

extern "C" const Embedded made_up_community[];

namespace support {
namespace {

using Answer = Result<json::Value>;

template <class T> json::Value list(std::string name, const std::vector<T>& all, auto&& fits) {
    json::Array found;
    for (auto& one : all) if (fits(one)) found.push_back(json::free(one));
    return named(std::move(name), std::move(found));
}

// --- People

// What else others see of a person: the guestbook and the chosen games.
Item& page_of(World& world, const Person& person) {
    // The page is made the first time somebody asks for it. That may move the other items of this
    // area, so references to them do not outlast this call.
    auto& all = world.items["hub"];
    Item* page = find(all, &Item::id, person.handle);
    return page ? *page : all.emplace_back(Item{.id = person.handle, .author = person.handle});
}

json::Value shown_page(World& world, const Person& person) {
    // A copy, so that name, about and revision are filled in for the answer only and the person
    // remains their one source.
    Item page = page_of(world, person);
    page.title = person.name;
    page.about = person.about;
    page.revision = person.revision;
    json::Object told = shown(world, page, true);
    json::Array written;
    // Gathers what the person has published in the other areas. Drafts, found cards and requests
    // for support stay out.
    for (auto& [area, all] : world.items)
        for (auto& item : all)
            if (item.author == person.handle && !item.draft && !is_one_of(area, {"hub", "collectibles", "support"}))
                std::get<json::Object>(written.emplace_back(shown(world, item, false)))["area"] = area;
    told["items"] = std::move(written);
    told.erase("at");                                         // nobody asks since when
    return told;
}

Answer hub(World& world, std::string_view action, const json::Value& data, const std::string& account_key) {
    Person& self = world.people.front();
    if (action == "snapshot")
        return json::Object{{"accountKey", account_key}, {"librarySyncEnabled", true}, {"profile", json::free(self)},
                            {"unread", unread(world)}};
    const bool is_about_page = is_one_of(action, {"guestbook", "report"});
    // The actions on a page name it by `id`, the others by `handle`, though both hold a handle. An
    // empty one means the player.
    const std::string handle = given(data, is_about_page ? "id" : "handle");
    Person* person = handle.empty() ? &self : world.person(handle);
    if (!person) return missing();
    // Makes sure that the page exists before the functions for items are asked about it.
    Item& page = page_of(world, *person);
    if (is_about_page) {
        TRY(answer_about_items(world, "hub", action, data));
        return named("item", shown_page(world, *person));
    }
    if (!is_one_of(action, {"profile", "showcase"})) return unknown_request();
    // A `revision` turns the question into a change; without one the same action just reads.
    if (const auto* revision = data.find("revision")) {
        if (revision->whole() != self.revision) return fail("This profile was changed elsewhere.", "revision_conflict");
        if (action == "profile") {
            if (trim(given(data, "name")).empty()) return fail("Tell what others may call you.", "name_missing");
            self.name = given(data, "name");
            self.about = given(data, "about");
        } else {
            const auto* chosen = data.find("games");
            auto games = json::read_free<std::vector<std::string>>(chosen ? *chosen : json::Value());
            if (!games || games->size() > 6) return fail("Choose up to six games.", "games_invalid");
            page.games = std::move(*games);
        }
        // Name, about and chosen games share one revision. After a showcase saved at 3 the
        // revision is 4, and a profile form that still says 3 is refused.
        ++self.revision;
    }
    json::Value told = shown_page(world, *person);            // with what is new to who sees it now
    // Set after `shown_page` has copied the page, so that the answer still carries the time of the
    // last visit. Even reading a profile changes the world this way.
    page.seen = now();
    return json::Object{{"profile", json::free(*person)}, {"item", std::move(told)}};
}

// A heartbeat changes nothing and gets the present state. For "presence-game" any operation but
// "stop" counts as playing, and stopping goes back to "online" whatever the mode was before.
Answer presence(Person& self, std::string_view action, const json::Value& data) {
    if (action == "presence-mode") self.status = given(data, "mode");
    if (action == "presence-game") {
        const bool stops = given(data, "operation") == "stop";
        self.status = stops ? "online" : "playing";
        self.game_id = stops ? std::nullopt : std::optional(given(data, "gameId"));
    }
    const json::Value game = self.game_id ? json::Value(*self.game_id) : json::Value(nullptr);
    return json::Object{{"enabled", true}, {"gameId", game}, {"mode", self.status}};
}

Answer friends(World& world, std::string_view action, const json::Value& data) {
    if (action.starts_with("presence")) return presence(world.people.front(), action, data);
    const auto handle = given(data, "handle");
    if (action == "snapshot")
        return list("people", world.people, [](auto& one) { return !is_one_of(one.relation, {"none", "self"}); });
    if (action == "lookup")
        return list("people", world.people, [&](auto& one) {
            return handle.empty() ? mentions(one.name, data) : one.handle == handle;
        });

    struct Step { std::string_view action, from, to; };
    // Each action leads from one relation to another, and an empty `from` allows any. "accept"
    // makes "incoming" a "friend", so a second "accept" is refused. Blocking a friend and
    // unblocking again ends at "none", not at "friend".
    constexpr Step steps[] = {
        {"send", "none", "outgoing"}, {"cancel", "outgoing", "none"}, {"accept", "incoming", "friend"},
        {"decline", "incoming", "none"}, {"remove", "friend", "none"}, {"block", "", "blocked"},
        {"unblock", "blocked", "none"}};
    const auto step = std::ranges::find(steps, action, &Step::action);
    if (step == std::end(steps)) return unknown_request();
    auto* person = world.person(handle);
    // The player has no relation to change with themselves.
    if (!person || person->relation == "self") return missing();
    if (!step->from.empty() && person->relation != step->from)
        return fail("This has changed. Look again.", "relation_changed");
    person->relation = step->to;
    return named("person", json::free(*person));
}

// --- Cards

// The first question of each session finds one.
Answer drop(World& world, const json::Value& data) {
    constexpr std::pair<const char*, const char*> cards[] = {
        {"First light", "Found while the day was young."}, {"A quiet corner", "Nobody else has looked here."},
        {"The long way round", "It was worth it."}, {"One more turn", "It never is just one."},
        {"Home again", "Everything is where you left it."}};
    const std::string session = given(data, "playSessionId");
    auto& own = world.items["collectibles"];
    // `try_emplace` both asks and remembers: it inserts a new session and fails for a known one.
    // Without a session there is no card.
    if (session.empty() || !world.done.try_emplace(session, "").second) return named("card", nullptr);
    // The titles take turns by the number of cards owned: with five cards owned, the sixth is
    // "First light" again.
    auto& [title, about] = cards[own.size() % std::size(cards)];
    own.push_back({.id = Uuid::random().text(), .title = title, .about = about, .author = world.self(),
                   .project_id = given(data, "gameId"), .at = now()});
    return named("card", shown(world, own.back(), false));
}

Answer collectibles(World& world, std::string_view action, const json::Value& data, const std::string& account_key) {
    if (action == "identity") return named("accountKey", account_key);
    if (action == "drop") return drop(world, data);
    if (action == "snapshot") {
        json::Array cards;
        // Inserted in front, so that the card found last comes first.
        for (auto& card : world.items["collectibles"]) cards.insert(cards.begin(), shown(world, card, false));
        return json::Object{{"accountKey", account_key}, {"cards", std::move(cards)}, {"connected", true}};
    }
    // The observations are counted for the answer but not kept.
    if (action == "progress-sync" && data.find<json::Array>("observations"))
        return json::Object{{"saved", std::uint64_t{data.find<json::Array>("observations")->size()}}};
    return unknown_request();
}

// --- Pictures

bool is_picture(std::string_view area, std::string_view action) {
    return area == "hub" ? action == "avatar" : area == "creators" && is_one_of(action, {"media", "media-upload"});
}

}

// `folder` is declared before the members that read from it, and members are initialized in that
// order; moving it down would have them use an empty path.
Community::Community(std::filesystem::path given, const OwnProfile* profile)
    : folder(std::move(given)), profile(profile), portraits(folder / "pictures"),
      notes(json::read<json::Object>(text_in(folder / "notes.json")).value_or(json::Object())),
      saved(text_in(folder / "community.json")) {
    auto kept = json::read<World>(saved);
    // Without a readable file the world begins anew. `saved` keeps the text of the file, so the
    // first answer notices the difference and writes.
    world = kept ? std::move(*kept) : World::beginning();
    world.meet_again();
}

// Whose picture is meant, and which: nothing for pages that are not there.
std::optional<Community::Portrait> Community::portrait(std::string_view area, const json::Value& data) const {
    if (area == "hub") {
        const std::string handle = given(data, "handle");
        const Person* person = find(world.people, &Person::handle, handle.empty() ? world.self() : handle);
        return person ? std::optional(Portrait{person->handle, "avatar"}) : std::nullopt;
    }
    const std::string kind = given(data, "kind");
    const Item* page = find(world.items.at("creators"), &Item::id, given(data, "id"));
    // Creators have two pictures, and any other `kind` is treated like a page that is not there.
    if (!page || !is_one_of(kind, {"logo", "banner"})) return std::nullopt;
    return Portrait{page->id, kind};
}

std::optional<Reply> Community::picture(std::string_view area, std::string_view action, const json::Value& data) const {
    // Nothing means that this is no request to see a picture. With `image` or `remove` it is a
    // change, which goes through `answer`.
    if (!is_picture(area, action) || data.find("image") || data.find("remove")) return std::nullopt;
    const auto asked = portrait(area, data);
    std::string content = asked ? portraits.content(asked->owner, asked->kind) : "";
    if (content.empty()) return reply_to(missing());
    return Reply{200, std::move(content), {{"Content-Type", "image/webp"}}};
}

Films Community::films() const { return profile ? profile->films() : Films(); }

Reply Community::clip(const Asked& asked) const {
    // Kept in a variable because `own` points into it. Without a profile it is empty, so `own` is
    // null and `profile` is not touched.
    const Films films = this->films();
    const auto clip = clip_to_watch(world, films, asked.field("id"));
    if (!clip) return reply_to(missing());
    const auto* own = find(films, &OwnProfile::Item::id, clip->film);
    const auto* made_up = find_embedded(made_up_community, "gallery/film.mp4");
    return private_reply(asked, own ? profile->content_of(*own) : std::string(made_up->text()), "video/mp4");
}

Answer Community::change_picture(std::string_view area, const json::Value& data) {
    const auto asked = portrait(area, data);
    if (!asked) return missing();
    // Both ways give an object with `item`, so one check of `mine` serves people and creators. It
    // comes before any picture is kept or removed.
    const json::Value page = area == "hub" ? named("item", shown_page(world, *world.person(asked->owner)))
                                           : TRY(answer_about_items(world, area, "space", data));
    if (!page.at("/item/mine")) return fail("Only who made this page can change it.", "forbidden");
    if (data.find("remove")) portraits.remove(asked->owner, asked->kind);
    else TRY(portraits.keep(asked->owner, asked->kind, given(data, "image")));
    return page;
}

// --- The service

Answer Community::notebook(const json::Value& data) {
    // Asking about a game without notes adds an empty one in memory, which reaches the file with
    // the next written text.
    json::Value& written = notes.try_emplace(given(data, "gameId"), "").first->second;
    if (const auto* text = data.find("text")) {
        written = *text;
        if (files::replace(folder / "notes.json", json::indented(json::Value(notes)), folder / "notes.json.tmp"))
            return fail("The notes could not be kept.");
    }
    return named("text", written);
}

Answer Community::answer_now(std::string_view area, std::string_view action, const json::Value& data,
                             const std::string& account_key) {
    // The order matters: pictures are actions within "hub" and "creators", and "hub" and
    // "collectibles" are also areas of `world.items`. Below the general question about items these
    // lines would not be reached.
    if (is_picture(area, action)) return change_picture(area, data);
    if (area == "hub") return hub(world, action, data, account_key);
    if (area == "friends") return friends(world, action, data);
    if (area == "messages") return answer_about_messages(world, films(), action, data);
    if (area == "collectibles") return collectibles(world, action, data, account_key);
    if (area == "release-calendar" && action == "read") return calendar(world, data);
    if (world.items.contains(area)) return answer_about_items(world, area, action, data);
    if (area == "overlay-notes" && action == "notebook") return notebook(data);
    if (area == "marketplace" && action == "workshop-feedback-access") return named("granted", true);
    return unknown_request();
}

Answer Community::answer(std::string_view area, std::string_view action, const json::Value& data,
                         const std::string& account_key) {
    // A refusal is not returned at once, since it can have changed the world too: `hub` may make a
    // page before it refuses a revision.
    const auto answer = answer_now(area, action, data, account_key);
    std::string now = json::compact(world);
    if (now == saved) return answer;
    if (files::replace(folder / "community.json", now, folder / "community.json.tmp"))
        return fail("The community could not be kept.");
    // Updated after the file is written, so a failed write is tried again with the next question.
    saved = std::move(now);
    return answer;
}

}
