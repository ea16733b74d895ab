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
        for (auto entry = few.begin(); entry != few.end() && many.size() < count; ++entry) rename(many, *entry, fmt::format("-{}", round));
    return many;
}

}

// What the start reads, in the size that a full catalogue has.
void document_benchmarks() {
    auto add = [](auto& many, const auto& entry, const std::string& number) { many.emplace(entry.first + number, entry.second); };
    const auto games = grown(*json::read<std::vector<Game>>(document("catalogue.json")), 6'400, [](auto& many, Game game, const std::string& number) {
        game.id += number;
        many.push_back(std::move(game));
    });
    const auto installers = grown(*json::read<InstallerRegistry>(document("installers.json")), 2'400, add);
    auto releases = grown(*json::read<Releases>(document("reviewed-releases.json")), 2'300, add);
    for (auto& [game, release] : releases) release.body.assign(3'000, 'n');

    const std::string catalogue_text = json::indented(games), installer_text = json::indented(installers), release_text = json::indented(releases);
    measure("Documents of 6,400 projects, side by side", catalogue_text.size() + installer_text.size() + release_text.size(), [&] {
        std::jthread one([&] { (void)json::read<InstallerRegistry>(installer_text).value(); });
        std::jthread two([&] { (void)json::read<Releases>(release_text).value(); });
        (void)json::read<std::vector<Game>>(catalogue_text).value();
    });
}
