#include "account/account_files.h"
#include "base/base64.h"
#include "base/digest.h"
#include "base/text.h"
#include "store/state_files.h"

namespace account {

constinit const json::Record Remembered::table = {"Remembered", json::strict, {
    json::required("authorization_id", &Remembered::authorization_id),
    json::required("refresh_token", &Remembered::refresh_token),
    json::required("account_key", &Remembered::account_key)}};

constinit const json::Record OfflineReceipt::table = {"OfflineReceipt", json::strict, {
    json::required("authorization_id", &OfflineReceipt::authorization_id),
    json::required("account_key", &OfflineReceipt::account_key),
    json::required("display_name", &OfflineReceipt::display_name),
    json::required("verified_at", &OfflineReceipt::verified_at),
    json::required("expires_at", &OfflineReceipt::expires_at)}};

namespace {

using files::Path;

struct Envelope {
    std::uint8_t version = 1;
    std::string sealed;                                       // Base64
    static const json::Record table;
};

constinit const json::Record Envelope::table = {"Envelope", json::strict, {
    json::required("version", &Envelope::version), json::required("sealed", &Envelope::sealed)}};

constexpr std::string_view purpose = "Tolvu native account protection, v1";
constexpr std::size_t largest_secret = 8'192;
constexpr std::uint64_t longest_offline = 2'592'000'000;      // 30 days

constexpr const char* not_valid = "The protected sign-in is not valid.";
constexpr const char* cannot_open = "Windows could not open your protected sign-in. Sign in again.";
constexpr const char* sign_in_again = "Sign in again to Tolvu.";

Result<> check_protected_paths(const Path& file) {
    if (store::is_redirected(file) || files::is_link(file.parent_path()))
        return fail("The protected sign-in folder is not available.");
    return {};
}

// The old sign-in is spent once there is a new one. A full disk takes no new file, but this one has its room there.
bool write_over(const Path& file, const Envelope& envelope) {
    if (files::kind_of(file) != files::Kind::file) return false;
    auto old = files::write_over(file);
    return old && !old->write(bytes_of(json::compact(envelope))) && !old->end_here() && !old->flush();
}

template <class T> Result<> save(const platform::Vault& vault, const Path& file, const T& record) {
    TRY(check_protected_paths(file));
    const platform::Secret text(json::compact(record));
    if (std::string_view(text).size() > largest_secret) return fail(not_valid);
    const auto sealed = vault.seal(text, purpose);
    if (!sealed) return fail(cannot_open);
    if (sealed->size() > largest_secret) return fail(not_valid);
    const Envelope envelope{1, base64(*sealed)};
    auto saved = store::write_state_file(file, envelope, store::native_account_file.limit);
    return saved || write_over(file, envelope) ? Result<>() : saved;
}

template <class T> Result<std::optional<T>> load(const platform::Vault& vault, const Path& file) {
    TRY(check_protected_paths(file));
    if (auto kind = files::kind_of(file); kind == files::Kind::missing || kind == files::Kind::unreadable)
        return std::nullopt;
    const auto envelope = TRY(store::read_state_file<Envelope>(file, store::native_account_file.limit));
    const auto sealed = from_base64(envelope.sealed);
    if (envelope.version != 1 || !sealed) return fail(sign_in_again);
    if (sealed->size() > largest_secret) return fail(not_valid);
    const auto text = vault.open(*sealed, purpose);
    if (!text) return fail(cannot_open);
    auto record = json::read<T>(*text);
    if (!record) return fail(sign_in_again);
    return std::move(*record);
}

Result<> remove_protected_file(const Path& file) {
    TRY(check_protected_paths(file));
    if (files::remove(file)) return fail("Could not remove the remembered sign-in. Try signing out again.");
    return {};
}

}

bool offline_receipt_valid_at(const OfflineReceipt& receipt, std::uint64_t now) {
    return receipt.verified_at >= 1 && receipt.verified_at <= now && now < receipt.expires_at &&
           receipt.expires_at - receipt.verified_at <= longest_offline && text_within(receipt.display_name, 1, 80);
}

AccountFiles::AccountFiles(const Path& data_folder, platform::Vault vault)
    : account_file(data_folder / store::native_account_file.name),
      receipt_file(data_folder / store::native_offline_file.name), vault(std::move(vault)) {}

Result<> AccountFiles::save_remembered_account(const Remembered& account) const {
    return save(vault, account_file, account);
}
Result<std::optional<Remembered>> AccountFiles::load_remembered_account() const {
    return load<Remembered>(vault, account_file);
}
Result<> AccountFiles::save_offline_receipt(const OfflineReceipt& receipt) const {
    return save(vault, receipt_file, receipt);
}

std::optional<OfflineReceipt> AccountFiles::load_offline_receipt(const Remembered& account, std::uint64_t now) const {
    auto receipt = load<OfflineReceipt>(vault, receipt_file).value_or(std::nullopt);
    bool is_usable = receipt && receipt->authorization_id == account.authorization_id &&
                     receipt->account_key == account.account_key && offline_receipt_valid_at(*receipt, now);
    return is_usable ? receipt : std::nullopt;
}

Result<> AccountFiles::forget_remembered_account() const {
    TRY(remove_protected_file(account_file));
    (void)remove_protected_file(receipt_file);
    return {};
}

}
