#pragma once
#include "support/own_profile.h"
#include "support/world.h"

// What the player and others write to each other, and the films that friends send along.
//
//     snapshot {threads}: newest first, by `q`; notifications {unread}
//     thread {thread}: by `id`, the other's handle, which is then read; watch {thread}: it stays unread
//     send {thread}: `text` to an `id`; a `requestKey` that came before writes nothing again
//     `clipSharingEnabled` with a thread: friends may also send each other films of their profiles
//     clip-options {clips}: the player's films; send: the one whose id is `clip`
//     remove-clip {thread}: takes the `clip` of a message to an `id` back
namespace support {

using Films = std::vector<OwnProfile::Item>;                  // of the player's profile

Result<json::Value> answer_about_messages(World& world, const Films& films, std::string_view action,
                                          const json::Value& data);

// The film of a message, by its id there, while it can be watched.
std::optional<Clip> clip_to_watch(const World& world, const Films& films, std::string_view id);

}
