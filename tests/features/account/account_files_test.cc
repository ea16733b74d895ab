/*
 * Checks the two files that let a player stay signed in: the remembered account, sealed by a
 * vault, and the offline receipt that goes with it. The tests save through AccountFiles, then
 * damage the file, put a link in its place, fill the disk or shift the time, and look at what
 * loading gives. Forgetting the account has to remove the receipt as well.
 */
#include "account/account_files.h"
#include "base/base64.h"
#include "json/read.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace account;

namespace {

// Both are in milliseconds: thirty days of 86,400,000 make 2,592,000,000.
constexpr std::uint64_t now = 1'800'000'000'000, month = 2'592'000'000;
const Remembered remembered{"id", std::string(64, 'a'), std::string(32, 'b')};

}

TEST_CASE("a remembered account opens only as it was saved") {
    TemporaryFolder folder;
    const platform::Vault vault(folder / "config/key");
    const AccountFiles files(folder.path, vault);
    const auto file = folder / "native-account-v1.json";
    // A file that does not exist is no error: the call succeeds and holds no account.
    CHECK_FALSE(files.load_remembered_account().value());
    REQUIRE(files.save_remembered_account(remembered));
    CHECK(files.load_remembered_account().value()->refresh_token == remembered.refresh_token);

    // Seals with the same vault and purpose as the account files, so a case made with it gets past
    // the unsealing and is judged by what is inside.
    const auto sealed = [&](std::string_view text) {
        return base64(vault.seal(text, "Tolvu native account protection, v1").value());
    };
    const std::string saved = text_in(file), good = sealed(json::compact(remembered));
    struct Case { std::string content; const char* sentence; };
    // Each case spoils one thing, so its sentence tells which check answered. The 8,193 bytes
    // become 10,924 characters of base64, which keeps that file below the 12,001 of the last case,
    // so the sealed text is refused for its own size. The last file is the good one padded with
    // spaces, still proper JSON, so only its length can be at fault.
    for (auto& [content, sentence] :
         {Case{R"({"version": 2, "sealed": ")" + good + "\"}", "Sign in again to Tolvu."},
          Case{R"({"version": 1, "sealed": "?"})", "Sign in again to Tolvu."},
          Case{R"({"version": 1, "sealed": ")" + sealed(R"({"authorization_id": "id"})") + "\"}",
               "Sign in again to Tolvu."},
          Case{R"({"version": 1, "sealed": ")" + good + R"(", "more": 1})",
               "Local data could not be read. Keep a copy before repairing it."},
          Case{R"({"version": 1, "sealed": ")" + base64("something else, of another player") + "\"}",
               "Windows could not open your protected sign-in. Sign in again."},
          Case{R"({"version": 1, "sealed": ")" + base64(std::string(8'193, 'x')) + "\"}",
               "The protected sign-in is not valid."},
          Case{saved + std::string(12'001 - saved.size(), ' '), "The local data file exceeds its size limit."}}) {
        write_text(file, content);
        CHECK(files.load_remembered_account().error().text == sentence);
    }

    std::filesystem::remove(file);
    // The link leads to a file that would open normally, so the refusal is due to the link alone.
    // Saving and forgetting must refuse too, and leave the file it points to as it was.
    write_text(folder / "elsewhere", saved);
    std::filesystem::create_symlink(folder / "elsewhere", file);
    constexpr auto no_link = "The protected sign-in folder is not available.";
    CHECK(files.load_remembered_account().error().text == no_link);
    CHECK(files.save_remembered_account(remembered).error().text == no_link);
    CHECK(files.forget_remembered_account().error().text == no_link);
    CHECK(text_in(folder / "elsewhere") == saved);
}

TEST_CASE("a renewed sign-in is kept on a full disk, in the old one's place") {
    TemporaryFolder folder;
    const AccountFiles files(folder.path, platform::Vault(folder / "config/key"));
    // Makes one save while the disk seems full. The hook is taken away before returning, or it
    // would spoil the saves and loads that follow.
    const auto save_on_full_disk = [&](const Remembered& next) {
        files::interfere([](files::Step step, const files::Path& path) {
            // Only writes to a temporary file fail, so a save can still succeed by writing over
            // the file that is already there.
            const bool is_full = step == files::Step::write && path.extension() == ".tmp";
            return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
        });
        const auto saved = files.save_remembered_account(next);
        files::interfere({});
        return saved.has_value();
    };
    // There is no earlier file to write over yet, so this save has to fail.
    CHECK_FALSE(save_on_full_disk(remembered));
    REQUIRE(files.save_remembered_account(remembered));
    // The old file now offers its place, and the load below must give the new token of c's, not
    // the old one of a's.
    CHECK(save_on_full_disk({remembered.authorization_id, std::string(64, 'c'), remembered.account_key}));
    CHECK(files.load_remembered_account().value()->refresh_token == std::string(64, 'c'));
}

TEST_CASE("an offline receipt counts for its own sign-in, for thirty days at most") {
    const OfflineReceipt good{"id", remembered.account_key, "Robin", now, now + month};
    struct Case { std::uint64_t verified, expires; std::string name; std::uint64_t at; bool valid; };
    // The end is exclusive: one millisecond before now + month is valid and the month itself is
    // not. A span longer by one millisecond is refused, as is a receipt verified after the moment
    // asked about. The ids are left empty because this check does not look at them. U+0085 is a
    // control character, which a name may not contain.
    for (auto& [verified, expires, name, at, valid] :
         {Case{now, now + month, "Robin", now, true}, Case{now, now + month, "Robin", now + month - 1, true},
          Case{now, now + month, "Robin", now + month, false}, Case{now, now + month + 1, "Robin", now, false},
          Case{now + 1, now + month, "Robin", now, false}, Case{0, 10, "Robin", 5, false},
          Case{now, now + month, "", now, false}, Case{now, now + month, "a\u0085b", now, false}})
        CHECK(offline_receipt_valid_at({"", "", name, verified, expires}, at) == valid);

    TemporaryFolder folder;
    const AccountFiles files(folder.path, platform::Vault(folder / "config/key"));
    REQUIRE(files.save_offline_receipt(good));
    CHECK(files.load_offline_receipt(remembered, now)->display_name == "Robin");
    // The account key is the same, so the other authorization id alone makes the receipt count for
    // nothing.
    CHECK_FALSE(files.load_offline_receipt({"other", remembered.refresh_token, remembered.account_key}, now));
    CHECK(files.forget_remembered_account());
    CHECK_FALSE(files.load_offline_receipt(remembered, now));
    // Forgetting again succeeds although nothing is left to remove.
    CHECK(files.forget_remembered_account());
}
