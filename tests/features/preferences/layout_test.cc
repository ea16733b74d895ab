#include "preferences/layout.h"
#include "account/session.h"
#include "preferences/document.h"
#include "support/profile.h"
#include "cloud/layout_backup.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace cloud;
using namespace preferences;

namespace {

const PortableCollection evening{.id = "evening", .name = "Evening", .color = "mint", .games = {"zelda64"}};

Layout layout_of(std::vector<PortableCollection> collections) {
    return {"list", "title", "compact", {"recent"}, std::move(collections)};
}

std::string problem(const PortableCollection& collection) {
    auto applied = apply_portable_layout(PreferencesDocument(), layout_of({collection}));
    return applied ? "" : applied.error().text;
}

}

TEST_CASE("a layout lists the games of each collection, and puts them back") {
    PreferencesDocument document;
    document.collections = {{.id = "evening", .name = " Evening ", .color = "mint"},
                            {.id = "empty", .name = "Empty", .color = "blue"}};
    document.games["zelda64"].collections = {"evening"};
    document.games["openmw"].collections = {"evening"};
    document.games["unheard-of"].collections = {"evening", "empty"};

    const Layout base = layout_of(
        {{.id = "evening", .games = {"from-elsewhere", "nanosaur"}}, {.id = "gone", .games = {"from-elsewhere"}}});
    auto layout = build_portable_layout(document, &base).value();
    REQUIRE(layout.collections.size() == 2);
    CHECK(layout.collections[0].name == "Evening");
    CHECK(layout.collections[0].games == std::vector<std::string>{"from-elsewhere", "openmw", "zelda64"});
    CHECK(layout.collections[1].games.empty());

    layout.collections.pop_back();
    layout.collections[0].games = {"from-elsewhere", "nanosaur"};
    const auto applied = apply_portable_layout(document, layout).value();
    CHECK(applied.collections.size() == 1);
    CHECK(applied.games.at("nanosaur").collections == std::vector<std::string>{"evening"});
    CHECK(applied.games.at("zelda64").collections.empty());
    CHECK(applied.games.at("unheard-of").collections == std::vector<std::string>{"evening"});
    CHECK_FALSE(applied.games.contains("from-elsewhere"));
}

TEST_CASE("a layout that cannot be kept is refused") {
    const auto with = [](auto change) {
        PortableCollection collection = evening;
        change(collection);
        return problem(collection);
    };
    const std::string unsupported = "The synced collection contains unsupported entries.";
    CHECK(with([](auto&) {}) == "");
    CHECK(with([](auto& c) { c.id = "pinned"; }) == unsupported);
    CHECK(with([](auto& c) { c.games = {"zelda64", "zelda64"}; }) == unsupported);
    CHECK(with([](auto& c) { c.games = {"Zelda64"}; }) == unsupported);
    CHECK(with([](auto& c) { c.color = "black"; }) == "Invalid collection in local data.");
    const auto games = [](int count) {
        return [=](auto& c) { for (int i = 1; i < count; ++i) c.games.push_back(fmt::format("game-{}", i)); };
    };
    CHECK(with(games(1000)) == "");
    CHECK(with(games(1001)) == "The synced library contains too many games.");

    PreferencesDocument document;
    document.collections = {{.id = "pinned", .name = "Mine", .color = "mint"}};
    CHECK(build_portable_layout(document).error() ==
          Error("Rename the identifier of the collection that shares a built-in shelf before syncing."));
}

TEST_CASE("a layout comes back from its file, unless the library changed after it was shown") {
    Profile profile;
    const auto path = profile.folder / "new folder/layout.json";
    const auto change = [&](auto edit) { CHECK((*profile.store.lock())->preferences->change(edit)); };
    change([](PreferencesDocument& next) { next = apply_portable_layout(next, layout_of({evening})).value(); });
    REQUIRE(export_layout_backup(profile.store, path));
    change([](PreferencesDocument& next) { next.collections.clear(), next.games.clear(); });

    const auto seen = preview_layout_backup(profile.store, path).value();
    CHECK(seen.layout == layout_of({evening}));
    SyncLock sync;
    const auto restore = [&](const LayoutPreview& preview) {
        auto restored = restore_layout_backup(profile.store, sync, preview.layout, preview.expected);
        return restored ? "" : restored.error().text;
    };
    const std::string changed = "The library or account changed. Open the backup again and review it.";
    change([](PreferencesDocument& next) { next.settings.view = "grid"; });
    CHECK(restore(seen) == changed);
    const auto again = preview_layout_backup(profile.store, path).value();
    (*profile.store.lock())->sessions->identity++;
    CHECK(restore(again) == changed);
    CHECK(restore(preview_layout_backup(profile.store, path).value()) == "");
    CHECK((*profile.store.lock())->preferences->document().games.at("zelda64").collections ==
          std::vector<std::string>{"evening"});
}

TEST_CASE("what is no layout backup is told from what is one") {
    Profile profile;
    const auto path = profile.folder / "layout.json";
    const auto answer = [&](std::string_view content) {
        write_text(path, content);
        auto preview = preview_layout_backup(profile.store, path);
        return preview ? "" : preview.error().text;
    };
    const std::string layout = json::compact(layout_of({evening})),
                      unknown = json::compact(layout_of({{.id = "a", .games = {"from-elsewhere"}}}));
    const std::string good = R"({"format":"tolvu-library-layout","version":1,"layout":)" + layout + "}",
                      blanks(5'242'880 - good.size(), ' ');
    CHECK(answer("\xef\xbb\xbf" + good) == "");
    CHECK(answer(good + blanks) == "");
    CHECK(answer(good + blanks + " ") == "Choose a local library layout backup under 5 MB.");
    CHECK(answer(good + "1") == "Choose a Tolvu library layout backup in JSON format.");
    CHECK(answer(R"({"more":1,)" + good.substr(1)) == "Choose a Tolvu library layout backup in JSON format.");
    CHECK(answer(R"({"format":"tolvu-library-layout","version":2,"layout":)" + layout + "}") ==
          "Choose a supported Tolvu library layout backup.");
    CHECK(answer(R"({"format":"tolvu-library-layout","version":1,"layout":)" + unknown + "}") ==
          "This backup contains games missing from this catalogue. Update Tolvu before importing it.");
    CHECK(preview_layout_backup(profile.store, profile.folder / "none").error() ==
          Error("Could not open the library layout backup."));
}
