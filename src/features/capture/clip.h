#pragma once
#include "capture/records.h"
#include "capture/state.h"

// Short films made of a recording.
namespace capture {

// Whether long work for a player may go on; the refusal is what the player is told.
using MayGoOn = std::function<Result<>()>;

// That range of a capture, in seconds, as a small MP4 of its own: at most 1280 × 720, at most 24 MiB. Waits for it, up to
// three minutes. Only one is made at a time: whoever else asks is refused at once.
Result<std::string> encode_clip_range(const files::Path& encoder, const files::Path& capture, std::uint32_t start,
                                      std::uint32_t length, const MayGoOn& may_go_on);

// How many seconds the range has: up to two minutes within the film.
Result<std::uint32_t> check_clip_range(const ClipRange& range, std::uint64_t seconds);
// What `encode_clip_range` makes, of one of the player's captures and as long as that player is signed in.
Result<std::string> prepare_clip(State& state, const Asset& asset, const files::Path& file, const ClipRange& range,
                                 const files::GoOn& go_on);

}
