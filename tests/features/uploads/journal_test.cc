/*
 * Checks the journal that keeps unfinished uploads in a folder, from saving and loading to the
 * failure texts stored in it. save_journal writes the uploads it is given without judging them,
 * while load_journal refuses a journal if one member is wrong and leaves the file as it was. Most
 * cases start from film(), a valid upload, and change one thing.
 */
#include "uploads/journal.h"
#include "base/text.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/killed.h"
#include "uploads/uploads.h"
#include <doctest/doctest.h>

using namespace uploads;

namespace {

const std::string id = "6f1b3c52-8a0d-4e57-9c21-3d5e7a90b412";

// Valid in every member, which the faults below rely on. Its 10,485,761 bytes make three parts,
// matching the three that are noted as sent.
Upload film() {
    Upload one{.id = id, .selection_id = id, .session_tag = std::string(32, 'a'), .account_key = "key",
               .space_id = id, .project_id = "paper-boats",
               .file = {"film.mp4", "video", "video/mp4", 10'485'761, std::string(64, '0')},
               .reserve_key = id, .complete_key = id, .asset_id = id,
               .multipart = Multipart{"upload", "key"}, .parts = {{"\"1\"", 1}, {"\"2\"", 2}, {"\"3\"", 3}}};
    return one;
}

}

TEST_CASE("a journal with one wrong member is refused and left alone") {
    TemporaryFolder folder;
    const auto file = folder / "transfers-v1.json";
    REQUIRE(save_journal(folder.path, {film()}));
    CHECK(load_journal(folder.path).value() == std::vector{film()});

    // Some faults are wrong in themselves, such as a capital in an id or a tag of 33 characters.
    // Others only contradict the rest: parts without a multipart or an asset, the numbers 1, 3, 3,
    // or an image that has parts.
    const std::function<void(Upload&)> faults[] = {
        [](auto& one) { one.selection_id[0] = 'F'; },
        [](auto& one) { one.session_tag += 'a'; },
        [](auto& one) { one.project_id = "paper_boats"; },
        [](auto& one) { one.file.name = "a\\b"; },
        [](auto& one) { one.file.mime = "video/webm"; },
        [](auto& one) { one.file.size_bytes = 15; },
        [](auto& one) { one.file.size_bytes = 10'485'760; },                   // which has two parts
        [](auto& one) { one.phase = "Paused"; },
        [](auto& one) { one.error = std::string(4'001, 'x'); },
        [](auto& one) { one.asset_id.reset(); },
        [](auto& one) { one.multipart.reset(); },
        [](auto& one) { one.parts[1].part_number = 3; },
        [](auto& one) { one.file = {"a.png", "image", "image/png", 100, one.file.sha256}; }};
    for (auto& fault : faults) {
        Upload wrong = film();
        fault(wrong);
        CAPTURE(&fault - faults);
        // Saving has to succeed, so that the refusal below is the work of loading.
        REQUIRE(save_journal(folder.path, {wrong}));
        const std::string before = text_in(file);
        CHECK(load_journal(folder.path).error() ==
              "The upload journal cannot be recovered safely. Keep a copy before repairing it.");
        CHECK(text_in(file) == before);
    }
    // Both uploads are valid alone, and only the repeated id is wrong.
    REQUIRE(save_journal(folder.path, {film(), film()}));
    CHECK(load_journal(folder.path).error() == "The upload journal contains repeated operations.");
    write_text(file, R"({"version":1,"operations":[],"more":1})");
    CHECK(load_journal(folder.path).error().text == "Local data could not be read. Keep a copy before repairing it.");

    std::filesystem::remove(file);
    // The link's target doesn't exist. Code that followed the link would find no file and take the
    // journal for empty, so the link itself has to be noticed.
    std::filesystem::create_symlink("elsewhere", file);
    CHECK(load_journal(folder.path).error() == "Private upload storage must not contain links.");
    std::filesystem::remove(file);
    // A folder under the temporary name keeps save_journal from writing there. Loading isn't
    // disturbed, and a missing journal counts as an empty one.
    std::filesystem::create_directory(folder / "transfers-v1.json.tmp");
    CHECK(load_journal(folder.path).value().empty());
    CHECK(save_journal(folder.path, {}).error() ==
          "Private upload storage is unavailable. Keep the existing journal before repairing it.");
}

TEST_CASE("killed at any step, the journal is the old one or the new one") {
    TemporaryFolder folder;
    Upload later = film();
    // Two parts of three noted is a valid state too, that of a transfer under way.
    later.parts.pop_back();
    REQUIRE(save_journal(folder.path, {later}));
    int step = 1;
    // Each round kills the save one step later, until a save runs to its end and ends the loop.
    // Every round must leave a journal that loads, and what a killed save leaves behind must not
    // hinder the next.
    for (bool was_killed = true; was_killed; ++step) {
        was_killed = killed_at(step, [&] { (void)save_journal(folder.path, {film()}); });
        const auto now = load_journal(folder.path).value();
        CHECK((now == std::vector{later} || now == std::vector{film()}));
    }
    // The step is raised after the last round too, so more than 4 means at least four rounds,
    // three of them killed.
    CHECK(step > 4);
    CHECK(load_journal(folder.path).value() == std::vector{film()});
}

TEST_CASE("the text of a failure stays within what the journal takes") {
    const std::pair<std::string, std::size_t> texts[] = {{std::string(2'500, 'x'), 2'000}, {"short", 5}};
    for (auto& [text, size] : texts) {
        Upload one = film();
        one.fail_with(text);
        CHECK(one.error->size() == size);
    }
    // Each character takes three bytes, so 2,000 of them pass the limit of 2,000 characters but
    // make 6,000 bytes. The cut falls at 3,999, which is 1,333 whole characters, because 4,000
    // would split one and leave invalid UTF-8.
    std::string long_text;
    for (int i = 0; i < 2'000; ++i) long_text += "船";
    Upload one = film();
    one.fail_with(long_text);
    CHECK(one.error->size() == 3'999);
    CHECK(is_valid_utf8(*one.error));
    CHECK(is_valid(one));
}

TEST_CASE("a failure that an earlier version noted as the service told it is shown by its sentence") {
    State state{.operations = {film()}, .account = State::MediaAccount{1, "key"}};
    // The stored text is the service's whole JSON answer. Only its message may be shown, without
    // code and status.
    state.operations[0].error = R"({"code":"upload_changed","message":"Choose the film again.","status":409})";
    CHECK(status_of(state, "").operations.at(0).error == "Choose the film again.");
}
