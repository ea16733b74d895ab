#pragma once
#include "base/result.h"
#include "support/messages.h"
#include "support/portraits.h"
#include "support/web_server.h"
#include <filesystem>

// The other side of the community pages: a few made-up people who make friends, talk about games and answer. What the
// player does is kept in the service's folder.
//
//     hub          snapshot {accountKey, librarySyncEnabled, profile, unread}: of each area
//                  profile {profile, item}: by `handle`, or the player's own; `revision` changes its `name` and `about`
//                  showcase {item}: `revision` and up to six `games`; guestbook {item}: by `operation`, as in items.h
//                  avatar: `image` or `remove` {item}; of a `handle` as WebP
//     friends      snapshot, lookup {people}: those with a relation to the player; anybody, by `q` or `handle`
//                  send, accept, decline, cancel, remove, block, unblock {person}: by `handle`
//                  presence, presence-mode, presence-game, presence-heartbeat {enabled, mode, gameId}
//     messages     as messages.h tells; clip: the film of a message, by the id that it has there
//     forums, guides, community-groups, creators, curators, playtests, support
//                  as items.h tells; creators have pictures too, by `id` and `kind`: media-upload {item} and media
//     release-calendar
//                  read {items}: by `projectId`. With an `area` an item leads to that area's `id`, else to its game
//     collectibles identity {accountKey}; snapshot {connected, accountKey, cards}; progress-sync {saved}: how many
//                  drop {card}: of a `gameId`, once in each session
//     overlay-notes notebook {text}: what was written of a `gameId`; `text` writes it anew
//     marketplace  workshop-feedback-access {granted}; what everybody may ask is in workshop.h
namespace support {

class Community {
public:
    // The profile has the films that the player can send.
    explicit Community(std::filesystem::path folder, const OwnProfile* profile = nullptr);
    // `data` are the fields of the query or of the body. Refusals have a code.
    Result<json::Value> answer(std::string_view area, std::string_view action, const json::Value& data,
                               const std::string& account_key);
    // Of a person or of a creator's page; nothing for other questions.
    std::optional<Reply> picture(std::string_view area, std::string_view action, const json::Value& data) const;
    Reply clip(const Asked& asked) const;                     // of a message

private:
    using Answer = Result<json::Value>;
    Answer answer_now(std::string_view area, std::string_view action, const json::Value& data,
                      const std::string& account_key);
    struct Portrait { std::string owner, kind; };
    std::optional<Portrait> portrait(std::string_view area, const json::Value& data) const;
    Answer change_picture(std::string_view area, const json::Value& data);
    Answer notebook(const json::Value& data);
    Films films() const;

    const std::filesystem::path folder;
    const OwnProfile* const profile;
    Portraits portraits;
    json::Object notes;                                       // of the player, by game
    World world;
    std::string saved;                                        // the world as the file has it
};

}
