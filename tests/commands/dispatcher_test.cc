/*
 * Sends commands through a real dispatcher and collects each answer in a future. Commands marked
 * at_once run one after another in the order of the calls, while tasks run beside them and may
 * wait. The journal is what they share: its text records the order, and its promise lets one
 * command or the test wait for another.
 */
#include "commands/dispatcher.h"
#include "commands/gate.h"
#include <doctest/doctest.h>
#include <future>
#include <stdexcept>

using namespace commands;

namespace {

struct Player : Account {
    bool has(Needs wanted) override { return wanted == Needs::signed_in; }
};

// A promise can be set once and its future taken once, so each test needs its own journal and uses
// it for a single meeting.
struct Journal { std::string text; std::promise<void> opened; };

void note(Journal& journal, std::string word) { journal.text += word + " "; }
Result<std::string> wait_for_door(Journal& journal) { journal.opened.get_future().wait(); return "open"; }
void open_door(Journal& journal) { journal.opened.set_value(); }
Result<> stumble(Journal&) { throw std::runtime_error("half done"); }

// Sets the promise first, so the test knows that the walk has begun, then runs until it is told to
// stop.
Result<std::string> walk_on(Journal& journal, std::stop_token stop) {
    journal.opened.set_value();
    while (!stop.stop_requested()) std::this_thread::yield();
    return "home";
}

constexpr Command rows[] = {
    command<note>("note", Run::at_once, "word"),
    command<wait_for_door>("wait_for_door", Run::task),
    command<open_door>("open_door", Run::at_once),
    command<walk_on>("walk_on", Run::task),
    command<stumble>("stumble", Run::at_once),
    command<stumble>("stumble_later", Run::task).when_interrupted("The walk was interrupted."),
};
constexpr std::span<const Command> tables[] = {rows};

std::future<std::string> ask(Dispatcher& dispatcher, std::string command, std::string arguments = "{}", std::string window = "main") {
    // The callback may run after this function has returned, so it shares ownership of the
    // promise.
    auto answered = std::make_shared<std::promise<std::string>>();
    dispatcher.call({window, command, arguments, [answered](Result<shell::Reply> reply) {
        answered->set_value(reply ? reply->content : "! " + reply.error().text);       // a second answer would throw
    }});
    return answered->get_future();
}

}

TEST_CASE("calls run in their order, tasks beside them, and each gets one answer") {
    Journal journal;
    Player player;
    States states;
    states.add(journal);
    Dispatcher dispatcher(states, tables);
    // Without an account in the states the player counts as not signed in. The refused word never
    // reaches the journal, as the later comparison of the text shows.
    CHECK(ask(dispatcher, "note", R"({"word":"x"})").get() == "! Sign in to Tolvu before using your library.");
    states.add<Account>(player);

    // Were this task to run in the same line as the notes, it would block them and open_door would
    // never be reached.
    auto door = ask(dispatcher, "wait_for_door");
    std::string wanted;
    for (int i = 0; i < 200; ++i) {
        wanted += std::to_string(i) + " ";
        // The future is dropped unread, which does not wait for the answer, so the calls pile up.
        ask(dispatcher, "note", R"({"word":")" + std::to_string(i) + "\"}");
    }
    // This call stands behind the 200 notes, so once it has answered they are all written and the
    // text can be read without a lock.
    CHECK(ask(dispatcher, "open_door").get() == "null");
    CHECK(journal.text == wanted);
    CHECK(door.get() == "\"open\"");

    // An exception becomes an answer: the common sentence by default, or the row's own one where
    // when_interrupted gave it.
    CHECK(ask(dispatcher, "stumble").get() == "! Library busy.");
    CHECK(ask(dispatcher, "stumble_later").get() == "! The walk was interrupted.");
    CHECK(ask(dispatcher, "Note").get() == "! Command Note not found");
    CHECK(ask(dispatcher, "note").get() ==
          "! invalid args `word` for command `note`: command note missing required key word");
    // From main the same empty arguments are told about the missing word; here the gate refuses
    // before they are read.
    CHECK(ask(dispatcher, "note", "{}", "game-overlay").get() == "! Sign in to Tolvu before using your library.");
}

TEST_CASE("a long task gives up when the program ends") {
    Journal journal;
    Player player;
    States states;
    states.add<Journal, Account>(journal, player);
    std::future<std::string> walk;
    {
        Dispatcher dispatcher(states, tables);
        walk = ask(dispatcher, "walk_on");
        // Without this wait the dispatcher could be gone before the walk had begun. Its
        // destructor, at the end of the block, requests the stop, and the answer must still
        // arrive.
        journal.opened.get_future().wait();
    }
    CHECK(walk.get() == "\"home\"");
}
