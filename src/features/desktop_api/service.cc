/*
 * Gives each program that is let in a port, a token and a thread, and takes them back when it is
 * disconnected or the account changes. `connect` records the integration and starts its line; each
 * line of text that arrives goes through `answer_line`, which looks the record up again. To end
 * one is to shut its port and erase its record, and the shut port makes the thread leave. Where
 * both locks are needed, the library's is taken before that of the integrations; keep this order,
 * or two threads can block each other.
 */
#include "desktop_api/service.h"
#include "account/session.h"
#include "base/digest.h"
#include "base/uuid.h"
#include "catalogue/games.h"
#include "desktop_api/methods.h"
#include "desktop_api/visits.h"
#include "library/document.h"
#include "platform/local_port.h"

namespace desktop_api {

constinit const json::Record Access::table = {"Access", json::strict, {
    json::required("id", &Access::id), json::required("port", &Access::port),
    json::required("token", &Access::token)}};

namespace {

using namespace std::chrono_literals;

// The message in `connect` spells this number out, so change both together.
constexpr std::size_t most_integrations = 8;

bool is_of_player(const Integration& one, const Core& core) {
    // Being signed in is not enough: the identity must be that of the time of connecting, so a
    // switch of accounts between two looks is noticed too.
    return core.sessions->signed_in() && one.identity == core.sessions->identity;
}

// The caller holds the lock on `known`. The port is shut before its record goes, as the thread
// that serves it would otherwise sleep on.
template <class F> void end_those(std::map<std::string, Integration, std::less<>>& known, F&& is_over) {
    std::erase_if(known, [&](auto& one) {
        if (!is_over(one.first, one.second)) return false;
        platform::shut(*one.second.port);
        return true;
    });
}

}

Service::Service(Store& store, GameInView game_in_view) : store(store), game_in_view(std::move(game_in_view)) {}

// ---- who may speak

Result<Access> Service::connect(const Core& core, const std::optional<std::string>& game) {
    if (!core.sessions->signed_in()) return fail("Sign in again to connect a tool.");
    if (game && !catalogue::find_game(*game) && !core.library->find(*game)) return fail("Unknown game edition.");
    const auto port = std::make_shared<files::File>(platform::open_local_port(most_visitors));
    if (!*port) return fail("Could not open a local connection.");
    // The id names the integration to the pages; the token is what each request must carry.
    const Access access{Uuid::random().text(), platform::port_of(*port), Uuid::random().text()};
    if (!access.port) return fail("Local connection unavailable.");

    auto known = TRY(integrations.lock());
    // Leftovers of another account go first, so that they don't count towards the limit.
    end_those(*known, [&](auto&, auto& one) { return !is_of_player(one, core); });
    if (known->size() >= most_integrations) return fail("Disconnect a tool before adding another (maximum eight).");
    // The record and the thread share the port, so it outlasts whichever ends first.
    known->emplace(access.id, Integration{game, core.sessions->identity, port});
    // Threads that have ended are cleared away here, when the next one is added.
    lines.remove_if([](const Worker& ended) { return !ended.running(); });
    // The thread gets its own copies of `access` and `port`, as those of this call end with it.
    const bool started = lines.emplace_back().keep(
        "tolvu-desktop-api", [=, this](std::stop_token stop) { serve_integration(access, *port, stop); });
    const auto watch = [this](std::stop_token stop) { watch_player(stop); };
    // The watcher starts with the first integration and then stays. If either thread fails to
    // start, the port is shut, which also sends a line that did start home.
    if (started && (watcher.running() || watcher.keep("tolvu-tools", watch))) return access;
    platform::shut(*port);
    known->erase(access.id);
    return fail("Could not start the integration.");
}

Result<> Service::disconnect(const std::optional<std::string>& id) {
    auto known = TRY(integrations.lock());
    // An id that is no longer known is no failure: a line disconnects itself at its end, often
    // after its record has gone.
    end_those(*known, [&](auto& known_id, auto&) { return !id || known_id == *id; });
    return {};
}

void Service::watch_player(std::stop_token stop) {
    for (Bell pause; pause.wait(stop, 150ms);) {
        const auto looked = store.read([&](const Core& core) {
            if (auto known = integrations.lock())
                end_those(**known, [&](auto&, auto& one) { return !is_of_player(one, core); });
        });
        if (!looked) (void)disconnect({});                    // nothing works any more until the next start
    }
}

std::vector<Panel> Service::integration_panels_for_game(const Core& core, std::string_view game) {
    std::vector<Panel> panels;
    // Checks the account itself, since the watcher may lag behind by a pause. A tool has no game
    // and so never matches; the panels are copied to outlast the lock.
    if (auto known = integrations.lock())
        for (auto& [id, one] : **known)
            if (one.panel && one.game == game && is_of_player(one, core)) panels.push_back(*one.panel);
    return panels;
}

// ---- what is said

void Service::serve_integration(const Access& access, const files::File& port, std::stop_token stop) {
    // `serve_visitors` sleeps without looking at `stop`, so a stop has to reach it through the
    // port.
    std::stop_callback at_exit(stop, [&] { platform::shut(port); });
    serve_visitors(port, [&](auto line) { return answer_line(access, line); });
    (void)disconnect(access.id);
}

std::optional<std::string> Service::answer_line(const Access& access, std::string_view line) {
    const auto request = json::read<Request>(line);
    // Unreadable text and a wrong token get the same answer.
    if (!request || !same_secret(request->token, access.token)) return refusal("invalid_request");
    // Asked before the locks are taken, because `GameInView` is to be called without one.
    const auto seen = request->method == overlay_status ? game_in_view() : std::nullopt;
    // Nothing when the integration has ended: by the player, or because somebody else is signed in now.
    const auto answered = store.read([&](const Core& core) -> std::optional<std::string> {
        // Stays locked until the answer is built, as `set_panel` writes into the record.
        const auto known = integrations.lock();
        if (!known) return std::nullopt;
        const auto asking = (*known)->find(access.id);
        if (asking == (*known)->end() || !is_of_player(asking->second, core)) return std::nullopt;
        return answer({*request, asking->second, *core.library->stored, seen});
    });
    // Empty on both levels alike, whether the library could not be read or the integration is
    // over; `serve_visitors` then ends.
    return answered.value_or(std::nullopt);
}

}
