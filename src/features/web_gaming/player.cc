#include "web_gaming/player.h"
#include "base/base64.h"
#include "base/workers.h"
#include "net/client.h"
#include "platform/private_folder.h"
#include "platform/window_title.h"
#include "web_gaming/browser.h"
#include "web_gaming/page_script.h"
#include "web_gaming/player_target.h"
#include "web_gaming/refusal_page.h"
#include "web_gaming/site_data.h"
#include "web_gaming/variables.h"
#include <csignal>
#include <fmt/format.h>
#include <poll.h>
#include <ranges>

namespace web_gaming {
namespace {

using std::string, std::string_view;
using namespace std::chrono_literals;

// What the player is asked about. Where requests go elsewhere than their address says, our own client answers: the
// browser knows neither the way nor the authority.
json::Array request_patterns(const net::Endpoints& endpoints) {
    json::Array patterns{json::Object{{"urlPattern", "*"}, {"resourceType", "Document"}}};
    for (auto& start : endpoints.connect | std::views::keys) {
        const char* end = start.contains('/') ? "*" : "/*";
        patterns.emplace_back(json::Object{{"urlPattern", "https://" + start + end}});
    }
    return patterns;
}

string text_in(const json::Value& value, string_view member) {
    const auto* text = value.find<string>(member);
    return text ? *text : string();
}

// What a page sends, byte by byte. Nothing where the browser does not tell it, as of files on the disk.
std::optional<string> body_of(const json::Value& request) {
    const auto* pieces = request.find<json::Array>("postDataEntries");
    if (!pieces && request.find("hasPostData")) return std::nullopt;
    string body;
    for (auto& piece : pieces ? *pieces : json::Array()) {
        const auto bytes = from_base64(text_in(piece, "bytes"));
        if (!bytes || bytes->empty()) return std::nullopt;
        body += *bytes;
    }
    return body;
}

// Rung by what asks this program to end: the launcher, or the end of the session.
DoorBell& ending() {
    static DoorBell bell;
    return bell;
}

void expect_end() {
    ending();                                                 // made here, not by a signal
    for (int signal : {SIGTERM, SIGINT, SIGHUP}) std::signal(signal, [](int) { ending().ring(); });
}

class Player {
public:
    Player(const Target& target, bool is_private, std::shared_ptr<const net::Endpoints> endpoints, string playground)
        : target(target), is_private(is_private), playground(std::move(playground)), client(std::move(endpoints)) {}
    ~Player() { client.end(); }

    // Answers the browser's exit code.
    Result<int> show(const files::Path& site_data, int lock);

private:
    void follow(const Browser::Event& event);
    // Each new one waits until it is told to go on.
    void meet_all(string_view kind, string_view session = {}) {
        browser.ask("Target.setAutoAttach", {{"autoAttach", true}, {"waitForDebuggerOnStart", true}, {"flatten", true},
                                             {"filter", json::Array{json::Object{{"type", string(kind)}}}}}, session);
    }
    void meet_window(const string& session, const string& page);
    void meet_frame(string_view session);
    void prepare(string_view session, std::initializer_list<string> scripts);
    void open_page(const string& session, const string& page);
    void close_window(const string& page) { browser.ask("Target.closeTarget", {{"targetId", page}}); }
    void open(const string& address) { browser.ask("Page.navigate", {{"url", address}}, game_session); }
    void look_at(const json::Value& frame);
    void decide(const Browser::Event& request);
    void explain(const Address& refused);
    void answer(string_view session, const string& id, const json::Value& request);
    string_view home() const { return target.has_home ? playground : string_view(); }
    void name_window(string_view page) {
        if (const auto address = Address::parse(page)) title->set(window_title(*address, target.title, is_private));
    }

    const Target& target;
    const bool is_private;
    const string playground;
    Browser browser;
    std::optional<platform::WindowTitle> title;
    string game_session, game_page;                           // the window's one page, as the browser names it
    bool is_shown = false, has_past = true;
    string explanation;                                       // our own page in the place of a first one
    std::map<std::uint64_t, std::function<void(bool done)>> awaited;          // what follows an answer, by its number
    net::Client client;
    Workers answering{8};
};

Result<int> Player::show(const files::Path& site_data, int lock) {
    expect_end();
    TRY(browser.start(site_data, is_private, variables::told(variables::switches).value_or(""), lock));
    title.emplace(browser.pid());
    meet_all("page");
    while (true) {
        std::array<pollfd, 3> sources{
            {{browser.descriptor(), POLLIN, 0}, {title->descriptor(), POLLIN, 0}, {ending().descriptor(), POLLIN, 0}}};
        ::poll(sources.data(), sources.size(), title->awaits_window() ? 50 : -1);
        if (sources[2].revents) return browser.end();
        title->watch();
        if (!sources[0].revents) continue;
        if (!browser.listen()) {
            const int code = browser.end();
            if (game_session.empty()) return fail("the browser ended at once.", string(no_window_code));
            return code;
        }
        while (const auto event = browser.next()) follow(*event);
    }
}

void Player::follow(const Browser::Event& event) {
    if (auto next = awaited.extract(event.answered)) return next.mapped()(event.refusal == json::Value());
    const json::Value& told = event.parameters;
    if (event.method == "Target.attachedToTarget") {
        const json::Value* met = told.find("targetInfo");
        const string session = text_in(told, "sessionId");
        if (met && text_in(*met, "type") == "iframe") meet_frame(session);
        else meet_window(session, met ? text_in(*met, "targetId") : "");
    } else if (event.method == "Target.detachedFromTarget" && text_in(told, "sessionId") == game_session) {
        browser.ask("Browser.close");
    }
    if (event.method == "Fetch.requestPaused") decide(event);
    if (event.session != game_session) return;
    if (const json::Value* frame = told.find("frame"); frame && event.method == "Page.frameNavigated") look_at(*frame);
    // There is no way back to the empty page before the first one. It stays while the game is on its way elsewhere.
    if (is_shown && std::exchange(has_past, false))
        awaited[browser.ask("Page.resetNavigationHistory", {}, game_session)] = [this](bool done) { has_past = !done; };
}

// The first one is the game's. Others load nothing and are closed, but not while they wait: that would freeze the page
// that opened them. One that its opener has no hold on goes on only when its first request does: that closes it too.
void Player::meet_window(const string& session, const string& page) {
    if (game_session.empty()) return open_page(session, page);
    if (page == game_page) return;
    browser.ask("Fetch.enable", {}, session);
    awaited[browser.ask("Runtime.runIfWaitingForDebugger", {}, session)] = [this, page](bool) { close_window(page); };
}

// Frames of other sites are on their own, and take the keys while they have the focus.
void Player::meet_frame(string_view session) {
    prepare(session, {page_script(home())});
    browser.ask("Runtime.runIfWaitingForDebugger", {}, session);
}

// While it waits, so that it and the frames in it begin with their scripts.
void Player::prepare(string_view session, std::initializer_list<string> scripts) {
    browser.ask("Page.enable", {}, session);                  // or there are no scripts
    meet_all("iframe", session);
    for (const string& script : scripts)
        if (!script.empty()) browser.ask("Page.addScriptToEvaluateOnNewDocument", {{"source", script}}, session);
}

void Player::look_at(const json::Value& frame) {
    const string missed = text_in(frame, "unreachableUrl"), page = text_in(frame, "url");
    if (text_in(frame, "id") != game_page || page == Browser::first_page) return;
    is_shown = true;
    if (page == explanation) return;
    // Some pages come without a question: blank ones, and what a site's own worker answers.
    const auto address = Address::parse(page);
    if (missed.empty() && !(address && may_visit(target, *address)))
        open(target.start.text());
    else
        name_window(missed.empty() ? page : missed);
}

void Player::open_page(const string& session, const string& page) {
    game_session = session, game_page = page;
    prepare(session, {core_script(target.start.text(), target.core.value_or("")),
                      page_script(home())});
    browser.ask("Fetch.enable", {{"patterns", request_patterns(client.endpoints())}}, session);
    // The page itself answers this last one, and then has the scripts.
    awaited[browser.ask("Runtime.runIfWaitingForDebugger", {}, session)] = [this](bool) { open(target.start.text()); };
    name_window(target.start.text());
}

// Only the game's own page is bound by its rules; what it shows in frames is its own affair.
void Player::decide(const Browser::Event& event) {
    const json::Value& told = event.parameters;
    if (event.session != game_session) return close_window(text_in(told, "frameId"));
    const string id = text_in(told, "requestId");
    const json::Value* request = told.find("request");
    const auto address = Address::parse(request ? text_in(*request, "url") : "");
    const bool is_page = text_in(told, "resourceType") == "Document" && text_in(told, "frameId") == game_page;
    if (!address || (is_page && !may_visit(target, *address))) {
        browser.ask("Fetch.failRequest", {{"requestId", id}, {"errorReason", "Aborted"}}, event.session);
        if (address && is_page && !is_shown) explain(*address);
    } else if (client.endpoints().detour(*address)) {
        answering.run([this, session = event.session, id, request = *request] { answer(session, id, request); });
    } else {
        browser.ask("Fetch.continueRequest", {{"requestId", id}}, event.session);
    }
}

// A refusal leaves the player on the page before, without a word. Before the first one there is none.
void Player::explain(const Address& refused) {
    explanation = refusal_page(target, refused);
    open(explanation);
}

void Player::answer(string_view session, const string& id, const json::Value& asked) {
    const auto refuse = [&] {
        browser.ask("Fetch.failRequest", {{"requestId", id}, {"errorReason", "ConnectionFailed"}}, session);
    };
    auto body = body_of(asked);
    if (!body) return refuse();
    net::Request request{.method = text_in(asked, "method"), .address = text_in(asked, "url"),
                         .body = std::move(*body)};
    if (const auto* headers = asked.find<json::Object>("headers"))
        for (auto& [name, value] : *headers)
            if (const auto* text = std::get_if<string>(&value)) request.headers.emplace_back(name, *text);
    request.address = request.address.substr(0, request.address.find('#'));
    const auto answer = client.send({.largest_answer = 256 << 20}, std::move(request));
    if (!answer) return refuse();
    json::Array headers;
    for (auto& [name, value] : answer->headers) headers.emplace_back(json::Object{{"name", name}, {"value", value}});
    browser.ask("Fetch.fulfillRequest", {{"requestId", id}, {"responseCode", std::int64_t(answer->status)},
                                         {"responseHeaders", std::move(headers)}, {"body", base64(answer->body)}},
                session);
}

}

std::string playground(const net::Endpoints& endpoints) { return endpoints.community + "/web-games/neural-arena"; }

Result<> run_browser_player(string_view name, bool is_private, const files::Path& data_folder,
                            std::shared_ptr<const net::Endpoints> endpoints) {
    const string home = playground(*endpoints);
    const Target target = TRY(choose_target(name, home));
    const auto show = [&](const files::Path& site_data, int lock) -> Result<int> {
        auto code = Player(target, is_private, endpoints, home).show(site_data, lock);
        if (!code) return fail("Could not open the Tolvu player: " + code.error().text, code.error().code);
        return code;
    };

    int code = 0;
    if (is_private) {
        using platform::PrivateFolder;
        const auto folder = PrivateFolder::make(PrivateFolder::Of::browser);
        if (!folder) return fail("Could not create private browser storage.");
        const auto shown = show(folder->path, folder->descriptor());
        if (!folder->remove()) return fail("Could not remove the private browser session directory.");
        code = TRY(shown);
    } else {
        const files::Path folder = TRY(site_data_folder(data_folder, target.storage));
        const auto lock = lock_site_data(folder, 10s);
        if (!lock) return fail("Could not open the Tolvu player: " + lock.error().text);
        code = TRY(show(folder, lock->fd()));
    }
    if (code != 0) return fail(fmt::format("The Tolvu player closed with code {}.", code));
    return {};
}

}
