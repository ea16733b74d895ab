/*
 * Drives reading, loading with a default and writing of one JSON document through real files in a
 * temporary folder. The tests compare the sentence of a refusal and, where a file could have been
 * harmed, what is on disk afterwards. `answer` turns success and refusal into one text, so that a
 * table of cases can hold both. Failures in the middle of a write are forced with the hook of
 * `files::interfere`, which stays in place until it is taken off.
 */
#include "store/state_file.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace store;

namespace {

struct Note {
    std::vector<std::string> lines;
    static const json::Record table;
};
// Strict, so a document with the extra field `more` is refused although its `lines` are valid.
constinit const json::Record Note::table = {"Note", json::strict, {json::required("lines", &Note::lines)}};

const std::string one_line = "{\n  \"lines\": [\n    \"old\"\n  ]\n}";

std::string answer(const Result<Note>& note) { return note ? "read" : note.error().text; }

}

TEST_CASE("a state file is read whole or refused with one of four sentences, and stays as it is") {
    TemporaryFolder folder;
    const auto path = folder / "note-v1.json";
    const std::string damaged = "Local data could not be read. Keep a copy before repairing it.";
    const std::string too_large = "The local data file exceeds its size limit.";
    struct Case { std::string content; std::uint64_t limit; std::string answer; };
    // The limit is inclusive: `one_line` has 30 bytes, so 30 reads it and 29 refuses it. White
    // space may follow the document, but a second document may not, nor may bytes stand in front
    // of it.
    for (auto& [content, limit, expected] : {Case{one_line, one_line.size(), "read"},
                                             {one_line, one_line.size() - 1, too_large},
                                             {one_line + " \r\n\t", 100, "read"},
                                             {one_line + "{}", 100, damaged},
                                             {"", 100, damaged},
                                             {"\xef\xbb\xbf" + one_line, 100, damaged},
                                             {R"({"lines":[],"more":1})", 100, damaged}}) {
        INFO(content);
        write_text(path, content);
        CHECK(answer(read_state_file<Note>(path, limit)) == expected);
        CHECK(text_in(path) == content);
    }
    // The path still holds the last refused case here, so there is an error to look at.
    CHECK(read_state_file<Note>(path, 100).error().about == path.native());
    std::filesystem::create_symlink("note-v1.json", folder / "link");
    write_text(path, one_line);
    CHECK(answer(read_state_file<Note>(folder / "link", 100)) == "read");
    CHECK(answer(read_state_file<Note>(folder.path, 100)) == too_large);
    CHECK(answer(read_state_file<Note>(folder / "none", 100)) == "The local data file is unavailable.");
}

TEST_CASE("only a file that does not exist is the default document") {
    TemporaryFolder folder;
    // The link itself exists. Taking it for a missing file would show an empty document while the
    // real one is merely out of reach.
    std::filesystem::create_symlink("nowhere", folder / "dangling");
    CHECK(answer(load_state_file<Note>(folder / "none", 100)) == "read");
    CHECK(answer(load_state_file<Note>(folder / "dangling", 100)) == "The local data file is unavailable.");
}

TEST_CASE("a write that fails at any step leaves the old document") {
    TemporaryFolder folder;
    const auto path = folder / "deep/note-v1.json", temporary = folder / "deep/note-v1.json.tmp";
    REQUIRE(write_state_file(path, Note{{"old"}}, 100));
    CHECK(text_in(path) == one_line);
    CHECK_FALSE(std::filesystem::exists(temporary));

    using files::Step;
    struct Case { Step step; const char* answer; };
    // `deep` exists by now, yet a failure of `make_folder` is still reported. `rename` has to stay
    // last, because the checks after the loop look at the temporary file that it leaves.
    for (auto [step, expected] : {Case{Step::make_folder, "The local data folder is not writable."},
                                  {Step::create, "Could not save local data."},
                                  {Step::write, "Could not flush local data."},
                                  {Step::flush, "Could not flush local data."},
                                  {Step::rename, "Could not replace the local data file."}}) {
        files::interfere([&](Step now, const files::Path&) {
            return now == step ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        auto written = write_state_file(path, Note{{"new"}}, 100);
        // Taken off before the hook's reference to `step` goes out of scope at the end of the
        // round.
        files::interfere({});
        REQUIRE_FALSE(written);
        CHECK(written.error().text == expected);
        CHECK(text_in(path) == one_line);
        CHECK(std::filesystem::exists(temporary) == (step == Step::rename));    // a full disk gets its bytes back
    }
    CHECK(text_in(temporary).contains("new"));
    // The temporary file left by the failed rename must not stand in the way of the next write.
    REQUIRE(write_state_file(path, Note{{"new"}}, 100));
    CHECK(text_in(path).contains("new"));
    CHECK_FALSE(std::filesystem::exists(temporary));
}

TEST_CASE("a document is written up to the size that will be read, and never through a link") {
    TemporaryFolder folder;
    const auto path = folder / "note";
    // 19 bytes. With indents the same note needs 32, so this limit forces the short form; "newest"
    // needs 20 even then and is refused.
    const std::string without_indents = R"({"lines":["newer"]})";
    CHECK(write_state_file(path, Note{{"old"}}, one_line.size()));
    CHECK(text_in(path) == one_line);
    CHECK(write_state_file(path, Note{{"newer"}}, without_indents.size()));
    CHECK(write_state_file(path, Note{{"newest"}}, without_indents.size()).error().text ==
          "The local data file exceeds its size limit.");
    write_text(folder / "other", "other");
    // A planted link under the temporary name: following it would overwrite `other`.
    std::filesystem::create_symlink("other", folder / "note.json.tmp");
    CHECK(write_state_file(path, Note{}, 100).error().text == "Could not save local data.");
    CHECK(text_in(folder / "other") == "other");
    CHECK(text_in(path) == without_indents);
    CHECK(write_state_file("/", Note{}, 100).error().text == "Invalid local data folder.");
}

TEST_CASE("a long document that is refused half-way leaves nothing, wherever the refusal meets it") {
    TemporaryFolder folder;
    // Even without indents an empty list and its comma take 3 bytes, so 120,000 lists come to
    // about 360,000, well over the limit. Each shift moves the place where the limit is met by one
    // byte.
    for (std::size_t shift = 0; shift < 10; ++shift) {
        std::vector<std::vector<std::string>> lists(120'000);
        lists[0] = {std::string(shift, 'x')};
        CHECK(write_state_file(folder / "lists", lists, 300'000).error().text ==
              "The local data file exceeds its size limit.");
    }
    CHECK(std::filesystem::is_empty(folder.path));
}
