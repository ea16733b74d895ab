/*
 * Answers one request of a connected program with JSON text. The method is looked up by name in a
 * table, its row must suit the asker, a game or a tool, and the row's function then builds the
 * text. Everything works on the references in `Call`, so the caller has to keep the library and
 * the integration locked until the answer is back. The library is only read; what can change is
 * the integration's panel.
 */
#include "desktop_api/methods.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "community/library_target.h"
#include "json/read.h"
#include <algorithm>
#include <fmt/format.h>

namespace desktop_api {
namespace {

using json::required, json::strict;

constexpr std::size_t page = 100, longest_title = 100, longest_body = 4'000;          // games; characters
const std::string done = R"({"ok":true})";

// ---- the library

struct Package {
    std::string archive_sha256;
    std::uint64_t asset_id = 0;
    static const json::Record table;
};
struct Build : Package {
    std::optional<Package> dependency;
    static const json::Record table;
};
struct SetupPackage : Package {
    std::string version;
    static const json::Record table;
};
struct Game {
    // The outer level tells whether the field was asked for, the inner one whether there is
    // anything to tell.
    std::optional<std::optional<Build>> build;                // left out unless it was asked for
    std::string id, kind;
    std::optional<std::optional<SetupPackage>> setup_package;                          // the same
    std::string title;
    std::optional<std::string> version;
    static const json::Record table;
};
struct Page {
    std::vector<Game> items;
    std::optional<std::string> next_after;
    static const json::Record table;
};

constinit const json::Record Package::table = {"Package", strict, {
    required("archiveSha256", &Package::archive_sha256), required("assetId", &Package::asset_id)}};
// Names the inherited fields again, because this table hides that of `Package`.
constinit const json::Record Build::table = {"Build", strict, {
    required("archiveSha256", &Build::archive_sha256), required("assetId", &Build::asset_id),
    required("dependency", &Build::dependency)}};
constinit const json::Record SetupPackage::table = {"SetupPackage", strict, {
    required("archiveSha256", &SetupPackage::archive_sha256), required("assetId", &SetupPackage::asset_id),
    required("version", &SetupPackage::version)}};
constinit const json::Record Game::table = {"Game", strict, {
    required("build", &Game::build).unless_empty(), required("id", &Game::id), required("kind", &Game::kind),
    required("setupPackage", &Game::setup_package).unless_empty(), required("title", &Game::title),
    required("version", &Game::version)}};
constinit const json::Record Page::table = {"Page", strict, {
    required("items", &Page::items), required("nextAfter", &Page::next_after)}};

// An imported game has no build. The dependency stays empty unless the installed copy has one.
std::optional<Build> build_of(const library::Entry& entry) {
    if (!entry.now.managed) return std::nullopt;
    const auto& installed = entry.now.managed->current;
    Build build{{installed.digest, installed.asset_id}, std::nullopt};
    if (auto& needed = installed.dependency) build.dependency = {needed->sha256, needed->asset_id};
    return build;
}

// Of a game that comes out of its project's own setup: what holds that.
std::optional<SetupPackage> setup_package_of(const library::Entry& entry) {
    // Both are needed: an installation, and a game id in setup mode.
    const auto* installed = library::installation(entry);
    if (!installed || !catalogue::is_setup_mode(entry.game_id)) return std::nullopt;
    const auto& now = installed->current;
    return SetupPackage{{now.digest, now.asset_id}, now.version};
}

std::optional<std::string> version_of(const library::Entry& entry) {
    if (entry.now.managed) return entry.now.managed->current.version;
    // Trimming is only a test here: a label of mere spaces counts as none, while " 1.2 " is passed
    // on with its spaces.
    return trim(entry.now.version_label).empty() ? std::nullopt : std::optional(entry.now.version_label);
}

std::string list_library(const Call& call) {
    const auto& [request, integration, library, seen] = call;
    // Starts at the first id after the one named, so paging goes on even if that game has left the
    // library in the meantime. It relies on the entries being sorted by the same id that is sent.
    auto next = request.after ? library.entries.upper_bound(*request.after) : library.entries.begin();
    Page listed;
    for (; next != library.entries.end() && listed.items.size() < page; ++next) {
        const library::Entry& entry = *next->second;
        Game game{.id = entry.game_id,
                  .kind = entry.now.managed ? "managed" : "imported",
                  .title = entry.title,
                  .version = version_of(entry)};
        // `emplace` fills the outer level even when `build_of` finds nothing, so "asked for, but
        // none" stays apart from "not asked for".
        if (request.include_build.value_or(false)) game.build.emplace(build_of(entry));
        if (request.include_setup_package.value_or(false)) game.setup_package.emplace(setup_package_of(entry));
        listed.items.push_back(std::move(game));
    }
    // Games left over mean that the page is full, so `back()` has an item. Of 250 games the
    // answers hold 100, 100 and 50, and the last has no `nextAfter`; with exactly 100 there is
    // none either, so no empty page follows.
    if (next != library.entries.end()) listed.next_after = listed.items.back().id;
    return json::compact(listed);
}

// ---- a game's panel in the overlay

bool is_filled(const std::string& text, std::size_t most) {
    // The length counts characters, not bytes, and includes spaces at the ends.
    return !trim(text).empty() && count_characters(text) <= most;
}

std::string set_panel(const Call& call) {
    const Request& request = call.request;
    // A missing title or body becomes empty text, which the next check refuses as blank.
    const Panel panel{request.body.value_or(""), request.conversation_handle, request.title.value_or("")};
    if (!is_filled(panel.title, longest_title) || !is_filled(panel.body, longest_body)) return refusal("invalid_panel");
    if (panel.conversation_handle && !community::is_handle(*panel.conversation_handle))
        return refusal("invalid_handle");
    // Replaces the whole panel, and only after all checks, so a refused request leaves the former
    // one in view.
    call.integration.panel = panel;
    return done;
}

std::string clear_panel(const Call& call) {
    // Succeeds as well when there was no panel.
    call.integration.panel.reset();
    return done;
}

std::string tell_overlay(const Call& call) {
    // Two empty optionals are equal, hence the first test: no game in view must not count as a
    // match.
    const bool is_there = call.game_in_view && call.game_in_view == call.integration.game;
    return fmt::format(R"({{"active":{}}})", is_there);
}

// ---- who may ask for what

enum class For : std::uint8_t { all, tools, games };

struct Method {
    std::string_view name;
    For whom;
    std::vector<std::string> parameters;
    std::string (*answer)(const Call&);

    // For a row of `tools` the comparison is false == has a game: true for a tool, false for a
    // game. For `games` it is the other way round.
    bool is_for(const Integration& asking) const {
        return whom == For::all || (whom == For::games) == asking.game.has_value();
    }
};

// Declared ahead because the table names it and it reads the table.
std::string describe(const Call& call);

// The parameter names are there for `describe` to tell; `answer` does not compare a request with
// them.
const Method methods[] = {
    {"api.describe", For::all, {}, describe},
    {"library.list", For::tools, {"after", "includeBuild", "includeSetupPackage"}, list_library},
    {"overlay.clear", For::games, {}, clear_panel},
    {"overlay.set", For::games, {"title", "body", "conversationHandle"}, set_panel},
    {overlay_status, For::games, {}, tell_overlay},
};

std::string describe(const Call& call) {
    // Lists just what the asker may call, sorted by name: a tool gets `api.describe` and
    // `library.list`, a game the first and the three `overlay` methods.
    std::map<std::string, std::vector<std::string>> known;
    for (auto& method : methods)
        if (method.is_for(call.integration)) known.emplace(method.name, method.parameters);
    return fmt::format(R"({{"apiVersion":1,"methods":{}}})", json::compact(known));
}

}

// The code goes into the JSON text unescaped, so it must be a plain word without quotes or
// backslashes.
std::string refusal(std::string_view code) { return fmt::format(R"({{"error":"{}"}})", code); }

std::string answer(const Call& call) {
    const auto method = std::ranges::find(methods, call.request.method, &Method::name);
    // The test for the end comes first, as there is no row to ask there. A method meant for others
    // is refused just like an unknown one.
    const bool is_known = method != std::end(methods) && method->is_for(call.integration);
    return is_known ? method->answer(call) : refusal("method_unavailable");
}

}
