#pragma once
#include "base/turn.h"
#include "base/workers.h"
#include "capture/records.h"
#include "net/client.h"
#include "overlay/overlay.h"
#include <atomic>
#include <future>
#include <set>

namespace capture {

struct PreparedVideo;                                         // see sharing.h

// The recording or replay buffer that runs, as all but its own thread see it.
struct Session {
    Kind kind = Kind::recording;                              // or a replay buffer
    Options options;
    Phase phase = Phase::armed;
    std::uint64_t seconds = 0;                                // captured; of a replay buffer what can be saved
    std::stop_source end;
    std::deque<std::promise<Result<>>> saves;                 // wanted of the replay buffer
};

// What all capturing shares: there is one for the program.
struct State {
    // Removes what an installation of the recorder left behind that the launcher did not see the end of, and lists what
    // a launcher that was killed was capturing.
    State(shell::Shell& shell, Store& store, account::Account& account, overlay::Overlay& overlay,
          net::Client& client, const files::Path& data_folder);
    ~State();                                                 // ends what is being captured

    shell::Shell& shell;
    Store& store;
    account::Account& account;
    overlay::Overlay& overlay;
    net::Client& client;

    const files::Path root;                                   // made by whoever first needs it
    Guarded<std::string> message{Rank::leaf, "Capture controls busy."};         // how the last capture went
    Guarded<std::optional<Session>> session{Rank::leaf, "Capture controls busy."};
    // Held while the index is read to be changed.
    Guarded<std::monostate> index{Rank::feature, "Capture index busy."};
    // Of the upload to a profile that did not arrive, for the next try. Held for as long as one goes on.
    Guarded<std::shared_ptr<const PreparedVideo>> profile_video{Rank::feature, ""};
    std::atomic<bool> installing = false, screenshot_saving = false;
    std::set<std::string_view> keys;                          // that are listened for now; only the upkeep changes it
    std::atomic<bool> has_unlisted = false;                   // captures that are whole, but the disk had no room to list
    std::stop_source end;                                     // of the program
    Workers workers{2};                                       // one for a screenshot, one for the keys
    Worker filming;                                           // the session's
};

// Listens for a key while that is wanted: a step of the overlay's upkeep. One of the workers does what a press asks.
void follow_key(State& state, std::string_view key, platform::Desktop::Use use, bool is_wanted,
                void (*pressed)(State&));

void set_capture_notice(State& state, std::string text);
bool captures_busy(State& state);

}
