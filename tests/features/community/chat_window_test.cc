/*
 * Covers the Friends & Chat window at two levels. The first tests run the whole launcher and give
 * commands as the main page or as the chat page, then read the window list and events to see the
 * effect. The later ones build ChatWindow directly on a desktop shell, where a session can change
 * in the middle of a request and a restart can be tried from within another. A place file keeps
 * the window's position between openings.
 */
#include "community/chat_window.h"
#include "preferences/document.h"
#include "support/desktop.h"
#include "support/local_service.h"
#include "support/player.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using community::ChatWindow;

namespace {

// The label of the window, also passed as the caller when a command should come from the chat's
// own page.
constexpr std::string_view chat = "friends-chat";

// The launcher of somebody who is signed in, with what is to be seen of the chat window.
struct Chat {
    Player player;
    std::string open(std::string_view target = "null") {
        return player("open_friends_chat", fmt::format(R"({{"target":{}}})", target));
    }
    std::string context() { return player("social_window_context", "{}", chat); }
    // Cuts the chat's entry out of the window list, from its label to the next closing brace,
    // which works as long as the entry holds no nested object. Empty when the window is not there.
    std::string window() {
        const auto all = player.launcher->look(R"("windows":true)");
        const auto at = all.find(R"({"label":"friends-chat")");
        return at == all.npos ? "" : all.substr(at, all.find('}', at) + 1 - at);
    }
};

}

TEST_CASE("Friends & Chat is one window, which turns to whom it is opened for") {
    Chat it;
    // A handle has to be well formed, and it belongs to the messages screen alone. These targets
    // and the two malformed ones below must be refused before a window is made.
    for (auto [target, refusal] : {
             std::pair(R"({"screen":"messages","handle":"abc"})", "! Choose a current community profile."),
             {R"({"screen":"messages","handle":"mira-"})", "! Choose a current community profile."},
             {R"({"screen":"friends","handle":"mira-lund"})", "! Choose Messages to open a conversation."}})
        CHECK(it.open(target) == refusal);
    CHECK(it.open(R"({"screen":"message"})").contains("unknown variant `message`, expected `friends` or `messages`"));
    CHECK(it.open(R"({"screen":"friends","other":1})").contains("unknown field `other`"));
    CHECK(it.window() == "");

    CHECK(it.open() == "null");
    CHECK(it.window().contains(R"("visible":true,"focused":true)"));
    CHECK(it.window().contains(R"("width":560,"height":760,"page":"/friends-chat.html")"));
    CHECK(it.context().contains(R"("target":{"screen":"friends","handle":""},"revision":1,"libraryOpen":true})"));
    // A second opening reuses the window: the page is told by an event, and the revision goes from
    // 1 to 2 so that it can tell the new target from the old one.
    CHECK(it.open(R"({"screen":"messages","handle":"mira-lund"})") == "null");
    CHECK(it.player.launcher->event("tolvu-social-route") == "null");
    CHECK(it.context().contains(R"("target":{"screen":"messages","handle":"mira-lund"},"revision":2)"));

    it.player.launcher->look(R"("close":"friends-chat")");    // its page may have a text that is not sent
    // The request to close is handed to the page and the window stays. It goes away when the page
    // itself calls close_friends_chat; the same command from the main page is refused.
    CHECK(it.player.launcher->event("close-requested") == "null");
    CHECK(it.window() != "");
    CHECK(it.player("close_friends_chat") == "! Close the Friends & Chat window from its own controls.");
    CHECK(it.player("close_friends_chat", "{}", chat) == "null");
    CHECK(it.window() == "");
}

TEST_CASE("Friends & Chat opens where the player left it, also after a restart") {
    Chat it;
    const auto move = [&](std::string_view to) {
        it.player.launcher->look(fmt::format(R"("window":"friends-chat","place":{})", to));
    };
    CHECK(it.open() == "null");
    move("[900,120,480,640]");
    CHECK(it.player("close_friends_chat", "{}", chat) == "null");
    CHECK(it.open() == "null");
    CHECK(it.window().contains(R"("x":900,"y":120,"width":480,"height":640)"));
    // The second move is never followed by a close, so it shows that the place is also saved when
    // the launcher ends with the window open.
    move("[40,50,600,700]");
    CHECK(it.player.launcher->finish() == 0);                 // with the window open
    it.player.start();
    CHECK(it.open() == "null");
    CHECK(it.window().contains(R"("x":40,"y":50,"width":600,"height":700)"));
}

TEST_CASE("the chat's page learns for whom it speaks, which the service tells once for each session") {
    Desktop desktop;
    Profile profile;
    support::LocalService service{{profile.folder.path}};
    net::Client client(service.endpoints());
    account::Connection connection;
    ChatWindow window(*desktop.shell, profile.folder / "place.json");
    auto& core = **profile.store.lock();                         // nothing else uses it here
    const auto set_offline = [&](bool on) {
        REQUIRE(core.preferences->change([&](auto& next) { next.settings.offline = on; }));
    };
    const auto look = [&] { return window.context(profile.store, client, connection); };
    const std::string key(32, 'c'), path = "GET /api/collectibles/identity";

    // Offline, the context is still given, without a key and without asking the service.
    set_offline(true);
    CHECK(look()->offline);
    CHECK_FALSE(look()->account_key);
    CHECK(service.asked().empty());

    set_offline(false);
    // A key that is missing, not a string or not in the expected form is an error and is not taken
    // as an unknown account.
    for (auto* odd : {"{}", R"({"accountKey":7})", R"({"accountKey":"CC"})"}) {
        service.script(path, {200, odd});
        CHECK(look().error().text == "The connected account identity could not be verified.");
    }
    service.script(path, [&](const support::Asked&) {
        // Changing the identity while the request is under way makes the reply belong to the
        // former session. It must be refused, and its key must not be remembered for the new one.
        core.sessions->identity++;                            // somebody else signs in meanwhile
        return support::Reply{200, R"({"accountKey":")" + key + "\"}"};
    });
    CHECK(look().error().code == "account_changed");
    CHECK_FALSE(connection.identity().account_key);

    service.script(path, {200, R"({"accountKey":")" + key + "\"}"});
    const auto asked = service.asked().size();
    // Two looks and one request: the second takes the key remembered for this session.
    for (int i = 0; i < 2; ++i) {
        CHECK(look()->account_key == key);
        CHECK(look()->connection_tag == account::session_tag(std::string(64, 'a')));
    }
    CHECK(service.asked().size() == asked + 1);

    // The remembered key survives going offline, while the connection tag is given only when
    // online and signed in. Neither change leads to another request.
    set_offline(true);
    CHECK(look()->account_key == key);
    CHECK_FALSE(look()->connection_tag);
    set_offline(false);
    core.sessions->account.reset();
    CHECK_FALSE(look()->connection_tag);
    CHECK(service.asked().size() == asked + 1);
}

TEST_CASE("the launcher does not restart over an open chat, and none opens while it does") {
    Desktop desktop;
    TemporaryFolder folder;
    ChatWindow window(*desktop.shell, folder / "place.json");
    // While the restart action runs, opening the chat and starting a second restart are both
    // refused. The error of the action is passed on, and the open that follows shows that a failed
    // restart lifts the block.
    CHECK(window.restart_without_chat([&]() -> Result<> {
        CHECK(window.open().error().text == "Wait for the current window operation to finish, then try again.");
        CHECK(window.restart_without_chat([] { return Result<>(); }).error().text ==
              "Wait for Friends & Chat to finish opening before restarting.");
        return fail("The update is gone.");
    }).error().text == "The update is gone.");

    REQUIRE(window.open());
    // An open chat refuses the restart; once it is closed, the same call succeeds.
    const auto restart = [&] { return window.restart_without_chat([] { return Result<>(); }); };
    CHECK(restart().error().text == "Close Friends & Chat before restarting to apply this update.");
    REQUIRE(window.close());
    CHECK(restart());
}
