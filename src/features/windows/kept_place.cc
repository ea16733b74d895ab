/*
 * Remembers a window's place in memory at each move and saves it in a file when the window closes.
 * The mutex guards `place`, which the window thread sets and the writer reads; `written` spares
 * needless writes.
 */
#include "windows/kept_place.h"
#include "store/state_files.h"
#include "windows/placement.h"

namespace windows {
namespace {

struct Bounds : shell::Rectangle { static const json::Record table; };
constinit const json::Record Bounds::table = {"Bounds", json::strict, {
    json::required("x", &Bounds::x),
    json::required("y", &Bounds::y),
    json::required("width", &Bounds::width),
    json::required("height", &Bounds::height)}};

// A link, an unreadable file and a senseless size all give no place, so the window opens as if
// never moved.
std::optional<shell::Rectangle> load(const files::Path& file) {
    if (files::is_link(file)) return std::nullopt;
    const auto bounds = store::read_state_file<Bounds>(file, store::friends_chat_window_file.limit);
    return bounds && is_sensible_size(*bounds) ? std::optional<shell::Rectangle>(*bounds) : std::nullopt;
}

}

// `written` copies `place`, which is declared before it and so is ready. A window that never moves
// writes nothing.
KeptPlace::KeptPlace(files::Path kept_in) : file(std::move(kept_in)), place(load(file)), written(place) {}

void KeptPlace::restore(shell::Shell& shell, const std::string& window) {
    std::unique_lock lock(mutex);
    // Copied under the lock, which is released before the shell is called.
    const auto last = place;
    lock.unlock();
    if (last && placement_fits_monitors(*last, shell.monitors())) shell.place(window, *last);
}

void KeptPlace::moved(const shell::WindowState& window) {
    // A maximised or minimised window would overwrite the place to which it should return.
    if (!window.visible || window.maximised || window.minimised || !is_sensible_size(window.place)) return;
    std::lock_guard lock(mutex);
    place = window.place;
}

void KeptPlace::closed() { writer->run([this] { write(); }); }

void KeptPlace::write() {
    std::unique_lock lock(mutex);
    const auto now = place;
    lock.unlock();
    // `place` never becomes empty again once set, so passing this test means `now` has a value.
    if (now == written || store::is_redirected(file)) return;
    // After a failed write `written` stays as it was, and the next closing tries again.
    if (store::write_state_file(file, Bounds{*now}, store::friends_chat_window_file.limit)) written = now;
}

}
