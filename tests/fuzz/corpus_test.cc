/*
 * Runs each fuzz target over its kept inputs as an ordinary test, without a fuzzer. A broken rule
 * ends the process inside the target, so nothing is checked after the call.
 */
#include "fuzz/targets.h"
#include "files/files.h"
#include <doctest/doctest.h>

// Inputs that once found a fault, or that lead into every corner.
TEST_CASE("the kept fuzz inputs") {
    const std::pair<const char*, void (*)(std::string_view)> targets[] = {
        {"address", fuzz_address}, {"backups", fuzz_backups}, {"galleries", fuzz_galleries},
        {"lzma2", fuzz_lzma2}, {"mod_archive", fuzz_mod_archive}, {"mod_manifest", fuzz_mod_manifest},
        {"openmw_import", fuzz_openmw_import}, {"package", fuzz_package}, {"paths", fuzz_paths}, {"player_request", fuzz_player_request},
        {"records", fuzz_records}, {"save_archive", fuzz_save_archive}, {"saves", fuzz_saves},
        {"seven_zip", fuzz_seven_zip}, {"signature", fuzz_signature}, {"tes3_plugin", fuzz_tes3_plugin},
        {"texture_pack", fuzz_texture_pack}, {"zip", fuzz_zip}};
    // The name is also that of the target's folder in the corpus.
    for (auto& [name, target] : targets) {
        std::size_t count = 0;
        for (auto& entry : std::filesystem::directory_iterator(files::Path(FUZZ_CORPUS) / name)) {
            CAPTURE(entry.path().string());
            target(files::read_whole(entry.path(), 1 << 20).value());
            ++count;
        }
        // An empty folder would otherwise pass without having tested anything.
        CHECK(count > 0);
    }
}
