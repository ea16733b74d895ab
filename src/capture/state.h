#pragma once
#include "base/turn.h"
#include "base/workers.h"
#include "net/client.h"
#include "overlay/overlay.h"
#include <atomic>

namespace capture {

struct PreparedVideo;                                         // see sharing.h

// What all capturing shares: there is one for the program.
struct State {
    // Removes what an installation of the recorder left behind that the launcher did not see the end of.
    State(shell::Shell& shell, Store& store, community::Account& account, overlay::Overlay& overlay,
          net::Client& client, const files::Path& data_folder);
    ~State();                                                 // ends what is being captured

    shell::Shell& shell;
    Store& store;
    community::Account& account;
    overlay::Overlay& overlay;
    net::Client& client;

    const files::Path root;                                   // made by whoever first needs it
    Guarded<std::string> message{Rank::leaf, "Capture controls busy."};         // how the last capture went
    // Held while the index is read to be changed.
    Guarded<std::monostate> index{Rank::feature, "Capture index busy."};
    // Of the upload to a profile that did not arrive, for the next try. Held for as long as one goes on.
    Guarded<std::shared_ptr<const PreparedVideo>> profile_video{Rank::feature, ""};
    std::atomic<bool> installing = false, screenshot_saving = false;
    bool listens_for_key = false;                             // for the overlay's upkeep
    std::stop_source end;                                     // of the program
    Workers workers{2};                                       // one for a screenshot, one for the key
};

void set_capture_notice(State& state, std::string text);
bool captures_busy(const State& state);

}
