/*
 * Keeps one layout for each account and lets computers replace it only if they know the latest
 * one. A request without an action reads it; any other must name the current revision and
 * generation, and then the new layout is stored, the revision rises by one and the whole map is
 * written to the file.
 */
#include "support/synced_layouts.h"
#include "base/uuid.h"
#include "files/files.h"
#include "json/read.h"
#include "support/folder.h"

namespace support {
namespace {

// Large layouts name each game by its number in a list.
void name_games(json::Value& layout, const json::Array& games) {
    // With games ["a", "b"], a collection of [1, 0] becomes ["b", "a"]. A number beyond the list
    // throws.
    for (json::Value& collection : std::get<json::Array>(std::get<json::Object>(layout).at("collections")))
        for (json::Value& game : std::get<json::Array>(std::get<json::Object>(collection).at("games")))
            game = games.at(game.whole().value());
}

// Whole numbers are compared by value and anything else as it stands, such as a generation that is
// still null. A field that is missing on either side is never the same.
bool is_same(const json::Value& one, const json::Value& other, const char* field) {
    auto *first = one.find(field), *second = other.find(field);
    return first && second && (first->whole() ? first->whole() == second->whole() : *first == *second);
}

}

SyncedLayouts::SyncedLayouts(std::filesystem::path path) : file(std::move(path)) {
    // If the file cannot be read as an object, the map starts out empty.
    if (auto kept = json::read<json::Object>(text_in(file))) by_account = std::move(*kept);
}

Result<json::Value> SyncedLayouts::answer(const json::Value& data, const std::string& account_key) {
    const json::Value key = account_key;
    if (auto* asked = data.find("accountKey"); !asked || *asked != key)
        return fail("The connected account changed.", "account_changed");
    const json::Object nothing{{"accountKey", key}, {"revision", 0}, {"generation", nullptr}, {"layout", nullptr}};
    // An account's first request enters it with revision 0 and no generation, which its first sync
    // must then name. This is a reference into the map, so the changes below are made there.
    json::Value& kept = by_account.try_emplace(account_key, nothing).first->second;
    if (!data.find("action")) return kept;
    if (!is_same(kept, data, "revision") || !is_same(kept, data, "generation"))
        return fail("Another computer changed your library.", "library_sync_conflict");

    const auto* given = data.find("layout");
    if (!given) return fail("There is no layout in this request.", "invalid_request");
    // Works on a copy, so a list of games that does not fit throws before anything kept has
    // changed.
    json::Value layout = *given;
    if (auto* games = data.find<json::Array>("gameIds")) name_games(layout, *games);
    json::Object& next = std::get<json::Object>(kept);
    next["layout"] = std::move(layout);
    next["revision"] = kept.find("revision")->whole().value() + 1;
    // The generation is drawn at the first sync and stays the same through later ones.
    if (next["generation"] == json::Value(nullptr)) next["generation"] = Uuid::random().text();
    if (files::replace(file, json::indented(json::Value(by_account)), file.string() + ".tmp"))
        return fail("The layout could not be kept.");
    return kept;
}

}
