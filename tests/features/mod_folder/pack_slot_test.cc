/*
 * Runs a pack slot through install, update, cancel, repair and sudden death, on real files in a
 * temporary folder. A change goes through the slot in a fixed order: it is announced, its content
 * is written to the incoming file, mark_ready says that this is whole, and complete_change puts it
 * in place. The helpers of Mods open a slot for one piece of work at a time, because a second slot
 * on the same listing is refused while the first lives. The tests then compare what has to agree
 * afterwards: the pack's file, the receipt and the leftover .part files.
 */
#include "mod_folder/pack_slot.h"
#include "base/clock.h"
#include "base/digest.h"
#include "support/folder.h"
#include "support/killed.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace mod_folder;

namespace {

// An empty text means success, so comparing with "" checks that a call went well and prints the
// error's words if it did not.
template <class T> std::string told(const Result<T>& answer) { return answer ? "" : answer.error().text; }

constexpr std::string_view listing = "11111111-2222-4333-8444-555555555555";

// The number makes the identity, and the content makes the digest and the size: pack_of(1, …) gets
// the id that ends in 000000000001 and version 1.0. Two numbers with one content therefore give
// two publications of the same bytes.
Pack pack_of(int number, const std::string& content) {
    return {fmt::format("00000000-0000-4000-8000-{:012}", number), fmt::format("{}.0", number), sha256_hex(content),
            content.size()};
}

// A mods folder with one pack's slot, and what its files hold.
struct Mods {
    TemporaryFolder folder;
    // Members are initialised from top to bottom, so these texts have to stand before the packs
    // that are made of them.
    const std::string old_pack = "the old pack", new_pack = "the newest pack";
    const Pack first = pack_of(1, old_pack), second = pack_of(2, new_pack);
    const files::Path file = folder / fmt::format("tolvu-{}.rtz", listing);
    const files::Path bookkeeping = folder / ".tolvu-workshop-v1" / listing;

    // Each call opens the slot anew and holds it for as long as the returned object lives. Inside
    // a check that is a temporary, gone at the end of the statement, so the next call can open the
    // slot again.
    PackSlot slot() const { return PackSlot::open(folder.path, listing, "rtz").value(); }
    // Goes on from where an earlier attempt stopped: an installed pack returns at once, a missing
    // one is announced, written and marked ready, and any other state goes straight to
    // complete_change. So it can be called again after a kill.
    Result<Pack> install(const Pack& pack, const std::string& content) const {
        const PackSlot slot = this->slot();
        const PackState state = TRY(slot.inspect(pack));
        if (state == PackState::installed) return pack;
        if (state == PackState::missing) {
            TRY(slot.announce(pack));
            auto incoming = files::create(slot.incoming(), true);
            // write and flush answer with a failure, so true means trouble here. The flush has to
            // come before mark_ready, since a change that is marked ready is completed later
            // without writing its content again.
            if (!incoming || incoming->write(bytes_of(content)) || incoming->flush()) return fail("full");
            TRY(slot.mark_ready());
        }
        return slot.complete_change(pack);
    }
    // The old pack is installed, and the new one waits.
    PackSlot stage_update() const {
        // install opens and releases a slot of its own, so the one to return is opened only after
        // it. The caller then holds the slot and has to use that object instead of calling slot().
        REQUIRE(install(first, old_pack));
        PackSlot slot = this->slot();
        REQUIRE(slot.announce(second));
        write_text(slot.incoming(), new_pack);
        REQUIRE(slot.mark_ready());
        return slot;
    }
    // An absent file and an empty one both read as "", so this cannot tell them apart.
    std::string content() const { return std::filesystem::exists(file) ? text_in(file) : ""; }
    bool has_leftovers() const {
        using std::filesystem::exists;
        return exists(bookkeeping / "incoming.part") || exists(bookkeeping / "retired.part");
    }
    // The inner block gives the slot back before install opens its own, which would otherwise be
    // refused. A pending change is withdrawn first, and the receipt that this returns is what
    // back_up_modified is given.
    Result<Pack> repair() const {
        {
            const PackSlot slot = this->slot();
            TRY(slot.back_up_modified(TRY(slot.withdraw_change())));
        }
        return install(first, old_pack);
    }
    // Compares whole contents, so half a backup of "mine" does not count as one; asking for ""
    // finds the empty ones.
    int count_backups(std::string_view content) const {
        int count = 0;
        for (auto& entry : std::filesystem::directory_iterator(bookkeeping))
            if (entry.path().filename().native().starts_with("repair-backup-")) count += text_in(entry.path()) == content;
        return count;
    }
};

}

TEST_CASE("a pack is installed, recognised, replaced and published once more") {
    Mods mods;
    REQUIRE(mods.install(mods.first, mods.old_pack) == mods.first);
    CHECK(mods.slot().inspect(mods.first) == PackState::installed);
    CHECK(is_current(mods.folder.path, listing, mods.first));
    CHECK(mods.slot().is_intact(mods.first) == true);
    CHECK(mods.slot().inspect(mods.second) == PackState::missing);
    REQUIRE(mods.install(mods.second, mods.new_pack) == mods.second);
    CHECK(mods.content() == mods.new_pack);
    CHECK_FALSE(mods.has_leftovers());

    // The same bytes under a third id are recognised without being written again. Once that id is
    // known, its details are fixed: with version 4.0 instead of 3.0 it is refused.
    const Pack republished = pack_of(3, mods.new_pack);
    CHECK(mods.slot().inspect(republished) == PackState::installed);
    CHECK(mods.slot().is_recorded(republished) == true);
    Pack changed = republished;
    changed.version = "4.0";
    CHECK(told(mods.slot().inspect(changed)) == "The reviewed Workshop publication changed its package identity.");
}

TEST_CASE("whenever the launcher was killed, an install or update is finished or undone next") {
    for (const bool is_update : {false, true}) {
        // Every round starts in a fresh folder and is killed at a later point, until one runs to
        // its end. That last round is counted too, so more than 12 means at least 12 real kills.
        int kills = 0;
        for (bool killed = true; killed; ++kills) {
            Mods mods;
            if (is_update) REQUIRE(mods.install(mods.first, mods.old_pack));
            killed = killed_at(kills + 1, [&] { (void)mods.install(mods.second, mods.new_pack); });
            CAPTURE(is_update);
            CAPTURE(kills);
            const std::string before = is_update ? mods.old_pack : "";
            const files::Path other = mods.folder / "copy";

            // What settles it next finds one of the two packs, whole …
            (void)mods.slot();                                // makes its folder, if the kill came before that
            copy_folder(mods.folder / ".tolvu-workshop-v1", other);
            // What the kill left is needed twice, and settling may change it. With the bookkeeping
            // copied to other and the pack's content kept here, withdraw_change below gets the
            // same start as settle_change.
            const std::string left = mods.content();
            const auto settled = mods.slot().settle_change();
            REQUIRE(settled);
            // Either pack is a right outcome, depending on how far the change had come, but the
            // receipt and the file must agree on which. Before a first install there is no pack,
            // so the earlier state is nullopt and "".
            const bool is_new = settled->current == mods.second;
            CHECK(mods.content() == (is_new ? mods.new_pack : before));
            // The extra parentheses hand doctest a single bool, as it does not take || in a
            // checked expression.
            CHECK((is_new || settled->current == (is_update ? std::optional(mods.first) : std::nullopt)));
            CHECK_FALSE(mods.has_leftovers());

            // … and so does whoever wants another pack, or the same again.
            copy_folder(other, mods.folder / ".tolvu-workshop-v1");
            std::filesystem::remove(mods.file);
            if (!left.empty()) write_text(mods.file, left);
            const auto withdrawn = mods.slot().withdraw_change();
            REQUIRE(withdrawn);
            CHECK(mods.content() == (withdrawn->current == mods.second ? mods.new_pack : before));
            CHECK(told(mods.install(mods.second, mods.new_pack)) == "");
            CHECK(mods.content() == mods.new_pack);
            CHECK_FALSE(mods.has_leftovers());
        }
        CHECK(kills > 12);
    }
}

TEST_CASE("a file that the launcher did not put there is never replaced, moved or deleted") {
    Mods mods;
    write_text(mods.file, "mine");
    CHECK(told(mods.slot().inspect(mods.first)) == files_conflict);
    CHECK(told(mods.slot().announce(mods.first)) == files_conflict);
    CHECK(mods.content() == "mine");
    std::filesystem::remove(mods.file);

    // Each time, the player's file comes right before a rename of the update: of two receipts and of two packs.
    for (int rename = 1; rename <= 4; ++rename) {
        CAPTURE(rename);
        Mods update;
        REQUIRE(update.install(update.first, update.old_pack));
        {
            // The empty Failure reports no error, so the hook does not stop the update, which has
            // to notice the player's file itself. remove accepts that the pack is already gone, as
            // it is once it was moved aside. The block ends the hook before settle_change runs.
            const At at(files::Step::rename, rename, update.folder.path, [&] {
                std::filesystem::remove(update.file);
                write_text(update.file, "mine");
                return files::Failure();
            });
            CHECK_FALSE(update.install(update.second, update.new_pack));
        }
        CHECK(update.content() == "mine");
        (void)update.slot().settle_change();
        CHECK(update.content() == "mine");
    }
}

TEST_CASE("a disk that refuses leaves the old pack in its place, and the change waits") {
    Mods mods;
    REQUIRE(mods.install(mods.first, mods.old_pack));
    {
        const auto full = [] { return std::make_error_code(std::errc::no_space_on_device); };
        const At at(files::Step::rename, 4, mods.folder.path, full);            // after two receipts and the old pack's
        CHECK(told(mods.install(mods.second, mods.new_pack)) == change_unfinished);
    }
    // The old pack had already been moved aside when the fourth rename failed, so it must have
    // been put back. The new one stays staged, and complete_change finishes it without another
    // announce or write.
    CHECK(mods.content() == mods.old_pack);
    CHECK(mods.slot().inspect(mods.second) == PackState::staged);
    CHECK(mods.slot().complete_change(mods.second) == mods.second);
}

TEST_CASE("files that no change accounts for stop every change and stay") {
    Mods mods;
    REQUIRE(mods.install(mods.first, mods.old_pack));
    write_text(mods.bookkeeping / "incoming.part", "whose?");
    CHECK(told(mods.slot().settle_change()) == files_conflict);
    CHECK(text_in(mods.bookkeeping / "incoming.part") == "whose?");
    std::filesystem::remove(mods.bookkeeping / "incoming.part");

    write_text(mods.bookkeeping / "receipt.json", R"({"current": null, "pending": null, "extra": 1})");
    CHECK(told(mods.slot().settle_change()) == "Local data could not be read. Keep a copy before repairing it.");
    // This text gets past the reading, as the different error shows; the change that it describes
    // is then refused as a conflict.
    write_text(mods.bookkeeping / "receipt.json", R"({"pending": {"next": null, "retire_owned": true, "ready": true}})");
    CHECK(told(mods.slot().settle_change()) == files_conflict);
    // One byte more than 8 KiB. Blanks alone are no JSON either, so the size error shows that the
    // length is judged before the text is parsed.
    write_text(mods.bookkeeping / "receipt.json", std::string(8'193, ' '));
    CHECK(told(mods.slot().receipt()) == "The local data file exceeds its size limit.");
    CHECK(mods.content() == mods.old_pack);
}

TEST_CASE("slots have strict names, lie in plain folders and serve one at a time") {
    Mods mods;
    const auto open = [&](files::Path folder, std::string_view key, std::string_view extension) {
        return told(PackSlot::open(folder, key, extension));
    };
    // The id ends in a capital A, and the next extension is in capitals; both are refused. The
    // folder is still empty afterwards, so a refused open does not even make the bookkeeping
    // folder.
    CHECK(open(mods.folder.path, "11111111-2222-4333-8444-55555555555A", "rtz") == files_conflict);
    CHECK(open(mods.folder.path, listing, "RTZ") == files_conflict);
    CHECK(std::filesystem::is_empty(mods.folder.path));
    std::filesystem::create_directory_symlink(mods.folder.path, mods.folder / "link");
    CHECK(open(mods.folder / "link", listing, "rtz") == files_conflict);

    // Held to the end of the test, so the next open meets a taken slot. The activation lock
    // belongs to the whole folder: taken through this slot, it also turns away the free function
    // of that name.
    const PackSlot slot = mods.slot();
    CHECK(open(mods.folder.path, listing, "rtz") == "Another Workshop change is in progress. Retry shortly.");
    CHECK_FALSE(is_current(mods.folder.path, listing, mods.first));
    const auto activation = slot.lock_activation();
    REQUIRE(activation);
    CHECK(told(lock_activation(mods.folder.path)) == "Another Workshop change is in progress. Retry shortly.");
}

TEST_CASE("an install that waits can be cancelled for the version that is there") {
    Mods mods;
    const PackSlot slot = mods.stage_update();
    // Both arguments must fit: the pack that is installed and the publication that waits. The
    // first call gives the listing's id for the publication, the second a pack that is not
    // installed yet. A mismatch answers false, not an error, and leaves the change waiting for the
    // third call.
    CHECK(slot.cancel_pending_install(mods.first, listing) == false);
    CHECK(slot.cancel_pending_install(mods.second, mods.second.publication_id) == false);
    CHECK(slot.cancel_pending_install(mods.first, mods.second.publication_id) == true);
    CHECK(slot.is_intact(mods.first) == true);
    CHECK_FALSE(mods.has_leftovers());
}

TEST_CASE("a change that waits also goes on when the player took the old pack's file away") {
    Mods mods;
    const PackSlot slot = mods.stage_update();
    std::filesystem::remove(mods.file);
    CHECK(slot.complete_change(mods.second) == mods.second);
    CHECK(mods.content() == mods.new_pack);
    CHECK_FALSE(mods.has_leftovers());
}

TEST_CASE("whatever file stands in the pack's place is kept before a repair replaces it") {
    struct Case { std::string changed; bool was_installed; };
    // "the old pacK" has the recorded length of 12 bytes and differs in one letter, so the size
    // alone would not give it away. The empty file has to be kept as well, and "mine" stands where
    // no pack was installed.
    for (const auto& [changed, was_installed] : {Case{"the old pacK", true}, {"", true}, {"mine", false}}) {
        CAPTURE(changed);
        Mods mods;
        if (was_installed) REQUIRE(mods.install(mods.first, mods.old_pack));
        write_text(mods.file, changed);
        CHECK(told(mods.slot().inspect(mods.first)) == files_conflict);
        CHECK(mods.repair() == mods.first);
        CHECK(mods.content() == mods.old_pack);
        CHECK(mods.count_backups(changed) == 1);
    }
}

TEST_CASE("whenever the launcher was killed, a repair can be done again, and the player's version is kept") {
    int kills = 0;
    for (bool killed = true; killed; ++kills) {
        CAPTURE(kills);
        Mods mods;
        REQUIRE(mods.install(mods.first, mods.old_pack));
        write_text(mods.file, "mine");
        killed = killed_at(kills + 1, [&] { (void)mods.repair(); });
        const ClocksAhead later(std::chrono::milliseconds(1));          // backups are named by their time
        CHECK(mods.repair() == mods.first);
        CHECK(mods.content() == mods.old_pack);
        // More than one is allowed: a repair that was killed after its backup leaves that one
        // behind, and the second run may add another.
        CHECK(mods.count_backups("mine") > 0);
        CHECK(mods.count_backups("") == 0);                   // nor a part of one
        CHECK_FALSE(mods.has_leftovers());
    }
    CHECK(kills > 15);
}

TEST_CASE("a repair that finds the disk full leaves no copies there") {
    Mods mods;
    REQUIRE(mods.install(mods.first, mods.old_pack));
    write_text(mods.file, "mine");
    const auto full = [] { return std::make_error_code(std::errc::no_space_on_device); };
    // The hook ends with each round, so the repair after the loop has a working disk again and
    // makes the only backup.
    for (const auto& [step, n] : {std::pair(files::Step::write, 1), {files::Step::flush, 1}, {files::Step::write, 2}}) {
        const At at(step, n, mods.folder.path, full);
        CHECK_FALSE(mods.repair());
        CHECK(mods.count_backups("mine") + mods.count_backups("") == 0);
    }
    CHECK(mods.repair() == mods.first);
    CHECK(mods.count_backups("mine") == 1);
}

TEST_CASE("a pack beyond the limit is not backed up, and nothing is recorded") {
    Mods mods;
    REQUIRE(mods.install(mods.first, mods.old_pack));
    const PackSlot slot = mods.slot();
    const Receipt receipt = slot.receipt().value();
    // 134'217'728 bytes are 128 MiB, the largest size that is still backed up, and this is one
    // more. resize_file fills the added length with zeros, so no such content has to be prepared.
    std::filesystem::resize_file(mods.file, 134'217'729);
    CHECK(told(slot.back_up_modified(receipt)) == "The modified mod exceeds the repair backup limit.");
    CHECK(slot.receipt() == receipt);
    std::filesystem::resize_file(mods.file, 134'217'728);
    CHECK(slot.back_up_modified(receipt));
}
