/*
 * Reads the list of mod adapters once and searches it by game or by kind. Both searches share one
 * helper, which is told the member to compare and the sentence to fail with. The pointers handed
 * out lead into the static list and stay good as long as it does.
 */
#include "catalogue/mod_adapters.h"
#include "catalogue/documents.h"

namespace catalogue {

constinit const json::Record ModAdapter::table = {"Adapter", json::strict, {
    json::required("gameId", &ModAdapter::game_id),
    json::required("kind", &ModAdapter::kind),
    json::required("modGameId", &ModAdapter::mod_game_id),
    json::required("title", &ModAdapter::title),
    json::required("community", &ModAdapter::community),
    json::required("executable", &ModAdapter::executable),
    json::required("appFolder", &ModAdapter::app_folder)}};

Result<const std::vector<ModAdapter>*> load_mod_adapters() {
    static const auto read_once = try_document<std::vector<ModAdapter>>("mod-adapters.json");
    if (!read_once) return fail("The reviewed mod adapters are unavailable.");
    return &*read_once;
}

static Result<const ModAdapter*> find(std::string ModAdapter::*member, std::string_view wanted,
                                      std::string_view otherwise) {
    // The first match in document order wins. When the list itself cannot be read, TRY returns
    // that error and `otherwise` is not used.
    for (const ModAdapter& adapter : *TRY(load_mod_adapters())) if (adapter.*member == wanted) return &adapter;
    return fail(std::string(otherwise));
}

Result<const ModAdapter*> adapter_for_game(std::string_view game) {
    return find(&ModAdapter::game_id, game, "This game has no native raradu mod adapter.");
}

Result<const ModAdapter*> adapter_for_kind(std::string_view kind) {
    return find(&ModAdapter::kind, kind, "This package needs a different mod adapter.");
}

}
