/*
 * Replaces, restores and interrupts one save slot in a temporary folder and checks which saves are
 * left. A write names the SHA-256 of the save that the caller expects in the slot, or nothing for
 * an empty slot, and is turned away when the slot holds something else. Results become plain
 * strings, so that one comparison covers success and the error text. The last cases change the
 * slot, kill the writer or fail a file step in the middle of a write, then read the folder again.
 */
#include "saves/slot_write.h"
#include "support/freedoom.h"
#include "support/killed.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <set>

using namespace saves;

namespace {

constexpr const char* changed = "The local save changed. Refresh to compare the current versions.";

struct Shelf {
    TemporaryFolder folder;
    const Path slot = slot_file_path(folder.path, 3), previous = previous_copy_of(slot);

    std::string write(std::string_view save, std::optional<std::string> expected) const {
        return told(write_slot_with_retention(slot, save, expected));
    }
    // True means that an earlier save was put aside; false, an empty string here, that there was
    // none to put aside, as with an empty slot or a save that is there already.
    static std::string told(const Result<bool>& written) {
        return written ? *written ? "kept" : "" : written.error().text;
    }
    // What somebody finds who looks at the slot, its previous copy and the history.
    std::set<std::string> saves() const {
        // A set, so a save that lies in two files counts once and its size then falls short of
        // files().
        std::set<std::string> all;
        for (auto& file : std::filesystem::directory_iterator(folder.path))
            if (file.path().filename().native().starts_with("doomsav3.")) all.insert(text_in(file.path()));
        return all;
    }
    std::size_t files() const { return std::distance(std::filesystem::directory_iterator(folder.path), {}); }
};

const std::string one = doom_save("one"), two = doom_save("two"), three = doom_save("three"), four = doom_save("four");

}

TEST_CASE("a save that is replaced becomes the previous copy, and that one goes into the history") {
    Shelf shelf;
    CHECK(shelf.write(one, sha256_hex(one)) == changed);
    CHECK(shelf.files() == 0);
    CHECK(shelf.write(one, {}) == "");
    CHECK(shelf.write(two, {}) == changed);
    CHECK(shelf.write(two, sha256_hex(three)) == changed);
    CHECK(shelf.write("no save", sha256_hex(one)) == "The cloud save could not be verified.");
    CHECK(shelf.write(one, sha256_hex(one)) == "");           // it is there already
    CHECK(shelf.files() == 1);

    CHECK(shelf.write(two, sha256_hex(one)) == "kept");
    CHECK(shelf.write(three, sha256_hex(two)) == "kept");
    CHECK(text_in(shelf.slot) == three);
    CHECK(text_in(shelf.previous) == two);
    CHECK(text_in(history_copy_of(shelf.slot, sha256_hex(one))) == one);
    CHECK(shelf.files() == 3);

    // Puts a different save where the history copy of two belongs. Writing four would have to move
    // two there, so the write stops before the slot is touched.
    write_text(history_copy_of(shelf.slot, sha256_hex(two)), one);
    CHECK(shelf.write(four, sha256_hex(three)) == "The earlier save backup differs. Keep a copy before retrying.");
    CHECK(text_in(shelf.slot) == three);
}

TEST_CASE("what is kept can be had back, and back again") {
    Shelf shelf;
    shelf.write(one, {});
    CHECK(Shelf::told(restore_previous_local_copy(shelf.slot, sha256_hex(one), sha256_hex(two))) == changed);
    shelf.write(two, sha256_hex(one));
    CHECK(Shelf::told(restore_previous_local_copy(shelf.slot, sha256_hex(two), sha256_hex(one))) == "kept");
    CHECK(text_in(shelf.slot) == one);
    CHECK(text_in(shelf.previous) == two);
    shelf.write(three, sha256_hex(one));
    CHECK(Shelf::told(restore_local_history_entry(shelf.slot, sha256_hex(three), "../" + sha256_hex(one))) == changed);
    CHECK(Shelf::told(restore_local_history_entry(shelf.slot, sha256_hex(three), sha256_hex(two))) == "kept");
    CHECK(text_in(shelf.slot) == two);
    CHECK(shelf.saves() == std::set{one, two, three});
}

TEST_CASE("a save that the game writes meanwhile stays") {
    for (const bool was_empty : {true, false}) {
        Shelf shelf;
        if (!was_empty) shelf.write(one, {});
        int steps = 0;
        // The hook runs within the write and puts three into the slot while the new save is still
        // in another file. With an occupied slot the first flush is let pass and the second is
        // used.
        files::interfere([&](files::Step step, const Path& path) {
            const bool is_last = step == files::Step::flush && (was_empty || ++steps == 2);
            if (is_last && path != shelf.slot) write_text(shelf.slot, three);
            return files::Failure();
        });
        CHECK(shelf.write(two, was_empty ? std::nullopt : std::optional(sha256_hex(one))) == changed);
        // The hook refers to locals of this round, so it has to go before they do.
        files::interfere({});
        CHECK(text_in(shelf.slot) == three);
        CHECK(shelf.saves().contains(two) == false);
    }
}

TEST_CASE("a launcher that is killed, or a disk that fails, loses no save") {
    const std::set before{one, two, three};
    const auto prepare = [](const Shelf& shelf) {
        shelf.write(one, {});
        shelf.write(two, sha256_hex(one));
        shelf.write(three, sha256_hex(two));
    };
    const auto keeps_all = [&](const Shelf& shelf) {
        const auto now = shelf.saves();
        const std::string save = text_in(shelf.slot);
        return std::ranges::includes(now, before) && (save == three || save == four);
    };
    int steps = 0;
    // Round n kills the writer at its nth file step, until a round ends unharmed. If a write has
    // 12 steps, steps ends at 13, and the loop below fails steps 1 to 12.
    for (bool was_killed = true; was_killed;) {
        Shelf shelf;
        prepare(shelf);
        was_killed = killed_at(++steps, [&] { shelf.write(four, sha256_hex(three)); });
        CHECK(keeps_all(shelf));
        shelf.write(doom_save("five"), sha256_hex(text_in(shelf.slot)));
        CHECK(shelf.files() == shelf.saves().size());         // nothing half done stays for ever
    }
    // Without a single kill the loop would end at once and prove nothing; this bound asks for at
    // least ten.
    CHECK(steps > 10);
    for (int failing = 1; failing < steps; ++failing) {
        Shelf shelf;
        prepare(shelf);
        int step = 0;
        files::interfere([&](files::Step, const Path&) {
            return ++step == failing ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        const auto told = shelf.write(four, sha256_hex(three));
        files::interfere({});
        CHECK(keeps_all(shelf));
        // Success and a replaced slot have to go together, in both directions.
        CHECK((told == "kept") == (text_in(shelf.slot) == four));
    }
}
