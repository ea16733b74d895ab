#pragma once
#include "json/table.h"
#include "platform/vault.h"

// What survives a restart of a sign-in that is to be remembered. Both records are sealed for the player.
namespace account {

struct Remembered {
    std::string authorization_id;
    std::string refresh_token;
    std::string account_key;
    static const json::Record table;
};

// Proves that an account was verified online, and lets it play offline for a while.
struct OfflineReceipt {
    std::string authorization_id;
    std::string account_key;
    std::string display_name;
    std::uint64_t verified_at = 0, expires_at = 0;            // milliseconds since 1970
    static const json::Record table;
};

bool offline_receipt_valid_at(const OfflineReceipt& receipt, std::uint64_t now);

class AccountFiles {
public:
    AccountFiles(const files::Path& data_folder, platform::Vault vault);

    Result<> save_remembered_account(const Remembered& account) const;
    Result<std::optional<Remembered>> load_remembered_account() const;
    Result<> save_offline_receipt(const OfflineReceipt& receipt) const;
    // Only a receipt of the same sign-in that is valid now.
    std::optional<OfflineReceipt> load_offline_receipt(const Remembered& account, std::uint64_t now) const;
    Result<> forget_remembered_account() const;

private:
    const files::Path account_file, receipt_file;
    const platform::Vault vault;
};

}
