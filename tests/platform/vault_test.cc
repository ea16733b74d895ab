/*
 * Runs the vault against real key files in temporary folders. A sealed text opens again only with
 * the same key, the same purpose and unchanged bytes. Where the key file turns unusable, sealing
 * has to fail and leave that file as it is, because a new key would make everything sealed before
 * unreadable.
 */
#include "platform/vault.h"
#include "support/folder.h"
#include <algorithm>
#include <doctest/doctest.h>

using platform::Vault;

TEST_CASE("only the key of the same player opens a secret, and only unchanged and for its purpose") {
    TemporaryFolder folder;
    const Vault vault(folder / "config/key"), other(folder / "other/key");
    auto sealed = vault.seal("a refresh token", "sign-in");
    REQUIRE(sealed);
    CHECK(sealed->find("refresh") == std::string::npos);
    // Sealing the same text twice gives different bytes, so equal secrets cannot be recognised by
    // their sealed form.
    CHECK(*sealed != vault.seal("a refresh token", "sign-in"));
    CHECK((std::filesystem::status(folder / "config/key").permissions() & std::filesystem::perms::mask) ==
          std::filesystem::perms(0600));

    CHECK(std::string_view(vault.open(*sealed, "sign-in").value()) == "a refresh token");
    CHECK_FALSE(vault.open(*sealed, "journal"));
    CHECK_FALSE(vault.open(sealed->substr(1), "sign-in"));
    CHECK_FALSE(vault.open("", "sign-in"));
    CHECK_FALSE(other.open(*sealed, "sign-in"));
    REQUIRE(other.seal("x", "sign-in"));
    CHECK_FALSE(other.open(*sealed, "sign-in"));
    // Flips the lowest bit of the last byte: the smallest change must already be refused.
    sealed->back() ^= 1;
    CHECK_FALSE(vault.open(*sealed, "sign-in"));
}

TEST_CASE("a key that cannot be read is never replaced") {
    TemporaryFolder folder;
    const auto key = folder / "key";
    const Vault vault(key);
    const auto sealed = vault.seal("a backup's proof", "backup");
    REQUIRE(sealed);

    std::filesystem::rename(key, folder / "kept");
    std::filesystem::create_symlink("kept", key);             // refused for every user, as a mode of 0 is not
    CHECK_FALSE(vault.seal("another", "backup"));
    std::filesystem::remove(key);
    write_text(key, "a part of it");
    CHECK_FALSE(vault.seal("another", "backup"));
    CHECK(text_in(key) == "a part of it");
    std::filesystem::rename(folder / "kept", key);
    CHECK(vault.open(*sealed, "backup"));
    // Only the key itself is left, so the refused attempts left no half-made files beside it.
    CHECK(std::ranges::distance(std::filesystem::directory_iterator(folder.path)) == 1);
}
