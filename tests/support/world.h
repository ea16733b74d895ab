#pragma once
#include "json/table.h"
#include <cstdint>
#include <map>
#include <optional>

// The made-up community as the local service remembers it: who there is, and what they have written. It begins as
// community/beginning.json has it, whose times are whole minutes before the beginning: negative ones are still to come.
namespace support {

std::int64_t now();                                           // Unix ms, as all times of this world

struct Person {
    std::string handle, name, about;
    std::string relation = "none";                            // or self, friend, incoming, outgoing, blocked
    std::string status = "offline";                           // or online, playing, and what the player calls it
    std::optional<std::string> game_id;
    std::uint64_t revision = 1;
    static const json::Record table;
};

// A film in a message, by an id of its own. Whoever sent it can take it back.
struct Clip {
    std::string id, title;
    std::string film;                                         // on the player's profile; others send a made-up one
    bool gone = false;
    static const json::Record table;
};

struct Post {
    std::string id, author;                                   // a handle
    std::int64_t at = 0;                                      // later ones do not show yet
    std::string text;
    std::optional<Clip> clip;
    static const json::Record table;
};

// Messages between the player and somebody else, whose handle is the id.
struct Thread {
    std::string id, title;
    std::uint64_t unread = 0;
    std::vector<Post> posts;
    static const json::Record table;
};

// A discussion, a guide, a group, a creator's page, a question, a person's guestbook, and the parts of these: events,
// news, recommended games.
struct Item {
    std::string id, title, about, text, author;
    std::string project_id;
    std::string catalogue_id;                                 // the number of a creator in the catalogue
    std::int64_t at = 0, when = 0;                            // written; takes place
    std::int64_t seen = 0;                                    // what is newer is new to the player
    std::uint64_t count = 0;                                  // how many keep it
    bool kept = false, draft = false, reported = false;       // by the player
    std::uint64_t revision = 1;
    std::vector<Post> posts;
    std::vector<Item> items;
    std::vector<std::string> games;                           // that a person chose to show
    static const json::Record table;
};

struct World {
    std::vector<Person> people;                               // the player first
    std::vector<Thread> messages;
    std::vector<Post> coming;                                 // messages to the player
    std::map<std::string, std::vector<Item>, std::less<>> items;              // by area
    std::map<std::string, std::string, std::less<>> done;     // what came of requests, by their keys: ids
    static const json::Record table;

    static World beginning();
    void meet_again();                                        // the groups of others meet every week
    const std::string& self() const { return people.front().handle; }
    Person* person(std::string_view handle);
};

}
