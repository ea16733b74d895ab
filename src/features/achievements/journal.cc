/*
 * Loads the journal of achievements and refuses it as a whole if one record in it does not hold.
 * The tables map the JSON fields to the members; the checks then compare each record with the
 * registry of games and their adapters.
 */
#include "achievements/journal.h"
#include "base/text.h"
#include "catalogue/achievements.h"
#include "store/state_files.h"

namespace achievements {

using catalogue::achievement_registry, catalogue::Series;

using json::defaulted, json::required;

constinit const json::Record Unlock::table = {"Unlock", json::lenient, {
    required("detectedAt", &Unlock::detected_at),
    required("adapterId", &Unlock::adapter_id),
    required("adapterVersion", &Unlock::adapter_version),
    required("saveSha256", &Unlock::save_sha256)}};

// A field that is absent keeps the member's initial value, so an empty object loads as an empty
// journal of version 1.
constinit const json::Record Journal::table = {"Document", json::lenient, {
    defaulted("version", &Journal::version),
    defaulted("sources", &Journal::sources),
    defaulted("unlocked", &Journal::unlocked)}};

namespace {

// The adapter must match in id and in version: an unlock recorded by version 1 no longer passes
// once the registry has version 2, and load_journal then fails.
bool is_credible(const std::string& game, const std::string& achievement, const Unlock& unlock) {
    const Series* series = achievement_registry().find(game);
    return series && series->has_reader() && series->find(achievement) &&
           unlock.adapter_id == series->adapter->id && unlock.adapter_version == series->adapter->version &&
           is_sha256_in_any_case(unlock.save_sha256);
}

Result<> check(const Journal& journal) {
    // The limits count games, not achievements: 100 games pass, 101 do not.
    if (journal.version != 1 || journal.sources.size() > 100 || journal.unlocked.size() > 100)
        return fail("Unsupported automatic-achievement journal. Keep a copy before repairing it.");
    for (auto& [game, unlocked] : journal.unlocked)
        for (auto& [achievement, unlock] : unlocked)
            if (!is_credible(game, achievement, unlock)) return fail("Invalid automatic-achievement evidence record.");
    for (auto& [game, folder] : journal.sources) {
        const Series* series = achievement_registry().find(game);
        if (!series || !series->has_reader() || !folder.is_absolute())
            return fail("Invalid game-progress source record.");
    }
    return {};
}

}

Result<store::Document<Journal>> load_journal(const files::Path& data_folder) {
    const auto& [name, limit] = store::automatic_progress_file;
    Journal journal = TRY(store::load_state_file<Journal>(data_folder / name, limit));
    TRY(check(journal));
    // The document takes the same check and size limit that the load has just applied.
    return store::Document<Journal>(data_folder / name, limit, check, std::move(journal));
}

}
