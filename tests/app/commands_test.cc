#include "app/commands.h"
#include "files/files.h"
#include "mod_folder/records.h"
#include <doctest/doctest.h>
#include <map>
#include <set>

TEST_CASE("every command has a name of its own") {
    std::set<std::string_view> names;
    for (auto table : app::all_commands())
        for (auto& command : table) CHECK_MESSAGE(names.insert(command.name).second, command.name);
}

TEST_CASE("pages know why a mod does not come by the same words as the core") {
    const std::map<std::string, std::vector<std::string_view>> reasons = {
        {"mods.ts", {mod_folder::no_local_folder, mod_folder::paused_by_settings}}};
    for (auto& [page, sentences] : reasons) {
        const files::Path file = files::Path(PAGE_COMMANDS).parent_path() / "../library" / page;
        const std::string text = files::read_whole(file, 1'000'000).value();
        for (auto sentence : sentences) CHECK_MESSAGE(text.contains(sentence), sentence);
    }
}
