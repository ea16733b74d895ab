/*
 * Sets up what all capturing shares, ends it again, and answers small questions about it. Keys are
 * followed from the overlay's upkeep; a press is handed to the workers, so the capture code it
 * asks for runs outside the listener.
 */
#include "capture/state.h"
#include "capture/draft.h"
#include "capture/recorder.h"
#include "capture/screenshots.h"
#include "capture/session.h"

namespace capture {

State::State(shell::Shell& shell, Store& store, account::Account& account, overlay::Overlay& overlay,
             net::Client& client, const files::Path& data_folder)
    : shell(shell), store(store), account(account), overlay(overlay), client(client),
      root(data_folder / "game-capture-v1") {
    remove_recorder_leftovers(root);
    // The recorder of a launcher that was killed has a little more than two seconds to finish its file.
    workers.run([this] { if (Bell().wait(end.get_token(), std::chrono::seconds(3))) keep_abandoned_captures(*this); });
    overlay.upkeep.add([this] { watch_screenshot_key(*this), watch_replay_key(*this); });
}

State::~State() {
    // The listeners hold a reference to this state, so they go before it does.
    for (const auto key : keys) shell.desktop().forget(key);
    end.request_stop();
}

void follow_key(State& state, std::string_view key, platform::Desktop::Use use, bool is_wanted,
                void (*pressed)(State&)) {
    auto& desktop = state.shell.desktop();
    // A key that could not be listened for stays out of the set, so the next call tries again.
    if (is_wanted == state.keys.contains(key)) return;
    if (!is_wanted) desktop.forget(key), state.keys.erase(key);
    else if (desktop.listen_for(key, use, [&state, pressed] { state.workers.run([&, pressed] { pressed(state); }); }))
        state.keys.insert(key);
}

void set_capture_notice(State& state, std::string text) {
    if (auto message = state.message.lock()) **message = std::move(text);
}

bool captures_busy(State& state) {
    const auto is_filming = state.session.read([](const auto& session) { return session.has_value(); });
    // A session that cannot be read counts as filming: in doubt the answer is busy.
    return state.installing || state.screenshot_saving || is_filming.value_or(true);
}

}
