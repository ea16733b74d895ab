#include "platform/vault.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using platform::Vault;

TEST_CASE("only the key of the same player opens a secret, and only unchanged and for its purpose") {
    TemporaryFolder folder;
    const Vault vault(folder / "config/key"), other(folder / "other/key");
    auto sealed = vault.seal("a refresh token", "sign-in");
    REQUIRE(sealed);
    CHECK(sealed->find("refresh") == std::string::npos);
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
    sealed->back() ^= 1;
    CHECK_FALSE(vault.open(*sealed, "sign-in"));
}
