/*
 * Decides which game a window or process belongs to and tells whether that run is still going.
 * identify_window_game turns a window into a GameTarget by asking the tracked launches first, then
 * the library's folders, then the target the player attached. The target is a snapshot:
 * refresh_game_target checks it again, finds its window anew if it was attached, and brings its
 * seconds up to date. The caller owns the two things that last between calls, the attached target
 * and the cache of recognised programs, and both are changed in place.
 */
#include "overlay/game_target.h"
#include "base/digest.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "launch/tracking.h"
#include "library/document.h"
#include "library/game_folder.h"
#include "web_gaming/settings.h"
#include <algorithm>

namespace overlay {

using platform::Desktop, platform::ForeignWindow;
using enum GameTarget::Kind;

namespace {

// The values are positional, so they must stay in the order of GameTarget's fields. The window is
// 0 because a launched game is followed by its process.
GameTarget launched_target(const std::string& game, std::string title, const launch::TrackedGame& tracked) {
    return {launched, game, std::move(title), tracked.process.id(), 0, tracked.launch.is_in_browser(), tracked.start,
            tracked.seconds()};
}

// Of several games whose folders hold the program, the one that lies deepest.
const library::Entry* find_game_around(const Core& core, const files::Path& program) {
    const library::Entry* found = nullptr;
    std::size_t longest = 0;
    const files::Path wanted = ascii_lower(program.native());
    for (auto& [game, entry] : core.library->stored->entries) {
        const auto root = library::executable_scan_root(entry->now.executable);
        // Only a longer root can replace the one found, and on equal length the first stays. For
        // /games/foo/run, the root /games (6) gives way to /games/foo (10), in whichever order
        // they come.
        if (!root || root->native().size() <= longest) continue;
        if (!files::path_inside(ascii_lower(root->native()), wanted)) continue;
        found = entry.get();
        longest = root->native().size();
    }
    return found;
}

const library::Entry* find_game_of(const Core& core, const files::Path& program, RecognisedPrograms& known) {
    const auto revision = core.library->stored.revision();
    // Any change of the library's revision drops every answer, since a game may have been added,
    // moved or removed.
    if (std::exchange(known.library, revision) != revision) known.games.clear();
    // The empty id put in here stays when no game is found, so a miss is remembered too and the
    // folders are not searched again.
    const auto [found, is_new] = known.games.try_emplace(program);
    if (is_new) if (const auto* entry = find_game_around(core, program)) found->second = entry->game_id;
    return core.library->find(found->second);
}

std::optional<GameTarget> recognise(const Core& core, std::uint32_t pid, RecognisedPrograms& known) {
    const auto program = platform::find_program(pid);
    const files::Path file = platform::file_of(pid);
    if (!program || file.empty() || library::is_helper_program(file)) return std::nullopt;
    const auto* entry = find_game_of(core, file, known);
    if (!entry) return std::nullopt;
    GameTarget target{.kind = recognised, .game_id = entry->game_id, .title = entry->title, .program = *program};
    // Without a tracked run, launched_at keeps its default, the moment of recognition, and the
    // seconds start at 0.
    if (const auto* tracked = launch::running_game(core, entry->game_id)) {
        target.launched_at = tracked->start;
        target.seconds = tracked->seconds();
    }
    return target;
}

}

std::string title_of(const Core& core, std::string_view game) {
    if (const auto* entry = core.library->find(game)) return entry->title;
    if (const auto* known = catalogue::find_game(game)) return known->title;
    if (const auto* pinned = core.web_gaming->pinned(game)) return pinned->title;
    return game == web_gaming::browser_id ? "Tolvu Web Gaming Browser" : "";
}

bool is_still_running(const GameTarget& target, const Core& core) {
    if (target.kind != launched) return platform::is_running(target.program);
    const auto* tracked = launch::running_game(core, target.game_id);
    // The process is compared as well, so a target from an earlier run ends even when the same
    // game has been launched again.
    return tracked && tracked->process.id() == target.program;
}

std::optional<GameTarget> refresh_game_target(GameTarget target, const Core& core, Desktop& desktop) {
    if (!is_still_running(target, core)) return std::nullopt;
    if (target.kind == attached) {
        const auto window = find_game_window(desktop, target.window, target.program.pid);
        if (!window) return std::nullopt;
        target.window = window->id;
    }
    // A start later than now counts as 0 instead of wrapping round in the unsigned seconds.
    // Fractions are cut: 90.7 s gives 90.
    const auto passed = std::max(steady_now() - target.launched_at, {});
    target.seconds = std::uint64_t(std::chrono::duration_cast<std::chrono::seconds>(passed).count());
    return target;
}

// Window, title and seconds may differ: a game that made its window anew is still the same run.
bool same_game_target(const GameTarget& a, const GameTarget& b) {
    return a.game_id == b.game_id && a.program == b.program;
}

std::optional<std::string> live_target_game_id(const GameTarget& target, const Core& core, Desktop& desktop) {
    if (target.kind == attached || !refresh_game_target(target, core, desktop)) return std::nullopt;
    return target.game_id;
}

std::optional<ForeignWindow> find_main_window(Desktop& desktop,
                                              const std::function<bool(const ForeignWindow&)>& belongs) {
    std::optional<ForeignWindow> best;
    std::int64_t best_area = 0;
    for (auto& window : desktop.windows()) {
        if (!window.pid || !window.visible || window.owner || window.kind == ForeignWindow::Kind::splash) continue;
        const auto& place = window.place;
        if (!window.minimised && (place.width < 320 || place.height < 200)) continue;
        // A minimised window counts as 1, so it wins only when no shown window qualifies: the
        // smallest of those has 320 × 200 = 64000. Among several minimised ones the first is kept.
        const std::int64_t area = window.minimised ? 1 : std::int64_t(place.width) * place.height;
        if (area <= best_area || !belongs(window)) continue;
        best_area = area;
        best = std::move(window);
    }
    return best;
}

std::optional<ForeignWindow> find_game_window(Desktop& desktop, std::uint64_t window, std::uint32_t pid) {
    // Pid 0 means that no game window was remembered, as after a preview.
    if (!pid) return std::nullopt;
    const auto found = desktop.find(window, pid);
    return found ? found : find_main_window(desktop, [&](auto& window) { return window.pid == pid; });
}

Result<GameTarget> confirm_game_window(Desktop& desktop, std::uint64_t id, std::uint32_t pid) {
    const auto window = desktop.find(id, pid);
    if (!window) return fail("The game window closed before it was attached.");
    if (!window->visible || window->minimised || window->place.is_empty())
        return fail("Choose a visible game window to open the overlay.");
    if (window->kind == ForeignWindow::Kind::panel || window->kind == ForeignWindow::Kind::desktop)
        return fail("Switch to a running game window and try again.");

    const std::string title = single_spaced(printable(trim(window->title), 80));
    const auto program = platform::find_program(pid);
    if (!program) return fail("Windows could not identify this game process.");
    const files::Path file = platform::file_of(pid);
    if (file.empty()) return fail("Windows could not identify this game executable.");
    // The title, process and file were read one after another, and the game may have ended
    // meanwhile, so both are asked for again before the target is made.
    if (!desktop.find(id, pid) || !platform::is_running(*program))
        return fail("The game window closed before it could be attached.");
    // The id comes from the program's path, so the same file gets the same id in each run and
    // `program` tells the runs apart. Time counts from the attaching, as launched_at keeps its
    // default.
    return GameTarget{.kind = attached,
                      .game_id = "external-window-" + sha256_hex(lower_case(file.native())),
                      .title = title.empty() ? "Attached game" : title,
                      .program = *program,
                      .window = id};
}

// Inside this function `attached` and `recognised` are the parameters, which hide the kinds of the
// same names.
std::optional<GameTarget> identify_window_game(const Core& core, const ForeignWindow& window,
                                               std::optional<GameTarget>& attached, RecognisedPrograms& recognised) {
    if (!window.id || !window.pid) return std::nullopt;
    for (auto& [game, tracked] : core.launch->games) {
        const auto& program = tracked.process.id();
        if (!platform::is_in_session(window.pid, program) && !platform::is_wine_desktop_of(window.pid, program))
            continue;
        if (auto title = title_of(core, game); !title.empty()) return launched_target(game, std::move(title), tracked);
        // A tracked game without a title ends this search, but the window may still be recognised
        // by its folder or as the attached one.
        break;
    }
    if (auto found = recognise(core, window.pid, recognised)) return found;
    // A pid can pass to another process once its owner has ended, so the attached program must
    // still be running too.
    const bool is_attached = attached && attached->program.pid == window.pid && platform::is_running(attached->program);
    if (!is_attached) return std::nullopt;
    // Stored in the caller's target before it is copied out, so later lookups start from the new
    // window.
    attached->window = window.id;
    return attached;
}

}
