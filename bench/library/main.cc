// How a large library feels: 500 installed games and 500 more that are kept, 40 collections, 20,000 play sessions, and a
// picture of the player's own for every cover. Needs a screen:
//
//   ninja -C build library-benchmarks && xvfb-run build/library-benchmarks
#include "../processor.h"
#include "../scrolling.h"
#include "app/load.h"
#include "app/run.h"
#include "base/digest.h"
#include "catalogue/games.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "notifications/history.h"
#include "preferences/artwork.h"
#include "preferences/document.h"
#include "shell/configuration.h"
#include "shell_gtk/gtk_shell.h"
#include "shell_gtk/view.h"
#include "support/pictures.h"
#include "support/player.h"
#include "support/program.h"
#include <fmt/format.h>
#include <random>

namespace {

// `kept` is the total and includes the installed ones, so 500 games are only kept. `sessions` is
// for each game: 1,000 times 20 gives 20,000.
constexpr int installed = 500, kept = 1000, collections = 40, sessions = 20;
constexpr std::string_view played = "custom-0000";            // the game that runs, and is changed

// As dense as a photograph.
images::Image picture() {
    // Not seeded, so every run makes the same pictures.
    static std::mt19937 random;
    images::Image image = plain_picture(480, 720);
    const auto hue = std::uint8_t(random());
    // Each fourth byte is the alpha and stays as it is. The others get a slow gradient, i / 8192
    // going from 0 to 168 over the 1,382,400 bytes, and noise from 0 to 15 that keeps the PNG from
    // shrinking to nothing. Sums above 255 wrap round.
    for (std::size_t i = 0; i < image.pixels.size(); ++i)
        if (i % 4 != 3) image.pixels[i] = std::uint8_t(hue + i / 8192 + random() % 16);
    return image;
}

preferences::PreferencesDocument choices(const std::vector<std::string>& games, const files::Path& covers) {
    preferences::PreferencesDocument all;
    all.settings.offline = false;
    for (int i = 0; i < collections; ++i)
        all.collections.push_back({fmt::format("collection-{}", i), fmt::format("Collection {}", i), "mint", {}});
    std::vector<std::string> pictures;
    // 200 pictures serve all games in turn, so with 1,000 games each picture is the cover of five.
    for (int i = 0; i < 200; ++i) {
        pictures.push_back(preferences::keep_artwork(covers, images::encode_png(picture()).value()).value());
        preferences::read_cover(covers, pictures.back());     // the page showed it when it was chosen
    }
    for (std::size_t i = 0; i < games.size(); ++i) {
        auto& game = all.games[games[i]];
        game.library_saved = true;
        game.cover = pictures[i % pictures.size()];
        // Each game is in two neighbouring collections, the last one wrapping round: game 39 is in
        // collection-39 and collection-0. With 1,000 games each collection holds 50.
        game.collections = {all.collections[i % collections].id, all.collections[(i + 1) % collections].id};
        game.tags = {"Co-op", "Evening"};
        game.notes = std::string(200, 'n');
        // An hour, once as 3,600,000 ms between start and end and once as 3,600 s played. The
        // totals below have to agree with it: 20 sessions make 72,000 s.
        const preferences::PlaySession session{1'760'000'000'000, 1'760'003'600'000, 3600, 0, Uuid::random()};
        all.activity[games[i]] = {3600 * sessions, sessions, session.ended_at, 3600, std::vector(sessions, session)};
    }
    return all;
}

// All entries share one real program on the disk. The forty files of a version are only records,
// which make the library document as long as that of managed games; nothing creates them.
library::Entry installed_game(const std::string& id, int number, const files::Executable& program) {
    library::Entry entry{.game_id = id, .title = fmt::format("Game {}", number), .added_at = 1'760'000'000'000,
                         .now = {.executable = program.path, .sha256 = program.sha256}};
    if (id == played) return entry;                           // a copy of the player's own
    auto& version = entry.now.managed.emplace().current;
    version = {.root = program.path.parent_path(), .executable = program.path, .version = "1.0.0", .digest = program.sha256};
    for (int i = 0; i < 40; ++i) version.files.push_back({fmt::format("data/part-{}.pak", i), program.sha256, 1'000'000});
    return entry;
}

// Writes the whole profile through the launcher's own modules, so the child loads documents as the
// launcher would have saved them. No other launcher may be using the profile meanwhile; main()
// sees to that.
void fill(const Player& player) {
    // Every game is a shell that sleeps for ten minutes, far longer than the measurements after
    // its start, and costs nearly nothing itself.
    write_text(Launcher::configuration(player.home) / "runner.json", R"({"command":["/bin/sh","-c","exec sleep 600"]})");
    const auto program = files::validate_windows_executable(write_program(player.home / "game/Game.exe")).value();
    std::vector<std::string> games;
    std::vector<std::shared_ptr<const library::Entry>> entries;
    // The installed games come first, as custom-0000 to custom-0499, and the first of them is
    // `played`.
    for (int i = 0; i < installed; ++i) {
        games.push_back(fmt::format("custom-{:04}", i));
        entries.push_back(std::make_shared<const library::Entry>(installed_game(games.back(), i, program)));
    }
    // The catalogue's games are kept but not installed. The loop below fills up to 1,000 with more
    // custom ones, whose numbers go on at 500 and so never meet an installed id.
    for (auto& game : *catalogue::catalogue_list().value()) games.push_back(game.id);
    for (int i = installed; int(games.size()) < kept; ++i) games.push_back(fmt::format("custom-{:04}", i));
    const Core core = app::load(player.data()).value();
    library::add_library_entries(*core.library, entries).value();
    core.preferences->change([&](auto& next) { next = choices(games, player.data() / "covers"); }).value();
    auto history = *core.notifications->stored;
    // Adds distinct digests until the history holds 4,000, whatever it held before.
    for (int i = 0; history.seen.size() < 4000; ++i) history.seen.push_back(sha256_hex(std::to_string(i)));
    save_notification_history(*core.notifications, std::move(history)).value();
}

// ---- in a process of its own

constexpr char helpers[] = R"js(
    const frame = () => new Promise(requestAnimationFrame);
    const painted = async () => { await frame(); await new Promise(done => setTimeout(done)); };
    const until = async holds => { while (!holds()) await frame(); await painted(); };
    const rest = milliseconds => new Promise(done => setTimeout(done, milliseconds));
    const middle = times => times.sort((a, b) => a - b)[times.length >> 1].toFixed(0);
    const inSight = one => { const {top, bottom} = one.getBoundingClientRect(); return bottom > 0 && top < innerHeight; };)js";

// The button is looked up anew each time, because the page may replace the element when it
// changes. A round ends when the pressed state has turned and a frame has been painted. The result
// is the eighth of the 15 sorted times.
constexpr char star[] = R"js(
    location.hash = '#/game/custom-0000/notes';
    const button = () => document.querySelector('[aria-label=Favourite]'), times = [];
    await until(button);
    for (let round = 0; round < 15; ++round) {
        await rest(300);
        const before = button().ariaPressed, start = performance.now();
        button().click();
        await until(() => button().ariaPressed !== before);
        times.push(performance.now() - start);
    }
    return middle(times);)js";

// Goes on where `star` stops: it opens no page itself and needs the notes of custom-0000 in view.
// Only the time from leaving the field to the saved mark counts, not the typing.
constexpr char note[] = R"js(
    const field = document.querySelector('textarea'), times = [];
    for (let round = 0; round < 15; ++round) {
        await rest(1800);                                    // until the last one's mark is gone
        field.focus();
        field.value = `Level ${round}`;
        field.dispatchEvent(new Event('input', {bubbles: true}));
        await painted();                                     // nobody leaves a field before his last letter shows
        const start = performance.now();
        field.blur();
        await until(() => field.closest('.saved'));
        times.push(performance.now() - start);
    }
    return middle(times);)js";

// With all pictures that are in sight.
constexpr char open_collections[] = R"js(
    location.hash = '#/';
    await rest(3000);
    const start = performance.now();
    location.hash = '#/collections';
    await until(() => document.querySelector('.collections img'));
    const text = performance.now() - start;
    await Promise.all([...document.querySelectorAll('.collections img')].filter(inSight).map(one => one.decode()));
    await painted();
    return `${text.toFixed(0)} ms, with its pictures ${(performance.now() - start).toFixed(0)}`;)js";

// Has no return of its own: it is put before the scrolling script, which gives the answer.
constexpr char open_library[] = R"js(
    location.hash = '#/';
    await rest(2000);)js";

// With a shelf for each collection above the games.
constexpr char empty_search[] = R"js(
    const ask = (command, value) => fetch(`/ipc/${command}`, {
        method: 'POST', headers: {'x-tolvu-key': __tolvu.key}, body: JSON.stringify(value)}).then(answer => answer.json());
    const {collections, settings} = (await ask('snapshot', {})).preferences;
    await ask('save_settings', {value: {...settings, homeShelves: collections.map(({id}) => id)}});
    location.hash = '#/';
    await rest(5000);
    const field = document.querySelector('.search input'), times = [];
    const search = async query => {
        field.value = query;
        field.dispatchEvent(new Event('input', {bubbles: true}));
        await painted();
    };
    for (let round = 0; round < 15; ++round) {
        await search('game 12');
        await rest(200);
        const start = performance.now();
        await search('');
        times.push(performance.now() - start);
    }
    return middle(times);)js";

// Starts the game through the same request path as the page's commands and gives an empty text on
// success, otherwise the refusal.
constexpr char play[] = R"js(
    const answer = await fetch('/ipc/launch_game', {
        method: 'POST', headers: {'x-tolvu-key': __tolvu.key}, body: '{"gameId":"custom-0000"}'});
    return answer.ok ? '' : answer.text();)js";

// A timer calls this every 20 ms until the page has loaded. Then it makes all measurements in one
// go and ends the process, so it never returns from that call.
gboolean measure(gpointer) {
    WebKitWebView* page = find_view(shell::main_window.title);
    if (!page || webkit_web_view_is_loading(page)) return G_SOURCE_CONTINUE;
    // Each script runs with the helpers in front of it, so they share names such as `until`
    // without leaving anything on the page.
    const auto run = [&](const std::string& script) { return run_script(page, helpers + script); };
    // Flushed line by line, because _exit at the end would drop what is still buffered.
    const auto print = [](const char* what, const std::string& figures) {
        fmt::print("{:<42}{}\n", what, figures);
        std::fflush(stdout);
    };
    // The first card shows that the library has been drawn. The pause after it keeps the work of
    // the start out of the figure at rest.
    run("await until(() => document.querySelector('.card'))");
    wait(10);
    // The numbers in brackets are only part of the label; nothing here compares a figure with
    // them.
    print("At rest, % of a core (0.5)", fmt::format("{:.2f}", per_cent_of_a_core(40)));
    // The order matters: the note is written on the page that the star opens, and the game starts
    // last, since it would weigh on every figure after it.
    print("Until a star shows, ms (40)", run(star));
    print("Until a note is saved, ms (60)", run(note));
    print("Until \"Collections\" shows (120 ms)", run(open_collections));
    print("Frames a second in scrolling (55)", run(std::string(open_library) + scroll));
    // This saves a shelf for each collection in the settings, so it comes after the scrolling,
    // which is measured without them.
    print("Until a search is emptied, ms", run(empty_search));
    if (const auto refusal = run(play); !refusal.empty()) print("The game does not start:", refusal);
    wait(65);                                                 // from then on the minutes are shown
    print("Beside a game, % of a core (3)", fmt::format("{:.2f}", per_cent_of_a_core(40)));
    _exit(0);
}

}

// With an argument this is the child that shows the window and measures. Without one it fills a
// profile, points the environment at it and starts itself again; the temporary home lasts until
// the child has ended.
int main(int count, char** arguments) {
    if (count > 1) {
        g_timeout_add(20, measure, nullptr);
        return app::run({}, shell::make_gtk_shell);
    }
    Player player;
    // The launcher that belongs to Player has to be gone before fill() loads and changes the same
    // documents.
    player.launcher->finish();
    fill(player);
    const std::string home = player.home.path;
    // All of the child's folders lie in the temporary home, so a run neither reads nor changes the
    // library of whoever starts it.
    for (auto& [name, folder] : {std::pair("HOME", ""), {"XDG_DATA_HOME", "/data"}, {"XDG_CONFIG_HOME", "/config"}, {"XDG_CACHE_HOME", "/cache"}})
        setenv(name, (home + folder).c_str(), 1);
    // The last 0 keeps a value that is already set, so another choice can be made from outside.
    setenv("WEBKIT_DISABLE_DMABUF_RENDERER", "1", 0);         // as the launcher does without a graphics card
    return std::system(fmt::format("'{}' measure", arguments[0]).c_str());
}
