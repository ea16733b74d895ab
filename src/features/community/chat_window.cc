/*
 * Runs the single chat window and tells its page what to show and for which account. open records
 * the target and raises the revision before it touches the window; the page then fetches both
 * through context. One flag is shared by opening and restarting, so neither can begin while the
 * other is under way. context confirms the account with the service first and then gathers its
 * answer under the store's lock.
 */
#include "community/chat_window.h"
#include "base/turn.h"
#include "community/library_target.h"
#include "preferences/document.h"
#include "preferences/online.h"
#include "service/requests.h"
#include "shell/configuration.h"

namespace community {

using namespace account;

using json::required, json::strict;

constinit const json::Record ChatTarget::table = {"Target", strict, {
    required("screen", &ChatTarget::screen), json::defaulted("handle", &ChatTarget::handle)}};

constinit const json::Record ChatWindow::Context::table = {"SocialWindowContext", strict, {
    required("offline", &Context::offline), required("accountKey", &Context::account_key),
    required("connectionTag", &Context::connection_tag), required("target", &Context::target),
    required("revision", &Context::revision), required("libraryOpen", &Context::library_open)}};

namespace {

const shell::WindowOptions chat_window = {
    .label = "friends-chat",
    .title = "Tolvu · Friends & Chat",
    .page = "/friends-chat.html",
    .width = 560,
    .height = 760,
    .least_width = 420,
    .least_height = 520,
    .visible = false,
    .decorated = false,
};

Result<> verify_account(Store& store, net::Client& client, Connection& connection) {
    Caller caller = TRY(community_caller(store));
    // Without a session, or when the recorded tag already belongs to this one, the service is not
    // asked.
    if (!caller.token || connection.identity().connection_tag == session_tag(*caller.token)) return {};
    const auto answer = TRY(service::call_community_area(client, store, collectibles, caller, "identity", json::Object()));
    auto* account_key = answer.find<std::string>("accountKey");
    if (!account_key) return fail("The connected account identity could not be verified.");
    auto core = TRY(store.lock());                            // nobody else signs in before it is recorded
    const auto* account = core->sessions->signed_in();
    // The account may have changed while the service was answering. Without this comparison the
    // key of one account could be recorded for the session of another.
    if (!account || account->token != caller.token) return std::unexpected(account_changed_view_error());
    return connection.record_connected_identity(*caller.token, *account_key);
}

}

const std::string ChatWindow::label = chat_window.label;

Result<> validate_chat_target(const ChatTarget& target) {
    // No handle fits either screen. A handle needs the messages screen, so friends together with a
    // handle is refused.
    if (target.handle.empty()) return {};
    if (!is_handle(target.handle)) return fail("Choose a current community profile.");
    if (target.screen != ChatScreen::messages) return fail("Choose Messages to open a conversation.");
    return {};
}

Result<> ChatWindow::open(ChatTarget target) {
    // exchange sets the flag and tells its former value in one step, so of two calls at once only
    // one goes on; the other fails instead of waiting.
    if (is_busy.exchange(true)) return fail("Wait for the current window operation to finish, then try again.");
    const Turn turn{is_busy};
    {
        // The target is in place before the page hears of it, so a page that asks at once gets the
        // new one. The block ends the lock before the shell is called, since context takes the
        // same lock.
        auto next = TRY(wanted.lock());
        next->target = std::move(target);
        ++next->revision;
    }
    if (shell.window(label)) {
        shell.emit("tolvu-social-route");
        shell.minimise(label, false);
    } else {
        // The window is created hidden, moved to its kept place and only then shown, so that the
        // player does not see it jump.
        if (!shell.open_window(chat_window)) return fail("Could not open Friends & Chat.");
        place.restore(shell, label);
        shell.show(label);
    }
    shell.focus(label);
    return {};
}

Result<> ChatWindow::close() {
    const auto window = shell.window(label);
    if (!window) return fail("Could not close Friends & Chat.");
    // The place is taken from the window while it still exists.
    place.moved(*window);
    shell.destroy(window->label);
    return {};
}

Result<> ChatWindow::restart_without_chat(const std::function<Result<>()>& restart) {
    if (is_busy.exchange(true)) return fail("Wait for Friends & Chat to finish opening before restarting.");
    const Turn turn{is_busy};
    // The flag is already held here, so open cannot create the window between this check and the
    // restart.
    if (shell.window(label)) return fail(closes_first);
    return restart();
}

void ChatWindow::placed(const shell::WindowState& window) {
    if (window.label == label) place.moved(window);
}

void ChatWindow::destroyed(const std::string& window) {
    if (window == label) place.closed();
}

Result<ChatWindow::Context> ChatWindow::context(Store& store, net::Client& client, Connection& connection) {
    // This comes before the lock below because it takes the store's lock itself and may wait for
    // the service.
    if (!TRY(is_offline(store))) TRY(verify_account(store, client, connection));

    Context now{.library_open = shell.window(shell::main_window.label).has_value()};
    auto core = TRY(store.lock());
    auto identity = connection.identity();
    now.offline = core->preferences->is_offline();
    now.account_key = std::move(identity.account_key);
    // Offline the tag stays empty, though the last known account key is still given.
    if (const auto* account = core->sessions->signed_in(); account && !now.offline) {
        now.connection_tag = session_tag(account->token);
        // The session may have changed since it was verified. An error is better than a context
        // that joins the key of one account with the tag of another.
        if (now.connection_tag != identity.connection_tag) return std::unexpected(account_changed_view_error());
    }
    // Target and revision are read under one lock, so that they belong to the same call of open.
    const auto target = TRY(wanted.lock());
    now.target = target->target;
    now.revision = target->revision;
    return now;
}

}
