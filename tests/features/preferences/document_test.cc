/*
 * Tests that the preferences survive bad files, failing disks and killed processes, and that
 * accounts keep discovery settings apart. Most checks compare the document in memory with one
 * loaded afresh from the same folder. write_notes puts one number into three games in a single
 * change and noted reads it back, so a mixture of two saves shows up as differing notes. Hooks set
 * with files::interfere are removed before such a reload, so that it reads undisturbed.
 */
#include "preferences/document.h"
#include "preferences/discovery.h"
#include "preferences/games.h"
#include "support/folder.h"
#include "support/soon.h"
#include <atomic>
#include <csignal>
#include <doctest/doctest.h>
#include <sys/mman.h>
#include <sys/wait.h>
#include <unistd.h>

using namespace preferences;

namespace {

// Gives an empty string when loading succeeds, so an unexpected success fails the comparison with
// a message.
std::string answer_of(const Result<Owned<State>>& loaded) { return loaded ? "" : loaded.error().text; }

Result<> write_notes(State& state, std::uint64_t number) {
    return state.change([&](PreferencesDocument& next) {
        for (auto game : {"a", "b", "c"}) next.games[game].notes = std::to_string(number);
    });
}

// The number that all notes hold; nothing when they differ.
std::optional<std::uint64_t> noted(const PreferencesDocument& document) {
    // The size is checked first because at() throws for a missing game; an empty document thus
    // gives nothing.
    auto& games = document.games;
    if (games.size() != 3 || games.at("a").notes != games.at("b").notes || games.at("a").notes != games.at("c").notes)
        return std::nullopt;
    return std::stoull(games.at("a").notes);
}

}

TEST_CASE("a file that is damaged stops the loading and stays as it is") {
    TemporaryFolder folder;
    const auto path = folder / "preferences-v1.json";
    struct Case { std::string content, answer; };
    // The account key fails though it has 32 hexadecimal digits, as some are capitals. The last
    // content is 8 MiB and one byte.
    for (auto& [content, answer] :
         {Case{"{", "Local data could not be read. Keep a copy before repairing it."},
          {"[1]", "Local data could not be read. Keep a copy before repairing it."},
          {R"({"version":2})", "Unsupported preferences version or size."},
          {R"({"discoveryAccounts":{"0123456789ABCDEF0123456789abcdef":{}}})", "Invalid saved Discovery account."},
          {std::string(8'388'609, ' '), "The local data file exceeds its size limit."}}) {
        write_text(path, content);
        CHECK(answer_of(load(folder.path)) == answer);
        CHECK(text_in(path) == content);
    }
    std::filesystem::remove(path);
    std::filesystem::create_directory(path);
    CHECK(answer_of(load(folder.path)) == "The local data file exceeds its size limit.");
}

TEST_CASE("loading writes nothing and completes the wishlist") {
    TemporaryFolder folder;
    CHECK((*load(folder.path))->document().settings.offline);
    CHECK(std::filesystem::is_empty(folder.path));
    write_text(
        folder / "preferences-v1.json",
        R"({"games":{"c":{"wishlist":true},"b":{"wishlist":true},"a":{},"d":{"wishlist":true}},)"
        R"("wishlistOrder":["d","a"]})");
    auto state = *load(folder.path);
    // The saved order stays in front, even for a, which has no wishlist mark. The missing games
    // follow by id, b before c, although the file lists c first.
    CHECK(state->document().wishlist_order == std::vector<std::string>{"d", "a", "b", "c"});
}

TEST_CASE("a disk that fails at any step leaves memory and file in agreement") {
    TemporaryFolder folder;
    auto state = *load(folder.path);
    // Gives the failing saves below a known number to fall back to.
    REQUIRE(write_notes(*state, 1));
    int steps = 0;
    for (int failing = 1; failing <= 6; ++failing) {
        // Counting starts anew for each save, so round n fails exactly its nth step.
        steps = 0;
        files::interfere([&](files::Step, const files::Path&) {
            return ++steps == failing ? std::make_error_code(std::errc::io_error) : files::Failure();
        });
        auto written = write_notes(*state, 1 + failing);
        files::interfere({});
        INFO("step " << failing);
        // A refused save must leave 1. This holds only while no earlier round got through, since a
        // success would replace the number that later refusals fall back to.
        CHECK(noted(state->document()) == (written ? 1 + failing : 1));
        CHECK(noted((*load(folder.path))->document()) == noted(state->document()));
        if (!written) CHECK(written.error().text.ends_with("."));
    }
    // Shows that the last round really reached a sixth step; with fewer steps in a save, its fault
    // would never have struck.
    CHECK(steps == 6);
}

TEST_CASE("a process killed while it saves leaves the old or the new document") {
    TemporaryFolder folder;
    // Shared memory lets the parent see the child's count after the fork; an ordinary variable
    // would be copied. It starts at zero, as anonymous mappings are zero-filled.
    auto& saved = *static_cast<std::atomic<std::uint64_t>*>(
        ::mmap(nullptr, 4096, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_ANONYMOUS, -1, 0));
    for (int round = 0; round < 30; ++round) {
        const std::uint64_t before = saved;
        const pid_t child = ::fork();
        // The child counts a save only after it has succeeded, so a kill in between leaves the
        // file one ahead of the count. _exit keeps it from running the test program's exit
        // handlers.
        if (child == 0) {
            auto state = load(folder.path);
            while (state && write_notes(**state, saved + 1)) ++saved;
            ::_exit(1);
        }
        // Waits until saving is well under way; the delay after it differs from round to round, so
        // that the kill lands at different points of a save.
        const bool saves = soon([&] { return saved >= before + 5; });
        ::usleep(round * 37 % 500);
        ::kill(child, SIGKILL);
        ::waitpid(child, nullptr, 0);
        // Checked only after the child is killed and reaped, so a failure here leaves no process
        // running.
        REQUIRE(saves);
        auto state = load(folder.path);
        REQUIRE(state);
        auto number = noted((*state)->document());
        REQUIRE(number);
        // With 7 reported, 7 or 8 may be in the file. A 6 would wrap around to a huge unsigned
        // number and fail.
        CHECK(*number - saved <= 1);                         // what was reported as saved is there
        // The file may hold a save that was not reported, so the next child counts on from what is
        // there.
        saved = *number;
    }
    ::munmap(&saved, 4096);
}

TEST_CASE("each account has its own discovery preferences once one has stored them") {
    TemporaryFolder folder;
    const std::string first(32, 'a'), second(32, 'b');
    auto state = *load(folder.path);
    // This is a copy; edits to it reach the state only through change or store_account_discovery.
    auto document = state->document();
    document.discovery.managed_only = true;
    REQUIRE(state->change([&](auto& next) { next = document; }));
    // No account has stored anything yet, so the second one sees the shared preferences.
    CHECK(preferences_for_account(*state->stored, second).discovery.managed_only);

    REQUIRE(store_account_discovery(*state, first, document));
    CHECK(preferences_for_account(*state->stored, first).discovery.managed_only);
    // Once the first account has its own, the shared preferences are back at their default, and
    // the second account no longer sees true.
    CHECK_FALSE(preferences_for_account(*state->stored, second).discovery.managed_only);
    CHECK_FALSE(state->document().discovery.managed_only);
    CHECK((*load(folder.path))->stored->discovery_accounts.at(first).managed_only);

    files::interfere([](files::Step step, const files::Path&) {
        return step == files::Step::rename ? std::make_error_code(std::errc::io_error) : files::Failure();
    });
    // Differs from what is stored, so the check after the failed rename can tell that the old
    // value stayed in memory.
    document.discovery.managed_only = false;
    CHECK_FALSE(store_account_discovery(*state, first, document));
    files::interfere({});
    CHECK(preferences_for_account(*state->stored, first).discovery.managed_only);
    // The length is right; only the capitals set this account apart from the accepted ones.
    CHECK(store_account_discovery(*state, std::string(32, 'A'), document).error() ==
          Error("Invalid Discovery account."));
}
