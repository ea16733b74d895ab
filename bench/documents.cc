#include "catalogue/documents.h"
#include "catalogue/records.h"
#include "json/read.h"
#include "measure.h"
#include <fmt/format.h>
#include <thread>

using namespace catalogue;

namespace {

// Copies the document's entries under new ids until there are as many as that.
template <class Documents, class Rename> Documents grown(const Documents& few, std::size_t count, Rename rename) {
    Documents many;
    for (int round = 0; many.size() < count; ++round)
        for (auto entry = few.begin(); entry != few.end() && many.size() < count; ++entry)
            rename(many, *entry, fmt::format("-{}", round));
    return many;
}

}

// What the start reads side by side, and the releases that are read while it goes on, in the size of a full catalogue.
void document_benchmarks() {
    const auto add = [](auto& many, const auto& entry, const std::string& number) {
        many.emplace(entry.first + number, entry.second);
    };
    const auto add_game = [](auto& many, Game game, const std::string& number) {
        game.id += number;
        many.push_back(std::move(game));
    };
    const std::string games =
        json::indented(grown(*try_document<std::vector<Game>>("catalogue.json"), 6'400, add_game));
    const std::string recipes = json::indented(grown(*try_document<InstallerRegistry>("installers.json"), 2'400, add));
    measure("6,400 projects and how they install", games.size() + recipes.size(), [&] {
        std::jthread registry([&] { (void)json::read<InstallerRegistry>(recipes).value(); });
        (void)json::read<std::vector<Game>>(games).value();
    });

    auto known = grown(*try_document<Releases>("reviewed-releases.json"), 2'300, add);
    for (auto& [game, release] : known) release.body.assign(3'000, 'n');
    const std::string releases = json::indented(known);
    measure("2,300 releases with their notes", releases.size(), [&] { (void)json::read<Releases>(releases).value(); });
}
