/*
 * Stands in for a desktop without drawing anything: windows, monitors, pointer, tray icon and
 * dialogs are plain values that a script changes, one JSON object per line. run() waits for script
 * bytes and for the bell of the window thread; listen_to_script() cuts the bytes into lines, and
 * obey() answers a question, passes a call to the listener or a media handler, or lets play() act
 * as the player. Calls of the Shell interface mostly reach the same state through thread.tell or
 * thread.ask. Answers and events leave through say(). Calls still without an answer are counted,
 * so that the end of the script can wait for them.
 */
#include "shell_headless/headless.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/text.h"
#include "base/workers.h"
#include "json/read.h"
#include "shell/assets.h"
#include "shell/picked.h"
#include "shell/window_thread.h"
#include "shell_headless/scripted_desktop.h"
#include <algorithm>
#include <array>
#include <deque>
#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

using json::defaulted, json::required;

namespace shell {
namespace {

struct MonitorLine {
    int x = 0, y = 0, width = 1920, height = 1080;
    // Left, top, width and height. Without it play() takes the whole monitor as the work area.
    std::optional<std::array<int, 4>> work;
    double scale = 1;
    bool primary = false;
    static const json::Record table;
};
struct TrayLine { std::string click; int x = 0, y = 0; static const json::Record table; };

// Whatever the script may say in one line.
struct Line {
    // Repeated in the answer as it came. With null, a thing that was merely done gets no "ok",
    // while questions and errors are answered all the same.
    json::Value id;
    std::string window = "main";
    // One line does one thing: obey() and play() take the first member that applies, in their own
    // order, and ignore the rest.
    std::optional<std::string> command, scheme, focus, close;
    json::Value args = json::Object{};
    std::string method = "GET", address;
    std::map<std::string, std::string> headers;
    // False stands for "not said", because null already has a meaning here.
    json::Value dialog = false;                               // a path, or null for "cancelled"
    std::optional<std::vector<MonitorLine>> monitors;
    std::optional<TrayLine> tray;
    std::optional<bool> panel;
    std::optional<std::array<int, 2>> cursor;
    std::optional<std::array<int, 4>> place;                  // of `window`
    json::Value desktop = nullptr;                            // what other programs show, or true to ask
    std::optional<std::string> keys;
    std::optional<std::vector<std::string>> taken;
    std::optional<int> later, slept;
    bool opened = false, windows = false, upscaled = false, quit = false, fault = false;
    static const json::Record table;
};

struct WindowLine {
    std::string label;
    bool visible, focused;
    int x, y, width, height;
    std::string page;
    // Empty for a window that does not float.
    std::optional<bool> accepts_clicks;
    static const json::Record table;
};

// constinit makes the compiler refuse a table that would need code at start-up, so no other static
// object can meet it half built.
constinit const json::Record MonitorLine::table = {"Monitor", json::lenient, {
    required("x", &MonitorLine::x), required("y", &MonitorLine::y), required("width", &MonitorLine::width),
    required("height", &MonitorLine::height), required("work", &MonitorLine::work),
    defaulted("scale", &MonitorLine::scale), defaulted("primary", &MonitorLine::primary)}};
constinit const json::Record TrayLine::table = {"Tray", json::lenient, {
    required("click", &TrayLine::click), required("x", &TrayLine::x), required("y", &TrayLine::y)}};
constinit const json::Record Line::table = {"Line", json::lenient, {
    defaulted("id", &Line::id), defaulted("window", &Line::window), defaulted("command", &Line::command),
    defaulted("args", &Line::args), defaulted("scheme", &Line::scheme), defaulted("method", &Line::method),
    defaulted("address", &Line::address), defaulted("headers", &Line::headers), defaulted("dialog", &Line::dialog),
    defaulted("opened", &Line::opened), defaulted("windows", &Line::windows), defaulted("monitors", &Line::monitors),
    defaulted("focus", &Line::focus), defaulted("close", &Line::close), defaulted("tray", &Line::tray),
    defaulted("panel", &Line::panel), defaulted("cursor", &Line::cursor), defaulted("place", &Line::place),
    defaulted("desktop", &Line::desktop), defaulted("keys", &Line::keys), defaulted("taken", &Line::taken),
    defaulted("later", &Line::later), defaulted("slept", &Line::slept),
    defaulted("upscaled", &Line::upscaled), defaulted("quit", &Line::quit),
    defaulted("fault", &Line::fault)}};
constinit const json::Record WindowLine::table = {"Window", json::lenient, {
    required("label", &WindowLine::label), required("visible", &WindowLine::visible),
    required("focused", &WindowLine::focused), required("x", &WindowLine::x), required("y", &WindowLine::y),
    required("width", &WindowLine::width), required("height", &WindowLine::height), required("page", &WindowLine::page),
    required("acceptsClicks", &WindowLine::accepts_clicks).unless_empty()}};

// The number of a line that is not understood: whoever gave it waits for an answer.
std::string number_of(std::string_view said) {
    // Readable JSON that does not fit a Line, say through a member of the wrong type, still gives
    // up its id, whatever type that has.
    if (const auto line = json::read<json::Value>(said)) {
        const auto* id = line->find("id");
        return id ? json::compact(*id) : "null";
    }
    // Then only the very start of the text counts. {"id":12,"args":[[[ and so on gives 12; a space
    // after the colon or an id in quotes gives null.
    constexpr std::string_view start = R"({"id":)";           // nested too deeply to be read
    if (!said.starts_with(start)) return "null";
    said.remove_prefix(start.size());
    const std::string digits(said.substr(0, said.find_first_not_of("0123456789")));
    return digits.empty() ? "null" : digits;
}

using Picked = std::optional<std::filesystem::path>;

// Everything it knows belongs to the window thread.
class Headless : public Shell {
public:
    Headless(int input, int output) : input(input), output(output) {}

    // Has to come before run(): the pointer starts as null and is used without a test.
    void listen(Listener& wanted) override { listener = &wanted; }
    // Writes to the map directly and not through the window thread, which reads it in
    // ask_scheme(). So handlers belong in place before run().
    void serve(std::string scheme, MediaHandler handler) override { served[std::move(scheme)] = std::move(handler); }
    int run() override;
    // The first code stays; a later quit, also the one run() gives itself, changes nothing.
    void quit(int code) override { thread.tell([this, code] { if (!ended_with) ended_with = code; }); }
    void post(std::function<void()> job) override { thread.post(std::move(job)); }

    Result<> open_window(const WindowOptions& options) override;
    std::vector<WindowState> windows() override { return thread.ask([this] { return records; }); }
    void show(const std::string& label) override {
        // Visible has to be set first, since give_focus() turns hidden windows away. A window that
        // does not hold the input is shown without getting the focus.
        change(label, [this](WindowState& window) {
            window.visible = true, window.minimised = false;
            if (window.holds_input) give_focus(window.label);
        });
    }
    void hide(const std::string& label) override {
        // A window that holds the input drops its focus without a word to the listener. An
        // ordinary one passes it to no window, and give_focus() then reports the loss.
        change(label, [this](WindowState& window) {
            window.visible = false;
            if (window.holds_input) window.focused = false;
            else if (window.focused) give_focus({});
        });
    }
    void focus(const std::string& label) override { thread.tell([this, label] { give_focus(label); }); }
    void close(const std::string& label) override {
        thread.tell([this, label] {
            if (!find(label)) return;
            // If the listener does not agree, the window stays and its page hears of the wish, so
            // that it can decide.
            if (listener->may_close(label)) destroy(label);
            else emit("close-requested", "null", label);
        });
    }
    void destroy(const std::string& label) override {
        thread.tell([this, label] {
            // The listener hears of it only if a record was removed, so destroying the same window
            // twice reports it once.
            if (std::erase_if(records, [&](auto& window) { return window.label == label; })) listener->destroyed(label);
        });
    }
    void place(const std::string& label, const Rectangle& place) override {
        change(label, [this, place](WindowState& window) { window.place = place; listener->placed(window); });
    }
    void minimise(const std::string& label, bool on) override { change(label, [on](WindowState& w) { w.minimised = on; }); }
    void maximise(const std::string& label, bool on) override { change(label, [on](WindowState& w) { w.maximised = on; }); }
    void full_screen(const std::string& label, bool on) override { change(label, [on](WindowState& w) { w.full_screen = on; }); }
    void keep_above(const std::string& label, bool on) override {
        change(label, [on](WindowState& window) { window.above_others = on; });
    }
    void lie_over(const std::string&, std::uint64_t) override {}
    bool accept_clicks(const std::string& label, bool on) override {
        return thread.ask([&] {
            auto* window = find(label);
            // The comma makes the result true whenever the window floats, also when clicks are
            // being turned off. An empty value means that it does not float, and it must stay
            // empty.
            return window && window->accepts_clicks && (window->accepts_clicks = on, true);
        });
    }
    void set_ground(const std::string&, double) override {}
    void drag(const std::string&) override {}
    void drag_edge(const std::string&, std::string_view) override {}
    void set_title(const std::string& label, std::string title) override {
        change(label, [title = std::move(title)](WindowState& window) { window.title = title; });
    }
    std::vector<Monitor> monitors() override { return thread.ask([this] { return screens; }); }
    std::optional<std::pair<int, int>> cursor() override { return thread.ask([this] { return pointer; }); }
    platform::Desktop& desktop() override { return others; }

    void emit(std::string_view event, std::string_view payload, std::optional<std::string_view> window) override {
        // The payload goes in as it is and must be JSON already; the names are quoted here.
        say(R"({{"event":{},"window":{},"payload":{}}})", text(event), window ? text(*window) : "null", payload);
    }
    Picked ask_for_path(const FileDialog& dialog) override;
    bool open(const std::string& link_or_path) override {
        return thread.ask([&] { handed_over.push_back(link_or_path); return true; });
    }
    void show_tray(std::string) override { thread.tell([this] { has_icon = true; }); }
    bool has_tray() override { return thread.ask([this] { return has_icon && has_panel; }); }

private:
    static std::string text(std::string_view from) { return json::compact(std::string(from)); }
    template <class... A> void say(fmt::format_string<A...> format, A&&... parts);

    // The pointer holds only until a window is opened or destroyed, as both may move the records.
    // Look it up again in each job.
    WindowState* find(std::string_view label) {
        auto found = std::ranges::find(records, label, &WindowState::label);
        return found == records.end() ? nullptr : &*found;
    }
    // The label is copied into the job, which may run after the caller's string is gone. An
    // unknown label is passed over silently.
    void change(const std::string& label, std::function<void(WindowState&)> change) {
        thread.tell([this, label, change = std::move(change)] { if (auto* window = find(label)) change(*window); });
    }
    void give_focus(std::string_view label);

    void listen_to_script();
    void end_script(std::chrono::milliseconds patience);      // for answers to what it asked
    void obey(const std::string& line);
    std::vector<WindowLine> list_windows() const;
    bool play(const Line& line);
    void refuse(const std::string& id, const Error& refusal);
    void ask_core(Line& line, const std::string& id);
    void ask_scheme(Line& line, const std::string& id);
    void answer_dialog(const json::Value& picked);

    const int input, output;
    // Stands before the thread, whose callback rings it: members are built in this order and
    // destroyed in the reverse one.
    DoorBell bell;
    WindowThread thread{[this] { bell.ring(); }};
    // Keeps lines whole when answers come from several threads at once.
    std::mutex writing;
    ScriptedDesktop others{[this] { thread.tell([this] { give_focus({}); }); }};

    Listener* listener = nullptr;
    std::map<std::string, MediaHandler, std::less<>> served;
    std::vector<WindowState> records;
    std::vector<Monitor> screens{{{0, 0, 1920, 1080}, {0, 0, 1920, 1080}, 1, true}};
    std::vector<std::string> handed_over;
    // This queue and the next are never both filled: an answer is kept only when no dialog waits,
    // and a dialog waits only when no answer is kept.
    std::deque<Picked> picked;                                // answers that no dialog took yet
    std::deque<std::promise<Picked>> dialogs;                 // that wait for their answer
    // A deque does not move its elements when it grows at the end, and nothing here takes one out,
    // so each lasts as long as the shell.
    std::deque<ClocksAhead> clocks;
    std::optional<std::pair<int, int>> pointer;
    bool has_icon = false, has_panel = true;

    std::string heard;                                        // the start of a line
    // Raised before a call is handed on and lowered on the window thread after its answer is
    // written.
    int unanswered = 0;
    std::optional<std::chrono::steady_clock::time_point> last_moment;       // set when the script has ended
    std::optional<int> ended_with;
};

template <class... A> void Headless::say(fmt::format_string<A...> format, A&&... parts) {
    std::string line = fmt::format(format, std::forward<A>(parts)...) + '\n';
    std::lock_guard lock(writing);
    // A write may take only part of the line, so the rest is tried again, as it is after a signal.
    // After another error the rest of the line is dropped.
    for (std::string_view rest = line; !rest.empty();) {
        auto written = ::write(output, rest.data(), rest.size());
        if (written < 0 && errno != EINTR) return;
        if (written > 0) rest.remove_prefix(written);
    }
}

Result<> Headless::open_window(const WindowOptions& options) {
    return thread.ask([&]() -> Result<> {
        // Windows are found by label alone, so two of the same name could not be told apart.
        if (find(options.label)) return fail("A window of that name is open already.");
        records.push_back({.label = options.label, .page = options.page, .title = options.title, .visible = options.visible,
                           .place = {0, 0, options.width, options.height}, .decorated = options.decorated,
                           .resizable = options.resizable, .above_others = options.above_others,
                           .holds_input = options.holds_input,
                           .accepts_clicks = options.floating ? std::optional(false) : std::nullopt});
        // Only now, because give_focus() looks for the window among the records.
        if (options.visible && options.takes_focus) give_focus(options.label);
        return {};
    });
}

void Headless::give_focus(std::string_view label) {
    auto* next = find(label);
    // The last test asks whether accepts_clicks holds a value, not which one, so a floating window
    // gets no focus here, whether it takes clicks or not.
    if (next && (!next->visible || next->focused || next->accepts_clicks)) return;
    // A window that holds the input gets its focus beside the ordinary one. If "main" has the
    // focus and such a window is shown, both are marked as focused; an unknown label then takes it
    // from "main" alone and leaves the other as it is.
    if (!next || !next->holds_input) {                        // else the program in front notices nothing
        for (auto& window : records)
            if (!window.holds_input && std::exchange(window.focused, false)) listener->focused(window.label, false);
        if (!next) return;
        others.launcher_has_focus();
    }
    next->focused = true, next->minimised = false, listener->focused(next->label, true);
}

Picked Headless::ask_for_path(const FileDialog& dialog) {
    // Only the queueing happens on the window thread; the wait is outside, because that thread has
    // to read the answer from the script. A caller on the window thread itself would wait for
    // something only it can deliver.
    auto answered = thread.ask([this] {
        std::promise<Picked> answer;
        auto promised = std::make_shared<std::future<Picked>>(answer.get_future());
        // An answer given beforehand is used at once, even after the script has ended. Otherwise
        // the dialog waits in the queue, unless no more lines will come.
        if (!picked.empty()) answer.set_value(picked.front()), picked.pop_front();
        else if (!last_moment) dialogs.push_back(std::move(answer));
        return promised;                                      // without an answer: a broken promise
    });
    try { return answered ? without_links(dialog, answered->get()) : std::nullopt; } catch (const std::future_error&) { return {}; }
}

void Headless::answer_dialog(const json::Value& answer) {
    // Anything but a string counts as cancelled. The dialog that has waited longest gets the
    // answer.
    auto* path = std::get_if<std::string>(&answer);
    Picked chosen = path ? Picked(*path) : std::nullopt;
    if (dialogs.empty()) return picked.push_back(chosen);
    dialogs.front().set_value(chosen);
    dialogs.pop_front();
}

int Headless::run() {
    // A shared pointer calls its deleter even for null, so this runs on each way out of the
    // function. Clearing the dialogs breaks their promises, which wakes whoever still waits in
    // ask_for_path().
    const std::shared_ptr<void> last(nullptr, [this](void*) { thread.end(), dialogs.clear(); });     // also after a fault
    while (!ended_with) {
        // poll() skips a negative descriptor, so nothing is read once the script has ended. From
        // then on it wakes at least every 100 ms to look at the deadline; before that it sleeps
        // until something happens.
        pollfd ready[] = {{last_moment ? -1 : input, POLLIN, 0}, {bell.descriptor(), POLLIN, 0}};
        ::poll(ready, 2, last_moment ? 100 : -1);
        // What was done before an answer holds before the next line.
        if (bell.answer()) thread.run_jobs();
        if (ready[0].revents) listen_to_script();
        // With a patience of 200 ms and one call that is never answered, the end comes after about
        // 300 ms at the latest; with none open it comes at once.
        if (last_moment && (!unanswered || steady_now() > *last_moment)) quit(0);
    }
    listener->exiting();
    return *ended_with;
}

void Headless::end_script(std::chrono::milliseconds patience) {
    last_moment = steady_now() + patience;
    // Waiting dialogs count as cancelled from here, so the calls that wait for them can still
    // finish and be counted off.
    dialogs.clear();
}

void Headless::listen_to_script() {
    char bytes[65'536];
    auto count = ::read(input, bytes, sizeof bytes);
    if (count < 0 && errno == EINTR) return;
    // At the end of the input a last line without a newline gets one, so that it is obeyed too.
    if (count > 0) heard.append(bytes, count);
    else if (!heard.empty()) heard += '\n';
    std::size_t from = 0;
    // From "ab\n\ncd" it obeys "ab", skips the empty line and keeps "cd" for the next read. Once a
    // line has ended the script, those behind it are not obeyed.
    for (std::size_t end; !last_moment && (end = heard.find('\n', from)) != heard.npos; from = end + 1)
        if (end > from) obey(heard.substr(from, end - from));
    heard.erase(0, from);
    if (count <= 0 && !last_moment) end_script(std::chrono::seconds(10));
}

void Headless::obey(const std::string& said) {
    auto read = json::read<Line>(said);
    if (!read) return say(R"({{"id":{},"error":{}}})", number_of(said), text(read.error().text));
    Line& line = *read;
    const std::string id = json::compact(line.id);
    if (line.command) return ask_core(line, id);
    if (line.scheme) return ask_scheme(line, id);
    if (line.opened) return say(R"({{"id":{},"ok":{}}})", id, json::compact(handed_over));
    if (line.windows) return say(R"({{"id":{},"ok":{}}})", id, json::compact(list_windows()));
    if (line.upscaled) return say(R"({{"id":{},"ok":{}}})", id, json::compact(others.redrawn()));
    // True has to be tested before the next case, which takes every value but null as something to
    // show.
    if (line.desktop == json::Value(true)) return say(R"({{"id":{},"ok":{}}})", id, json::compact(others.state()));
    if (line.desktop != json::Value(nullptr)) {
        const auto shown = json::read_free<ScriptedDesktop::Line>(line.desktop);
        if (!shown) return say(R"({{"id":{},"error":{}}})", id, text(shown.error().text));
        others.show(*shown);
    } else if (!play(line)) return say(R"({{"id":{},"error":"The line asks for nothing."}})", id);
    if (line.id != json::Value(nullptr)) say(R"({{"id":{},"ok":null}})", id);
}

std::vector<WindowLine> Headless::list_windows() const {
    std::vector<WindowLine> all;
    for (auto& w : records)
        all.push_back({w.label, w.visible, w.focused, w.place.x, w.place.y, w.place.width, w.place.height, w.page,
                       w.accepts_clicks});
    return all;
}

// What a player or the desktop does. False when the line says nothing of the kind.
bool Headless::play(const Line& line) {
    // Compared with false and not with null, so that a null gets through and cancels the dialog.
    if (line.dialog != json::Value(false)) answer_dialog(line.dialog);
    else if (line.monitors) {
        // The list replaces all monitors; those the line leaves out are gone.
        screens.clear();
        for (auto& m : *line.monitors) {
            Rectangle area{m.x, m.y, m.width, m.height};
            screens.push_back({area, m.work ? Rectangle{(*m.work)[0], (*m.work)[1], (*m.work)[2], (*m.work)[3]} : area, m.scale, m.primary});
        }
    } else if (line.focus) give_focus(*line.focus);           // of an unknown name: another program has it
    else if (line.close) close(*line.close);
    else if (line.tray) {
        // Every word but "right" means the left button. Without an icon or a panel the click is
        // lost, yet the line counts as done.
        const auto button = line.tray->click == "right" ? TrayClick::Button::right : TrayClick::Button::left;
        if (has_tray()) listener->tray_clicked({button, line.tray->x, line.tray->y});
    } else if (line.panel) has_panel = *line.panel;
    else if (line.cursor) pointer = {(*line.cursor)[0], (*line.cursor)[1]};
    else if (line.keys) others.press(*line.keys);
    else if (line.taken) others.take(*line.taken);
    else if (line.later) clocks.emplace_back(std::chrono::milliseconds(*line.later));
    else if (line.slept) clocks.emplace_back(std::chrono::milliseconds(*line.slept), true);
    else if (line.place) place(line.window, {(*line.place)[0], (*line.place)[1], (*line.place)[2], (*line.place)[3]});
    else if (line.fault) throw std::runtime_error("a fault on the window thread");
    else if (line.quit) end_script(std::chrono::milliseconds(200));
    else return false;
    return true;
}

void Headless::refuse(const std::string& id, const Error& refusal) {
    // Each part brings its own comma, and an empty one vanishes whole. With the code "busy" and
    // nothing in about, the line is {"id":3,"code":"busy","error":"..."}.
    const auto member = [](std::string_view name, const std::string& said) {
        return said.empty() ? "" : fmt::format(R"("{}":{},)", name, text(valid_utf8(said)));
    };
    say(R"({{"id":{},{}{}"error":{}}})", id, member("code", refusal.code), member("about", refusal.about),
        text(refusal.text));
}

void Headless::ask_core(Line& line, const std::string& id) {
    // Counted before the call, since the reply may come before called() returns.
    ++unanswered;
    Call call{line.window, *line.command, json::compact(line.args), [this, id](Result<Reply> reply) {
        if (!reply) refuse(id, reply.error());
        else if (reply->bytes) say(R"({{"id":{},"bytes":"{}"}})", id, base64(reply->content));
        else say(R"({{"id":{},"ok":{}}})", id, reply->content);
        // Comes after say(), so that run() cannot see a count of zero and leave before the answer
        // is written. The reply may be on another thread, hence the job.
        thread.tell([this] { --unanswered; });
    }};
    listener->called(std::move(call));
}

void Headless::ask_scheme(Line& line, const std::string& id) {
    auto answer = [this, id](const MediaAnswer& answer) {
        say(R"({{"id":{},"status":{},"headers":{},"body":"{}"}})", id, answer.status, json::compact(answer.headers), base64(answer.body));
        thread.tell([this] { --unanswered; });
    };
    ++unanswered;
    std::map<std::string, std::string> headers;
    // Names that differ only in case fall together and the first in the map's order stays: of
    // "Range" and "range" it is the value of "Range", as capitals sort first.
    for (auto& [name, value] : line.headers) headers.emplace(ascii_lower(name), std::move(value));
    // A registered handler goes before the built-in pages, even for their own scheme; what neither
    // covers is answered with 404.
    auto found = served.find(handler_name(*line.scheme, line.address));
    if (found != served.end()) found->second({line.window, line.method, line.address, std::move(headers)}, answer);
    else if (*line.scheme == page_scheme) answer(serve_page(line.address));
    else answer({.status = 404, .headers = {}, .body = {}});
}

}

// The descriptors stay the caller's: they are read and written here but not closed, and must
// outlast the shell's use of them.
std::unique_ptr<Shell> headless(int input, int output) { return std::make_unique<Headless>(input, output); }

}
