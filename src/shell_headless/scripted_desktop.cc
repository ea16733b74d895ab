#include "shell_headless/scripted_desktop.h"
#include <algorithm>

namespace shell {

using json::defaulted, json::required;
using platform::ForeignWindow;
using Line = ScriptedDesktop::Line;

constinit const json::Record Line::Window::table = {"Window", json::strict, {
    required("id", &Window::id), required("pid", &Window::pid), defaulted("title", &Window::title),
    defaulted("kind", &Window::kind), defaulted("place", &Window::place), defaulted("visible", &Window::visible),
    defaulted("minimised", &Window::minimised), defaulted("owned", &Window::owned)}};
constinit const json::Record Line::table = {"Desktop", json::strict, {
    defaulted("front", &Line::front), defaulted("windows", &Line::windows)}};

namespace {

ForeignWindow::Kind kind_of(std::string_view name) {
    using enum ForeignWindow::Kind;
    return name == "panel" ? panel : name == "desktop" ? desktop : name == "splash" ? splash : ordinary;
}

}

void ScriptedDesktop::show(const Line& line) {
    {
        std::lock_guard lock(mutex);
        all.clear();
        for (auto& w : line.windows)
            all.push_back({w.id, w.pid, w.title, kind_of(w.kind), {w.place[0], w.place[1], w.place[2], w.place[3]},
                           w.visible, w.minimised, w.owned});
        bring_to_front(line.front.value_or(0));
    }
    if (line.front) lose_focus();
}

void ScriptedDesktop::press(std::string keys) {
    std::lock_guard lock(mutex);
    const bool is_new = keys != down;
    down = std::move(keys);
    if (const auto found = awaited.find(down); is_new && found != awaited.end()) found->second();
}

void ScriptedDesktop::take(std::vector<std::string> keys) {
    std::lock_guard lock(mutex);
    taken = {keys.begin(), keys.end()};
}

void ScriptedDesktop::launcher_has_focus() {
    std::lock_guard lock(mutex);
    bring_to_front(0);
}

json::Object ScriptedDesktop::state() {
    std::lock_guard lock(mutex);
    json::Object now;
    now["front"] = in_front ? json::Value(in_front) : json::Value(nullptr);
    json::Array keys;
    for (auto& [name, pressed] : awaited) keys.emplace_back(name);
    now["keys"] = std::move(keys);
    return now;
}

std::optional<ForeignWindow> ScriptedDesktop::look_up(std::uint64_t window) {
    std::lock_guard lock(mutex);
    const auto found = std::ranges::find(all, window, &ForeignWindow::id);
    return found == all.end() ? std::nullopt : std::optional(*found);
}

std::optional<ForeignWindow> ScriptedDesktop::front() {
    std::unique_lock lock(mutex);
    const auto window = in_front;
    lock.unlock();
    return look_up(window);
}

std::vector<ForeignWindow> ScriptedDesktop::windows() {
    std::lock_guard lock(mutex);
    return all;
}

void ScriptedDesktop::focus(std::uint64_t window) {
    if (!look_up(window)) return;
    {
        std::lock_guard lock(mutex);
        bring_to_front(window);
    }
    lose_focus();
}

void ScriptedDesktop::bring_to_front(std::uint64_t window) {
    if (std::exchange(in_front, window) != window) for (auto& changed : followers) changed();
}

void ScriptedDesktop::when_front_changes(std::function<void()> changed) {
    std::lock_guard lock(mutex);
    followers.push_back(std::move(changed));
}

bool ScriptedDesktop::listen_for(std::string_view keys, Use use, std::function<void()> pressed) {
    std::lock_guard lock(mutex);
    if (use == Use::own && taken.contains(keys)) return false;
    return awaited.emplace(keys, std::move(pressed)).second;
}

void ScriptedDesktop::forget(std::string_view keys) {
    std::lock_guard lock(mutex);
    if (const auto found = awaited.find(keys); found != awaited.end()) awaited.erase(found);
}

}
