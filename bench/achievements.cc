/*
 * Gives each game series that has a reader a folder of 1,024 small files, registers it as that
 * game's progress source and times a check of them all. A `find` over the same files follows as a
 * yardstick.
 */
#include "achievements/check.h"
#include "catalogue/achievements.h"
#include "measure.h"
#include "support/profile.h"
#include <fmt/format.h>

// One look at the saves of every game, each in a folder of 1,024 files, when none of them has changed.
void achievement_benchmarks() {
    Profile player;
    TemporaryFolder saves;
    for (auto& series : catalogue::achievement_registry().series) {
        if (!series.has_reader()) continue;
        const auto folder = saves / series.game_id;
        std::filesystem::create_directory(folder);
        const std::string& pattern = series.adapter->patterns[0];
        // A pattern like *.sav gives 0.sav to 1022.sav; one without a leading star gives 0.txt to
        // 1022.txt.
        for (int i = 0; i < 1'023; ++i)
            write_text(folder / fmt::format("{}{}", i, pattern.starts_with('*') ? pattern.substr(1) : ".txt"), "save");
        // The last file has the pattern itself as its name, so a fixed name is there too.
        write_text(folder / pattern, "save");
        achievements::set_progress_source(player.store, series.game_id, folder).value();
    }
    measure("Achievements: unchanged saves in 24 folders", 0,
            [&] { achievements::run_progress_check(player.store, {}); });
    const std::string find = fmt::format("find {} -type f -printf '%s %T@\\n' >/dev/null", saves.path.native());
    measure("  `find` with the sizes and times of all files", 0, [&] { (void)!std::system(find.c_str()); });
}
