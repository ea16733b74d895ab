/*
 * Runs the server for local visitors on a worker thread and talks to it over real sockets,
 * checking which first lines are accepted, how long others may keep it waiting and when it stops.
 * Counter answers with the length of the line it was handed, so a reply shows exactly what reached
 * the handler. Visitor keeps a connection open without finishing its line, and ClocksAhead shifts
 * the clocks so that waiting times pass, or do not, without real delay.
 */
#include "desktop_api/visits.h"
#include "base/clock.h"
#include "base/workers.h"
#include "platform/local_port.h"
#include "support/soon.h"
#include "support/web_server.h"
#include <atomic>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <sys/socket.h>

using namespace std::chrono_literals;

namespace {

// Answers each line with its length.
struct Counter {
    files::File port = platform::open_local_port(desktop_api::most_visitors);
    // Read once while the port is open, so a test can still use the number after shutting it.
    const std::uint16_t number = platform::port_of(port);
    Worker worker;

    Counter() {
        worker.start("counter", [this](std::stop_token) {
            desktop_api::serve_visitors(port, [](auto line) {
                // Returning nothing tells the server to stop, which is how "[end]" closes the port
                // from within an answer.
                return line == "[end]" ? std::nullopt : std::optional(fmt::format("{}", line.size()));
            });
        });
    }
    // Shutting the port makes the server return; otherwise the worker, which is destroyed after
    // this body runs, would still be serving.
    ~Counter() { platform::shut(port); }
    std::string operator()(std::string_view said) const { return support::exchange(number, said); }
};

// A line that stays open for as long as the value.
struct Visitor {
    files::File line;
    explicit Visitor(std::uint16_t port) : line(support::connect_to(port)) { REQUIRE(line); }
    // If the server has already closed the line, the flag turns the SIGPIPE that would end the
    // test program into an ordinary error.
    void say(std::string_view words) { ::send(line.fd(), words.data(), words.size(), MSG_NOSIGNAL); }
    std::string hear() {
        char piece[100];
        const auto count = ::recv(line.fd(), piece, sizeof piece, 0);
        // recv gives 0 for a closed line and -1 for a failure; both become an empty string.
        return {piece, std::size_t(std::max<ssize_t>(count, 0))};
    }
};

}

TEST_CASE("a program is answered its first line, and nothing else counts") {
    const Counter counter;
    struct Case { std::string said, answer; };
    // A refused visitor reaches the handler as an empty line, whose length is 0.
    const std::string refused = "0\n";
    // The newline is not counted but a carriage return is, so " {}\r\n" gives 4. The longest line
    // accepted is 32768 characters, the brace and 32767 more; one more is refused.
    for (auto& [said, answer] : std::initializer_list<Case>{
             {"{}\n", "2\n"},
             {" {}\r\n", "4\n"},
             {"[]\n{\"more\":1}\n", "2\n"},
             {"{" + std::string(32'767, 'x') + "\n", "32768\n"},
             {"{" + std::string(32'768, 'x') + "\n", refused},
             {"{" + std::string(3'000'000, 'x') + "\n", refused},               // who sends too much hears it too
             {"\n{}\n", refused},
             {"GET / HTTP/1.1\r\nHost: 127.0.0.1\r\n\r\n", refused},
             {"POST / HTTP/1.1\r\nHost: 127.0.0.1\r\nContent-Length: 3\r\n\r\n{}\n", refused},
             {"\x16\x03\x01", refused}}) {                    // TLS, which waits for an answer
        CHECK(soon([&] {                                      // a busy machine may take its time, but not each time
            const auto start = steady_now();
            CHECK_MESSAGE(counter(said) == answer, said.substr(0, 60));
            return steady_now() - start < 1500ms;             // nobody waited for what never comes
        }));
    }
}

TEST_CASE("silent and slow visitors delay nobody, and are answered in the end") {
    const Counter counter;
    Visitor silent(counter.number), slow(counter.number), gone(counter.number);
    slow.say("{");
    // Half a line followed by the end of sending cannot be completed, so it is answered as refused
    // without waiting for a timeout.
    gone.say("{\"half");
    ::shutdown(gone.line.fd(), SHUT_WR);
    CHECK(gone.hear() == "0\n");                              // so the others are there as well
    {
        // Setting the clocks back a minute keeps the two waiting visitors from timing out, so the
        // quick answer cannot be due to their having been dropped.
        const ClocksAhead patient(-1min);
        const auto start = steady_now();
        CHECK(counter("{}\n") == "2\n");
        CHECK(steady_now() - start < 30s);
        slow.say("}\n");
        CHECK(slow.hear() == "2\n");
    }
    // Two seconds ahead, the silent visitor's time is up, and it gets the empty line's answer
    // instead of a closed line.
    const ClocksAhead later(2s);
    CHECK(silent.hear() == "0\n");
}

TEST_CASE("the port closes once nobody is to be answered any more, also while somebody is") {
    for (bool by_answer : {true, false}) {
        Counter counter;
        Visitor silent(counter.number);
        CHECK(counter("{}\n") == "2\n");                      // the silent one came before
        // Keeps the silent visitor from timing out, so the server has to stop while that visitor
        // is still waiting.
        const ClocksAhead patient(-1min);
        if (by_answer) CHECK(counter("[end]\n") == "");
        else platform::shut(counter.port);
        CHECK(soon([&] { return !counter.worker.running(); }));
    }
}
