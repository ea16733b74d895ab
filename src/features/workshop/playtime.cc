/*
 * Counts how long the game ran with each pack in use and answers how much of it a review may
 * claim. A session fixes its set of publications at the start. The running game then reports its
 * total so far, and the part not yet counted is added to each of them in one file. The file is
 * read and checked as a whole for each update and each question.
 */
#include "workshop/playtime.h"
#include "base/clock.h"
#include "base/text.h"
#include "mod_folder/pack_slot.h"
#include "store/state_files.h"
#include "workshop/load_order.h"
#include "workshop/turn.h"
#include <algorithm>

namespace workshop {
namespace {

struct Total {
    std::uint64_t seconds = 0, last_updated = 0;              // Unix ms
    static const json::Record table;
};
constinit const json::Record Total::table = {"Total", json::strict, {
    json::required("seconds", &Total::seconds),
    json::required("lastUpdated", &Total::last_updated)}};
using Totals = std::map<std::string, Total>;                  // by publication

constexpr std::size_t most_totals = 4'096;
constexpr std::uint64_t most_seconds = 315'360'000;
constexpr char unreadable[] = "Tolvu couldn’t read the local Workshop playtime safely.";

// False means that nothing is there yet. A folder or another kind of entry at the path is an
// error, not an empty start.
Result<bool> find_plain_file(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind != files::Kind::missing && kind != files::Kind::file) return fail(unreadable);
    return kind == files::Kind::file;
}

Result<Totals> read_totals(const Path& data_folder) {
    const auto& [name, limit] = store::workshop_playtime_file;
    if (!TRY(find_plain_file(data_folder / name))) return Totals();
    auto totals = TRY(store::read_state_file<Totals>(data_folder / name, limit));
    const auto is_valid = [](const auto& total) {
        return is_canonical_uuid(total.first) && total.second.seconds <= most_seconds;
    };
    // One bad entry refuses the whole file. Dropping just that entry would lose its time for good
    // at the next write.
    if (totals.size() > most_totals || !std::ranges::all_of(totals, is_valid)) return fail(unreadable);
    return totals;
}

Result<> write_totals(const Path& data_folder, const Totals& totals) {
    const auto& [name, limit] = store::workshop_playtime_file;
    // For `workshop-playtime-v1.json` this looks at `workshop-playtime-v1.json.tmp`. Something
    // other than a plain file there stops the write.
    TRY(find_plain_file(Path(data_folder / name).replace_extension("json.tmp")));
    return store::write_state_file(data_folder / name, totals, limit);
}

Total& total_of(Totals& totals, const std::string& publication) {
    // Makes room only for a publication that is new: with 4096 totals, the one updated longest ago
    // goes and the count stays at 4096. Otherwise the next read would refuse the file.
    if (totals.size() >= most_totals && !totals.contains(publication))
        totals.erase(std::ranges::min_element(totals, {}, [](auto& total) { return total.second.last_updated; }));
    return totals[publication];
}

Result<std::uint64_t> played_minutes(const Path& data_folder, const std::string& publication) {
    if (!is_canonical_uuid(publication)) return fail("Choose a current Workshop publication.");
    const auto totals = TRY(read_totals(data_folder));
    const auto total = totals.find(publication);
    // Rounds down: 119 seconds are 1 minute. An unknown publication has 0.
    return total == totals.end() ? 0 : total->second.seconds / 60;
}

Result<std::set<std::string>> packs_in_use(Store& store) {
    const Folders folders = TRY(folders_of(store));
    std::set<std::string> publications;
    const auto followed = folders.mods ? TRY(open_existing_for_player(store)) : std::nullopt;
    const auto order = followed ? TRY(read_order_snapshot(*folders.mods, followed->subscriptions)) : std::nullopt;
    if (!order) return publications;
    // Switched-off packs do not count, nor do those whose file is no longer the recorded one.
    for (auto& [listing_id, title, pack, enabled, position] : order->packs)
        if (enabled && is_current(*folders.mods, listing_id, pack)) publications.insert(pack.publication_id);
    return publications;
}

}

void PlaytimeSession::played(Core& core, std::uint64_t seconds, bool is_last) {
    const auto recorded = record_playtime(*this, core.data_folder, seconds, is_last);
    // A later success clears the refusal. The last report clears it too, as nothing would be tried
    // after it.
    refusal = recorded || is_last ? std::nullopt : std::optional(recorded.error().text);
}

std::shared_ptr<PlaytimeSession> begin_playtime(Store& store, std::string_view game) {
    if (game != game_id) return nullptr;
    auto publications = packs_in_use(store);
    if (!publications || publications->empty()) return nullptr;
    return std::make_shared<PlaytimeSession>(std::move(*publications));
}

Result<> record_playtime(PlaytimeSession& session, const Path& data_folder, std::uint64_t seconds, bool has_ended) {
    // `seconds` is the session's total, not a step. With 20 counted, a report of 27 adds 7 and
    // waits unless it is the last, and one of 31 adds 11.
    if (seconds <= session.counted_seconds) return {};
    const auto added = seconds - session.counted_seconds;
    if (added < 10 && !has_ended) return {};
    auto totals = read_totals(data_folder);
    if (!totals) return fail(unreadable);                     // said in the background, where it has to name the file
    for (auto& publication : session.publications) {
        Total& total = total_of(*totals, publication);
        // The subtraction cannot wrap: a total that was read is at most `most_seconds`, and a new
        // one starts at 0. At the limit it adds nothing.
        total.seconds += std::min(added, most_seconds - total.seconds);
        total.last_updated = now_unix_ms();
    }
    TRY(write_totals(data_folder, *totals));
    // Moved on only after the write. If 10 seconds could not be written at 30, the report at 40
    // still starts from 20 and adds 20.
    session.counted_seconds = seconds;
    return {};
}

Result<std::uint64_t> workshop_review_playtime(Store& store, std::string publication_id) {
    return played_minutes(TRY(store.read([](const Core& core) { return core.data_folder; })), publication_id);
}

Result<> check_review_playtime(const Path& data_folder, const json::Value& feedback) {
    const json::Value* claim = feedback.find("reviewedPlaytimeMinutes");
    // A review without a claim, or with null, passes unchecked.
    if (!claim || std::holds_alternative<std::nullptr_t>(*claim)) return {};
    const auto refused = fail("Check the tracked playtime for this version in Tolvu before sharing it.");
    const auto minutes = claim->whole();
    const auto* publication = feedback.find<std::string>("reviewedPublicationId");
    // A claim of 0 is refused, since a review without playtime leaves the field out.
    if (!minutes || *minutes == 0 || !publication) return refused;
    if (*minutes > TRY(played_minutes(data_folder, *publication))) return refused;
    return {};
}

}
