#pragma once
#include "base/result.h"
#include "support/world.h"

// One form and one set of verbs for all that people write.
//
//     list       snapshot, directory          {items, more}: up to 50 without their texts, by `q` and `project`; first
//                                             what the player wrote or keeps, then the newest. The members of `more`,
//                                             added to the question, ask for the rest
//     open       thread, detail, space, game  {item} by `id`; it is then seen, but by `watch`
//     write      create, publish, page-save   {item}: `title`, `about`, `text`, `projectId`; with an `id` and its
//                                             `revision` a change. `save` keeps a draft
//     keep       subscribe, follow            `on`; with `itemId` a part, as who comes to an event
//     say        reply, update-comment-save   `text`; somebody answers after twenty seconds
//     take-back  delete-post                  `postId`
//     add        update-publish               a part: `title`, `text`, `when`, `projectId`
//     remove     delete-thread, unpublish     {item: null}; with a `revision` only that one
//     report     report                       `reason`, perhaps `postId`; lists do not show it any more
//
// Where `write` stands for several of them, `operation` is the name on the left. A part is found by its own `id` too,
// and then leads to the whole. What a known `requestKey` asked for is not done again.
namespace support {

// `data` are the fields of the query or of the body; `area` is one of those in World::items.
Result<json::Value> answer_about_items(World& world, std::string_view area, std::string_view asked,
                                       const json::Value& data);

// An item as pages get it; `whole` with its text, posts and parts.
json::Object shown(World& world, const Item& item, bool whole);
// Releases to come, the events of the player's groups and the playtests that he takes part in, by their time.
json::Value calendar(World& world, const json::Value& data);
// How much is new to the player, by area.
json::Object unread(const World& world);

}
