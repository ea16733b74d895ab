/*
 * Tests how other threads hand jobs to the window thread and wait for the answers, and that this
 * wait ends when the thread ends or breaks.
 */
#include "shell/window_thread.h"
#include <doctest/doctest.h>
#include <string>

TEST_CASE("other threads wait for the window thread's answer, but not beyond its end") {
    std::promise<void> called;
    shell::WindowThread window([&] { called.set_value(); });
    std::string answer = "none", late = "none";
    std::jthread other([&] {
        answer = window.ask([] { return std::string("drawn"); });
        late = window.ask([] { return std::string("never run"); });
    });
    called.get_future().wait();
    // A promise can be fulfilled only once, so it is renewed before the first job runs: only after
    // that answer can the other thread post again.
    called = {};
    window.run_jobs();
    // The second job is now waiting. The end comes instead of another run, so its asker gets an
    // empty string.
    called.get_future().wait();
    window.end();
    other.join();
    CHECK(answer == "drawn");
    CHECK(late.empty());
    CHECK(window.ask([] { return std::string("here"); }) == "here");
}

TEST_CASE("nobody waits for a window thread that a job has broken") {
    shell::WindowThread window([] {});
    window.post([] { throw std::runtime_error("broken"); });
    CHECK_THROWS(window.run_jobs());
    CHECK(window.ask([] { return 1; }) == 1);                 // on the thread itself
    // A thread that asks after the break gets the empty value, 0, and not the job's 1.
    CHECK(std::async(std::launch::async, [&] { return window.ask([] { return 1; }); }).get() == 0);
}
