/*
 * Starts and ends the state that capturing shares, and passes on its notices.
 */
#include "capture/state.h"
#include "capture/recorder.h"
#include "capture/screenshots.h"
#include "capture/session.h"

namespace capture {

State::State(shell::Shell& shell, Store& store, community::Account& account, overlay::Overlay& overlay,
             net::Client& client, const files::Path& data_folder)
    : shell(shell), store(store), account(account), overlay(overlay), client(client),
      root(data_folder / "game-capture-v1") {
    remove_recorder_leftovers(root);
    // The upkeep keeps `this`, which ties it to the address of this state.
    overlay.upkeep.add([this] { watch_screenshot_key(*this), watch_replay_key(*this); });
}

State::~State() {
    for (const char* key : {"f12", "ctrl-shift-f10"}) shell.desktop().forget(key);
    // Asked before the members go: `workers`, declared last, is destroyed first and waits for the
    // jobs that still run.
    end.request_stop();
}

void set_capture_notice(State& state, std::string text) {
    // The text is dropped when the message cannot be locked.
    if (auto message = state.message.lock()) **message = std::move(text);
}

bool captures_busy(State& state) {
    const auto is_filming = state.session.read([](const auto& session) { return session.has_value(); });
    return state.installing || state.screenshot_saving || is_filming.value_or(true);
}

}
