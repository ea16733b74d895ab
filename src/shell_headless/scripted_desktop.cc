/*
 * Stands in for the windows of other programs, keeping what the script last said in memory. Each
 * line given to show() replaces the whole desktop, and the queries answer with copies taken under
 * one mutex. Changes of the front window go through bring_to_front(), which tells the followers,
 * while pressed keys run what listen_for() stored. A Redrawing reads a window's picture file,
 * draws it at the window's size and leaves the result in `drawn`, which redrawn() hands to the
 * script as PNG.
 */
#include "shell_headless/scripted_desktop.h"
#include "base/base64.h"
#include "files/files.h"
#include <algorithm>

namespace shell {

using json::defaulted, json::required;
using platform::ForeignWindow;
using Line = ScriptedDesktop::Line;

constinit const json::Record Line::Window::table = {"Window", json::strict, {
    required("id", &Window::id), required("pid", &Window::pid), defaulted("title", &Window::title),
    defaulted("kind", &Window::kind), defaulted("picture", &Window::picture), defaulted("place", &Window::place),
    defaulted("visible", &Window::visible), defaulted("minimised", &Window::minimised),
    defaulted("owned", &Window::owned), defaulted("fullScreen", &Window::full_screen)}};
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
        // The lock ends before `lose_focus` is called: a callback that came back through
        // launcher_has_focus() would otherwise lock the same mutex twice.
        std::lock_guard lock(mutex);
        all.clear();
        pictures.clear();
        for (auto& w : line.windows) {
            all.push_back({w.id, w.pid, w.title, kind_of(w.kind), {w.place[0], w.place[1], w.place[2], w.place[3]},
                           w.visible, w.minimised, w.owned, w.full_screen});
            pictures[w.id] = w.picture;
        }
        // A line without "front" puts 0 in front, just as "front": 0 does. The difference comes
        // below: only a line that names a front takes the focus from the launcher.
        bring_to_front(line.front.value_or(0));
    }
    shown.ring();
    if (line.front) lose_focus();
}

// Runs a callback only when the whole combination changes to one that is awaited. "ctrl-k" told
// twice in a row runs it once; with "" in between, it runs twice. The mutex is held meanwhile, so
// the callback must not call a method here that locks it.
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
    // These are the combinations somebody listens for, in the map's sorted order, not the ones
    // that are down.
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
    // look_up() locks the same mutex, which is not recursive, so it has to be let go first. If the
    // window disappears in between, the answer is empty.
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

// Followers hear only of real changes: with 5 in front, asking for 5 again calls nobody. They run
// under the mutex and so must not call back into methods that lock it.
void ScriptedDesktop::bring_to_front(std::uint64_t window) {
    if (std::exchange(in_front, window) != window) for (auto& changed : followers) changed();
}

void ScriptedDesktop::when_front_changes(std::function<void()> changed) {
    std::lock_guard lock(mutex);
    followers.push_back(std::move(changed));
}

// It draws by the processor.
class ScriptedDesktop::Redrawing final : public platform::Redrawing {
public:
    Redrawing(ScriptedDesktop& desktop, std::uint64_t window) : desktop(desktop), window(window) {}
    ~Redrawing() override { hide(); }
    int descriptor() const override { return desktop.shown.descriptor(); }
    // `|=` evaluates both sides, so the bell is answered even if news is already waiting. The news
    // stays until a draw() succeeds; one that returns nothing leaves it standing.
    bool has_news() override { return is_new |= desktop.shown.answer(); }
    std::optional<Sizes> draw(const images::Look& look) override {
        const auto game = desktop.look_up(window);
        if (!game || game->minimised || game->place.is_empty()) return std::nullopt;
        const images::Size size = {unsigned(game->place.width), unsigned(game->place.height)};
        const images::Image picture = what_it_shows(size);
        // Reading, decoding and drawing are done without the mutex; only the finished picture is
        // moved in under it.
        Drawn drawn{game->place, images::redrawn(picture, size, look)};
        std::lock_guard lock(desktop.mutex);
        desktop.drawn = std::move(drawn);
        is_new = false;
        return Sizes{picture.size, size};
    }
    void hide() override {
        std::lock_guard lock(desktop.mutex);
        desktop.drawn.reset();
    }

private:
    images::Image what_it_shows(const images::Size& size) {
        std::unique_lock lock(desktop.mutex);
        const std::string file = desktop.pictures[window];
        lock.unlock();
        const auto content = files::read_whole(file, 100'000'000);
        auto picture = content ? images::decode(*content, {8'192, 400'000'000}) : std::nullopt;
        // Without a readable picture the window shows zero bytes, four to a pixel: 1280 × 720
        // gives 3,686,400. Starting with a std::size_t keeps the product from being computed in
        // unsigned.
        if (!picture) return {size, std::vector<std::uint8_t>(std::size_t(4) * size.width * size.height)};
        return std::move(*picture);
    }

    ScriptedDesktop& desktop;
    const std::uint64_t window;
    bool is_new = true;
};

Result<std::unique_ptr<platform::Redrawing>> ScriptedDesktop::redraw(std::uint64_t window, bool) {
    return std::make_unique<Redrawing>(*this, window);
}

json::Value ScriptedDesktop::redrawn() {
    std::lock_guard lock(mutex);
    if (!drawn) return nullptr;
    const auto& [x, y, width, height] = drawn->place;
    return json::Object{{"place", json::Array{x, y, width, height}},
                        {"picture", base64(images::encode_png(drawn->picture).value_or(""))}};
}

bool ScriptedDesktop::listen_for(std::string_view keys, Use use, std::function<void()> pressed) {
    std::lock_guard lock(mutex);
    // Combinations that another program has are refused only for Use::own. In either case a second
    // listener for the same keys gets false, and the first one stays.
    if (use == Use::own && taken.contains(keys)) return false;
    return awaited.emplace(keys, std::move(pressed)).second;
}

void ScriptedDesktop::forget(std::string_view keys) {
    std::lock_guard lock(mutex);
    if (const auto found = awaited.find(keys); found != awaited.end()) awaited.erase(found);
}

}
