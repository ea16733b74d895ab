/*
 * Gives preview operations a lock that refuses instead of waiting, a check to repeat during long
 * work, and a prefixed key by which a preview is known.
 */
#include "marketplace/previews/work.h"

namespace previews {

Result<PreviewsLock::Locked> begin_work(PreviewsLock& lock) {
    auto alone = lock.try_lock();
    if (!alone) return fail("Wait for the current private preview operation.");
    return std::move(*alone);
}

files::GoOn while_signed_in(service::PageCall& call, std::stop_token stop, const char* interrupted) {
    // `call` is captured by reference and `interrupted` is a bare pointer, so both must outlive
    // the returned function. The stop token is its own.
    return [&call, stop = std::move(stop), interrupted](std::uint64_t) -> Result<> {
        if (stop.stop_requested()) return fail(interrupted);
        return ensure_signed_in(*TRY(call.store.lock()), call.caller);
    };
}

std::string key_of(std::string_view publication_id) { return "private-preview:" + std::string(publication_id); }

}
