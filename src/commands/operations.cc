/*
 * Answers what pages ask of the shell itself: windows, monitors, events, links and paths. Each
 * operation is a plain function, and the constexpr table at the end ties it to its "plugin:" name
 * and argument keys. Those about one window first look it up through find, whose failure is passed
 * on by TRY, and then read its state or tell the shell what to do. Apart from the counter of
 * listeners nothing is kept between calls, so answers follow the shell's present state.
 */
#include "commands/operations.h"
#include "base/address.h"
#include "base/version.h"
#include "platform/folders.h"
#include "shell/access.h"
#include "shell/configuration.h"
#include <algorithm>
#include <atomic>

using namespace commands;
using files::Path;
using shell::Shell, shell::WindowState;

namespace {

using Text = std::string;
using Texts = std::vector<std::string>;
using Label = std::optional<std::string>;                     // of a window; none: the page's own

struct Position { int x = 0, y = 0; static const json::Record table; };
struct Size { int width = 0, height = 0; static const json::Record table; };
struct Area { Position position; Size size; static const json::Record table; };
// The order of the fields matters, because screen() fills them by position.
struct Screen {
    std::optional<Text> name;
    Size size;
    Position position;
    Area work_area;
    double scale = 1;
    static const json::Record table;
};
struct View { Text window, label; static const json::Record table; };
struct Target { Text kind; std::optional<Text> label; static const json::Record table; };

// Pages depend on the key texts in these tables, not on the members' names, so a member can be
// renamed freely but a key cannot.
constinit const json::Record Position::table = {"Position", json::lenient, {
    json::required("x", &Position::x), json::required("y", &Position::y)}};
constinit const json::Record Size::table = {"Size", json::lenient, {
    json::required("width", &Size::width), json::required("height", &Size::height)}};
constinit const json::Record Area::table = {"Area", json::lenient, {
    json::required("position", &Area::position), json::required("size", &Area::size)}};
constinit const json::Record Screen::table = {"Monitor", json::lenient, {
    json::required("name", &Screen::name),
    json::required("size", &Screen::size),
    json::required("position", &Screen::position),
    json::required("workArea", &Screen::work_area),
    json::required("scaleFactor", &Screen::scale)}};
constinit const json::Record View::table = {"Webview", json::lenient, {
    json::required("windowLabel", &View::window), json::required("label", &View::label)}};
constinit const json::Record Target::table = {"EventTarget", json::lenient, {
    json::required("kind", &Target::kind), json::required("label", &Target::label)}};

// ---- windows

Result<WindowState> find(Shell& shell, const Window& caller, const Label& label) {
    // A missing label means the window that asks. The result is a copy of the state at this moment
    // and does not follow later changes.
    auto window = shell.window(label.value_or(caller.label));
    if (!window) return fail("window not found");
    return *window;
}

// The member is a template argument, so one body serves a whole group of rows. Its type gives the
// type of the result, and that in turn gives the JSON type in the row.
template <auto member> Result<std::remove_cvref_t<decltype(WindowState().*member)>> tell(Shell& shell, const Window& caller, Label label) {
    return TRY(find(shell, caller, label)).*member;
}
// What holds for every window of this program.
Result<bool> always(Shell& shell, const Window& caller, Label label) {
    // The value is dropped, but a label that names no window still fails.
    TRY(find(shell, caller, label));
    return true;
}
// Serves the inner and the outer position alike, so both questions get the same answer; size does
// the same.
Result<Position> position(Shell& shell, const Window& caller, Label label) {
    auto window = TRY(find(shell, caller, label));
    return Position{window.place.x, window.place.y};
}
Result<Size> size(Shell& shell, const Window& caller, Label label) {
    auto window = TRY(find(shell, caller, label));
    return Size{window.place.width, window.place.height};
}
Result<Texts> all_windows(Shell& shell) {
    Texts labels;
    for (auto& window : shell.windows()) labels.push_back(window.label);
    return labels;
}

Result<> close(Shell& shell, const Window& caller, Label label) {
    // Takes the label from the window that was found, since the argument may be empty.
    shell.close(TRY(find(shell, caller, label)).label);
    return {};
}
Result<> minimise(Shell& shell, const Window& caller, Label label) {
    shell.minimise(TRY(find(shell, caller, label)).label, true);
    return {};
}
Result<> toggle_maximise(Shell& shell, const Window& caller, Label label) {
    auto window = TRY(find(shell, caller, label));
    // A window of fixed size is left alone and the call still succeeds. This agrees with the
    // table, where is_maximizable is answered from resizable too.
    if (window.resizable) shell.maximise(window.label, !window.maximised);
    return {};
}
Result<> drag(Shell& shell, const Window& caller, Label label) {
    shell.drag(TRY(find(shell, caller, label)).label);
    return {};
}

Result<> inspect(Shell& shell, const Window& caller, Label label) {
    shell.toggle_inspector(TRY(find(shell, caller, label)).label);
    return {};
}

// ---- monitors and the cursor

Screen screen(const shell::Monitor& monitor) {
    // Binds the monitor's members by position, so a change of their order would mix them up here.
    auto& [area, work, scale, primary] = monitor;
    // The name stays empty. Size comes before position here, but after it in the work area: an
    // area at 1920, 0 of 2560 by 1440 gives the size 2560, 1440 and then the position 1920, 0.
    return {{}, {area.width, area.height}, {area.x, area.y}, {{work.x, work.y}, {work.width, work.height}}, scale};
}
std::optional<shell::Monitor> monitor_of(Shell& shell, const WindowState& window) {
    auto& place = window.place;
    // The middle decides for a window that lies across two monitors. With x 1800 and width 400 it
    // is at 2000, beyond a first monitor 1920 wide. Dividing by 2.0 keeps the half of an odd
    // width.
    auto under_its_middle = shell.monitor_at(place.x + place.width / 2.0, place.y + place.height / 2.0);
    // A window whose middle is on no monitor counts as on the primary one. The result can still be
    // empty if there is none.
    return under_its_middle ? under_its_middle : shell.primary_monitor();
}

using MaybeScreen = Result<std::optional<Screen>>;
MaybeScreen current_monitor(Shell& shell, const Window& caller, Label label) {
    // An absent monitor passes through transform as absent and is no error.
    return monitor_of(shell, TRY(find(shell, caller, label))).transform(screen);
}
MaybeScreen primary_monitor(Shell& shell) { return shell.primary_monitor().transform(screen); }
MaybeScreen monitor_from_point(Shell& shell, double x, double y) { return shell.monitor_at(x, y).transform(screen); }
Result<std::vector<Screen>> available_monitors(Shell& shell) {
    std::vector<Screen> screens;
    for (auto& monitor : shell.monitors()) screens.push_back(screen(monitor));
    return screens;
}
Result<double> scale_factor(Shell& shell, const Window& caller, Label label) {
    auto monitor = monitor_of(shell, TRY(find(shell, caller, label)));
    // Without any monitor the scale is 1, so pages can calculate with it in every case.
    return monitor ? monitor->scale : 1;
}
Result<Position> cursor_position(Shell& shell) {
    auto at = shell.cursor();
    if (!at) return fail("The position of the cursor is not available.");
    return Position{at->first, at->second};
}
Result<Text> theme() { return "dark"; }

// ---- web views: one fills each window

Result<std::vector<View>> all_views(Shell& shell) {
    std::vector<View> views;
    // A web view has the label of its window, hence the same text twice.
    for (auto& window : shell.windows()) views.push_back({window.label, window.label});
    return views;
}
Result<Position> view_position(Shell& shell, const Window& caller, Label label) {
    // Only checks that the window exists. Its view fills it, so the position is 0, 0.
    TRY(find(shell, caller, label));
    return Position{};
}

// ---- events: each page hears all that are sent to it, so listening needs no more than a number

Result<std::uint64_t> listen(Text /*event*/) {
    // The first listener gets 1, the next 2. Both rows that use this function share the counter,
    // and it is atomic so that calls from several threads would not get the same number.
    static std::atomic<std::uint64_t> last = 0;
    return ++last;
}
// Succeeds for any number, because nothing was stored for it.
Result<> unlisten(std::uint64_t /*listener*/) { return {}; }
Result<> emit(Shell& shell, Text event, std::optional<json::Value> payload) {
    shell.emit(event, json::compact(payload));
    return {};
}
Result<> emit_to(Shell& shell, Target target, Text event, std::optional<json::Value> payload) {
    std::optional<std::string_view> window;
    // The view points into target, which lives until this function returns. Without a label it
    // stays empty and the event is not limited to one window.
    if (target.label) window = *target.label;
    shell.emit(event, json::compact(payload), window);
    return {};
}

// ---- the program

template <const std::string_view& text> Result<Text> identity() { return Text(text); }
// Serves several rows, as the name that a page uses belongs to the row and not to the function.
Result<std::optional<Text>> none() { return std::nullopt; }
Result<bool> yes() { return true; }

// The only operation here that runs as a task, so that opening a link does not hold up the shell's
// single thread.
Result<> open_url(Shell& shell, const Window& caller, Text url) {
    // Asked before anything is opened, and its own refusal reaches the page. A link that cannot be
    // parsed and one that does not open share the sentence below.
    TRY(shell::admit_link(url, caller.label));
    const auto address = Address::parse(url);                 // its text has no blanks or line breaks
    if (!address || !shell.open(address->text())) return fail("Could not open the link.");
    return {};
}

// ---- paths, as texts

Path joined(const Texts& paths) {
    Path path;
    // An absolute piece discards what came before it: "a" and "b" give "a/b", but "a" and "/b"
    // give "/b".
    for (auto& piece : paths) path /= piece;
    return path;
}
Text normal(const Path& path) {
    // Works on the text alone, without looking at the disk or following links: "a/./b/../c/"
    // becomes "a/c/".
    auto text = path.lexically_normal().native();
    // Drops the slash at the end, but leaves the root "/" as it is.
    if (text.size() > 1 && text.ends_with('/')) text.pop_back();
    return text;
}
Result<Text> resolve_directory(platform::Folder directory, std::optional<Text> path) {
    // Joining an absent path adds a slash to the folder, which normal takes off again.
    return normal(platform::folder(directory) / path.value_or(""));
}
Result<Text> resolve(Texts paths) {
    // With this argument a failure does not throw but gives an empty path, and the result is then
    // relative. Otherwise, in "/home/u" the pieces "a" and "../b" give "/home/u/b".
    files::Failure failure;
    return normal(std::filesystem::current_path(failure) / joined(paths));
}
Result<Text> normalize(Text path) { return normal(path); }
Result<Text> join(Texts paths) { return normal(joined(paths)); }
Result<Text> parent(Text path) {
    // Normalised first, or the parent of "/a/b/" would be "/a/b" instead of "/a". A single name
    // such as "a" has none and is refused, while "/" is its own parent.
    Path above = Path(normal(path)).parent_path();
    if (above.empty()) return fail("path does not have a parent");
    return above.native();
}
Result<Text> extension(Text path) {
    // Only the last part counts: "a.tar.gz" gives "gz". A name like ".profile" has no extension
    // and is refused, but "a." gives an empty text.
    auto dotted = Path(path).extension().native();
    if (dotted.empty()) return fail("path does not have an extension");
    return dotted.substr(1);
}
Result<Text> file_name(Text path, std::optional<Text> ext) {
    auto name = Path(normal(path)).filename().native();
    // The ending is compared as plain text, dot included: from "b.txt", ".txt" leaves "b" and
    // "txt" leaves "b.".
    if (ext && name.ends_with(*ext)) name.resize(name.size() - ext->size());
    return name;
}
Result<bool> is_absolute(Text path) { return Path(path).is_absolute(); }

}

// Stands between the two unnamed namespaces because a specialisation must be declared in a
// namespace that encloses its template, and before its first use.
template <> inline constexpr json::Spelling json::names<platform::Folder>[] = {
    "home", "data", "config", "cache", "desktop", "document", "download", "audio", "picture", "public", "template", "video"};

namespace {

constexpr auto at_once = Run::at_once;

// Keys follow the order of the JSON parameters; the shell and the window get none. A wrong number
// of keys does not compile, but two swapped keys of one type would go unnoticed. The rows keep the
// default windows and needs, which do not decide here: the dispatcher puts these names to
// shell::admit_operation instead.
constexpr Command rows[] = {
    command<identity<program_version>>("plugin:app|version", at_once),
    command<identity<program_version>>("plugin:app|shell_version", at_once),
    command<identity<shell::identity.name>>("plugin:app|name", at_once),
    command<identity<shell::identity.identifier>>("plugin:app|identifier", at_once),
    command<none>("plugin:app|bundle_type", at_once),
    command<yes>("plugin:app|supports_multiple_windows", at_once),
    command<listen>("plugin:app|register_listener", at_once, "event"),
    command<unlisten>("plugin:app|remove_listener", at_once, "eventId"),

    command<listen>("plugin:event|listen", at_once, "event"),
    command<unlisten>("plugin:event|unlisten", at_once, "eventId"),
    command<emit>("plugin:event|emit", at_once, "event", "payload"),
    command<emit_to>("plugin:event|emit_to", at_once, "target", "event", "payload"),

    command<open_url>("plugin:opener|open_url", Run::task, "url"),

    command<resolve_directory>("plugin:path|resolve_directory", at_once, "directory", "path"),
    command<resolve>("plugin:path|resolve", at_once, "paths"),
    command<normalize>("plugin:path|normalize", at_once, "path"),
    command<join>("plugin:path|join", at_once, "paths"),
    command<parent>("plugin:path|dirname", at_once, "path"),
    command<extension>("plugin:path|extname", at_once, "path"),
    command<file_name>("plugin:path|basename", at_once, "path", "ext"),
    command<is_absolute>("plugin:path|is_absolute", at_once, "path"),

    command<all_views>("plugin:webview|get_all_webviews", at_once),
    command<view_position>("plugin:webview|webview_position", at_once, "label"),
    command<size>("plugin:webview|webview_size", at_once, "label"),
    command<inspect>("plugin:webview|internal_toggle_devtools", at_once, "label"),

    command<all_windows>("plugin:window|get_all_windows", at_once),
    command<tell<&WindowState::title>>("plugin:window|title", at_once, "label"),
    command<tell<&WindowState::visible>>("plugin:window|is_visible", at_once, "label"),
    command<tell<&WindowState::focused>>("plugin:window|is_focused", at_once, "label"),
    command<tell<&WindowState::minimised>>("plugin:window|is_minimized", at_once, "label"),
    command<tell<&WindowState::maximised>>("plugin:window|is_maximized", at_once, "label"),
    command<tell<&WindowState::full_screen>>("plugin:window|is_fullscreen", at_once, "label"),
    command<tell<&WindowState::decorated>>("plugin:window|is_decorated", at_once, "label"),
    command<tell<&WindowState::resizable>>("plugin:window|is_resizable", at_once, "label"),
    command<tell<&WindowState::resizable>>("plugin:window|is_maximizable", at_once, "label"),
    command<tell<&WindowState::above_others>>("plugin:window|is_always_on_top", at_once, "label"),
    command<always>("plugin:window|is_minimizable", at_once, "label"),
    command<always>("plugin:window|is_closable", at_once, "label"),
    command<always>("plugin:window|is_enabled", at_once, "label"),
    command<position>("plugin:window|inner_position", at_once, "label"),
    command<position>("plugin:window|outer_position", at_once, "label"),
    command<size>("plugin:window|inner_size", at_once, "label"),
    command<size>("plugin:window|outer_size", at_once, "label"),
    command<scale_factor>("plugin:window|scale_factor", at_once, "label"),
    command<theme>("plugin:window|theme", at_once),
    command<none>("plugin:window|activity_name", at_once),                // of phones
    command<none>("plugin:window|scene_identifier", at_once),
    command<current_monitor>("plugin:window|current_monitor", at_once, "label"),
    command<primary_monitor>("plugin:window|primary_monitor", at_once),
    command<monitor_from_point>("plugin:window|monitor_from_point", at_once, "x", "y"),
    command<available_monitors>("plugin:window|available_monitors", at_once),
    command<cursor_position>("plugin:window|cursor_position", at_once),
    command<close>("plugin:window|close", at_once, "label"),
    command<minimise>("plugin:window|minimize", at_once, "label"),
    command<toggle_maximise>("plugin:window|toggle_maximize", at_once, "label"),
    command<toggle_maximise>("plugin:window|internal_toggle_maximize", at_once, "label"),
    command<drag>("plugin:window|start_dragging", at_once, "label"),
};

}

// A view of the rows, which live as long as the program, so the dispatcher can keep pointers to
// them.
const std::span<const Command> commands::shell_operations = rows;
