#include "overlay/overlay.h"
#include "account/session.h"
#include "commands/command.h"
#include "overlay/placement.h"
#include "shell/configuration.h"
#include "store/state_files.h"
#include <thread>

namespace overlay {

using namespace std::chrono_literals;
using platform::ForeignWindow;

namespace {

const shell::WindowOptions overlay_window = {
    .label = "game-overlay",
    .title = "Tolvu · In-game overlay",
    .page = "/overlay.html",
    .width = 560,
    .height = 680,
    .visible = false,                                         // until it lies over the game
    .decorated = false,
    .resizable = false,
    .in_task_bar = false,
    .lies_over_others = true,
};

// Games that fill the screen minimise themselves when another window gets the keys. There it does without the focus.
// Beside a smaller game the player may want to use other programs.
shell::WindowOptions window_over(const ForeignWindow& game) {
    auto options = overlay_window;
    options.holds_input = game.is_full_screen;
    return options;
}

constexpr auto& file_rule = store::game_overlay_file;
constexpr auto time_to_attach = std::chrono::seconds(15);
constexpr const char* shortcut_taken =
    "That overlay shortcut is unavailable or used by another app. Choose a different shortcut.";
constexpr const char* return_to_game = "Return to the game and open its overlay.";

std::string_view keys_of(Shortcut shortcut) { return json::names<Shortcut>[std::size_t(shortcut)].text; }

bool same_window(const std::optional<ForeignWindow>& a, const std::optional<ForeignWindow>& b) {
    return a && b && a->id == b->id && a->pid == b->pid;
}

Result<Config> load(const files::Path& file) {
    if (files::is_link(file)) return fail("Overlay settings are not a normal file.");
    return store::load_state_file<Config>(file, file_rule.limit);
}

}

const std::string Overlay::window = overlay_window.label;

Overlay::Overlay(shell::Shell& shell, Store& store, account::Account& account, const files::Path& data_folder)
    : upkeep(shell.desktop()), shell(shell), store(store), account(account), file(data_folder / file_rule.name) {
    auto now = state.lock().value();
    if (const auto loaded = load(file)) now->config = *loaded;
    else now->error = loaded.error().text;
    if (!take_shortcut(*now, now->config)) now->error = shortcut_taken;
    const bool is_wanted = now->config.enabled;
    now.release();                                            // the upkeep's steps take it
    upkeep.add([this] { meet_player(), follow_place(); });
    upkeep.switch_on(is_wanted);
}

Overlay::~Overlay() { for (auto& keys : json::names<Shortcut>) desktop.forget(keys.text); }

// ---- opening and closing

// Presses while it is at work count for nothing: a player who is impatient does not close what has just opened.
void Overlay::pressed() {
    if (is_busy.exchange(true)) return;
    presses.run([this] {
        const Turn turn{is_busy};
        const auto done = toggle(false);
        if (auto now = state.lock()) (*now)->error = done ? std::nullopt : std::optional(done.error().text);
    });
}

Result<> Overlay::toggle_overlay(bool preview) {
    if (is_busy.exchange(true)) return {};
    const Turn turn{is_busy};
    return toggle(preview);
}

Result<> Overlay::toggle(bool preview) {
    auto open = shell.window(window);
    if (open && open->focused) return close();
    const auto front = desktop.front();
    if (!account.has(commands::Needs::signed_in)) return fail("Sign in to Tolvu before opening the overlay.");
    TRY(check_online("Sign in to Tolvu and enable online features before opening the overlay."));
    if (!preview) return open_over_game(front, open);
    if (open && open->holds_input) shell.destroy(window), open.reset();       // it shows above its game only
    return open ? (show(), Result<>()) : open_preview();
}

Result<> Overlay::restart_without_overlay(const std::function<Result<>()>& restart) {
    if (is_busy.exchange(true)) return fail("Wait for the overlay to finish opening before restarting.");
    const Turn turn{is_busy};
    return restart();
}

Result<> Overlay::check_online(const char* otherwise) {
    const bool is_online = TRY(store.read([](const Core& core) { return account::live_caller(core).has_value(); }));
    return is_online ? Result<>() : fail(otherwise);
}

Result<> Overlay::open_preview() {
    const auto main = shell.window(shell::main_window.label);
    const auto middle = main ? main->place : Rectangle();
    const auto monitor = shell.monitor_at(middle.x + middle.width / 2., middle.y + middle.height / 2.);
    const auto place = monitor ? std::optional(TRY(place_preview(*monitor))) : std::nullopt;
    {
        auto now = TRY(state.lock());
        now->game_window = {};
        now->target.reset();
    }
    if (!shell.open_window(overlay_window)) return fail("Could not open the Tolvu overlay.");
    if (place) shell.place(window, *place);
    show();
    return {};
}

Result<> Overlay::open_over_game(std::optional<ForeignWindow> front, std::optional<shell::WindowState> open) {
    const GameTarget game = TRY(find_game(front));
    if (open && open->holds_input != front->is_full_screen) shell.destroy(window), open.reset();
    if (open) {
        TRY(fit(*front));
        if (!same_window(desktop.front(), front)) return fail(return_to_game);
        TRY(remember(*front, game));
        return show(), Result<>();
    }
    TRY(remember(*front, game));
    // A browser game's overlay is its player's controls, and what is filmed of it ends before they open.
    const auto opening = game.is_browser_game ? TRY(barrier.open_over(front->id)) : nullptr;
    if (!shell.open_window(window_over(*front))) return fail("Could not open the Tolvu overlay.");
    auto opened = follow(*front, game);
    if (opened) show();
    else shell.destroy(window);
    return opened;
}

// The player may have changed windows while ours was made. It goes with the game, to another window of it.
Result<> Overlay::follow(const ForeignWindow& before, const GameTarget& game) {
    const auto front = desktop.front();
    if (same_window(front, before)) return fit(before);
    const auto next = front ? TRY(identify(*front)) : std::nullopt;
    if (!next || next->game_id != game.game_id) return fail(return_to_game);
    TRY(remember(*front, *next));
    return fit(*front);
}

Result<> Overlay::fit(const ForeignWindow& game) {
    const auto now = desktop.find(game.id, game.pid);
    if (!now) return fail("The game window is unavailable. Return to the game and try again.");
    shell.place(window, TRY(place_over_game(now->place, shell.monitors())));
    shell.lie_over(window, game.id);
    return {};
}

// A window that appears mostly gets the focus. For one that asks for it, some window managers end the game's full screen.
// The player may have left it again by the time that it is looked at: then he keeps the keys.
void Overlay::show() {
    had_focus = false;
    shell.show(window);
    for (const auto patience = steady_now() + 200ms; steady_now() < patience; std::this_thread::sleep_for(10ms)) {
        const auto open = shell.window(window);
        if (had_focus || (open && open->focused)) return;
    }
    shell.focus(window);
}

// Above all others only while it is used, so that the player can look at another program beside the game.
void Overlay::focused(bool has_focus) {
    if (has_focus) had_focus = true;
    shell.keep_above(window, has_focus);
}

// Who comes back to the game from another program sees the overlay over it, so the keys go there. One that holds the
// keys leaves them to whatever else comes to the front. Whoever came while it was at work is met afterwards.
void Overlay::meet_player() {
    if (is_busy) return last_front.reset();
    const auto front = desktop.front();
    const std::uint64_t id = front ? front->id : 0;
    if (std::exchange(last_front, id) == id) return;
    const auto playing = target().value_or(std::nullopt);
    if (!playing) return;                                     // also at the start, when no window can be asked for yet
    const auto turn = leaving.lock();
    const auto open = turn ? shell.window(window) : std::nullopt;
    if (!open) return;
    const auto game = game_window().value_or(std::nullopt);
    const bool is_back = front && game && game->id == id;
    if (open->holds_input && !platform::is_running(playing->program)) return shell.destroy(window);
    if (open->holds_input && !is_back) return shell.hide(window), last_front.reset();      // the game may end meanwhile
    if (!is_back || open->focused || (!open->visible && !open->holds_input)) return;
    // Since it was opened the game has come to fill the screen: it would throw the player out.
    if (!open->holds_input && front->is_full_screen) return shell.destroy(window);
    if (!fit(*front)) return last_front.reset();              // the game is still on its way back
    open->holds_input ? shell.show(window) : shell.focus(window);
}

// The game's window changes with the screen, say, and stays in front meanwhile.
void Overlay::follow_place() {
    const auto playing = target().value_or(std::nullopt);
    if (is_busy || !playing || !platform::is_running(playing->program)) return;
    const auto game = game_window().value_or(std::nullopt);
    if (!game) return;
    const auto place = place_over_game(game->place, shell.monitors());
    if (place && std::exchange(last_place, *place) != *place) shell.place(window, *place);
}

Result<> Overlay::close() {
    const auto playing = TRY(target());
    const auto turn = TRY(leaving.lock());
    const auto open = shell.window(window);
    if (playing && platform::is_running(playing->program) && open && open->focused && !open->holds_input)
        if (const auto game = TRY(game_window())) desktop.focus(game->id);
    shell.destroy(window);
    return {};
}

// ---- the game below it

Result<> Overlay::remember(const ForeignWindow& front, GameTarget game) {
    auto now = TRY(state.lock());
    now->game_window = {front.id, front.pid};
    now->target = std::move(game);
    return {};
}

Result<GameTarget> Overlay::attach(const std::optional<ForeignWindow>& front) {
    if (!front || !front->pid) return fail("Switch to a running game window and try again.");
    auto game = TRY(confirm_game_window(desktop, front->id, front->pid));
    if (!same_window(desktop.front(), front)) return fail("The game window changed before it could be attached.");
    return game;
}

Result<GameTarget> Overlay::find_game(const std::optional<ForeignWindow>& front) {
    {
        auto now = TRY(state.lock());
        const auto deadline = std::exchange(now->arm_deadline, std::nullopt);
        if (deadline && steady_now() < *deadline) now->attached = TRY(attach(front));
    }
    const auto game = front ? TRY(identify(*front)) : std::nullopt;
    if (!game) return fail("Launch a game through Tolvu or attach its running window in Overlay settings.");
    return *game;
}

Result<std::optional<GameTarget>> Overlay::identify(const ForeignWindow& seen) {
    const auto core = TRY(store.lock());
    return identify(*core, seen);
}

Result<std::optional<GameTarget>> Overlay::identify(const Core& core, const ForeignWindow& seen) {
    auto now = TRY(state.lock());
    return identify_window_game(core, seen, now->attached, now->recognised);
}

Result<std::optional<GameTarget>> Overlay::target() {
    return state.read([](const State& now) { return now.target; });
}

std::optional<std::string> Overlay::game_in_view() {
    const auto open = shell.window(window);
    const auto game = target().value_or(std::nullopt);
    if (is_busy || !open || !open->visible || !open->focused || !game) return std::nullopt;
    const auto core = store.lock();
    return core ? live_target_game_id(*game, **core, desktop) : std::nullopt;
}

Result<std::optional<ForeignWindow>> Overlay::game_window() {
    const auto last = TRY(state.read([](const State& now) { return now.game_window; }));
    return find_game_window(desktop, last.id, last.pid);
}

bool Overlay::is_enabled() { return state.read([](const State& now) { return now.config.enabled; }).value_or(false); }

bool Overlay::covers(std::uint64_t below) {
    const auto open = shell.window(window);
    if (!open || !open->visible) return false;
    const auto game = game_window().value_or(std::nullopt);
    return game && game->id == below;
}

Result<Context> Overlay::context() {
    const auto game = TRY(target());
    const auto playing = game ? refresh_game_target(*game, *TRY(store.lock()), desktop) : std::nullopt;
    const auto now = TRY(state.lock());
    Context shown{.shortcut = now->config.shortcut, .preview = !now->game_window.id};
    shown.ended = !shown.preview && !playing;
    if (playing)
        shown.playing = {playing->game_id, playing->title, playing->seconds,
                         playing->kind == GameTarget::Kind::attached, playing->kind == GameTarget::Kind::launched};
    return shown;
}

// ---- settings

bool Overlay::take_shortcut(State& now, const Config& wanted) {
    for (auto& keys : json::names<Shortcut>) desktop.forget(keys.text);
    using enum platform::Desktop::Use;
    now.registered = wanted.enabled && desktop.listen_for(keys_of(wanted.shortcut), own, [this] { pressed(); });
    return now.registered == wanted.enabled;
}

Result<> Overlay::change(State& now, const Config& wanted) {
    if (!take_shortcut(now, wanted)) return fail(shortcut_taken);
    if (store::is_redirected(file)) return fail("Overlay settings could not be saved safely.");
    return store::write_state_file(file, wanted, file_rule.limit);
}

Result<Status> Overlay::configure(Config wanted) {
    {
        auto now = TRY(state.lock());
        const Config before = {now->registered, now->config.shortcut};
        if (auto changed = change(*now, wanted); !changed) {
            take_shortcut(*now, before);
            now->error = changed.error().text;
            return std::unexpected(std::move(changed.error()));
        }
        now->config = wanted;
        upkeep.switch_on(wanted.enabled);
        now->error.reset();
        if (!wanted.enabled) now->attached.reset(), now->arm_deadline.reset();
    }
    if (!wanted.enabled) shell.close(window);
    return status();
}

Result<Status> Overlay::status() {
    auto now = TRY(state.lock());
    if (now->attached && !platform::is_running(now->attached->program)) now->attached.reset();
    return Status{.config = now->config,
                  .registered = now->registered,
                  .error = now->error,
                  .supported = desktop.is_available(),
                  .awaiting_window = now->arm_deadline && steady_now() < *now->arm_deadline,
                  .attached_window = now->attached ? std::optional(now->attached->title) : std::nullopt};
}

Result<Status> Overlay::arm_window() {
    if (!TRY(state.read([](const State& now) { return now.registered; })))
        return fail("Enable the overlay shortcut before attaching a game window.");
    if (!account.has(commands::Needs::signed_in)) return fail("Sign in to Tolvu before attaching a game.");
    constexpr const char* offline = "Sign in to Tolvu and enable online features before attaching a game.";
    if (!check_online(offline)) return fail(offline);
    {
        auto now = TRY(state.lock());
        now->arm_deadline = steady_now() + time_to_attach;
        now->error.reset();
    }
    return status();
}

}
