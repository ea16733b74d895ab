/*
 * Runs the commands that open links on a shell without a screen, and checks both the answers and
 * the addresses that were opened. Two pipes take the place of the shell's input and output, and
 * the test holds their other ends. The commands run first; then the shell's reply and the order to
 * quit are written, and run() works through them. What the shell wrote is read last and must name
 * the accepted links in the order of the commands.
 */
#include "shell_headless/headless.h"
#include "support/ask.h"
#include "website/website.h"
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <unistd.h>

namespace {

// The shell is given a listener before it runs, but nothing in this test depends on its calls.
struct Nobody : shell::Listener { void called(shell::Call) override {} };

}

TEST_CASE("links lead to the maker's site, and others only where they were checked") {
    int script[2], output[2];
    // The second pair of parentheses is needed because doctest cannot take an expression with &&
    // apart.
    REQUIRE((pipe(script) == 0 && pipe(output) == 0));
    // The shell reads from the first pipe and writes to the second; index 0 of a pipe is its
    // reading end.
    const auto shell = shell::headless(script[0], output[1]);
    Nobody nobody;
    shell->listen(nobody);
    website::Website site{*shell, "https://www.tolvu.example"};
    commands::States states;
    states.add(*shell);
    states.add(site);

    const std::string id = "0b7c1f4e-8a51-4d0e-9c3b-2f6a7d8e9a10", long_path(700, 'x');
    struct Case { std::string command, arguments, opened; };             // or the refusal
    // Many refusals are near misses of an accepted case: "ann" next to "ann-4", "012" next to
    // "120", or the same event id in capitals. A creator's source is opened in its normal form, so
    // the host becomes lower case, port 443 is dropped and "port/../tool" becomes "tool". A media
    // source is opened exactly as given, with its capital M.
    const Case cases[] = {
        {"open_messages_portal", "{}", "https://www.tolvu.example/messages"},
        {"open_privacy", "{}", "https://www.tolvu.example/desktop-privacy"},
        {"open_collection_portal", R"({"manageConnections":null})", "https://www.tolvu.example/collectibles"},
        {"open_collection_portal", R"({"manageConnections":true})", "https://www.tolvu.example/collectibles?manage=launchers"},
        {"open_people_profile", R"({"handle":"ann-4"})", "https://www.tolvu.example/people?profile=ann-4"},
        {"open_people_profile", R"({"handle":"ann"})", "! Choose a valid community profile."},
        {"open_people_profile", R"({"handle":"annE"})", "! Choose a valid community profile."},
        {"open_people_profile", R"({"handle":"anna-"})", "! Choose a valid community profile."},
        {"open_catalogue_project", R"({"gameId":"open-ttd"})", "https://www.tolvu.example/game/open-ttd"},
        {"open_catalogue_project", R"({"gameId":""})", "! Choose a catalogue project."},
        {"open_catalogue_project", R"({"gameId":"open_ttd"})", "! Choose a catalogue project."},
        {"open_catalogue_creator_profile", R"({"profileId":"120"})", "https://www.tolvu.example/creators/github/120#claim-profile"},
        {"open_catalogue_creator_profile", R"({"profileId":"012"})", "! Choose a catalogue creator profile."},
        {"open_creator_event_calendar", R"({"eventId":")" + id + "\"}", "https://www.tolvu.example/api/creators/event-calendar?id=" + id},
        {"open_creator_event_calendar", R"({"eventId":"0B7C1F4E-8A51-4D0E-9C3B-2F6A7D8E9A10"})", "! Choose a current creator event."},
        {"open_catalogue_creator_source", R"({"source":"https://GitHub.com:443/ann/port/../tool"})", "https://github.com/ann/tool"},
        {"open_catalogue_creator_source", R"({"source":"https://github.com//"})", "! Choose a public GitHub creator source."},
        {"open_catalogue_creator_source", R"({"source":"http://github.com/ann"})", "! Choose a public GitHub creator source."},
        {"open_catalogue_creator_source", R"({"source":"https://gist.github.com/ann"})", "! Choose a public GitHub creator source."},
        {"open_catalogue_creator_source", R"({"source":"https://ann@github.com/ann"})", "! Choose a public GitHub creator source."},
        {"open_catalogue_creator_source", R"({"source":"https://github.com:8443/ann"})", "! Choose a public GitHub creator source."},
        {"open_catalogue_creator_source", R"({"source":"https://github.com/)" + long_path + "\"}", "! Choose a public GitHub creator source."},
        {"open_media_source", R"({"url":"https://Media.example.org/a?b=1"})", "https://Media.example.org/a?b=1"},
        {"open_media_source", R"({"url":"https://media.example.org/a b"})", "! Choose a valid HTTPS media source."},
        {"open_media_source", R"({"url":"https://media.example.org/a#b"})", "! Choose a valid HTTPS media source."},
        {"open_project", R"({"gameId":"no-such-game"})", "! Unknown PC catalogue project."},
    };
    // Collects the accepted links as the inside of a JSON list: quoted, with a comma before each
    // but the first.
    std::string links;
    for (auto& [name, arguments, opened] : cases) {
        CAPTURE(arguments);
        const std::string answer = ask(states, name, arguments);
        // An accepted command answers "null", and a refused one answers with its text.
        CHECK(answer == (opened.starts_with('!') ? opened : "null"));
        if (!opened.starts_with('!')) links += fmt::format("{}\"{}\"", links.empty() ? "" : ",", opened);
    }

    // Both lines are in the pipe before run() begins, so it has its reply and its end at hand and
    // the test needs no second thread.
    const std::string_view last = "{\"id\":1,\"opened\":true}\n{\"quit\":true}\n";
    REQUIRE(write(script[1], last.data(), last.size()) == ssize_t(last.size()));
    CHECK(shell->run() == 0);
    std::string said(8192, '\0');
    // run() has returned, so its output is already in the pipe and one read is enough for it.
    said.resize(read(output[0], said.data(), said.size()));
    // A refused link that was opened all the same would show up here as an extra entry.
    CHECK(said == fmt::format("{{\"id\":1,\"ok\":[{}]}}\n", links));
    for (int end : {script[0], script[1], output[0], output[1]}) close(end);
}
