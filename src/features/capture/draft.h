#pragma once
#include "capture/state.h"
#include "capture/target.h"

namespace capture {

// A capture that is being made. A note tells what it is to be until the index does, so that it is not lost when the
// launcher is killed meanwhile. A film that plays for less than `least_seconds` is not kept.
class Draft {
public:
    Draft(State& state, const CaptureTarget& target, Kind kind, bool audio = false,
          std::uint64_t least_seconds = 0);
    Draft(const Draft&) = delete;
    ~Draft();
    const files::Path& file() const { return path; }          // nobody has made it yet
    Result<> keep(std::uint64_t seconds = 0);                 // puts it into the index; a film plays no longer

private:
    State& state;
    Asset asset;
    const files::Path path, note;
    files::File lock;                                         // of the note
    bool is_kept = false;
};

// Removes a film that has no more than its head: nobody could see it, nor find it in a list to delete it. False when
// there is more to it.
bool remove_if_empty(const files::Path& film);
// Puts into the index what can be looked at of the captures that nobody makes any more.
void keep_abandoned_captures(State& state);

}
