#include "base/workers.h"
#include "base/background.h"
#include "base/clock.h"
#include "support/soon.h"
#include <doctest/doctest.h>
#include <latch>
#include <memory>
#include <stdexcept>

TEST_CASE("a worker sleeps on its bell until it is asked to stop") {
    Worker worker;
    Bell bell;
    std::atomic<int> rounds = 0;
    std::latch rang(1);
    REQUIRE(worker.start("a-name-that-is-too-long", [&](std::stop_token stop) {
        while (bell.wait(stop, std::chrono::hours(1)))
            if (++rounds == 1) rang.count_down();
    }));
    bell.ring();
    rang.wait();
    worker.stop();
    CHECK(rounds == 1);
    CHECK_FALSE(worker.running());
}

TEST_CASE("whoever sleeps wakes when a test moves the clock over his time") {
    Bell bell;
    std::atomic<int> rounds = 0;
    Worker worker;
    worker.start("sleeper", [&](std::stop_token stop) { while (bell.wait(stop, std::chrono::hours(1))) ++rounds; });
    CHECK(soon([&] {                                          // halves add up
        const ClocksAhead later(std::chrono::minutes(30));
        return rounds > 2;
    }));
}

TEST_CASE("what goes on in the background is asked to stop all at once") {
    std::latch begun(2), asked(2);
    Background background;
    for (const char* name : {"one", "other"})
        background.keep(name, [&](std::stop_token stop) {
            begun.count_down();
            Bell().wait(stop, std::chrono::hours(1));
            asked.arrive_and_wait();                          // neither ends before both were asked
        });
    begun.wait();
    background.stop();
    CHECK(asked.try_wait());
}

TEST_CASE("the pool runs jobs side by side and outlives those that throw") {
    std::latch both(2), last(1);
    Workers workers(2);
    workers.run([] { throw std::runtime_error("odd"); });
    for (int i = 0; i < 2; ++i) workers.run([&] { both.arrive_and_wait(); });
    workers.run([&] { last.count_down(); });
    last.wait();
}

TEST_CASE("what goes on for as long as the program outlives an exception") {
    int rounds = 0;
    std::latch again(1);
    Worker worker;
    worker.keep("kept", [&](std::stop_token) {
        if (++rounds == 1) throw std::runtime_error("odd");
        again.count_down();
    }, std::chrono::milliseconds(1));
    again.wait();
}

TEST_CASE("a pool that ends drops what waits") {
    std::atomic<int> done = 0;
    {
        std::latch started(1);
        Workers workers(1);
        // Once the pool ends it keeps no new job either.
        const auto is_open = [&] {
            auto job = std::make_shared<int>();
            const std::weak_ptr waiting = job;
            workers.run([&, job = std::move(job)] { ++done; });
            return !waiting.expired();
        };
        workers.run([&] {
            CHECK(is_open());
            started.count_down();
            while (is_open()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
            ++done;
        });
        started.wait();
    }
    CHECK(done == 1);
}
