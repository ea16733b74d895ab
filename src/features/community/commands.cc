/*
 * Gathers the commands through which pages reach accounts, offline play, chat, library navigation
 * and the community service. A row in the table ties a command name to a function, says how it
 * runs and names the arguments that come from the page. The row may also name windows, needs and
 * the message for an interrupted call. The functions here are thin: they hand the call to the
 * account, the chat window or the library pages, and a target from a page is validated before it
 * goes further. The finished table leaves this file as one span, community_commands.
 */
#include "account/account.h"
#include "catalogue/recipes.h"
#include "community/chat_window.h"
#include "community/collectibles.h"
#include "community/creator_images.h"
#include "community/library_pages.h"
#include "community/page_requests.h"
#include "launch/tracking.h"
#include "library/document.h"
#include <algorithm>

using namespace commands;
using namespace community;
using namespace account;

namespace {

using Status = Result<AccountStatus>;

// The page asks for the link and opens it.
Status begin_sign_in(account::Account& account, bool remember) { return account.begin_browser_sign_in(remember); }
// The row of this command also lists the chat and the overlay, so the narrower rule, main window
// only, has to be kept here by the window's label.
Result<std::string> sign_in_link(account::Account& account, const Window& window) {
    if (window.label != "main") return fail("Open sign-in from the main library window.");
    return account.browser_sign_in_link();
}
Status cancel_sign_in(account::Account& account) { return account.cancel_sign_in(); }
Status go_online(account::Account& account) { return account.go_online(); }
Status account_status(account::Account& account) { return account.account_status(); }
// A failed sign-out returns its own error at once. After a successful one the status is read anew,
// so the page gets the state that follows the sign-out.
Status sign_out(account::Account& account) {
    TRY(account.sign_out());
    return account.account_status();
}

// One entry of the list that offline_library gives to a page.
struct OfflineGame {
    std::string game_id, title;
    bool running = false;
    static const json::Record table;
};

// These keys are what the page reads, so renaming a member is harmless to it while renaming a key
// is not.
constinit const json::Record OfflineGame::table = {"OfflineGame", json::strict, {
    json::required("gameId", &OfflineGame::game_id),
    json::required("title", &OfflineGame::title),
    json::required("running", &OfflineGame::running)}};

// The permission check comes first: when it fails, its error goes back and nothing of the library
// is read.
Result<std::vector<OfflineGame>> offline_library(account::Account& account, Core& core) {
    TRY(account.check_offline_play(core));
    std::vector<OfflineGame> games;
    for (auto& [id, entry] : core.library->stored->entries) {
        const bool is_wizard = entry->now.managed && catalogue::is_setup_mode(id);  // the game itself is not there yet
        if (!is_wizard) games.push_back({id, entry->title, launch::running_game(core, id) != nullptr});
    }
    // The id settles the order of games with equal titles, so the list comes out the same each
    // time. Titles compare byte by byte: "Zoo" stands before "ant", because capitals have the
    // smaller codes.
    std::ranges::sort(games, {}, [](const OfflineGame& game) { return std::tie(game.title, game.game_id); });
    return games;
}

Result<std::optional<LibraryTarget>> take_target(LibraryPages& pages) { return pages.take(); }

// Validation happens here because LibraryPages stores what it is given without looking at it. No
// target is a valid request too, and skips the check.
Result<> open_library(LibraryPages& pages, std::optional<LibraryTarget> target) {
    if (target) TRY(validate_library_target(*target));
    return pages.open(std::move(target));
}

// Without a target the chat opens with a default ChatTarget, which is not validated.
Result<> open_chat(ChatWindow& chat, std::optional<ChatTarget> target) {
    if (target) TRY(validate_chat_target(*target));
    return chat.open(target.value_or(ChatTarget()));
}
Result<> close_chat(ChatWindow& chat) { return chat.close(); }
Result<ChatWindow::Context> chat_context(ChatWindow& chat, Store& store, net::Client& client, Connection& connection) {
    return chat.context(store, client, connection);
}

using ChosenImage = Result<std::optional<std::string>>;      // none: the player cancelled

// Ends in one of three ways: a data address, an empty optional, or an error from the picker or
// from the checks in read_creator_image. The extensions only filter what the dialog shows; the
// content is examined after the choice.
ChosenImage choose_image(shell::Shell& shell, std::string title, std::string kind) {
    const auto chosen = TRY(shell.pick({.title = std::move(title),
                                        .filters = {{std::move(kind), {"png", "jpg", "jpeg", "webp"}}},
                                        .not_local = "Choose a local image."}));
    if (!chosen) return std::nullopt;
    return read_creator_image(*chosen);
}
ChosenImage choose_avatar(shell::Shell& shell) {
    return choose_image(shell, "Choose profile avatar (up to 1 MB)", "Avatar");
}
ChosenImage choose_creator_image(shell::Shell& shell) {
    return choose_image(shell, "Choose storefront logo or banner (up to 1 MB)", "Storefront image");
}

// Asks an area of the community service. All such commands take an action and its data.
template <auto function> consteval Command asks(std::string_view name, std::string_view interrupted) {
    // Being consteval, this builds the row at compile time. The two names must suit every function
    // passed here, so each of them takes an action and its data from the page.
    return command<function>(name, Run::task, "action", "data").when_interrupted(interrupted);
}

// Only arguments from the page are named in a row; parameters such as the account or the store
// have no name there. Rows with Run::task carry a message for interruption, those with
// Run::at_once have none, and a new row should follow suit. Areas wrapped in request<> need no
// work of their own here, while the others name a function that does more around the call.
constexpr Command rows[] = {
    asks<collectible_request>("collectible_request", "The collection connection was interrupted.")
        .in_chat().in_overlay(),
    asks<request<community_groups>>("community_group_request", "The Community Groups connection was interrupted.")
        .in_chat(),
    asks<request<creators>>("creator_request", "The Creator workspace connection was interrupted.").in_chat(),
    asks<request<curators>>("curator_request", "The Curator connection was interrupted.").in_chat(),
    asks<request<forums>>("forum_request", "The discussion connection was interrupted.").in_chat(),
    asks<friend_request>("friend_request", "The Friends connection was interrupted.").in_chat().in_overlay(),
    asks<request<guides>>("guide_request", "The Guides connection was interrupted.").in_chat().in_overlay(),
    asks<hub_request>("hub_request", "The community connection was interrupted.").in_chat().in_overlay(),
    asks<message_request>("message_request", "The Messages connection was interrupted.").in_chat().in_overlay(),
    asks<request<overlay_notes>>("overlay_notes_request", "The notebook connection was interrupted.")
        .in_chat().in_overlay(),
    asks<request<playtests>>("playtest_request", "The Playtests connection was interrupted.").in_chat(),
    asks<project_media_request>("project_media_request", "The project media connection was interrupted.").in_chat(),
    asks<request<release_calendar>>("release_calendar_request", "The release calendar connection was interrupted.")
        .in_chat(),
    asks<support_request>("support_request", "The Help centre connection was interrupted.").in_chat(),
    command<choose_creator_image>("choose_creator_image", Run::task).in_chat()
        .when_interrupted("Image selection was interrupted."),
    command<choose_avatar>("choose_profile_avatar", Run::task)
        .in_chat().when_interrupted("Image selection was interrupted."),
    command<close_chat>("close_friends_chat", Run::at_once)
        .only("friends-chat", "Close the Friends & Chat window from its own controls.").with(Needs::nothing),
    command<begin_sign_in>("native_auth_begin", Run::at_once, "remember").in_chat().in_overlay().with(Needs::nothing),
    command<cancel_sign_in>("native_auth_cancel", Run::at_once).in_chat().in_overlay().with(Needs::nothing),
    command<go_online>("native_auth_go_online", Run::task).with(Needs::identity)
        .when_interrupted("Going online was interrupted."),
    command<sign_in_link>("native_auth_link", Run::at_once).in_chat().in_overlay().with(Needs::nothing),
    command<sign_out>("native_auth_sign_out", Run::at_once).in_chat().in_overlay().with(Needs::nothing),
    command<account_status>("native_auth_status", Run::at_once).in_chat().in_overlay().with(Needs::nothing),
    command<offline_library>("native_offline_library", Run::at_once).with(Needs::offline_play),
    command<open_chat>("open_friends_chat", Run::task, "target").in_chat()
        .when_interrupted("Opening Friends & Chat was interrupted."),
    command<take_target>("take_social_library_target", Run::at_once).only("main", "Open these pages in your library."),
    command<open_library>("social_open_library", Run::task, "target").in_chat().in_overlay()
        .when_interrupted("Opening your library was interrupted."),
    command<chat_context>("social_window_context", Run::task).in_chat().in_overlay()
        .when_interrupted("Checking the connected account was interrupted."),
};
}

// A const object at namespace scope is private to its file by default. This earlier extern
// declaration gives it external linkage, so that other files can link to it.
extern const std::span<const Command> community_commands;
constinit const std::span<const Command> community_commands = rows;
