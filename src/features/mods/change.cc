/*
 * Raises `is_wanted` only while it waits for the change lock, whether or not it gets it.
 */
#include "mods/change.h"

namespace mods {

Result<Guarded<Looks>::Locked> take_turn(ChangeLock& lock) {
    lock.is_wanted = true;
    auto turn = lock.change.lock();
    lock.is_wanted = false;
    return turn;
}

}
