#pragma once
#include "base/result.h"
#include "json/table.h"
#include <filesystem>
#include <set>

// The other side of the community pages: a few made-up people who make friends, talk about games and answer. They begin
// as community/beginning.json has them, and forget what happened when the service ends. The player's notes are kept in
// a file, as the launcher has no copy of them.
//
//     hub          snapshot {accountKey, librarySyncEnabled, profile}
//                  profile {profile}: by `handle`, or the player's own; `revision` changes its `name` and `about`
//     friends      snapshot, lookup {people}: those with a relation to the player; anybody, by `q` or `handle`
//                  send, accept, decline, cancel, remove, block, unblock {person}: by `handle`
//                  presence, presence-mode, presence-game, presence-heartbeat {enabled, mode, gameId}
//     messages, forums, support
//                  snapshot {threads}: newest first, by `q` and `project`; notifications {unread}
//                  thread {thread}: by `id`, which is then read; of messages it is the other's handle
//                  watch {thread}: the same, and it stays unread
//                  send, reply {thread}: `text` to an `id`; create {thread}: `title`, `text` and perhaps `projectId`;
//                  a `requestKey` that came before writes nothing again
//     guides, community-groups, creators, curators
//                  snapshot {pages}: by `q` and `project`; detail, space {page}: by `id`
//                  follow, unfollow {page}; bookmark-set, write {page}: the one after the other
//     collectibles identity {accountKey}; snapshot {connected, accountKey, cards}; progress-sync {saved}: how many
//     overlay-notes notebook {text}: what was written of a `gameId`; `text` writes it anew
//     marketplace  workshop-feedback-access {granted}; what everybody may ask is in workshop.h
namespace support {

struct Person {
    std::string handle, name, about;
    std::string relation = "none";                            // or self, friend, incoming, outgoing, blocked
    std::string status = "offline";                           // or online, playing, and what the player calls it
    std::optional<std::string> game_id;
    std::uint64_t revision = 1;
    static const json::Record table;
};

struct Post {
    std::string author;                                       // a handle
    std::uint64_t at = 0;                                     // Unix ms; in the file, minutes before the beginning
    std::string text;
    static const json::Record table;
};

struct Thread {
    std::string id, title;
    std::optional<std::string> project_id;
    std::uint64_t unread = 0;
    std::vector<Post> posts;
    static const json::Record table;
};

struct Page {
    std::string id, title, author, about, text;
    std::optional<std::string> project_id;
    std::uint64_t followers = 0;
    bool followed = false;
    static const json::Record table;
};

struct World {
    std::vector<Person> people;                               // the player first
    std::vector<Post> coming;                                 // messages to the player; in the file, minutes after it
    std::map<std::string, std::vector<Thread>, std::less<>> threads;          // by area
    std::map<std::string, std::vector<Page>, std::less<>> pages;
    std::set<std::string> request_keys;                       // of what the player wrote
    static const json::Record table;
};

class Community {
public:
    explicit Community(std::filesystem::path kept_notes);
    // `data` are the fields of the query or of the body. Refusals have a code.
    Result<json::Value> answer(std::string_view area, std::string_view action, const json::Value& data,
                               const std::string& account_key);

private:
    const std::filesystem::path notes_file;
    json::Object notes;                                       // of the player, by game
    World world;
};

}
