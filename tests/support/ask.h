#pragma once
#include "app/commands.h"
#include <algorithm>
#include <ranges>

// What a page is answered when the gate lets its call through.
inline commands::Answer answer_to(const commands::States& states, std::string_view name,
                                  std::string_view arguments = "{}", std::string window = "main") {
    commands::Window caller{std::move(window)};
    commands::Invocation call{states, caller, arguments};
    for (auto table : app::all_commands())
        if (auto row = std::ranges::find(table, name, &commands::Command::name); row != table.end())
            return row->answer(*row, call);
    return fail("no such command");
}

// The same in short: JSON, or "! " and the refusal.
inline std::string ask(const commands::States& states, std::string_view name, std::string_view arguments = "{}",
                       std::string window = "main") {
    auto answer = answer_to(states, name, arguments, std::move(window));
    return answer ? answer->content : "! " + answer.error().text;
}
