#pragma once
#include "files/files.h"
#include "service/page_call.h"

// What installing, repairing and playing previews and carrying saves over have in common.
namespace previews {

// Held by each of them. Nobody waits for it.
struct Previews {};
using PreviewsLock = Guarded<Previews>;
Result<PreviewsLock::Locked> begin_work(PreviewsLock& lock);

// Asked all along: whether the player who began is still signed in, and nobody ended it. `interrupted` is said then.
files::GoOn while_signed_in(service::PageCall& call, std::stop_token stop, const char* interrupted);

// What a preview is called among the games that run and the work that goes on: by it, the player ends such work as he
// ends a move.
std::string key_of(std::string_view publication_id);

}
