#pragma once
#include <semaphore>

namespace media {

// Of each scheme's requests, four at most read files at a time; the others wait their turn.
using Slots = std::counting_semaphore<4>;

class Slot {
public:
    explicit Slot(Slots& slots) : slots(slots) { slots.acquire(); }
    ~Slot() { slots.release(); }
    Slot(const Slot&) = delete;

private:
    Slots& slots;
};

}
