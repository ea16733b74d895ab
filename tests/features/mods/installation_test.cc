/*
 * Checks the two gates before a change of mods. verify_managed_install compares the library's
 * entry with the files on disk and describes the installation; check_native_change_gate later
 * compares such a description with the present state. The steps share one game entry, which each
 * call of record writes anew, so their order matters.
 */
#include "mods/installation.h"
#include "support/installation.h"
#include "support/profile.h"
#include "support/program.h"
#include <doctest/doctest.h>

using mods::VerifiedInstall;

TEST_CASE("mods change only in the game as the launcher installed it") {
    Profile player;
    const files::Path root = player.folder / "game", program = write_program(root / "Zelda64Raraduiled.exe");
    write_text(root / "portable.txt", "");
    const std::string sha256 = sha256_hex(windows_program());
    // The hash is taken once from the expected program and not from the file, so a later change on
    // disk no longer matches the record. A path in installed makes the managed record disagree
    // with the entry's own executable.
    const auto record = [&](std::string version, bool is_managed = true, files::Path installed = {}) {
        library::Entry entry{.game_id = "zelda64", .title = "Zelda 64",
                             .now = {.executable = program, .sha256 = sha256}};
        if (is_managed)
            entry.now.managed = library::ManagedInstallation{
                .current = {.root = root, .executable = installed.empty() ? program : installed, .version = version}};
        REQUIRE(library::put_library_entry(*(*player.store.lock())->library, std::move(entry)));
    };
    const auto verify = [&](std::string_view game = "zelda64") {
        return mods::verify_managed_install(**player.store.lock(), game);
    };
    // Gives the version on success, so an unexpected pass shows up as a version in the failed
    // comparison.
    const auto refusal = [&](std::string_view game = "zelda64") {
        const auto install = verify(game);
        return install ? install->version : install.error().text;
    };
    CHECK(refusal("openmw") == "This game has no native raradu mod adapter.");
    CHECK(refusal() == "Install this game’s verified raradu build in your library first.");
    record("1.2.0", false);
    CHECK(refusal().starts_with("Managed mods need a verified managed raradu installation."));
    // Two parts are not enough for a version, while "v1.2.0" below is accepted and kept with its
    // v.
    record("1.2");
    CHECK(refusal() == "The installed game version could not be verified.");
    // The other program exists and has the expected contents, so only the disagreement between the
    // two recorded paths can cause the refusal.
    record("1.2.0", true, write_program(root / "other.exe"));
    CHECK(refusal() == "The game's managed installation changed.");
    record("v1.2.0");
    const VerifiedInstall install = verify().value();
    CHECK(install == VerifiedInstall{root / "mods", program, "v1.2.0", sha256});
    // Verifying names the mods folder but does not create it.
    CHECK(files::kind_of(install.mods) == files::Kind::missing);

    using mods::NativeStep;
    const auto gate = [&](const VerifiedInstall& earlier, std::string minimum = "1.2.0",
                          NativeStep step = NativeStep::install) {
        const auto passed = mods::check_native_change_gate(
            **player.store.lock(), earlier, {.game_id = "zelda64", .minimum_game_version = std::move(minimum)}, step);
        return passed ? "" : passed.error().text;
    };
    CHECK(gate(install) == "");
    CHECK(gate(install, "1.2.1") == "Update the managed raradu build before using this native mod.");
    // The minimum version does not bind a removal, so a player with an older game can still get
    // rid of a mod.
    CHECK(gate(install, "1.2.1", NativeStep::remove) == "");
    // The earlier description still says v1.2.0, so it no longer fits the entry and has to be
    // taken again.
    record("1.10.0");
    CHECK(gate(install) == "The managed game changed. Retry the native mod change when the game is closed.");
    const VerifiedInstall newer = verify().value();
    // Versions are compared by number: 10 is more than 2, though as text "1.10.0" would come
    // before "1.2.1".
    CHECK(gate(newer, "1.2.1") == "");
    // The entry keeps the old hash, so the file no longer matches it although path and version do.
    write_program(program, "changed");
    CHECK(gate(newer) == "The managed game executable changed. Verify or repair it first.");
    std::filesystem::remove(program);
    CHECK(refusal() == "The installed game is unavailable.");
}
