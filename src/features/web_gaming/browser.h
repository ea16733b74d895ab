#pragma once
#include "json/value.h"
#include "platform/processes.h"
#include <mutex>

namespace web_gaming {

// The package and the program that show web games.
inline constexpr std::string_view browser_program = "chromium";

// Chromium with one bare window, which awaits its page. It is steered over a pipe by the messages of its developer
// tools, and ends in order, with all that its page saved, as soon as nobody holds the pipe: when this value goes, or its
// program, however that ends. Any other way to end it loses what the page saved last.
class Browser {
public:
    struct Event {
        std::uint64_t answered = 0;                           // the number of what was asked; 0 for what happened
        json::Value refusal;                                  // why it was not done; null when it was
        std::string method, session;
        json::Value parameters;
        static const json::Record table;
    };

    // What its window shows until the game comes. Any other empty page opens a window with tabs.
    static constexpr std::string_view first_page = "data:text/html,<title>Tolvu</title><body bgcolor=black>";

    // `folder` is for its site data, and `switches` are further words of its command line. `lock` is a descriptor that it
    // keeps open until it has ended.
    Result<> start(const files::Path& folder, bool is_private, std::string_view switches, int lock);
    std::uint32_t pid() const { return process.id().pid; }

    // Asks for something, from any thread. The answer comes later, with the number that this gives.
    std::uint64_t ask(std::string_view method, json::Object parameters = {}, std::string_view session = {});

    int descriptor() const { return events.fd(); }            // can be read when something happened
    bool listen();                                            // takes what came; false once the browser is gone
    std::optional<Event> next();                              // of what came

    // Asks it to end, and ends it when it does not. Answers its exit code.
    int end();

private:
    files::Path site_data;
    platform::Process process;
    files::File orders, events;
    std::mutex mutex;                                         // of those who ask
    std::uint64_t asked = 0;
    std::string heard;
};

}
