/*
 * Follows a recorded review of a mod from its JSON to a verdict on whether the player's game can
 * take it. The first case hands the JSON straight to the conversion into a manifest. The second
 * lets a local service answer with it, so the same data passes through the client and is then held
 * against the library entry, the program file and the mods folder. Its steps build on one another:
 * each one changes the profile, the disk or the answer and asks again, so their order matters.
 */
#include "workshop/reviewed_requirements.h"
#include "json/read.h"
#include "support/installation.h"
#include "support/local_service.h"
#include "support/packs.h"
#include "support/profile.h"
#include "support/program.h"
#include <doctest/doctest.h>

using namespace workshop;

TEST_CASE("what a review recorded counts as a manifest") {
    // The inner `value()` insists that the JSON could be read at all, so an empty answer below is
    // a refusal by the conversion and not by the parser.
    const auto read = [](std::string_view id, std::string_view required, std::string_view optional = "") {
        return manifest_from_requirements(json::read<ReviewedRequirements>(fmt::format(
            R"({{"manifest": "declared", "modId": "{}", "modVersion": "1.0.0", "minimumGameVersion": "1.2.0",
                "required": [{}], "optional": [{}]}})", id, required, optional)).value());
    };
    const auto manifest = read("core_lib", R"({"modId": "base", "minimumVersion": null},
                                              {"modId": "gfx", "minimumVersion": "2.0.0"})").value();
    CHECK(manifest.is_complete);
    CHECK(manifest.game_id == "mm");
    // A null minimum becomes an empty version, while "2.0.0" becomes three numbers.
    CHECK(manifest.dependencies == std::vector<mod_formats::ModDependency>{{"base", {}}, {"gfx", {2, 0, 0}}});
    // These have no dependencies, so the refusal is about the id alone: a version glued on, a
    // hyphen, a leading digit.
    for (auto id : {"core_lib:1.0.0", "core-lib", "1core"}) CHECK_FALSE(read(id, ""));
    CHECK_FALSE(read("core_lib", R"({"modId": "base", "minimumVersion": "1.0"})"));
    // The required list is empty here, which shows that optional entries are checked as strictly.
    CHECK_FALSE(read("core_lib", "", R"({"modId": "base:1.0.0", "minimumVersion": "1.0.0"})"));
}

TEST_CASE("a reviewed pack is held against the game before it is downloaded") {
    Profile player;
    TemporaryFolder folder;
    support::LocalService service({.folder = folder.path});
    net::Client client(service.endpoints());
    const std::string listing = "0b9b5a70-0000-4000-8000-000000000001",
                      publication = "0b9b5a70-0000-4000-8000-000000000002", digest(64, 'a');
    json::Object answer = {
        {"listingId", listing}, {"publicationId", publication}, {"archiveSha256", digest},
        {"requirements", json::read<json::Value>(R"({"manifest": "declared", "modId": "sky", "modVersion": "1.0.0",
            "minimumGameVersion": "1.2.0", "required": [{"modId": "stars"}], "optional": []})").value()}};
    // Takes `answer` by reference, so a change to its requirements is in the next reply. An empty
    // text means that the check passed.
    const auto problem = [&](const std::string& archive) {
        service.script("GET /api/marketplace/workshop-requirements", {200, json::compact(json::Value(answer))});
        const auto checked = check_workshop_requirements(player.store, client, listing, publication, archive);
        return checked ? "" : checked.error().text;
    };
    CHECK(problem("a digest") == "Choose an exact reviewed Workshop release.");
    // 64 capitals have the form of a digest, but they differ from the 64 small letters that the
    // service names.
    CHECK(problem(std::string(64, 'A')) == "The reviewed archive changed. Reopen the listing to check again.");
    CHECK(problem(digest) == "Install Zelda 64: Raraduiled in your Tolvu library first.");

    const files::Path root = folder / "game", program = write_program(root / "Zelda64Raraduiled.exe");
    write_text(root / "portable.txt", "");
    REQUIRE(library::put_library_entry(*(*player.store.lock())->library, {
        .game_id = "zelda64", .title = "Zelda",
        .now = {.executable = program, .sha256 = sha256_hex(windows_program()), .working_directory = root,
                .managed = {{.current = {.root = root, .executable = program, .version = "v1.2.2"}}}}}));
    // v1.2.2 satisfies the minimum of 1.2.0, so the missing mod is what is left to complain about.
    CHECK(problem(digest) == "sky needs a dependency. Install the required raradu mod stars and retry.");
    write_file(root / "mods/stars.nrm", make_mod(mod_manifest("stars")));
    CHECK(problem(digest) == "");
    // The entry still says v1.2.2, but the program no longer has the recorded digest, so that
    // version stops counting.
    write_program(program, "another one");
    CHECK(problem(digest) ==
          "sky requires game version 1.2.0 or newer. Install a verified game release in Tolvu and retry.");

    // The program is still the changed one, yet both answers are about the requirements: these are
    // judged before the game's version.
    for (auto& [requirements, told] : {
             std::pair(R"({"modId": "sky"})", "This archive’s requirements aren’t available for a local check."),
             {R"({"manifest": "declared"})", "Tolvu couldn’t read the reviewed archive’s requirements."}}) {
        answer["requirements"] = json::read<json::Value>(requirements).value();
        CHECK(problem(digest) == told);
    }
}
