/*
 * Checks the command tables and the page's wording against the core.
 */
#include "app/commands.h"
#include "files/files.h"
#include "mod_folder/records.h"
#include <doctest/doctest.h>
#include <set>

TEST_CASE("every command has a name of its own") {
    // A name seen before makes insert() report false, and the check names it.
    std::set<std::string_view> names;
    for (auto table : app::all_commands())
        for (auto& command : table) CHECK_MESSAGE(names.insert(command.name).second, command.name);
}

TEST_CASE("pages know why a mod does not come by the same words as the core") {
    // The page's source is searched for each sentence, word for word.
    const std::string page = files::read_whole(PAGES "/library/mods.ts", 1'000'000).value();
    for (std::string_view sentence : {mod_folder::no_local_folder, mod_folder::paused_by_settings})
        CHECK_MESSAGE(page.contains(sentence), sentence);
}
