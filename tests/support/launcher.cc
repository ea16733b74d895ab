/*
 * Runs the launcher as a child process and talks to it in lines of JSON over pipes; its standard
 * error goes to a file. `begin` and `look` send a question under a fresh number, and `hear` reads
 * one line and files it under `answers` or `events`. `answer` and `event` call `hear` until what
 * they want is there, so lines that come in another order are kept for later. `wait` reads to the
 * end and collects the exit code.
 */
#include "support/launcher.h"
#include "base/base64.h"
#include "json/read.h"
#include <array>
#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <stdexcept>
#include <sys/wait.h>
#include <unistd.h>

namespace {

constexpr int patience_ms = 30'000;
constexpr std::string_view identifier = "com.glimmerfall.launcher.rarozuv";

struct Event { std::string event; json::Value payload; static const json::Record table; };
constinit const json::Record Event::table = {"Event", json::lenient, {
    json::required("event", &Event::event), json::required("payload", &Event::payload)}};

// "id" stands first, the answer's only other member after it.
std::string_view rest_after(std::string_view line, std::string_view key) {
    // Drops the closing brace: {"id":7,"ok":true} with the key ,"ok": gives true. An absent key
    // gives an empty view.
    const auto at = line.find(key);
    return at == line.npos ? std::string_view() : line.substr(at + key.size(), line.size() - at - key.size() - 1);
}

std::string text_of(std::string_view line) {
    // `ok` is tried first because its value may itself hold a member `error` or `bytes`. That
    // value stays JSON, an error gets "! " in front, and bytes are decoded.
    if (auto value = rest_after(line, R"(,"ok":)"); !value.empty()) return std::string(value);
    if (auto sentence = rest_after(line, R"(,"error":)"); !sentence.empty()) return "! " + json::read<std::string>(sentence).value();
    if (auto bytes = rest_after(line, R"(,"bytes":)"); !bytes.empty()) return from_base64(json::read<std::string>(bytes).value()).value();
    return std::string(line);
}

}

std::filesystem::path Launcher::data(const TemporaryFolder& home) { return home / "data" / identifier; }
std::filesystem::path Launcher::configuration(const TemporaryFolder& home) { return home / "config" / identifier; }

std::filesystem::path Launcher::built() {
    return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "launcher-headless";
}

Launcher::Launcher(const TemporaryFolder& home, const std::vector<std::string>& arguments,
                   const std::filesystem::path& program) {
    static int starts = 0;
    error_file = home / fmt::format("errors-{}", ++starts);
    std::vector<const char*> command{program.c_str()};
    for (auto& argument : arguments) command.push_back(argument.c_str());
    command.push_back(nullptr);

    std::array<int, 2> input, output;
    // The copies that `dup2` makes stay open through `execv`, and these originals do not.
    // Otherwise the child would hold the writing end of its own input and never see it end.
    if (pipe2(input.data(), O_CLOEXEC) != 0 || pipe2(output.data(), O_CLOEXEC) != 0) throw std::runtime_error("no pipe");
    const std::string folders[] = {home.path, home / "data", home / "config", home / "cache"};
    if ((process = fork()) == 0) {
        const int errors = open(error_file.c_str(), O_CREAT | O_WRONLY | O_TRUNC, 0600);
        dup2(input[0], 0), dup2(output[1], 1), dup2(errors, 2);
        setenv("HOME", folders[0].c_str(), 1);
        setenv("XDG_DATA_HOME", folders[1].c_str(), 1);
        setenv("XDG_CONFIG_HOME", folders[2].c_str(), 1);
        setenv("XDG_CACHE_HOME", folders[3].c_str(), 1);
        setenv("TMPDIR", folders[0].c_str(), 1);
        unsetenv("DISPLAY");                                  // web games are played without a window
        execv(program.c_str(), const_cast<char* const*>(command.data()));
        // Reached when `execv` fails; `_exit` leaves the test's own buffers and destructors alone.
        _exit(127);
    }
    // With `output[1]` still open here, `read` would not report the end once the child is gone.
    close(input[0]), close(output[1]);
    to = input[1], from = output[0];
}

Launcher::~Launcher() {
    if (process > 0) kill(process, SIGKILL), waitpid(process, nullptr, 0);
    close(to), close(from);
}

void Launcher::say(std::string_view line) {
    const std::string whole = fmt::format("{}\n", line);
    if (write(to, whole.data(), whole.size()) != ssize_t(whole.size())) throw std::runtime_error("the launcher does not listen");
}

bool Launcher::hear() {
    std::size_t end;
    // A read may bring part of a line or several lines; what follows the first stays in `heard`
    // for the next call. The 30 seconds of patience start anew with each wait.
    while ((end = heard.find('\n')) == heard.npos) {
        pollfd ready{from, POLLIN, 0};
        if (poll(&ready, 1, patience_ms) == 0) throw std::runtime_error("the launcher is silent");
        std::array<char, 65'536> bytes;
        const auto count = read(from, bytes.data(), bytes.size());
        if (count <= 0) return false;
        heard.append(bytes.data(), count);
    }
    const std::string line = heard.substr(0, end);
    heard.erase(0, end + 1);
    if (line.starts_with(R"({"id":null)")) throw std::runtime_error(line);
    // Without both members of `Event` the line is taken as an answer, whose number `atoi` reads up
    // to the comma: 12 from {"id":12,"ok":true}.
    if (auto event = json::read<Event>(line)) events.emplace_back(event->event, json::compact(event->payload));
    else answers[std::atoi(line.c_str() + std::string_view(R"({"id":)").size())] = line;
    return true;
}

int Launcher::begin(std::string_view command, std::string_view arguments, std::string_view window) {
    say(fmt::format(R"({{"id":{},"window":"{}","command":"{}","args":{}}})", ++next_id, window, command, arguments));
    return next_id;
}

std::string Launcher::answer(int id) {
    while (!answers.contains(id)) if (!hear()) throw std::runtime_error("the launcher ended without an answer: " + errors());
    // Taken out of the map, so an answer can be fetched once.
    return text_of(answers.extract(id).mapped());
}

std::string Launcher::ask(std::string_view command, std::string_view arguments, std::string_view window) {
    return answer(begin(command, arguments, window));
}

std::string Launcher::look(std::string_view members) {
    say(fmt::format(R"({{"id":{},{}}})", ++next_id, members));
    return answer(next_id);
}

std::string Launcher::event(std::string_view name) {
    // `seen` skips events already compared; those with other names stay in order for later calls.
    for (std::size_t seen = 0;; ++seen) {
        while (seen >= events.size()) if (!hear()) throw std::runtime_error("the launcher ended without the event");
        if (events[seen].first != name) continue;
        std::string payload = std::move(events[seen].second);
        events.erase(events.begin() + seen);
        return payload;
    }
}

int Launcher::finish() {
    say(R"({"quit":true})");
    return wait();
}

int Launcher::wait() {
    while (process > 0 && hear()) {}
    // The -1 keeps the destructor from killing a number that may belong to another process by now,
    // and lets a second `wait` return the same result. A child ended by a signal also gives -1 as
    // its code.
    if (process > 0) waitpid(std::exchange(process, -1), &status, 0);
    return WIFEXITED(status) ? WEXITSTATUS(status) : -1;
}

std::string Launcher::errors() const { return text_in(error_file); }
