/*
 * Serves all visitors of one port in a single thread, with calls that don't block. `poll` tells
 * who is ready, and each `Visit` then moves on from speaking through listening and leaving to
 * gone, with a new deadline for each stage but the last. The answer is worked out inside the loop,
 * so a slow one holds up everybody. The loop ends when an answer is nothing or the port takes
 * nobody in any more.
 */
#include "desktop_api/visits.h"
#include "base/clock.h"
#include "platform/local_port.h"
#include <algorithm>
#include <poll.h>
#include <sys/socket.h>
#include <vector>

namespace desktop_api {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t longest_line = 32'768;
constexpr std::string_view beginnings = "{[ \t\r";             // of JSON; an empty line is none
constexpr auto time_to_speak = 2s, time_to_listen = 2s, time_to_leave = 1s;
// A deadline can be overrun by about this much when nothing else wakes the loop.
constexpr int patience_check = 150;                           // ms between looks at who takes too long

class Visit {
public:
    explicit Visit(files::File connection) : connection(std::move(connection)) {
        turn_to(Stage::speaking, time_to_speak);
    }

    // Room to write matters only while the answer is going out; before and after, it is input that
    // counts.
    pollfd waits() const { return {connection.fd(), short(stage == Stage::listening ? POLLOUT : POLLIN), 0}; }
    bool is_over() const { return stage == Stage::gone; }

    // What can be done without waiting. False when the answer ends the service.
    bool go_on(const Answer& answer) {
        if (stage == Stage::speaking) {
            const auto line = hear();
            if (!line) return true;
            auto told = answer(*line);
            if (!told) return false;
            // `line` may point into `text`, so this is replaced only after the answer has been
            // made.
            text = std::move(*told) + '\n';
            turn_to(Stage::listening, time_to_listen);
        }
        // Follows at once on a line just answered, without another round of `poll`.
        if (stage == Stage::listening) tell();
        else see_off();
        return true;
    }
    bool is_late() const { return steady_now() >= until; }

private:
    enum class Stage : std::uint8_t { speaking, listening, leaving, gone };

    void turn_to(Stage next, std::chrono::seconds patience) {
        stage = next;
        until = steady_now() + patience;
    }

    // The visitor's line once it has ended, or an empty one when it never will.
    std::optional<std::string_view> hear() {
        char piece[8'192];
        const auto count = ::recv(connection.fd(), piece, sizeof piece, MSG_DONTWAIT);
        if (count < 0 && errno == EAGAIN && !is_late()) return std::nullopt;
        // Hanging up, an error and running out of time all end as an empty line, which is answered
        // like any other.
        if (count <= 0) return "";
        const auto end = std::string_view(piece, std::size_t(count)).find('\n');
        // Without a line end `find` gives the largest number, and the whole piece is taken. Of
        // `{"a":1}`, a line end and `rest`, 12 bytes, `end` is 7: seven are kept and the rest is
        // ignored.
        text.append(piece, std::min(end, std::size_t(count)));
        // Looks at the first character with each piece, so "GET /" is turned away before its line
        // ends. Empty text is judged as a line end, which is not among the beginnings.
        if (text.size() > longest_line || !beginnings.contains(text.empty() ? '\n' : text[0])) return "";
        if (end != std::string_view::npos) return text;
        return is_late() ? std::optional("") : std::nullopt;
    }

    void tell() {
        // Without `MSG_NOSIGNAL` a visitor who has hung up could end the whole process by a
        // signal.
        const auto count = ::send(connection.fd(), text.data(), text.size(), MSG_NOSIGNAL | MSG_DONTWAIT);
        if (count < 0 && errno == EAGAIN && !is_late()) return;
        if (count < 0) return void(stage = Stage::gone);
        // Often only a part fits; the remainder waits for the next round, under the same deadline.
        text.erase(0, std::size_t(count));
        if (!text.empty()) return;
        ::shutdown(connection.fd(), SHUT_WR);
        turn_to(Stage::leaving, time_to_leave);
    }

    // A socket that is closed with unread bytes takes back its answer.
    void see_off() {
        char rest[65'536];
        const auto count = ::recv(connection.fd(), rest, sizeof rest, MSG_DONTWAIT);
        // Gone once the visitor has closed, on an error, or when the time is up, however much is
        // still coming.
        if (count == 0 || (count < 0 && errno != EAGAIN) || is_late()) stage = Stage::gone;
    }

    files::File connection;
    Stage stage;
    std::chrono::steady_clock::time_point until;
    std::string text;                                         // what came so far, then what is still to be told
};

// False when nobody can come any more.
bool let_in(const files::File& port, std::vector<Visit>& visits) {
    auto visitor = platform::accept(port);
    // An empty file inside a result means that this one visitor did not get in, while the port
    // goes on.
    if (visitor && *visitor) visits.emplace_back(std::move(*visitor));
    return visitor.has_value();
}

}

void serve_visitors(const files::File& port, const Answer& answer) {
    std::vector<Visit> visits;
    std::vector<pollfd> waiting;
    for (;;) {
        waiting.clear();
        for (auto& visit : visits) waiting.push_back(visit.waits());
        // The port comes last, so that `waiting[at]` belongs to `visits[at]`; nothing may be added
        // or removed before the loop below is through. With a full house it asks for no event, yet
        // `poll` still reports a port that was shut.
        waiting.push_back({port.fd(), short(visits.size() < most_visitors ? POLLIN : 0), 0});
        ::poll(waiting.data(), waiting.size(), visits.empty() ? -1 : patience_check);

        // Late visitors get their turn without an event too, or a silent one would stay for good.
        for (std::size_t at = 0; at < visits.size(); ++at)
            if ((waiting[at].revents || visits[at].is_late()) && !visits[at].go_on(answer)) return;
        std::erase_if(visits, [](const Visit& visit) { return visit.is_over(); });
        if (waiting.back().revents && !let_in(port, visits)) return;
    }
}

}
