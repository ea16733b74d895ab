/*
 * Multiplies the catalogue until it is some megabytes of JSON, then times reading it, compact and
 * indented, and writing it.
 */
#include "catalogue/documents.h"
#include "catalogue/games.h"
#include "json/read.h"
#include "measure.h"

void json_benchmarks() {
    const auto games = json::read<std::vector<catalogue::Game>>(catalogue::document("catalogue.json")).value();
    std::vector<catalogue::Game> many;
    std::string text;
    // Each pass adds ten copies: with 60,000 bytes a copy, the fourth pass reaches 2,400,000 and
    // ends the loop.
    while (text.size() < 2'000'000) {
        for (int i = 0; i < 10; ++i) many.insert(many.end(), games.begin(), games.end());
        text = json::compact(many);
    }
    const std::string pretty = json::indented(many);

    auto read = [](const std::string& text) { return json::read<std::vector<catalogue::Game>>(text).value().size(); };
    measure("JSON: catalogue into records", text.size(), [&] { read(text); });
    measure("JSON: indented catalogue into records", pretty.size(), [&] { read(pretty); });
    measure("JSON: records into a catalogue", text.size(), [&] { json::compact(many); });
}
