#include "app/commands.h"
#include "files/files.h"
#include "mod_folder/records.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <map>
#include <regex>

namespace {

std::map<std::string, const commands::Command*> rows() {
    std::map<std::string, const commands::Command*> rows;
    for (auto table : app::all_commands())
        for (auto& command : table) CHECK_MESSAGE(rows.emplace(command.name, &command).second, command.name);
    return rows;
}

// The names of an object type's members, without those of objects within.
std::vector<std::string> members(const std::string& type) {
    std::vector<std::string> names;
    static const std::regex piece(R"([{}]|(\w+)\??:)");
    int depth = 0;
    for (std::sregex_iterator found(type.begin(), type.end(), piece), end; found != end; ++found) {
        if ((*found)[1].matched) {
            if (depth == 1) names.push_back((*found)[1]);
        } else
            depth += found->str() == "{" ? 1 : -1;
    }
    return names;
}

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

TEST_CASE("every command has a name of its own, and what the pages call has its row with these keys") {
    const auto commands = rows();
    std::string calls = files::read_whole(PAGE_COMMANDS, 1'000'000).value();
    // Arguments may have a type with a name: "type OneGame = {gameId: string};".
    static const std::regex named(R"(type (\w+) = (\{[^;]*\});)"), call(R"(\n    (\w+): \(([^=]*)=>)");
    for (std::smatch type; std::regex_search(calls, type, named);) {
        const std::string name = type[1], content = type[2];
        calls.erase(type.position(), type.length());
        calls = std::regex_replace(calls, std::regex("\\b" + name + "\\b"), content);
    }
    std::sregex_iterator found(calls.begin(), calls.end(), call), end;
    CHECK(found != end);
    for (; found != end; ++found) {
        const std::string name = (*found)[1];
        CAPTURE(name);
        auto row = commands.find(name);
        REQUIRE(row != commands.end());
        for (auto& key : members((*found)[2])) CHECK_MESSAGE(std::ranges::count(row->second->keys, key) == 1, key);
    }
}
