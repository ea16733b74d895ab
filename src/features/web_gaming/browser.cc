#include "web_gaming/browser.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/pipe.h"
#include "json/read.h"
#include <algorithm>
#include <array>
#include <charconv>
#include <fmt/format.h>
#include <thread>
#include <unistd.h>

namespace web_gaming {

using namespace std::string_view_literals;
using namespace std::chrono_literals;

constinit const json::Record Browser::Event::table = {"Event", json::lenient, {
    json::defaulted("id", &Event::answered),
    json::defaulted("error", &Event::refusal),
    json::defaulted("method", &Event::method),
    json::defaulted("sessionId", &Event::session),
    json::defaulted("params", &Event::parameters)}};

namespace {

struct Order {
    std::uint64_t id;
    std::string method, session;
    json::Value parameters;
    static const json::Record table;
};
constinit const json::Record Order::table = {"Order", json::lenient, {
    json::required("id", &Order::id),
    json::required("method", &Order::method),
    json::defaulted("sessionId", &Order::session).unless_empty(),
    json::required("params", &Order::parameters)}};

// WebGL wants a graphics card, or to be told that there is none.
bool has_graphics_card() {
    files::Failure failure;
    for (std::filesystem::directory_iterator device("/dev/dri", failure), end; device != end; device.increment(failure))
        if (device->path().filename().native().starts_with("renderD")) return true;
    return false;
}

// No page may fetch the next one ahead: that would be shown without a question to us. In a private session nothing is
// saved unless the player says where. The browser keeps this from its first start in a folder on.
Result<> write_rules(const files::Path& site_data, bool is_private) {
    const files::Path folder = site_data / "Default", file = folder / "Preferences";
    if (files::kind_of(file) == files::Kind::file) return {};
    const std::string rules = fmt::format(
        R"({{"net":{{"network_prediction_options":2}},"download":{{"prompt_for_download":{}}}}})", is_private);
    if (files::make_folders(folder) || files::replace(file, rules, folder / "Preferences.new", 0600))
        return fail("its folder cannot be written.");
    return {};
}

// An address like mailto: starts another program, and no page asks us for one. The browser calls these by their names;
// it finds what refuses them first.
Result<std::string> path_without_openers(const files::Path& site_data) {
    const files::Path folder = site_data / "refused";
    files::Failure failure = files::make_folders(folder);
    for (const char* opener : {"xdg-open", "xdg-email"}) {
        if (failure || files::is_link(folder / opener)) continue;
        std::filesystem::create_symlink("/bin/false", folder / opener, failure);
    }
    if (failure) return fail("its folder cannot be written.");
    const char* path = std::getenv("PATH");
    return fmt::format("{}:{}", folder.native(), path ? path : "");
}

// What a page sends may hold any bytes, and the browser spells some as half a surrogate pair, which no text can have.
// Each becomes U+FFFD.
void replace_half_pairs(std::span<char> message) {
    const auto unit_at = [&](std::size_t at) {                // the code unit that is escaped there, or 0
        unsigned unit = 0;
        if (at + 6 <= message.size() && message[at] == '\\' && message[at + 1] == 'u')
            std::from_chars(&message[at + 2], &message[at + 2] + 4, unit, 16);
        return unit;
    };
    const auto is_first = [](unsigned unit) { return unit >> 10 == 0xd800 >> 10; };
    const auto is_second = [](unsigned unit) { return unit >> 10 == 0xdc00 >> 10; };
    for (std::size_t at = 0; at < message.size();) {
        const unsigned unit = unit_at(at);
        if (is_first(unit) && is_second(unit_at(at + 6))) at += 12;
        else if (is_first(unit) || is_second(unit)) std::ranges::copy("fffd"sv, &message[at + 2]), at += 6;
        else at += message[at] == '\\' ? 2 : 1;
    }
}

// A browser that was killed leaves its marks: a folder among the temporary ones, and the number of its process, which
// another program may have by now. Nobody uses the site data, so they mean nothing.
void remove_marks(const files::Path& site_data) {
    files::Failure failure;
    const files::Path folder = std::filesystem::read_symlink(site_data / "SingletonSocket", failure).parent_path();
    if (!failure && is_temporary_name(folder.filename().native(), "org.chromium.Chromium."))
        (void)files::remove_tree(folder);
    for (const char* mark : {"SingletonCookie", "SingletonLock", "SingletonSocket"})
        (void)files::remove(site_data / mark);
}

std::vector<std::string> arguments_for(const files::Path& site_data, std::string_view switches) {
    constexpr std::string_view off = "--disable-features=";
    std::string features = "HttpsFirstDialogUi";              // takes a refused http: page for an unsafe one, and asks
    std::vector<std::string> arguments = {
        "--remote-debugging-pipe",
        "--app=" + std::string(Browser::first_page),          // the game's own address would not wait for our rules
        "--user-data-dir=" + site_data.native(),
        "--window-size=1200,780", "--no-first-run", "--no-default-browser-check",
        "--test-type",                                        // no bar above the game about switches it does not know
        "--disable-blink-features=AutomationControlled",      // a person plays: some sites keep out who says otherwise
        std::getenv("DISPLAY") ? "--ozone-platform=x11" : "--headless=new"};
    if (::geteuid() == 0) arguments.push_back("--no-sandbox");                // it has none for the system's own user
    if (!has_graphics_card()) arguments.push_back("--enable-unsafe-swiftshader");
    for (auto word : split(switches, ' ')) {
        if (word.starts_with(off)) features.append(",").append(word.substr(off.size()));
        else if (!word.empty()) arguments.emplace_back(word);
    }
    arguments.push_back(std::string(off) + features);         // of several such words only the last one counts
    return arguments;
}

}

Result<> Browser::start(const files::Path& folder, bool is_private, std::string_view switches, int lock) {
    site_data = folder;
    remove_marks(site_data);
    TRY(write_rules(site_data, is_private));
    const std::string path = TRY(path_without_openers(site_data));
    auto down = files::make_pipe(), up = files::make_pipe();
    if (!down || !up) return fail("no pipe could be made.");
    platform::Command command{browser_program, arguments_for(site_data, switches)};
    command.environment["PATH"] = path;
    command.descriptors = {down->from.fd(), up->to.fd(), lock};
    command.shares_session = true;                            // whoever ends our group leaves it the time to save
    process = TRY(platform::Process::start(command));
    orders = std::move(down->to);
    events = std::move(up->from);
    return {};
}

std::uint64_t Browser::ask(std::string_view method, json::Object parameters, std::string_view session) {
    const std::lock_guard lock(mutex);
    const Order order{++asked, std::string(method), std::string(session), std::move(parameters)};
    (void)orders.write(bytes_of(json::compact(order) + '\0'));                // without a reader it is about to end
    return order.id;
}

bool Browser::listen() {
    std::array<std::byte, 65'536> bytes;
    const ssize_t count = ::read(events.fd(), bytes.data(), bytes.size());
    if (count > 0) heard += text_of(std::span(bytes).first(std::size_t(count)));
    return count > 0 || (count < 0 && errno == EINTR);
}

std::optional<Browser::Event> Browser::next() {
    for (std::size_t end; (end = heard.find('\0')) != heard.npos;) {
        replace_half_pairs(std::span(heard).first(end));
        auto event = json::read<Event>(std::string_view(heard).substr(0, end));
        heard.erase(0, end + 1);
        if (event) return std::move(*event);
    }
    return std::nullopt;
}

int Browser::end() {
    {
        const std::lock_guard lock(mutex);
        orders = {};
    }
    events = {};
    for (const auto latest = steady_now() + 10s; !process.has_ended(); std::this_thread::sleep_for(10ms))
        if (steady_now() > latest) process.stop();
    remove_marks(site_data);
    return process.exit_code().value_or(0);
}

}
