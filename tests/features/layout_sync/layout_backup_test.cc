/*
 * Checks writing a layout to a file and bringing it back. A preview reads the file and returns the
 * layout with an expected state; restoring takes both and refuses when the store no longer matches
 * that state. The first case makes changes between the two calls, the second feeds file contents
 * to the preview alone and compares the refusals.
 */
#include "layout_sync/layout_backup.h"
#include "account/session.h"
#include "preferences/document.h"
#include "preferences/layout.h"
#include "support/profile.h"
#include <doctest/doctest.h>

using namespace layout_sync;
using preferences::PreferencesDocument;

namespace {

Layout layout_with(std::string game) {
    return {"list", "title", "compact", {"recent"},
            {{.id = "evening", .name = "Evening", .color = "mint", .games = {std::move(game)}}}};
}
const Layout evening = layout_with("zelda64");

}

TEST_CASE("a layout comes back from its file, unless the library changed after it was shown") {
    Profile profile;
    const auto path = profile.folder / "new folder/layout.json";
    const auto change = [&](auto edit) { CHECK((*profile.store.lock())->preferences->change(edit)); };
    change([](PreferencesDocument& next) { next = apply_portable_layout(next, evening).value(); });
    REQUIRE(export_layout_backup(profile.store, path));
    // With the collections emptied and the games' links to them gone, only the file can bring the
    // layout back.
    change([](PreferencesDocument& next) { next.collections.clear(), next.games.clear(); });

    const auto seen = preview_layout_backup(profile.store, path).value();
    CHECK(seen.layout == evening);
    SyncLock sync;
    const auto restore = [&](const LayoutPreview& preview) {
        auto restored = restore_layout_backup(profile.store, sync, preview.layout, preview.expected);
        return restored ? "" : restored.error().text;
    };
    const std::string changed = "The library or account changed. Open the backup again and review it.";
    // Changing the view alone is enough to make the preview outdated, and so is a new identity
    // alone, further down.
    change([](PreferencesDocument& next) { next.settings.view = "grid"; });
    CHECK(restore(seen) == changed);
    const auto again = preview_layout_backup(profile.store, path).value();
    (*profile.store.lock())->sessions->identity++;
    CHECK(restore(again) == changed);
    CHECK(restore(preview_layout_backup(profile.store, path).value()) == "");
    // A collection's games are stored on the games themselves, so the restore has to fill this
    // side too.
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
    const std::string layout = json::compact(evening),
                      unknown = json::compact(layout_with("from-elsewhere"));
    // The padding brings the file to exactly 5'242'880 bytes, 5 × 1'048'576, the largest size
    // accepted; one more blank is refused.
    const std::string good = R"({"format":"tolvu-library-layout","version":1,"layout":)" + layout + "}",
                      blanks(5'242'880 - good.size(), ' ');
    // A UTF-8 byte order mark ahead of the JSON is tolerated.
    CHECK(answer("\xef\xbb\xbf" + good) == "");
    CHECK(answer(good + blanks) == "");
    CHECK(answer(good + blanks + " ") == "Choose a local library layout backup under 5 MB.");
    CHECK(answer(good + "1") == "Choose a Tolvu library layout backup in JSON format.");
    // substr(1) drops the opening brace, so the text stays valid JSON with one member too many,
    // which is refused.
    CHECK(answer(R"({"more":1,)" + good.substr(1)) == "Choose a Tolvu library layout backup in JSON format.");
    CHECK(answer(R"({"format":"tolvu-library-layout","version":2,"layout":)" + layout + "}") ==
          "Choose a supported Tolvu library layout backup.");
    CHECK(answer(R"({"format":"tolvu-library-layout","version":1,"layout":)" + unknown + "}") ==
          "This backup contains games missing from this catalogue. Update Tolvu before importing it.");
    CHECK(preview_layout_backup(profile.store, profile.folder / "none").error() ==
          Error("Could not open the library layout backup."));
}
