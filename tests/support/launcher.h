#pragma once
#include "support/folder.h"
#include <deque>
#include <map>
#include <vector>

// The whole launcher without a screen, run as a process of its own. Its home, data and configuration lie in `home`,
// which several starts may share. Whatever does not come within half a minute fails the test.
class Launcher {
public:
    explicit Launcher(const TemporaryFolder& home, const std::vector<std::string>& arguments = {},
                      const std::filesystem::path& program = built());
    Launcher(const Launcher&) = delete;
    ~Launcher();

    static std::filesystem::path built();                     // the program
    static std::filesystem::path data(const TemporaryFolder& home);
    static std::filesystem::path configuration(const TemporaryFolder& home);

    // The answer's JSON text or bytes, or "! " and the sentence that refuses.
    std::string ask(std::string_view command, std::string_view arguments = "{}", std::string_view window = "main");
    // The same in two steps, for calls that wait for something else.
    int begin(std::string_view command, std::string_view arguments = "{}", std::string_view window = "main");
    std::string answer(int id);

    std::string look(std::string_view members);               // R"("windows":true)": the answer's text
    void say(std::string_view line);                          // what a player does: R"({"close":"main"})"
    std::string event(std::string_view name);                 // waits for it; its payload's JSON text

    int finish();                                             // quits and answers the exit status
    int wait();                                               // for a start that ends by itself
    std::string errors() const;                               // what came on standard error

private:
    bool hear();                                              // the next line; false at the end
    int process = -1, to = -1, from = -1, next_id = 0, status = -1;
    std::filesystem::path error_file;
    std::string heard;
    std::map<int, std::string> answers;
    std::deque<std::pair<std::string, std::string>> events;
};
