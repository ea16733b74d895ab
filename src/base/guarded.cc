/*
 * Keeps the ranks of the locks this thread waited for as bits, and checks their order on entering.
 */
#include "base/guarded.h"
#include <cassert>

namespace detail {
namespace {
thread_local std::uint32_t held = 0;     // a bit for each rank
}

void enter(Rank rank) {
    // The shift drops lower ranks: while rank 2 is held, held is 4, so entering 2 leaves 1 and
    // entering 3 leaves 0.
    assert((held >> unsigned(rank)) == 0 && "locks are taken in the order of their ranks");
    held |= 1u << unsigned(rank);
}

void leave(Rank rank) { held &= ~(1u << unsigned(rank)); }

}
