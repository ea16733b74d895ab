/*
 * Answers requests about what people write, from a `World` held in memory. `answer_about_items`
 * picks the function for the action from `verbs`, hands it a `Call` with the area's items, and
 * remembers the request key if an item came back. Most of these functions look their item up with
 * `find`, check, change it in place and answer with `shown`. An answer from somebody else is
 * stored at once with a time in the future; lists, posts and unread counts leave out what lies
 * after `now()`.
 */
#include "support/items.h"
#include "account/areas.h"
#include "base/text.h"
#include "json/read.h"
#include "support/replies.h"
#include <algorithm>

namespace support {
namespace {

using Answer = Result<json::Value>;

constexpr std::size_t longest_list = 50;
constexpr std::int64_t until_answer = 20'000;

// What one request works on. `all` is the area's own vector, so changes last; `action` may view a
// string inside `answer_about_items`, so a `Call` must not outlive that function.
struct Call {
    World& world;
    std::string_view area, action;
    const json::Value& data;
    std::vector<Item>& all;
    std::string text(std::string_view member) const { return std::string(trim(given(data, member))); }
    bool is_own(const auto& written) const { return written.author == world.self(); }
};

std::unexpected<Error> outdated() { return fail("This was changed elsewhere. Look again.", "revision_conflict"); }
std::unexpected<Error> not_yours() { return fail("Only who wrote this can change it.", "forbidden"); }

Answer answer_with(const Call& call, const Item& item) {
    return json::Object{{"item", shown(call.world, item, true)}};
}

// The fields are tried in this order, empty ones skipped, and the first that matches an item
// decides; the ids of parts come last. A `handle` leads to the first item of that author in the
// area. Null when nothing fits. The pointer leads into the vector, so it ends when that grows or
// loses an item.
Item* find(const Call& call) {
    constexpr std::pair<const char*, std::string Item::*> names[] = {
        {"id", &Item::id}, {"id", &Item::catalogue_id}, {"campaignId", &Item::id}, {"handle", &Item::author},
        {"gameId", &Item::project_id}};
    for (auto& [field, member] : names) {
        const auto wanted = given(call.data, field);
        const auto found = std::ranges::find(call.all, wanted, member);
        if (!wanted.empty() && found != call.all.end()) return &*found;
    }
    const auto has_part = [&](Item& item) { return find(item.items, &Item::id, given(call.data, "id")); };
    const auto whole = std::ranges::find_if(call.all, has_part);
    return whole == call.all.end() ? nullptr : &*whole;
}

// --- Reading

std::string first_line(std::string_view text) {
    return std::string(first_characters(text.substr(0, text.find('\n')), 160));
}

// Kept out are items dated in the future, reported ones and those of another project; an empty
// project lets all projects through. The text is searched though lists do not show it.
bool is_listed(const Call& call, const Item& item) {
    const std::string project = given(call.data, call.area == "community-groups" ? "game" : "project");
    return item.at <= now() && !item.reported && (project.empty() || item.project_id == project) &&
           mentions(item.title + '\n' + item.about + '\n' + item.text, call.data);
}

Answer list(const Call& call) {
    std::vector<const Item*> found;
    for (auto& item : call.all) if (is_listed(call, item)) found.push_back(&item);
    // Descending pairs: own or kept items first, then by time. At equal times the order of the
    // vector stays, so that one page continues the other.
    std::ranges::stable_sort(found, std::greater(), [&](const Item* item) {
        return std::pair(item->kept || call.is_own(*item), item->at);
    });
    const char* cursor = call.area == "community-groups" ? "page" : "after";
    // The cursor is the id of the last item on the page before, and everything up to it is
    // dropped; an unknown id starts from the top. 120 items come as 50, 50 and 20, the last
    // without `more`.
    const auto last_known = std::ranges::find(found, given(call.data, cursor), &Item::id);
    if (last_known != found.end()) found.erase(found.begin(), last_known + 1);

    json::Object answer;
    if (found.size() > longest_list) {
        found.resize(longest_list);
        answer["more"] = json::Object{{cursor, found.back()->id}};
    }
    json::Array items;
    for (auto* item : found) items.emplace_back(shown(call.world, *item, false));
    answer["items"] = std::move(items);
    return answer;
}

Answer open(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    // Made before `seen` is set, or the answer could no longer say how much was unread.
    const auto answer = answer_with(call, *item);
    if (call.action != "watch") item->seen = now();
    return answer;
}

// --- Writing

void put(std::vector<Post>& posts, std::string author, std::int64_t at, std::string text) {
    // Keeps posts in order of time, equal times in order of arrival. After a post at 0 with an
    // answer due at 20,000, one written at 5,000 goes between the two.
    posts.insert(std::ranges::upper_bound(posts, at, {}, &Post::at),
                 {Uuid::random().text(), std::move(author), at, std::move(text)});
}

// Somebody who is glad of what the player wrote: who began it, or one of the others in turn.
void answer_soon(const Call& call, Item& item) {
    constexpr const char* answers[] = {
        "Thank you for writing! I will try that tonight.", "Same here. Tell us how it goes!",
        "Ha, I was thinking just that.", "Good to know, thank you."};
    constexpr const char* help =
        "Thank you for writing. Start the launcher again first; if it is still so, tell us what you see.";
    const auto at = now() + until_answer;
    if (call.area == "support") return put(item.posts, "tolvu-help", at, help);
    std::vector<std::string> others;
    for (auto& person : call.world.people)
        if (!is_one_of(person.relation, {"self", "blocked"}) && person.handle != "tolvu-help")
            others.push_back(person.handle);
    if (others.empty()) return;
    // Counts the post that `say` has just put in, and turns both people and sentences. With 4
    // posts and 3 others, the second person says the first sentence, unless the author can answer
    // himself.
    const auto turn = item.posts.size();
    const bool is_authors_turn = std::ranges::find(others, item.author) != others.end();
    const std::string& who = is_authors_turn ? item.author : others[turn % others.size()];
    put(item.posts, who, at, answers[turn % std::size(answers)]);
}

// Makes a new item or changes one of the player's own, with all checks done before anything is
// stored. An `id` that leads nowhere is an error and does not make a new item.
Answer write(const Call& call) {
    const bool is_draft = call.action == "save";
    Item* item = find(call);
    if (!item && !given(call.data, "id").empty()) return missing();
    if (item && !call.is_own(*item)) return not_yours();
    // A missing revision is unequal too, so changing an existing item needs its current number;
    // `remove` compares it only if it was sent.
    if (item && item->revision != call.data.whole("revision")) return outdated();
    if (item && is_draft && !item->draft) return fail("This is published. Publish it again to change it.", "published");

    // Works on a copy, so that a refusal below leaves the stored item as it was. Revision 0
    // becomes 1 when a new item is stored.
    Item changed = item ? *item : Item{.id = Uuid::random().text(), .author = call.world.self(), .revision = 0};
    // A field that is not sent keeps its value, while one sent empty clears it.
    for (auto& [field, member] : {std::pair("title", &Item::title), std::pair("about", &Item::about),
                                  std::pair("text", &Item::text), std::pair("projectId", &Item::project_id)})
        if (call.data.find(field)) changed.*member = call.text(field);
    if (is_draft && changed.title.empty()) changed.title = "Untitled";
    if (changed.title.empty()) return fail("Give it a title.", "title_missing");
    if (!is_draft && changed.text.empty() && changed.about.empty())
        return fail("Write something first.", "text_missing");
    // A draft takes the time of its publication; a published item keeps its time through later
    // changes, and so its place in lists.
    if (!item || item->draft) changed.at = changed.seen = now();
    changed.draft = is_draft;
    ++changed.revision;
    if (!item) item = &call.all.emplace_back();
    *item = std::move(changed);
    if (call.action == "create") answer_soon(call, *item);
    return answer_with(call, *item);
}

Answer keep(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    const std::string part = given(call.data, "itemId");
    Item* meant = part.empty() ? item : find(item->items, &Item::id, part);
    if (!meant) return missing();
    const auto* on = call.data.find<bool>("on");
    const bool keeps = call.action != "unfollow" && (!on || *on);
    // The count goes up by the new state and down by the old, so repeating a request changes
    // nothing: off to on gives +1, on to on 0, on to off -1.
    meant->count += keeps;
    meant->count -= meant->kept;
    meant->kept = keeps;
    if (keeps) meant->seen = now();
    return answer_with(call, *item);
}

Answer say(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    const std::string text = call.text("text");
    if (text.empty()) return fail("Write something first.", "text_missing");
    // Has to come before `answer_soon`, which takes its turn from the number of posts.
    put(item->posts, call.world.self(), now(), text);
    answer_soon(call, *item);
    return answer_with(call, *item);
}

Answer take_back(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    const auto post = std::ranges::find(item->posts, given(call.data, "postId"), &Post::id);
    if (post == item->posts.end()) return missing();
    // Who wrote the post decides, so whoever began the item cannot take back the posts of others.
    if (!call.is_own(*post)) return not_yours();
    item->posts.erase(post);
    return answer_with(call, *item);
}

Answer add(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    // In a group, keeping it is membership, and members may add parts to what another began.
    const bool is_member = call.area == "community-groups" && item->kept;
    if (!call.is_own(*item) && !is_member) return fail("Join first, or ask who made this.", "forbidden");
    if (call.text("title").empty()) return fail("Give it a title.", "title_missing");
    // Stays 0 when not given, which `calendar` takes as past and leaves out.
    const auto when = static_cast<std::int64_t>(call.data.whole("when").value_or(0));
    item->items.push_back({
        .id = Uuid::random().text(), .title = call.text("title"), .text = call.text("text"),
        .author = call.world.self(), .project_id = call.text("projectId"), .at = now(), .when = when});
    return answer_with(call, *item);
}

Answer remove(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    if (!call.is_own(*item)) return not_yours();
    if (call.data.find("revision") && item->revision != call.data.whole("revision")) return outdated();
    call.all.erase(call.all.begin() + (item - call.all.data()));
    return json::Object{{"item", nullptr}};
}

Answer report(const Call& call) {
    Item* item = find(call);
    if (!item) return missing();
    if (call.text("reason").empty()) return fail("Say what is wrong.", "reason_missing");
    const std::string post = given(call.data, "postId");
    // A reported item stays in the vector and can still be opened, but `is_listed` and `new_in`
    // pass over it; a reported post is deleted.
    if (post.empty()) item->reported = true;
    else std::erase_if(item->posts, [&](const Post& one) { return one.id == post; });
    return answer_with(call, *item);
}

Answer count_unread(const Call& call) {
    const json::Value all = unread(call.world);
    return json::Object{{"unread", all.whole(call.area).value_or(0)}};
}

struct Verb { const char* actions; Answer (*does)(const Call&); };
constexpr Verb verbs[] = {
    {"snapshot directory", list},
    {"thread watch detail space game catalogue-profile open", open},
    {"notifications", count_unread},
    {"write change create edit-thread publish save space-create space-save page-save", write},
    {"keep subscribe bookmark-set follow unfollow", keep},
    {"say reply update-comment-save", say},
    {"take-back delete-post update-comment-remove", take_back},
    {"add update-publish recommendation-submit", add},
    {"remove delete-thread unpublish space-archive page-archive status", remove},
    {"report", report}};

// What is new in something that concerns the player.
std::uint64_t new_in(const World& world, const Item& item) {
    const auto is_own = [&](auto& one) { return one.author == world.self(); };
    // With `seen` at 100 and an answer dated 20,100, nothing is new until the clock reaches
    // 20,100. What is dated exactly `seen` counts as old.
    const auto is_new = [&](auto& one) { return one.at > item.seen && one.at <= now() && !is_own(one); };
    if (item.reported || (!item.kept && !is_own(item) && std::ranges::none_of(item.posts, is_own))) return 0;
    return static_cast<std::uint64_t>(std::ranges::count_if(item.posts, is_new) +
                                      std::ranges::count_if(item.items, is_new));
}

template <class T> json::Array shown_all(World& world, const std::vector<T>& all, auto&& show) {
    json::Array found;
    for (auto& one : all) if (one.at <= now()) found.emplace_back(show(world, one));
    return found;
}

void name_author(World& world, json::Object& told, const std::string& author) {
    if (const Person* person = world.person(author)) told["by"] = person->name;
    if (author == world.self()) told["mine"] = true;
}

}

json::Object shown(World& world, const Item& item, bool whole) {
    json::Object told = std::get<json::Object>(json::free(item));
    // Members for inner use go. Posts and parts come back below if `whole` is asked for, without
    // those still in the future.
    for (auto* kept_here : {"seen", "reported", "catalogueId", "posts", "items"}) told.erase(kept_here);
    name_author(world, told, item.author);
    if (const auto count = new_in(world, item)) told["unread"] = count;
    if (!whole) {
        // The first line of the text stands in for an empty `about`, so it has to be taken before
        // the text is erased.
        if (item.about.empty() && !item.text.empty()) told["about"] = first_line(item.text);
        told.erase("text");
        return told;
    }
    told["posts"] = shown_all(world, item.posts, [](World& world, const Post& post) {
        json::Object said = std::get<json::Object>(json::free(post));
        name_author(world, said, post.author);
        return said;
    });
    told["items"] = shown_all(world, item.items, [](World& world, const Item& part) {
        return shown(world, part, true);
    });
    return told;
}

json::Value calendar(World& world, const json::Value& data) {
    std::vector<json::Object> found;
    const auto enter = [&](const Item& item, std::string_view area, const Item& whole) {
        const std::string project = given(data, "projectId");
        if (item.when <= now() || (!project.empty() && item.project_id != project)) return;
        json::Object& told = found.emplace_back(shown(world, item, false));
        if (!area.empty()) told["area"] = std::string(area);
        if (&item != &whole) told["about"] = whole.title;
    };
    for (auto& release : world.items["release-calendar"]) enter(release, "", release);
    for (auto& test : world.items["playtests"]) if (test.kept) enter(test, "playtests", test);
    for (auto& group : world.items["community-groups"])
        if (group.kept || group.author == world.self())
            for (auto& event : group.items) enter(event, "community-groups", group);
    std::ranges::sort(found, {}, [](const json::Object& one) { return one.at("when").whole(); });
    return json::Object{{"items", json::Array(found.begin(), found.end())}};
}

json::Object unread(const World& world) {
    json::Object counted;
    for (auto& [area, all] : world.items) {
        std::uint64_t count = 0;
        for (auto& item : all)
            if (area != "hub" || item.id == world.self()) count += new_in(world, item);      // not others' guestbooks
        if (count) counted[area] = count;
    }
    return counted;
}

Answer answer_about_items(World& world, std::string_view area, std::string_view asked, const json::Value& data) {
    const std::string operation = given(data, "operation"), key = given(data, "requestKey");
    const auto action = is_one_of(asked, {"write", "guestbook"}) ? std::string_view(operation) : asked;
    const Call call{world, area, action, data, world.items.find(area)->second};
    const auto verb = std::ranges::find_if(verbs, [&](auto& one) { return account::has_word(one.actions, action); });
    if (verb == std::end(verbs)) return unknown_request();
    // Answers a repeated key with the item as it is now, or null if it has been removed since. An
    // empty key is not stored below, so it finds nothing here.
    if (const auto done = world.done.find(key); done != world.done.end()) {
        const Item* item = find(call.all, &Item::id, done->second);
        return item ? answer_with(call, *item) : Answer(json::Object{{"item", nullptr}});
    }
    const auto answer = verb->does(call);
    // A failure is not remembered and may be tried again with the same key; neither is an answer
    // without an item id, such as a list.
    if (const auto* id = answer && !key.empty() ? answer->at("/item/id") : nullptr)
        world.done[key] = std::get<std::string>(*id);
    return answer;
}

}
