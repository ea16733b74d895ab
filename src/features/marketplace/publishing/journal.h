#pragma once
#include "marketplace/publishing/records.h"
#include "platform/vault.h"
#include "service/page_call.h"

// Every change of the marketplace is noted on this computer before it is sent, so that it can be looked up when its
// answer was lost, instead of being made twice. The drafts of listings lie there too, all of it sealed.
namespace publishing {

// The files, one for each account.
class Journals {
public:
    Journals(const files::Path& data_folder, platform::Vault vault)
        : folder(data_folder / "marketplace-requests-v1"), vault(std::move(vault)) {}
    Result<Journal> load(const std::string& account_key) const;                // an empty one before the first change
    Result<> save(const std::string& account_key, const Journal& journal) const;

private:
    const files::Path folder;
    const platform::Vault vault;
};

// Held from the beginning of a change to its end. It is only tried: a second change meanwhile is refused.
using JournalsLock = Guarded<Journals>;
Result<JournalsLock::Locked> begin_change(JournalsLock& journals);

// The journal of the account that is signed in, for one change.
struct OpenJournal {
    JournalsLock::Locked files;
    std::string account_key;
    Journal content;
    Result<> save() const { return files->save(account_key, content); }
};
// Asks the service for the account first, which must be the expected one.
Result<OpenJournal> open_journal(JournalsLock::Locked files, service::PageCall& call,
                                 const std::optional<std::string>& expected);

// Whose answer it is. Refused for another account than expected, or one that may not use the marketplace.
Result<std::string> check_account_answer(const json::Value& answer, const std::optional<std::string>& expected);

// What pages are told: a sentence with a code that they act on.
std::unexpected<Error> refuse(std::string code, std::string sentence);
std::unexpected<Error> journal_unavailable();
std::unexpected<Error> draft_access_changed();
std::unexpected<Error> draft_save_pending();

}
