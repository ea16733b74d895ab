/*
 * Opens pages before there is a main window and checks that the last one named is kept for it.
 * Opening without a page brings up the window but leaves the waiting target in place, and take
 * hands it out once.
 */
#include "community/library_pages.h"
#include "support/desktop.h"
#include <doctest/doctest.h>

using namespace community;

TEST_CASE("the newest page that was asked for waits for the main window, which is made anew when it is gone") {
    Desktop desktop;
    auto& shell = *desktop.shell;
    LibraryPages pages(shell, {});
    REQUIRE(pages.open(LibrarySection::mods));
    REQUIRE(pages.open(GamePage{"openttd"}));
    REQUIRE(pages.open());
    REQUIRE(shell.window("main"));
    CHECK(shell.window("main")->focused);
    auto target = pages.take().value();
    REQUIRE(target);
    CHECK(std::get<GamePage>(*target).id == "openttd");
    CHECK_FALSE(pages.take().value());
}
