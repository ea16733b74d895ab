/*
 * Checks the menu of the tray icon: where it opens, when it closes, which rows it takes and when
 * quitting has to ask first. A right click opens the menu under a ticket. Its page reads the
 * ticket from the model and hands it back to show the window or to choose a row, and a ticket
 * whose menu has closed is refused. Most tests speak to a whole launcher by commands; two build
 * the menu or its actions directly, to set up what commands do not reach.
 */
#include "catalogue/games.h"
#include "downloads/queue.h"
#include "json/read.h"
#include "launch/state.h"
#include "preferences/download_window.h"
#include "shell/configuration.h"
#include "support/desktop.h"
#include "support/player.h"
#include "support/profile.h"
#include "support/soon.h"
#include "tray/menu.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

namespace {

constexpr std::string_view menu = "tolvu-tray-menu";
constexpr std::string_view closed = "! This tray menu has closed.",
                           absent = "! That tray action is not currently available.";

// What the player does at the icon, and what the menu's page asks then.
struct Tray {
    Launcher& launcher;

    // The default place is near the lower right corner, so the menu has to open to the left of the
    // click and above it.
    void click(std::string_view button, int x = 1900, int y = 1060) {
        launcher.look(fmt::format(R"("tray":{{"click":"{}","x":{},"y":{}}})", button, x, y));
    }
    // The label makes the command come from the menu's window and not from the main one.
    std::string ask(std::string_view command, std::string_view arguments = "{}") {
        return launcher.ask(command, arguments, menu);
    }
    // Call it only after a click. Before the first one the model is an error and not JSON, and
    // value() would throw.
    std::string ticket() {
        return *json::read<json::Value>(ask("tray_menu_model")).value().find<std::string>("ticket");
    }
    std::string present(std::string_view ticket, int height = 400) {
        return ask("tray_menu_present", fmt::format(R"({{"ticket":"{}","height":{}}})", ticket, height));
    }
    std::string choose(std::string_view ticket, std::string_view row) {
        return ask("tray_menu_action", fmt::format(R"({{"ticket":"{}","id":"{}"}})", ticket, row));
    }
    // A right click on an open menu closes it, so the menu must be closed when this is called. A
    // refused row leaves it open, which is why callers dismiss it afterwards.
    std::string open_and_choose(std::string_view row) {
        click("right");
        return choose(ticket(), row);
    }
    // "visible focused 1588,652 304x400" of a window; nothing when there is none.
    std::string window(std::string_view label) {
        const auto windows = json::read<std::vector<json::Value>>(launcher.look(R"("windows":true)")).value();
        for (auto& it : windows) {
            if (*it.find<std::string>("label") != label) continue;
            // compact() gives flags and numbers alike as text, so one helper serves for both.
            const auto number = [&](const char* key) { return json::compact(*it.find(key)); };
            return fmt::format("{}{}{},{} {}x{}", number("visible") == "true" ? "visible " : "",
                               number("focused") == "true" ? "focused " : "", number("x"), number("y"),
                               number("width"), number("height"));
        }
        return "";
    }
};

}

TEST_CASE("the tray's menu opens beside the click, closes with its focus, and outdated pages can do nothing") {
    TemporaryFolder home;
    Launcher launcher(home);
    Tray tray{launcher};
    CHECK(tray.ask("tray_menu_model") == "! Tray window unavailable.");
    tray.click("right");
    CHECK(tray.window(menu) == "0,0 304x540");                // until its page has measured itself
    const std::string first = tray.ticket();
    CHECK(first == "1");
    // Both heights are refused and the window stays hidden, but the ticket is not used up: the
    // same one works below with 400.
    CHECK(tray.present(first, 159) == "! Invalid tray dimensions.");
    CHECK(tray.present(first, 721) == "! Invalid tray dimensions.");
    CHECK(tray.present("0") == closed);
    CHECK(tray.present(first) == "null");
    // The menu's right edge is at the click and its lower edge 8 above it: 1900 - 304 = 1596 and
    // 1060 - 400 - 8 = 652.
    CHECK(tray.window(menu) == "visible focused 1596,652 304x400");

    tray.click("right");
    // The second click has only hidden the window, which keeps its place and size.
    CHECK(tray.window(menu) == "1596,652 304x400");
    CHECK(launcher.event("tolvu-tray-dismissed") == "null");
    CHECK(tray.present(first) == closed);
    tray.click("right");
    CHECK(launcher.event("tolvu-tray-refresh") == "null");
    // It is 3 and not 2, since the click that closed the menu moved the number on as well.
    CHECK(tray.ticket() == "3");

    CHECK(tray.present("3") == "null");
    // Focus that goes to another window closes the menu and ends its ticket.
    launcher.look(R"("focus":"main")");
    CHECK(tray.window(menu) == "1596,652 304x400");
    CHECK(tray.present("3") == closed);
    tray.click("right");
    CHECK(tray.present(tray.ticket()) == "null");
    // A request to close hides the window as well; it is still there to be opened again.
    launcher.look(R"("close":"tolvu-tray-menu")");
    CHECK(tray.window(menu) == "1596,652 304x400");

    launcher.look(R"("cursor":[700,800])");                   // this panel does not know where its icon is
    tray.click("right", 0, 0);
    CHECK(tray.present(tray.ticket()) == "null");
    // The click came with 0,0, so the pointer is used instead: 700 - 304 = 396 and 800 - 400 - 8 =
    // 392.
    CHECK(tray.window(menu) == "visible focused 396,392 304x400");
    // Without a monitor the menu cannot be placed, but it can still be dismissed.
    launcher.look(R"("monitors":[])");
    CHECK(tray.present(tray.ticket()) == "! Display unavailable.");
    CHECK(tray.ask("tray_menu_dismiss") == "null");
    CHECK(tray.window(menu) == "396,392 304x400");
}

TEST_CASE("a tray menu that shows without the focus closes when its page asks again") {
    Desktop desktop;                                          // which does not tell that the focus is lost
    Profile profile;
    community::LibraryPages pages(*desktop.shell, std::nullopt);
    community::ChatWindow chat(*desktop.shell, profile.folder / "place.json");
    tray::Menu menu({*desktop.shell, profile.store, pages, chat});
    menu.clicked({shell::TrayClick::Button::right, 900, 900});
    const std::string ticket = menu.model()->ticket;
    CHECK(menu.present(ticket, 300));
    // A page may present itself again with the same ticket, for instance when its height has
    // changed.
    CHECK(menu.present(ticket, 400));
    // No event tells the menu of this, so present() has to look for itself whether the window
    // still has the focus.
    desktop.shell->focus("another program's");
    CHECK(menu.present(ticket, 400).error().text == "This tray menu has closed.");
    CHECK_FALSE(desktop.shell->window(menu.window)->visible);
    CHECK_FALSE(menu.model()->active);
}

TEST_CASE("who is signed out finds their way back from the tray, and quits there without a question") {
    TemporaryFolder home;
    Launcher launcher(home);
    Tray tray{launcher};
    // Closing the main window only hides it: it is still listed, without "visible".
    CHECK(launcher.ask("close_launcher_window") == "null");
    CHECK(tray.window("main") == "0,0 1280x840");
    tray.click("left");
    CHECK(tray.window("main") == "visible focused 0,0 1280x840");
    // Rows that make no sense without an account or a download get the same answer as an empty
    // name or one that does not exist.
    for (auto row :
         {"tolvu-friends", "tolvu-pause", "tolvu-recent", "tolvu-no-recent", "tolvu-updates", "", "tolvu-else"}) {
        CHECK(tray.open_and_choose(row) == absent);
        CHECK(tray.ask("tray_menu_dismiss") == "null");
    }

    CHECK(launcher.ask("close_launcher_window") == "null");
    CHECK(tray.open_and_choose("tolvu-downloads") == "null");
    CHECK(tray.window("main") == "visible focused 0,0 1280x840");

    tray.click("right");
    const std::string ticket = tray.ticket();
    // begin() does not wait for an answer, since the launcher may end before it gives one. The
    // exit code shows that it quit without asking.
    launcher.begin("tray_menu_action", fmt::format(R"({{"ticket":"{}","id":"tolvu-quit"}})", ticket), menu);
    CHECK(launcher.wait() == 0);
}

TEST_CASE("who has signed out is asked before a preview or a download ends with the launcher") {
    Desktop desktop;
    Profile profile;
    community::LibraryPages pages(*desktop.shell, std::nullopt);
    community::ChatWindow chat(*desktop.shell, profile.folder / "place.json");
    REQUIRE(desktop.shell->open_window(shell::main_window));
    // The window is hidden so that finding it visible later proves that the tray brought it up to
    // ask.
    desktop.shell->hide(shell::main_window.label);
    {
        // The block gives the lock back before tray.run() needs the same store.
        auto core = profile.store.lock();
        (*core)->sessions->account.reset();
        auto& preview = (*core)->launch->games["private-preview:a"];
        // A real process that runs long enough stands for a preview that is still open.
        preview.process = platform::Process::start({"/bin/sleep", {"60"}}).value();
        preview.launch.kind = launch::Launch::Kind::preview;
    }
    const tray::Actions tray({*desktop.shell, profile.store, pages, chat});
    tray.run("tolvu-quit");
    CHECK(desktop.shell->window(shell::main_window.label)->visible);
    (*profile.store.lock())->launch->games.begin()->second.process.stop();

    desktop.shell->hide(shell::main_window.label);
    {
        // The games are cleared first, so that only the queued download can be the reason for the
        // second question.
        auto core = profile.store.lock();
        (*core)->launch->games.clear();
        (*core)->downloads->stored.touch([](auto& now) { now.jobs.push_back({.status = downloads::Status::queued}); });
    }
    tray.run("tolvu-quit");
    CHECK(desktop.shell->window(shell::main_window.label)->visible);
}

TEST_CASE("the rows of the tray's menu lead to their pages and steer the downloads") {
    Player player;
    Launcher& launcher = *player.launcher;
    Tray tray{launcher};
    for (auto [row, page] : {std::pair("tolvu-library", R"("library")"), {"tolvu-mods", R"("mods")"},
                             {"tolvu-downloads", R"("downloads")"}, {"tolvu-settings", R"("settings")"}}) {
        // The main window is hidden before each row, so it is the row that must bring it back.
        launcher.ask("close_launcher_window");
        CHECK(tray.open_and_choose(row) == "null");
        CHECK(tray.window("main").starts_with("visible focused"));
        // The row does not open the page itself. It leaves a target, which the main window's page
        // then fetches.
        CHECK(player("take_social_library_target") == fmt::format(R"({{"screen":"section","value":{}}})", page));
    }
    CHECK(tray.open_and_choose("tolvu-friends") == "null");
    CHECK(tray.window("friends-chat").starts_with("visible focused"));

    // Both of two quick clicks are under way at once.
    tray.click("right");
    const std::string choice = fmt::format(R"({{"ticket":"{}","id":"tolvu-library"}})", tray.ticket());
    const int one = launcher.begin("tray_menu_action", choice, menu);
    const int other = launcher.begin("tray_menu_action", choice, menu);
    const std::string answers = launcher.answer(one) + launcher.answer(other);
    // Either click may come first, so both orders are right. One gets through and uses up the
    // ticket; the other finds the menu closed.
    CHECK((answers == "null" + std::string(closed) || answers == std::string(closed) + "null"));

    // What a look for updates comes to shows in the menu.
    tray.click("right");
    // The row may be refused at first, so it is tried until it is taken. No new click is made
    // between tries, as that would close the menu.
    CHECK(soon([&] { return tray.choose(tray.ticket(), "tolvu-updates") == "null"; }));
    // The ticket still works after the choice, so this row, unlike the others here, leaves the
    // menu open.
    CHECK(tray.present(tray.ticket()) == "null");
    CHECK(tray.ask("tray_menu_dismiss") == "null");

    // The launcher does not quit yet: it sends an event that asks the page, and ends only with
    // quit_launcher below.
    CHECK(tray.open_and_choose("tolvu-quit") == "null");
    CHECK(launcher.event("tolvu-request-quit") == "null");
    player("native_auth_sign_out");                           // Friends & Chat is still open
    CHECK(tray.open_and_choose("tolvu-quit") == "null");
    CHECK(launcher.event("tolvu-request-quit") == "null");
    CHECK(launcher.ask("quit_launcher") == "null");
    CHECK(launcher.wait() == 0);
}

TEST_CASE("downloads are paused and resumed from the tray, which opens their page") {
    if (!catalogue::find_game("paper-boats")) return;         // a build for players
    Player player;
    Tray tray{*player.launcher};
    // The queue waits for its hour.
    const unsigned start = (preferences::minute_of_day() + 600) % 1440;
    player("save_settings", fmt::format(R"({{"value":{{"offline":false,"downloadSchedule":true,)"
                                        R"("downloadStart":{},"downloadEnd":{}}}}})", start, (start + 60) % 1440));
    const auto release = json::read<json::Value>(player("check_release", R"({"gameId":"paper-boats"})")).value();
    // The id is kept as JSON text, so it can be put into the next request as it is.
    const auto asset = json::compact(*std::get<json::Array>(*release.find("assets"))[0].find("id"));
    const std::string wanted = fmt::format(R"({{"gameId":"paper-boats","assetId":{}}})", asset);
    REQUIRE(player("queue_install", wanted).starts_with("\"download-"));

    // Nothing is paused yet, so there is nothing to resume. Pause and resume are offered in turn,
    // depending on the queue's state.
    CHECK(tray.open_and_choose("tolvu-resume") == absent);
    tray.ask("tray_menu_dismiss");
    CHECK(tray.open_and_choose("tolvu-pause") == "null");
    CHECK(player("snapshot").contains(R"("status":"paused")"));
    CHECK(player("take_social_library_target") == R"({"screen":"section","value":"downloads"})");
    CHECK(tray.open_and_choose("tolvu-pause") == absent);
    tray.ask("tray_menu_dismiss");
    CHECK(tray.open_and_choose("tolvu-resume") == "null");
    CHECK_FALSE(player("snapshot").contains(R"("status":"paused")"));
}
