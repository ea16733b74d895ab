/*
 * Writes library JSON by hand into a temporary folder and checks which of it load_local_library
 * accepts, with what text it refuses the rest, and what a later change stores. The helpers build
 * the text from the inside out: entry makes one game, many_entries joins several, and load wraps
 * them, writes the file and reduces the outcome to a string, a count or the error. A test that
 * goes on to change the library therefore loads it again for a state of its own; the file on disk
 * links the steps.
 */
#include "library/document.h"
#include "library/installation.h"
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace library;

namespace {

const std::string sha256(64, 'A');

// The text in more goes right before the closing brace, so it has to start with a comma. The id
// serves as key and as gameId, which the reader wants to be equal.
std::string entry(std::string_view game, std::string_view more = "") {
    return fmt::format(R"("{0}":{{"gameId":"{0}","title":"","executable":"/x","sha256":"{1}"{2}}})", game, sha256,
                       more);
}

std::string many_entries(int count) {
    std::string entries = entry("game-1");
    for (int i = 2; i <= count; ++i) entries += "," + entry("game-" + std::to_string(i));
    return entries;
}

// Doubled braces stand for single ones in the format. The plural is fixed, so one entry reads "1
// games".
std::string load(const TemporaryFolder& folder, std::string_view entries, int version = 1) {
    write_text(folder / "library-v1.json", fmt::format(R"({{"version":{},"entries":{{{}}}}})", version, entries));
    auto loaded = load_local_library(folder.path);
    return loaded ? fmt::format("{} games", (*loaded)->stored->entries.size()) : loaded.error().text;
}

}

TEST_CASE("only a library that keeps its rules is read") {
    TemporaryFolder folder;
    const std::string invalid = "The local library contains an invalid entry.",
                      too_many = "Unsupported library version or size.",
                      target = fmt::format(
                          R"("executable":"/x","sha256":"{}","workingDirectory":null,"versionLabel":"")", sha256);
    CHECK(load(folder, "") == "0 games");
    CHECK(load(folder, "", 2) == too_many);
    CHECK(load(folder, many_entries(500)) == "500 games");
    CHECK(load(folder, many_entries(501)) == too_many);
    CHECK(load(folder, entry("openttd", R"(,"testing":null)")) == "1 games");
    // One word and 31 more make 32 arguments, the most that is accepted; the list of refusals
    // below adds a 33rd.
    std::string words = "\"\"";
    for (int i = 1; i < 32; ++i) words += ",\"\"";
    CHECK(load(folder, entry("a", R"(,"arguments":[)" + words + "]")) == "1 games");
    // In order: a capital in the id, a key that differs from its gameId (substr(4) cuts "b": off
    // the entry), null for an entry, an argument of 1025 characters, one with a NUL, 33 arguments,
    // and a second target while neither it nor the entry has a managed installation.
    for (const std::string& refused :
         {entry("Game"), R"("a":)" + entry("b").substr(4), std::string(R"("a":null)"),
          entry("a", R"(,"arguments":[")" + std::string(1025, 'x') + R"("])"), entry("a", R"(,"arguments":["\u0000"])"),
          entry("a", R"(,"arguments":[)" + words + R"(,""])"),
          entry("a", fmt::format(R"(,"otherSetupTarget":{{{},"arguments":[],"managed":null}})", target))})
        CHECK(load(folder, refused) == invalid);
    write_text(folder / "library-v1.json",
               R"({"version":1,"entries":{"a":{"gameId":"a","title":"","executable":"/x"}}})");
    CHECK_FALSE(load_local_library(folder.path));
}

TEST_CASE("the library file keeps its keys in their order") {
    const std::string version =
        R"({"root":"/r","executable":"/r/b.exe","version":"v1","releaseId":1,"assetId":2,"assetName":"b.zip",)"
        R"("assetUrl":"https://b/b.zip","releaseUrl":"https://b/","digest":"d","integritySource":"github",)"
        R"("dependency":null,"dataPrepared":true,"archiveBytes":3,"bytes":4,"files":[],"restoredAt":5})";
    const std::string stored =
        R"({"version":1,"entries":{"openttd":{"gameId":"openttd","title":"A","executable":"/a.exe",)"
        R"("sha256":")" + sha256 + R"(","addedAt":1,"arguments":["-x"],"cartridgeArgumentsAsset":2,)"
        R"("workingDirectory":"/w","versionLabel":"mine","custom":true,"managed":null,)"
        R"("testing":{"version":)" + version + R"(,"selected":true},)"
        R"("updates":{"mode":"on-launch","hold":true,"duringPlay":"pause"},)"
        R"("otherSetupTarget":{"executable":"/b.exe","sha256":")" + sha256 + R"(","arguments":["-y"],)"
        R"("workingDirectory":"/v","versionLabel":"v1","managed":{"current":)" + version + R"(,"previous":[]},)"
        R"("mergedArguments":true,"mergedFolders":true},"relocatedRoots":{"/old":"/new"},"leftByRepairs":["/left"],)"
        R"("mergedArguments":true,"mergedFolders":true}}})";
    TemporaryFolder folder;
    write_text(folder / "library-v1.json", stored);
    CHECK(remove_game(**load_local_library(folder.path), "another"));            // writes the file anew
    std::string written = text_in(folder / "library-v1.json");
    // The layout does not count, but for that no value in the expected text may contain a space or
    // a line break.
    std::erase_if(written, [](char c) { return c == ' ' || c == '\n'; });
    CHECK(written == stored);
}

TEST_CASE("the 501st game is refused, another program for one of the 500 is not") {
    TemporaryFolder folder;
    CHECK(load(folder, many_entries(500)) == "500 games");
    auto state = load_local_library(folder.path).value();
    // The changed copy first replaces the entry with its own id, which leaves the count at 500.
    // With the id game-501 the same copy would be one more, so it is refused until a game goes.
    Entry entry = *state->find("game-7");
    entry.title = "Seven";
    CHECK(put_library_entry(*state, entry));
    entry.game_id = "game-501";
    CHECK(put_library_entry(*state, entry).error() == Error("The local library limit is 500 executable shortcuts."));
    CHECK(remove_game(*state, "game-8"));
    // Removing a game that is already gone succeeds as well.
    CHECK(remove_game(*state, "game-8"));
    CHECK(put_library_entry(*state, entry));

    // Read anew from the disk, so that the checks concern the file and not the state in memory.
    auto again = load_local_library(folder.path).value();
    CHECK(again->find("game-7")->title == "Seven");
    CHECK(again->find("game-501"));
    CHECK_FALSE(again->find("game-8"));
}

TEST_CASE("a change that cannot be stored did not happen") {
    TemporaryFolder folder;
    CHECK(load(folder, entry("a")) == "1 games");
    auto state = load_local_library(folder.path).value();
    const std::string before = text_in(folder / "library-v1.json");
    Entry broken = *state->find("a");
    broken.now.sha256 = "short";
    CHECK(put_library_entry(*state, broken).error() == Error("The local library contains an invalid entry."));

    // Only the flush fails; the empty Failure lets the earlier steps pass, so that the write gets
    // that far.
    files::interfere([](files::Step step, const files::Path&) {
        return step == files::Step::flush ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    CHECK(remove_game(*state, "a").error().text == "Could not flush local data.");
    // The hook belongs to no object here that would end it, so it is taken out by hand before the
    // test goes on.
    files::interfere({});
    // Neither the refused hash nor the removal may show in memory, just as the file has to be
    // unchanged.
    CHECK(state->find("a")->now.sha256 == sha256);
    CHECK(text_in(folder / "library-v1.json") == before);
}

TEST_CASE("a list of uninstalled games on a disk that is away stays as it is") {
    TemporaryFolder folder;
    const auto list = folder / "uninstalled-games-v1.json";
    std::filesystem::create_symlink("/a disk that is away/list", list);
    auto state = load_local_library(folder.path).value();
    CHECK(remember_uninstalled_game(*state, {.game_id = "a", .title = "A"}));
    // Replacing the list with a new file would have put a regular file where the link was. The
    // call above reports success all the same.
    CHECK(files::is_link(list));
}
