/*
 * Gives tests a player whose library holds Freedoom, with short ways to ask for cloud saves. The
 * questions build on each other: listed() goes through answer(), which goes through ask().
 */
#pragma once
#include "json/read.h"
#include "saves/slots.h"
#include "support/freedoom.h"
#include "support/player.h"
#include <doctest/doctest.h>

// A player who has Freedoom, and perhaps saves.
struct Marine : Player {
    const std::string key = sha256_hex("Robin Vale").substr(0, 32);
    files::Path folder;

    // The entry is put in the library between reset() and start(), so that it is already there
    // when the launcher starts again.
    Marine() {
        launcher.reset();
        auto library = library::load_local_library(data()).value();
        const auto freedoom = lay_freedoom(data());
        REQUIRE(put_library_entry(*library, freedoom));
        folder = freedoom.now.executable.parent_path();
        start();
    }
    files::Path slot(saves::Slot number) const { return saves::slot_file_path(folder, number); }

    std::string ask(std::string_view action, json::Object data = {}) {
        // A test that brings its own accountKey keeps it, as try_emplace leaves a member that is
        // there.
        data.try_emplace("accountKey", key);
        const json::Value arguments = json::Object{{"action", std::string(action)}, {"data", std::move(data)}};
        return (*this)("cloud_saves_request", json::compact(arguments));
    }
    json::Value answer(std::string_view action, json::Object data = {}) {
        const std::string text = ask(action, std::move(data));
        INFO(action << ": " << text);
        // An answer that starts with "!" is a refusal, and ends the test here.
        REQUIRE_FALSE(text.starts_with("!"));
        return json::read<json::Value>(text).value();
    }
    // Of the first save in one of the status's lists.
    std::string listed(const char* list, const char* field) {
        const auto status = answer("status");
        auto* saves = status.find<json::Array>(list);
        // A missing list, an empty one and a save without this field all end as "none".
        auto* text = saves && !saves->empty() ? saves->front().find<std::string>(field) : nullptr;
        return text ? *text : "none";
    }
    // The revision stays null unless the test names one.
    json::Object upload(saves::Slot number, const std::string& save, json::Value revision = nullptr) {
        return {{"slot", number}, {"localDigest", sha256_hex(save)}, {"revision", std::move(revision)}};
    }
};
