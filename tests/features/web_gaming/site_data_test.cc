/*
 * Checks that a lock on site data keeps others out even if its file was deleted while somebody
 * waited for it.
 */
#include "support/folder.h"
#include "web_gaming/site_data.h"
#include <doctest/doctest.h>
#include <future>

using namespace std::chrono_literals;
using web_gaming::lock_site_data;

TEST_CASE("who waited for site data while it was deleted has it to himself afterwards") {
    TemporaryFolder home;
    const auto folder = home / "game";
    auto first = lock_site_data(folder, 0ms);
    auto second = std::async(std::launch::async, [&] { return lock_site_data(folder, 30s); });
    std::this_thread::sleep_for(100ms);                       // it waits
    std::filesystem::remove(home / "game.lock");
    // Assigning a failure gives up the first lock, which lets the waiting one through.
    first = fail("");
    const auto held = second.get();
    CHECK(held);
    // Had the waiting call settled for the deleted file, this one would make a new file and get a
    // lock as well.
    CHECK_FALSE(lock_site_data(folder, 0ms));
}
