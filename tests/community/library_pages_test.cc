/*
 * Asks for library pages while a headless shell has no main window, then checks the window and the
 * page that waits for it.
 */
#include "community/library_pages.h"
#include "shell_headless/headless.h"
#include <doctest/doctest.h>
#include <unistd.h>

using namespace community;

TEST_CASE("the newest page that was asked for waits for the main window, which is made anew when it is gone") {
    int output[2];
    REQUIRE(pipe(output) == 0);
    auto shell = shell::headless(-1, output[1]);
    struct Nobody : shell::Listener { void called(shell::Call) override {} } nobody;
    shell->listen(nobody);

    LibraryPages pages(*shell, {});
    REQUIRE(pages.open(LibrarySection::mods));
    REQUIRE(pages.open(GamePage{"openttd"}));
    // Asking without a page brings the window forward but keeps the waiting one, so openttd is
    // still there below.
    REQUIRE(pages.open());
    REQUIRE(shell->window("main"));
    CHECK(shell->window("main")->focused);
    auto target = pages.take().value();
    REQUIRE(target);
    CHECK(std::get<GamePage>(*target).id == "openttd");
    // Taking a page also removes it, so it opens once.
    CHECK_FALSE(pages.take().value());
    close(output[0]), close(output[1]);
}
