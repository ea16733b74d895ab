#pragma once
#include "app/commands.h"
#include <algorithm>
#include <ranges>

// What a page is answered when the gate lets its call through: JSON, or "! " and the refusal.
inline std::string ask(const commands::States& states, std::string_view name, std::string_view arguments = "{}",
                       std::string window = "main") {
    commands::Window caller{std::move(window)};
    commands::Invocation call{states, caller, arguments};
    for (auto table : app::all_commands())
        if (auto row = std::ranges::find(table, name, &commands::Command::name); row != table.end()) {
            auto answer = row->answer(*row, call);
            return answer ? answer->content : "! " + answer.error().text;
        }
    return "! no such command";
}
