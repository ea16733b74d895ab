/*
 * Answers requests about conversations out of a World, which it also changes. Each request first
 * has the posts that are due moved from world.coming into their threads, so what it reads
 * afterwards is current. A post that is sent goes into its thread at once and queues a ready-made
 * answer, which a later request delivers. Threads stay ordered with the latest written one in
 * front, and the state of a clip is worked out from the profile's films whenever it is shown or
 * watched.
 */
#include "support/messages.h"
#include "base/text.h"
#include "base/uuid.h"
#include "json/read.h"
#include "support/replies.h"
#include <algorithm>

namespace support {
namespace {

// The conversation with somebody, which is then the newest.
Thread& conversation(std::vector<Thread>& all, const Person& other) {
    auto thread = std::ranges::find(all, other.handle, &Thread::id);
    if (thread == all.end()) thread = all.insert(all.end(), Thread{.id = other.handle, .title = other.name});
    // Moves the thread to the front and keeps the order of the others: with c found, a b c becomes
    // c a b. Elements change places here, and the insertion may move them all, so references into
    // `all` from before this call must not be used afterwards.
    std::rotate(all.begin(), thread, thread + 1);
    return all.front();
}

// Messages whose time has come.
void deliver(World& world) {
    // The delivery happens inside the predicate: true takes the post out of the queue, whether it
    // went into a thread or was dropped because its author is blocked by now.
    std::erase_if(world.coming, [&](const Post& post) {
        if (post.at > now()) return false;
        const Person& author = *world.person(post.author);
        if (author.relation == "blocked") return true;
        Thread& thread = conversation(world.messages, author);
        thread.posts.push_back(post);
        ++thread.unread;
        return true;
    });
}

// Who is written to answers a moment later.
void answer_soon(World& world, const Thread& thread) {
    constexpr const char* answers[] = {
        "Good to hear from you!", "Ha, tell me more.", "Sounds good. After dinner?", "I was about to ask that."};
    // Two posts, one from each side, move the choice on by one: the player's first post makes the
    // size 1 and picks answer 0, the next makes it 3 and picks answer 1, and at 9 it starts over.
    world.coming.push_back({.author = thread.id, .at = now() + 4'000,
                            .text = answers[thread.posts.size() / 2 % std::size(answers)]});
}

// The player may have taken it back, or off the profile.
std::string state_of(const Clip& clip, const Films& films) {
    const auto* film = find(films, &OwnProfile::Item::id, clip.film);
    // A clip without a film id does not depend on the profile, so it is "ready" until it is taken
    // back. One with an id is gone as soon as its film is.
    if (clip.gone || (!film && !clip.film.empty())) return "gone";
    return !film || film->has_arrived ? "ready" : "coming";
}

json::Value shown(const Clip& clip, const Films& films) {
    return json::Object{{"id", clip.id}, {"title", clip.title}, {"state", state_of(clip, films)}};
}

json::Value shown(const Thread& thread, const Films& films) {
    json::Value told = json::free(thread);
    auto& posts = std::get<json::Array>(std::get<json::Object>(told)["posts"]);
    // Relies on the entries of `posts` standing in the order of thread.posts. The clip is written
    // anew to carry its state, which is not stored.
    for (std::size_t i = 0; i < posts.size(); ++i)
        if (auto& clip = thread.posts[i].clip) std::get<json::Object>(posts[i])["clip"] = shown(*clip, films);
    return told;
}

bool may_share_clips(const World& world, std::string_view handle) {
    const Person* other = find(world.people, &Person::handle, handle);
    return other && other->relation == "friend";
}

// The film that the player sends.
Result<Clip> clip_of(World& world, const Films& films, const json::Value& data) {
    const auto* film = find(films, &OwnProfile::Item::id, given(data, "clip"));
    if (!film) return missing();
    if (!film->has_arrived) return fail("This film is not here yet.", "clip_unavailable");
    if (!may_share_clips(world, given(data, "id"))) return fail("Only friends can share clips.", "clip_refused");
    // The clip gets an id of its own, so a film that is sent twice can be taken back in one
    // message and stay in the other.
    return Clip{.id = Uuid::random().text(), .title = film->title, .film = film->id};
}

// A template, so that a const thread gives a const clip to watch and a mutable one gives a clip
// that can be marked as gone.
auto* find_clip(auto& thread, std::string_view id) {
    const auto post = std::ranges::find_if(thread.posts, [&](auto& one) { return one.clip && one.clip->id == id; });
    return post == thread.posts.end() ? nullptr : &*post->clip;
}

Result<> send(World& world, const Films& films, const json::Value& data) {
    const std::string id = given(data, "id"), text(trim(given(data, "text"))), key = given(data, "requestKey");
    // A repeated key counts as success before anything else is checked. It is noted only at the
    // end, so a send that failed can be tried again with the same key.
    if (!key.empty() && world.done.contains(key)) return {};
    const bool has_clip = data.find("clip");
    if (text.empty() && !has_clip) return fail("Write something first.", "text_missing");
    const Person* other = world.person(id);
    if (!other) return missing();
    Post post{.author = world.self(), .at = now(), .text = text};
    // Stands before the conversation is fetched: a refused clip then neither starts a thread nor
    // moves one to the front.
    if (has_clip) post.clip = TRY(clip_of(world, films, data));
    Thread& thread = conversation(world.messages, *other);
    thread.posts.push_back(std::move(post));
    answer_soon(world, thread);
    if (!key.empty()) world.done[key] = id;
    return {};
}

}

std::optional<Clip> clip_to_watch(const World& world, const Films& films, std::string_view id) {
    for (const Thread& thread : world.messages) {
        const Clip* clip = find_clip(thread, id);
        // Friendship is asked for again here, so a clip that was sent earlier stops being
        // watchable when the relation changes.
        if (clip && state_of(*clip, films) == "ready" && may_share_clips(world, thread.id)) return *clip;
    }
    return std::nullopt;
}

Result<json::Value> answer_about_messages(World& world, const Films& films, std::string_view action,
                                          const json::Value& data) {
    deliver(world);
    auto& all = world.messages;
    if (action == "snapshot") {
        json::Array threads;
        for (auto& one : all) if (mentions(one.title, data)) threads.push_back(shown(one, films));
        return named("threads", std::move(threads));
    }
    if (action == "clip-options") {
        json::Array clips;
        // The film's id serves as the clip's id and as its film, by which state_of finds it.
        for (auto& film : films) clips.push_back(shown(Clip{film.id, film.title, film.id}, films));
        return named("clips", std::move(clips));
    }
    if (action == "notifications") {
        std::uint64_t unread = 0;
        for (auto& thread : all) unread += thread.unread;
        return named("unread", unread);
    }
    // Refuses unknown actions before anything is looked up for them; the four others all end by
    // showing one thread.
    if (!is_one_of(action, {"thread", "watch", "send", "remove-clip"})) return unknown_request();
    if (action == "send") TRY(send(world, films, data));
    const std::string id = given(data, "id");
    // Looked up after the sending, which may have created the thread or moved it.
    Thread* thread = find(all, &Thread::id, id);
    if (!thread) return missing();
    if (action == "remove-clip") {
        Clip* clip = find_clip(*thread, given(data, "clip"));
        // Only clips that came from the player's profile name a film, so those of others cannot be
        // taken back.
        if (!clip || clip->film.empty()) return missing();
        clip->gone = true;
    }
    if (action != "watch") thread->unread = 0;
    return json::Object{{"thread", shown(*thread, films)}, {"clipSharingEnabled", may_share_clips(world, id)}};
}

}
