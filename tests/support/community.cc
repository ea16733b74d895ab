#include "support/community.h"
#include "base/clock.h"
#include "base/embedded.h"
#include "base/text.h"
#include "files/files.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/project_media.h"
#include <algorithm>

extern "C" const Embedded made_up_community[];

namespace support {

using json::defaulted, json::required;

constinit const json::Record Person::table = {"Person", json::strict, {
    required("handle", &Person::handle), required("name", &Person::name), required("about", &Person::about),
    defaulted("relation", &Person::relation), defaulted("status", &Person::status),
    defaulted("gameId", &Person::game_id), defaulted("revision", &Person::revision)}};

constinit const json::Record Post::table = {"Post", json::strict, {
    required("author", &Post::author), required("at", &Post::at), required("text", &Post::text)}};

constinit const json::Record Thread::table = {"Thread", json::strict, {
    required("id", &Thread::id), required("title", &Thread::title), defaulted("projectId", &Thread::project_id),
    defaulted("unread", &Thread::unread), required("posts", &Thread::posts)}};

constinit const json::Record Page::table = {"Page", json::strict, {
    required("id", &Page::id), required("title", &Page::title), required("author", &Page::author),
    required("about", &Page::about), defaulted("text", &Page::text), defaulted("projectId", &Page::project_id),
    defaulted("followers", &Page::followers), defaulted("followed", &Page::followed)}};

constinit const json::Record World::table = {"World", json::strict, {
    required("people", &World::people), required("coming", &World::coming), required("threads", &World::threads),
    required("pages", &World::pages)}};

namespace {

using Answer = Result<json::Value>;

auto unknown() { return fail("The local service does not know this.", "not_found"); }
auto missing() { return fail("This is not there any more.", "not_found"); }

json::Value named(std::string name, json::Value value) { return json::Object{{std::move(name), std::move(value)}}; }

template <class T> json::Value list(std::string name, const std::vector<T>& all, auto&& fits) {
    json::Array found;
    for (auto& one : all) if (fits(one)) found.push_back(json::free(one));
    return named(std::move(name), std::move(found));
}

bool mentions(std::string_view text, const json::Value& data) {
    return lower_case(text).contains(lower_case(given(data, "q")));
}

// Whether a thread or page is about what was asked for.
bool fits(const auto& one, const json::Value& data) {
    const auto project = given(data, "project");
    return mentions(one.title, data) && (project.empty() || one.project_id == project);
}

template <class T> T* find(std::vector<T>& all, std::string T::*key, const std::string& wanted) {
    auto found = std::ranges::find(all, wanted, key);
    return found == all.end() ? nullptr : &*found;
}

// --- People

Answer hub(World& world, std::string_view action, const json::Value& data, const std::string& account_key) {
    Person& self = world.people.front();
    if (action == "snapshot")
        return json::Object{{"accountKey", account_key}, {"librarySyncEnabled", true}, {"profile", json::free(self)}};
    if (action != "profile") return unknown();
    if (auto* revision = data.find("revision")) {
        if (revision->whole() != self.revision) return fail("This profile was changed elsewhere.", "revision_conflict");
        self.name = given(data, "name");
        self.about = given(data, "about");
        ++self.revision;
    }
    const auto handle = given(data, "handle");
    auto* person = handle.empty() ? &self : find(world.people, &Person::handle, handle);
    return person ? Answer(named("profile", json::free(*person))) : missing();
}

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
    constexpr Step steps[] = {
        {"send", "none", "outgoing"}, {"cancel", "outgoing", "none"}, {"accept", "incoming", "friend"},
        {"decline", "incoming", "none"}, {"remove", "friend", "none"}, {"block", "", "blocked"},
        {"unblock", "blocked", "none"}};
    const auto step = std::ranges::find(steps, action, &Step::action);
    if (step == std::end(steps)) return unknown();
    auto* person = find(world.people, &Person::handle, handle);
    if (!person || person->relation == "self") return missing();
    if (!step->from.empty() && person->relation != step->from)
        return fail("This has changed. Look again.", "relation_changed");
    person->relation = step->to;
    return named("person", json::free(*person));
}

// --- What they write

// The conversation with somebody, which is then the newest.
Thread& conversation(std::vector<Thread>& all, const Person& other) {
    auto thread = std::ranges::find(all, other.handle, &Thread::id);
    if (thread == all.end()) thread = all.insert(all.end(), Thread{.id = other.handle, .title = other.name});
    std::rotate(all.begin(), thread, thread + 1);
    return all.front();
}

// Messages whose time has come.
void deliver(World& world) {
    std::erase_if(world.coming, [&](const Post& post) {
        if (post.at > now_unix_ms()) return false;
        const Person& author = *find(world.people, &Person::handle, post.author);
        if (author.relation == "blocked") return true;
        Thread& thread = conversation(world.threads["messages"], author);
        thread.posts.push_back(post);
        ++thread.unread;
        return true;
    });
}

// Who is written to answers a moment later.
void answer_soon(World& world, const Thread& thread) {
    constexpr const char* answers[] = {
        "Good to hear from you!", "Ha, tell me more.", "Sounds good. After dinner?", "I was about to ask that."};
    world.coming.push_back({thread.id, now_unix_ms() + 4'000, answers[thread.posts.size() / 2 % std::size(answers)]});
}

Answer threads(World& world, std::vector<Thread>& all, std::string_view action, const json::Value& data) {
    const std::string& self = world.people.front().handle;
    if (action == "snapshot") return list("threads", all, [&](auto& one) { return fits(one, data); });
    if (action == "notifications") {
        std::uint64_t unread = 0;
        for (auto& thread : all) unread += thread.unread;
        return named("unread", unread);
    }
    const std::string text(trim(given(data, "text")));
    const bool writes = is_one_of(action, {"create", "reply", "send"});
    if (!writes && action != "thread" && action != "watch") return unknown();
    if (writes && text.empty()) return fail("Write something first.", "text_missing");

    const std::string key = given(data, "requestKey");
    const bool is_repeated = writes && !key.empty() && !world.request_keys.insert(key).second;
    if (action == "create" && !is_repeated) {
        all.insert(all.begin(), Thread{.id = Uuid::random().text(), .title = given(data, "title")});
        if (auto* project = data.find<std::string>("projectId")) all.front().project_id = *project;
    } else if (action == "send") {
        auto* other = find(world.people, &Person::handle, given(data, "id"));
        if (!other) return missing();
        conversation(all, *other);
    }
    auto thread = action == "create" ? all.begin() : std::ranges::find(all, given(data, "id"), &Thread::id);
    if (thread == all.end()) return missing();
    if (action != "watch") thread->unread = 0;
    if (writes && !is_repeated) {
        thread->posts.push_back({self, now_unix_ms(), text});
        if (action == "send") answer_soon(world, *thread);
        std::rotate(all.begin(), thread, thread + 1);
        thread = all.begin();
    }
    return named("thread", json::free(*thread));
}

Answer pages(std::vector<Page>& all, std::string_view action, const json::Value& data) {
    if (action == "snapshot") return list("pages", all, [&](auto& one) { return fits(one, data); });
    if (!is_one_of(action, {"detail", "space", "follow", "unfollow", "bookmark-set", "write"})) return unknown();
    auto* page = find(all, &Page::id, given(data, "id"));
    if (!page) return missing();
    const bool was_followed = page->followed;
    if (is_one_of(action, {"follow", "unfollow"})) page->followed = action == "follow";
    if (is_one_of(action, {"bookmark-set", "write"})) page->followed = !was_followed;
    page->followers += page->followed - was_followed;
    return named("page", json::free(*page));
}

}

Community::Community(std::filesystem::path kept_notes)
    : notes_file(std::move(kept_notes)),
      notes(json::read<json::Object>(text_in(notes_file)).value_or(json::Object())),
      world(json::read<World>(find_embedded(made_up_community, "beginning.json")->text()).value()) {
    for (auto& [area, all] : world.threads)
        for (auto& thread : all) for (auto& post : thread.posts) post.at = now_unix_ms() - post.at * 60'000;
    for (auto& post : world.coming) post.at = now_unix_ms() + post.at * 60'000;
}

Answer Community::answer(std::string_view area, std::string_view action, const json::Value& data,
                         const std::string& account_key) {
    if (area == "hub") return hub(world, action, data, account_key);
    if (area == "friends") return friends(world, action, data);
    if (area == "messages") deliver(world);
    if (auto found = world.threads.find(area); found != world.threads.end())
        return threads(world, found->second, action, data);
    if (auto found = world.pages.find(area); found != world.pages.end()) return pages(found->second, action, data);
    if (area == "overlay-notes" && action == "notebook") {
        json::Value& written = notes.try_emplace(given(data, "gameId"), "").first->second;
        if (const auto* text = data.find("text")) {
            written = *text;
            if (files::replace(notes_file, json::indented(json::Value(notes)), notes_file.string() + ".tmp"))
                return fail("The notes could not be kept.");
        }
        return named("text", written);
    }
    if (area == "marketplace" && action == "workshop-feedback-access") return named("granted", true);
    if (area == "collectibles" && action == "identity") return named("accountKey", account_key);
    if (area == "collectibles" && action == "snapshot")
        return json::Object{{"accountKey", account_key}, {"cards", json::Array()}, {"connected", true}};
    if (area == "collectibles" && action == "progress-sync" && data.find<json::Array>("observations"))
        return json::Object{{"saved", std::uint64_t{data.find<json::Array>("observations")->size()}}};
    return unknown();
}

}
