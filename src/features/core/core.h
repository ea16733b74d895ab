#pragma once
#include "base/guarded.h"
#include "base/owned.h"
#include "commands/command.h"
#include "files/files.h"

namespace achievements { struct State; }
namespace catalogue { struct ReleaseCache; }
namespace account { struct Sessions; }
namespace downloads { struct State; }
namespace enhancer { struct State; }
namespace launch { struct State; }
namespace library { struct State; }
namespace media { class RunningCopies; }
namespace notifications { struct State; }
namespace preferences { struct State; }
namespace saves { struct State; }
namespace storage { struct State; }
namespace web_gaming { struct State; }

// The state that the features share. Each feature owns its part and alone knows what is in it; a feature that is new
// adds its line here and its loading in `app/load.cc`.
struct Core {
    files::Path data_folder;
    Owned<library::State> library;
    Owned<preferences::State> preferences;
    Owned<catalogue::ReleaseCache> releases;
    Owned<account::Sessions> sessions;
    Owned<downloads::State> downloads;
    Owned<storage::State> storage;
    Owned<launch::State> launch;
    Owned<web_gaming::State> web_gaming;
    Owned<enhancer::State> enhancer;
    Owned<achievements::State> progress;
    Owned<notifications::State> notifications;
    Owned<saves::State> saves;
    Owned<media::RunningCopies> media_copies;
};

// The library lock. A command that takes `Core&` runs while it is held; one that takes `Store&` locks it by itself.
using Store = Guarded<Core>;

template <> struct commands::Supply<Core&> {
    Store* store = nullptr;
    std::optional<Store::Locked> held;
    bool find(Invocation& call) { return (store = call.states.find<Store>()); }
    Result<> hold() {
        auto lock = store->lock();
        if (!lock) return std::unexpected(std::move(lock.error()));
        held.emplace(std::move(*lock));
        return {};
    }
    Core& give() { return **held; }
};
