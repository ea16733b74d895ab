/*
 * Loads a table of journal texts, each from a fresh folder, and compares the reason for a refusal;
 * an empty answer means that the journal loads. The helpers build a record that is valid by
 * default, or a map with a given number of games, so that a case differs from a good journal in
 * one point.
 */
#include "achievements/journal.h"
#include "base/clock.h"
#include "json/read.h"
#include "store/state_files.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using achievements::Journal, achievements::load_journal;

namespace {

constexpr const char *unsupported = "Unsupported automatic-achievement journal. Keep a copy before repairing it.",
                     *false_unlock = "Invalid automatic-achievement evidence record.",
                     *false_source = "Invalid game-progress source record.",
                     *unreadable = "Local data could not be read. Keep a copy before repairing it.";

// The defaults make a record that loads, digest in capitals included. A case names just the member
// it spoils.
struct Unlocked {
    const char *game = "openmw", *achievement = "auto-level-2", *adapter = "openmw-esm";
    int version = 1;
    std::string sha256 = std::string(64, 'A');
};

std::string journal_with(const Unlocked& one) {
    // Doubled braces come out as single ones. The version stands without quotes because it must be
    // a JSON number.
    return fmt::format(R"({{"unlocked": {{"{}": {{"{}": {{"detectedAt": {}, "adapterId": "{}", "adapterVersion": {},
                                                        "saveSha256": "{}"}}}}}}}})",
                       one.game, one.achievement, now_unix_ms(), one.adapter, one.version,
                       one.sha256);
}

std::string journal_with_games(const char* member, const char* value, int count) {
    std::string games;
    // The comma goes before all games but the first, since JSON allows none at the end.
    for (int i = 0; i < count; ++i) games += fmt::format(R"({}"game-{}": {})", i ? ", " : "", i, value);
    return fmt::format(R"({{"{}": {{{}}}}})", member, games);
}

}

TEST_CASE("a journal that cannot be trusted stays as it is, and the start ends with its reason") {
    struct Case { std::string text, answer; };
    // A hundred games load and 101 do not, for unlocks and sources alike. An unknown game passes
    // while its list is empty, but a record for a game without a reader is refused. The digest of
    // 63 letters and a g has the right length but is no hexadecimal number. A relative source path
    // is refused, and an empty record fails earlier, as unreadable data.
    for (auto& [text, answer] : {
             Case{"{}", ""},
             Case{R"({"sources": {"openmw": "/saves"}, "unlocked": {"unknown": {}}})", ""},
             Case{journal_with({}), ""},
             Case{journal_with_games("unlocked", "{}", 100), ""},
             Case{R"({"version": 2})", unsupported},
             Case{journal_with_games("unlocked", "{}", 101), unsupported},
             Case{journal_with_games("sources", R"("/saves")", 101), unsupported},
             Case{journal_with({.game = "devilutionx"}), false_unlock},
             Case{journal_with({.achievement = "auto-level-3"}), false_unlock},
             Case{journal_with({.adapter = "dfu-json"}), false_unlock},
             Case{journal_with({.version = 2}), false_unlock},
             Case{journal_with({.sha256 = std::string(63, 'a') + "g"}), false_unlock},
             Case{R"({"sources": {"devilutionx": "/saves"}})", false_source},
             Case{R"({"sources": {"openmw": "saves"}})", false_source},
             Case{R"({"unlocked": {"openmw": {"auto-level-2": {}}}})", unreadable}}) {
        INFO(text);
        const TemporaryFolder folder;
        const auto file = folder / store::automatic_progress_file.name;
        write_text(file, text);
        const auto loaded = load_journal(folder.path);
        CHECK((loaded ? "" : loaded.error().text) == answer);
        // Holds for the refused texts too: loading must leave the file alone, or there would be
        // nothing left to repair.
        CHECK(text_in(file) == text);
    }
}
