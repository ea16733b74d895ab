/*
 * Removes an installed pack from a temporary mods folder and checks both the file and the receipt
 * that are left. Each test builds its own Installed, whose file matches its receipt, and then
 * alters the file, adds a dependent mod or interrupts the removal. The slot is opened anew for
 * each call, so the checks see what is on disk.
 */
#include "workshop/pack_removal.h"
#include "base/digest.h"
#include "support/folder.h"
#include "support/killed.h"
#include "support/packs.h"
#include "workshop/held.h"
#include <doctest/doctest.h>

using mod_folder::Pack, mod_folder::PackSlot;
using namespace workshop;

namespace {

constexpr std::string_view listing = "11111111-2222-4333-8444-555555555555";

struct Installed {
    TemporaryFolder mods;
    const std::string content = make_mod(mod_manifest("sails"));
    // The digest and size are taken from content, which therefore has to be declared first.
    const Pack pack{"00000000-0000-4000-8000-000000000001", "1.0", sha256_hex(content), content.size()};
    const files::Path file = mods / fmt::format("tolvu-{}.rtz", listing);

    Installed() {
        write_text(file, content);
        REQUIRE(slot().write({.current = pack, .pending = {}}));
    }
    PackSlot slot() const { return PackSlot::open(mods.path, listing, "rtz").value(); }
    Result<PackRemoval> remove() const { return remove_pack({slot()}, "mm"); }
    // An empty receipt means that nothing is recorded for the listing any more.
    bool is_forgotten() const { return slot().receipt() == mod_folder::Receipt{}; }
};

}

TEST_CASE("a pack leaves with its file; what the player changed stays") {
    Installed plain;
    CHECK(plain.remove() == PackRemoval::removed);
    CHECK_FALSE(std::filesystem::exists(plain.file));
    // Removing twice is no error; the second call just reports that nothing was there.
    CHECK(plain.remove() == PackRemoval::was_absent);

    // The file no longer matches the receipt, so it is left in place while the receipt is cleared.
    // The result is the same below, where a backup for repair was made first.
    Installed changed;
    write_text(changed.file, "mine");
    CHECK(changed.remove() == PackRemoval::kept_local_copy);
    CHECK(text_in(changed.file) == "mine");
    CHECK(changed.is_forgotten());

    Installed repaired;
    write_text(repaired.file, "mine");
    REQUIRE(back_up_for_repair({repaired.slot()}));
    CHECK(repaired.remove() == PackRemoval::kept_local_copy);
    CHECK(text_in(repaired.file) == "mine");
    CHECK(repaired.is_forgotten());
}

TEST_CASE("a pack that another mod requires stays until that is gone") {
    Installed installed;
    const auto dependent = installed.mods / "boats.nrm";
    // boats requires the mod ID of the installed pack, and it is found although its file is an
    // .nrm and the pack an .rtz.
    write_text(dependent, make_mod(mod_manifest("boats", "1.0.0", R"(, "dependencies": ["sails"])")));
    const auto refused = installed.remove();
    REQUIRE_FALSE(refused);
    CHECK(refused.error().code == removal_code);
    // A refused removal must leave both the file and its receipt as they were.
    CHECK(installed.slot().is_intact(installed.pack) == true);
    std::filesystem::remove(dependent);
    CHECK(installed.remove() == PackRemoval::removed);
}

TEST_CASE("whenever the launcher was killed, a removal can be done again") {
    int kills = 0;
    // Each round starts from a new installation and aims one step later than the last, until the
    // removal finishes without being killed.
    for (bool killed = true; killed; ++kills) {
        CAPTURE(kills);
        Installed installed;
        killed = killed_at(kills + 1, [&] { (void)installed.remove(); });
        // This must be read before the second removal, whose answer depends on it. The file may be
        // whole or gone, but never partly written.
        const bool was_there = std::filesystem::exists(installed.file);
        if (was_there) CHECK(text_in(installed.file) == installed.content);
        CHECK(installed.remove() == (was_there ? PackRemoval::removed : PackRemoval::was_absent));
        CHECK_FALSE(std::filesystem::exists(installed.file));
        CHECK(installed.is_forgotten());
        CHECK_FALSE(std::filesystem::exists(installed.slot().retired()));
    }
    // The final round, which was not killed, is counted too, so this asks for at least eight
    // kills. Without it the loop could pass after testing almost nothing.
    CHECK(kills > 8);
}
