/*
 * Keeps each account's journal in a sealed file and gives the refusals that pages act on. Loading
 * goes from base64 through the vault to JSON, and saving goes the other way. A change first takes
 * the lock with `begin_change`; `open_journal` then asks who is signed in, loads that account's
 * journal and returns it together with the lock.
 */
#include "marketplace/publishing/journal.h"
#include "base/base64.h"
#include "base/text.h"
#include "store/state_files.h"

namespace publishing {
namespace {

// Goes into sealing and opening along with the account key, so existing files would no longer open
// if it changed.
constexpr std::string_view label = "Tolvu marketplace journal, v1:";          // what is sealed is for one account only

// The key becomes part of the path as it stands, so it must have passed `check_account_answer`
// first.
files::Path file_in(const files::Path& folder, const std::string& account_key) {
    return folder / (account_key + ".json");
}

// For this player alone, as far as the disk can tell players apart.
Result<> make_private_folder(const files::Path& folder) {
    if (files::is_link(folder) || files::make_folders(folder)) return journal_unavailable();
    files::Failure unchanged;
    // A disk without such permissions is no reason to refuse. The error goes into `unchanged`,
    // which nobody reads; without that argument the call would throw.
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, unchanged);
    return {};
}

Journal journal_of(StoredJournal stored) {
    if (auto* journal = std::get_if<Journal>(&stored)) return std::move(*journal);
    return {.requests = std::move(std::get<std::vector<Record>>(stored)), .drafts = {}};
}

}

std::unexpected<Error> refuse(std::string code, std::string sentence) {
    return std::unexpected(account::service_refusal(std::move(code), std::move(sentence)));
}
std::unexpected<Error> journal_unavailable() {
    return refuse("local_recovery_unavailable",
                  "Tolvu could not open or save your protected Marketplace request history.");
}
std::unexpected<Error> draft_access_changed() {
    return refuse("draft_access_changed", "Check your listing access again before saving on this PC.");
}
std::unexpected<Error> draft_save_pending() {
    return refuse("draft_save_pending",
                  "Check the original save in Request history before editing this listing again.");
}

Result<Journal> Journals::load(const std::string& account_key) const {
    const auto file = file_in(folder, account_key);
    const auto kind = files::kind_of(file);
    // Only a missing file counts as an empty journal. Anything unreadable is an error, or the next
    // save would replace requests that are still in doubt.
    if (kind == files::Kind::missing) return Journal();
    if (kind != files::Kind::file) return journal_unavailable();
    const auto text = store::read_state_file<std::string>(file, store::marketplace_requests.limit);
    const auto sealed = text ? from_base64(*text) : std::nullopt;
    const auto opened = sealed ? vault.open(*sealed, std::string(label) + account_key) : std::nullopt;
    if (!opened) return journal_unavailable();
    auto stored = json::read<StoredJournal>(*opened);
    if (!stored) return journal_unavailable();
    return journal_of(std::move(*stored));
}

Result<> Journals::save(const std::string& account_key, const Journal& journal) const {
    const platform::Secret text(json::compact(journal));
    const auto sealed = vault.seal(text, std::string(label) + account_key);
    if (!sealed) return journal_unavailable();
    TRY(make_private_folder(folder));
    // The limit applies to the base64 text, as it does in `load`: 300,000 sealed bytes count as
    // 400,000.
    const auto written = store::write_unlinked_file(file_in(folder, account_key), base64(*sealed),
                                                    store::marketplace_requests.limit, "journal");
    return written ? Result<>() : journal_unavailable();
}

Result<JournalsLock::Locked> begin_change(JournalsLock& journals) {
    // Waiting could last as long as the service takes to answer, since `open_journal` asks it with
    // the lock held.
    if (auto held = journals.try_lock()) return std::move(*held);
    return refuse("recovery_busy", "Another Marketplace request is in progress. Try again when it finishes.");
}

Result<std::string> check_account_answer(const json::Value& answer, const std::optional<std::string>& expected) {
    const auto* key = answer.find<std::string>("accountKey");
    // Without an expected key, any connected account that needs no further grant will do.
    const bool may_change = key && is_account_key(*key) && answer.has("connected", true) &&
                            answer.has("needsCommunityGrant", false) && (!expected || *key == *expected);
    if (!may_change) return std::unexpected(account::account_changed_listing_error());
    return *key;
}

// Owns the lock from the start, so a failure on the way releases it.
Result<OpenJournal> open_journal(JournalsLock::Locked files, service::PageCall& call,
                                 const std::optional<std::string>& expected) {
    const auto answer = TRY(call.ask(account::marketplace, "account", json::Object()));
    std::string key = TRY(check_account_answer(answer, expected));
    Journal content = TRY(files->load(key));
    return OpenJournal(std::move(files), std::move(key), std::move(content));
}

}
