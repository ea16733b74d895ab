/*
 * Checks how a program chosen by the player enters the library, how launch options are split and
 * stored, and how an entry becomes the JSON that pages read. The first two cases load a state from
 * a temporary folder, change it through the library functions and read it back with `find`; the
 * third builds an entry by hand and needs no disk. Refusals are compared by their exact words, so
 * rewording a message breaks these cases.
 */
#include "library/launch_target.h"
#include "library/entry_view.h"
#include "support/program.h"
#include <doctest/doctest.h>

using namespace library;

namespace {

// Folds a result into one string: empty for success, the message for a refusal. One comparison
// then checks both the outcome and the wording.
std::string told(const Result<>& result) { return result ? "" : result.error().text; }

}

TEST_CASE("a program of the player's own joins the library, and another can take its place") {
    TemporaryFolder folder;
    auto state = load_local_library(folder.path).value();
    const auto program = [&](const char* name) {
        return files::validate_windows_executable(write_program(folder / name, name)).value();
    };
    const auto first = program("first.exe"), second = program("second.exe");
    // Differs from the "custom" accepted below by its capital letter alone, so identifiers are
    // case-sensitive.
    CHECK(told(import_executable(*state, "Custom", "Tool", first)) == "Unknown game identifier.");
    CHECK(told(import_executable(*state, "custom-tool", " ", first)) == "Give this game a title.");
    // 121 characters is one more than the limit.
    CHECK(told(import_executable(*state, "custom-tool", std::string(121, 'x'), first)) ==
          "Use text up to 120 characters, without control characters.");
    // A refused import must not leave a half-made entry behind.
    CHECK(state->stored->entries.empty());

    CHECK(told(import_executable(*state, "custom-tool", " Tool ", first)) == "");
    CHECK(told(import_executable(*state, "custom", "Tool", first)) == "");
    CHECK(state->find("custom-tool")->title == "Tool");
    // The flag follows the identifier: "custom-tool" counts as custom, the bare "custom" does not.
    CHECK(state->find("custom-tool")->custom);
    CHECK_FALSE(state->find("custom")->custom);

    // Quotes group words as in a shell, so `-x 'a b'` is stored as the two arguments `-x` and `a
    // b`. The label loses its outer spaces.
    CHECK(told(save_launch_options(*state, "custom-tool", "-x 'a b'", " 1.0 ")) == "");
    // A second import under the same identifier swaps the program but keeps the arguments and
    // label saved just before.
    CHECK(told(import_executable(*state, "custom-tool", "Tool", second)) == "");
    CHECK(state->find("custom-tool")->now.executable == second.path);
    CHECK(state->find("custom-tool")->now.arguments == std::vector<std::string>{"-x", "a b"});
    CHECK(state->find("custom-tool")->now.version_label == "1.0");
}

TEST_CASE("arguments that choosing a cartridge wrote are known until the player edits them") {
    TemporaryFolder folder;
    auto state = load_local_library(folder.path).value();
    CHECK(told(save_launch_options(*state, "custom-a", "", "")) == "Add this game first.");
    Entry entry{.game_id = "custom-a",
                .now = {.sha256 = std::string(64, '0'), .arguments = {"--rom", "/a.z64"}},
                .cartridge_arguments_asset = 7};
    CHECK(put_library_entry(*state, entry));
    // This text splits into the two arguments already stored, so the mark 7 survives although the
    // label changes.
    CHECK(told(save_launch_options(*state, "custom-a", "--rom /a.z64", "new label")) == "");
    CHECK(state->find("custom-a")->cartridge_arguments_asset == 7);
    CHECK(told(save_launch_options(*state, "custom-a", "--rom '/a.z64", "")) ==
          "Close the quotation marks in your launch arguments.");
    CHECK(told(save_launch_options(*state, "custom-a", "", std::string(81, 'x'))) ==
          "Use text up to 80 characters, without control characters.");
    // Neither refused call above may touch the label, even where the arguments were fine and the
    // label was too long.
    CHECK(state->find("custom-a")->now.version_label == "new label");
    // `/b.z64` differs from the stored `/a.z64`, so the arguments now count as the player's and
    // the mark goes.
    CHECK(told(save_launch_options(*state, "custom-a", "--rom /b.z64", "")) == "");
    CHECK_FALSE(state->find("custom-a")->cartridge_arguments_asset);
}

TEST_CASE("pages see the installation of whichever side of a pair has one") {
    const InstalledVersion current{.version = "v2", .release_id = 5, .asset_id = 6, .digest = "d", .bytes = 7},
        previous{.version = "v1", .bytes = 20};
    Entry entry{.game_id = "custom-a", .title = "A", .now = {.executable = "/a.exe", .sha256 = "0"}};
    CHECK(
        json::compact(library_entry_view(entry)) ==
        R"({"gameId":"custom-a","title":"A","executable":"/a.exe","sha256":"0","addedAt":0,"arguments":[],)"
          R"("workingDirectory":null,"versionLabel":"",)"
        R"("custom":false,"managed":false,"hasOtherSetupTarget":false,"setupPackageVersion":null,)"
          R"("canChooseCartridge":false,"installedBytes":0,)"
        R"("releaseId":null,"assetId":null,"packageSha256":null,"dependencySha256":null,)"
          R"("dataPrepared":false,"previousVersions":[],"earlierVersion":null,)"
        R"("testingVersion":null,"testingSelected":false,)"
          R"("updates":{"mode":"manual","hold":false,"duringPlay":"inherit"},)"
        R"("recordedBytes":0})");

    // Only the other side has an installation here: the view reports its version and asset, yet
    // `managed` stays false because that speaks of the played side.
    entry.other = Target{.managed = ManagedInstallation{current, {previous, previous}}};
    auto view = library_entry_view(entry);
    CHECK_FALSE(view.managed);
    CHECK(view.setup_package_version == "v2");
    CHECK(view.asset_id == 6);
    CHECK(view.previous_versions == std::vector<std::string>{"v1", "v1"});

    // Moved out before the reset, which would otherwise destroy the installation.
    entry.now.managed = std::move(entry.other->managed);
    entry.other.reset();
    view = library_entry_view(entry);
    CHECK(view.managed);
    CHECK_FALSE(view.setup_package_version);
    CHECK(view.installed_bytes == 7);
    entry.testing = TestingInstallation{.version = {.version = "v3", .bytes = 100}};
    // 7 for the current version, 20 twice for the previous ones and 100 for testing make 147.
    CHECK(library_entry_view(entry).recorded_bytes == 147);
}
