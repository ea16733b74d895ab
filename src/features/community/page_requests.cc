/*
 * Wraps requests to five areas of the community service with what only the launcher can do. Before
 * the call, a request may be answered on the spot for a caller without a token, or a running game
 * may be proved. After it, some answers get a nativeContext with the tag of the caller's session.
 * The request itself always goes out through PageCall::ask.
 */
#include "community/page_requests.h"
#include "base/text.h"
#include "catalogue/games.h"
#include "launch/tracking.h"
#include "library/document.h"

namespace community {

using namespace account;

namespace {

// By this, pages tell which session an answer belongs to.
void add_native_context(json::Value& answer, const Caller& caller) {
    // Without a token the field is still written, as null. The answer must already hold an object,
    // or std::get throws.
    json::Value context = nullptr;
    if (caller.token) context = json::Object{{"sessionTag", session_tag(*caller.token)}};
    std::get<json::Object>(answer)["nativeContext"] = std::move(context);
}

bool is_true(const json::Value* value) { return value && *value == json::Value(true); }

// Friends see a game only while it runs, and only when the page names the very session that the launcher started.
Result<> prove_running_game(Core& core, json::Value& data) {
    auto* game = data.find<std::string>("gameId");
    if (!game) return fail("Choose a running game.");
    auto* entry = core.library->find(*game);
    auto* known = catalogue::find_game(*game);
    if ((entry && entry->custom) || !known || known->category != "Games")
        return fail("Choose a running catalogue game.");

    launch::TrackedGame* tracked = launch::running_game(core, *game);
    if (!tracked) return fail("This game session ended.");
    auto names = [&](const char* field, std::uint64_t number) {
        // A field that is absent counts as a mismatch.
        auto* value = data.find(field);
        return value && value->whole() == number;
    };
    // The process id alone would not do, since systems reuse them; the start time tells two
    // sessions apart.
    const bool is_named = names("pid", tracked->process.id().pid) && names("startedAt", tracked->started_at);
    if (!tracked->launch.counts_time() || !is_named || tracked->process.has_ended())
        return fail("This session cannot share game status.");
    // Both fields serve only this proof and are taken out before the data goes to the service.
    for (const char* field : {"pid", "startedAt"}) std::get<json::Object>(data).erase(field);
    return {};
}

}

Result<json::Value> friend_request(PageCall& call, std::string action, json::Value data) {
    if (action == "presence" && !call.caller.token) return json::Object{{"enabled", false}};
    auto* operation = data.find<std::string>("operation");
    // Stopping needs no proof, so it still works after the game has ended.
    const bool stops = operation && *operation == "stop";
    if (action == "presence-game" && !stops) TRY(prove_running_game(*TRY(call.store.lock()), data));
    return call.ask(friends, std::move(action), std::move(data));
}

Result<json::Value> hub_request(PageCall& call, std::string action, json::Value data) {
    // Worked out before the call, because action and data are moved away by it.
    const bool lists_media = is_one_of(action, {"profile-videos", "featured-media"}) && !data.find("operation");
    auto answer = TRY(call.ask(hub, std::move(action), std::move(data)));
    if (!lists_media || !call.caller.token) return answer;
    // A null answer becomes an empty object, so that there is something to attach the context to.
    if (answer == json::Value(nullptr)) answer = json::Object();
    if (!std::holds_alternative<json::Object>(answer)) return fail("The community connection was interrupted.");
    add_native_context(answer, call.caller);
    return answer;
}

Result<json::Value> message_request(PageCall& call, std::string action, json::Value data) {
    // Also read before the move. The context is added only if the answer then allows clip sharing.
    const bool may_show_clips = is_one_of(action, {"watch", "thread"}) && call.caller.token;
    auto answer = TRY(call.ask(messages, std::move(action), std::move(data)));
    if (may_show_clips && is_true(answer.find("clipSharingEnabled"))) add_native_context(answer, call.caller);
    return answer;
}

Result<json::Value> project_media_request(PageCall& call, std::string action, json::Value data) {
    auto answer = TRY(call.ask(project_media, std::move(action), std::move(data)));
    if (auto* connected = answer.find("connected"))
        add_native_context(answer, is_true(connected) ? call.caller : Caller());
    return answer;
}

Result<json::Value> support_request(PageCall& call, std::string action, json::Value data) {
    // Answered here, without a request to the service.
    if (action == "notifications" && !call.caller.token) return json::Object{{"status", "disconnected"}};
    return call.ask(support, std::move(action), std::move(data));
}

}
