/*
 * Sends marketplace changes in such a way that an interrupted one can be traced. A new change is
 * written to the account's journal as pending before it goes to the service; the answer then turns
 * it into a confirmed record, a final refusal removes it, and another failure leaves it in doubt.
 * A request key that is already in the journal is looked up at the service first and sent again
 * only when it is unknown there. Request history works on the same records, to list, check, retry
 * or remove them. Records are kept with the latest first, and the trimming of old ones depends on
 * that order.
 */
#include "marketplace/publishing/changes.h"
#include "base/clock.h"
#include "base/text.h"
#include "json/read.h"
#include <algorithm>

namespace publishing {
namespace {

using service::PageCall, account::marketplace;

// The first limit is the length of the data as compact JSON. The second counts settled records
// only, so pending ones do not use it up.
constexpr std::size_t largest_change = 40'000, most_confirmed = 12;
// Signed like the result of `count_if`, with which it is compared.
constexpr std::ptrdiff_t most_pending = 20;
constexpr const char* settle_first =
    "Check or remove a saved request in Request history before sending another change.";

// What a receipt keeps of the service's answer.
constexpr std::string_view known_states =
    "archived build-access-removed build-changes-requested build-collaborator build-structure-reviewed build-submitted "
    "build-withdrawn draft listing-access-removed listing-editor listing-report-dismissed listing-report-hidden "
    "listing-report-restored listing-report-sent metadata-approved preview-granted preview-published "
    "preview-report-followup-sent preview-report-replied preview-report-sent preview-report-updated preview-revoked "
    "preview-unpublished rejected release-approved release-changes-requested release-revoked seller-changes-requested "
    "seller-rights-reviewed seller-submitted seller-withdrawn storefront-published storefront-screenshots-saved "
    "storefront-trailer-saved storefront-unpublished submitted upload-pending wishlist-added "
    "wishlist-alert-preference-saved wishlist-alert-read wishlist-moved wishlist-removed wishlist-restored withdrawn "
    "workshop-collection-published workshop-collection-retired workshop-feedback-removed workshop-feedback-saved "
    "workshop-published workshop-review-dismissed workshop-review-hidden workshop-review-reported "
    "workshop-review-restored workshop-review-vote-saved workshop-rollback-approved workshop-rollback-disabled "
    "workshop-rollback-requested workshop-unpublished";

std::unexpected<Error> receipt_mismatch() {
    return refuse("receipt_mismatch", "This result does not match the saved Marketplace request.");
}

// By which the change is known, here and at the service.
Result<std::string> request_key_of(const Change& change) {
    // The key and the hash are checked before the journal is opened, since records are found by
    // the one and matched with answers by the other.
    const auto* key = change.data.find<std::string>("requestKey");
    if (!change.hash || !is_sha256_text(*change.hash) || !key || !Uuid::parse_any(*key))
        return refuse("invalid_request", "Tolvu could not identify this Marketplace request.");
    if (json::compact(change.data).size() > largest_change)
        return refuse("invalid_request", "This Marketplace request is too large to save.");
    return *key;
}

auto find_request(std::vector<Record>& requests, const std::string& key) {
    return std::ranges::find(requests, key, &Record::request_key);
}

// What the service knows of the change; nothing when it never arrived.
Result<std::optional<json::Value>> look_up(PageCall& call, const std::string& key) {
    auto answer = call.ask(marketplace, "request", json::Object{{"key", key}});
    if (answer) return std::move(*answer);
    // Both the status and the code are needed to conclude that the change did not arrive. A 404
    // with another code, or a failed connection, is passed on as an error, because taking it for
    // "unknown" could cause a second sending.
    if (answer.error().status == 404 && answer.error().code == "request_unknown") return std::nullopt;
    return std::unexpected(std::move(answer.error()));
}

// Whether the service has refused the change for good, so that it can never come true.
bool is_final(const Error& error) {
    // A status outside this list, such as 500, leaves open whether the change was done. The two
    // codes are exceptions within it: a 409 with `request_changed` is not final, whereas a 409
    // with another code is.
    constexpr int refusals[] = {400, 403, 404, 409, 413, 422, 429};
    return std::ranges::find(refusals, error.status) != std::end(refusals) &&
           !is_one_of(error.code, {"account_changed", "request_changed"});
}

// The latest settled changes are remembered.
void forget_old(std::vector<Record>& requests) {
    std::size_t confirmed = 0;
    // Pending records stop at the first condition and are neither counted nor erased. The count
    // runs from the front, where the latest are, so the thirteenth settled record and those after
    // it go.
    std::erase_if(requests, [&](const Record& one) { return !one.pending() && ++confirmed > most_confirmed; });
}

bool is_receipt(const Record& record, const json::Value& answer) {
    return answer.has("action", record.action) && answer.has("requestHash", record.hash);
}

// Notes that the service has done the change, and what it said.
Result<> confirm(OpenJournal& journal, std::vector<Record>::iterator record, const json::Value& answer) {
    Receipt receipt{.state = {}, .draft_number = answer.whole("draftNumber")};
    // A state that is not in the list is dropped and the receipt stays without one; the change is
    // confirmed all the same.
    if (const auto* state = answer.find<std::string>("state"); state && account::has_word(known_states, *state))
        receipt.state = *state;
    // Replacing the state discards the pending data and the draft kept with it. It has to happen
    // before the rotation, after which `record` points at whatever has moved into its place.
    record->state = Confirmed{std::move(receipt)};
    auto& requests = journal.content.requests;
    // Moves the record to the front and keeps the order of the others: confirming C in A, B, C, D
    // gives C, A, B, D. Without it, a change confirmed late could be trimmed at once as an old
    // one.
    std::rotate(requests.begin(), record, record + 1);
    forget_old(requests);
    return journal.save();
}

// The answer to a change that is done. When that cannot be written down, it can still be looked up later.
Result<json::Value> settled(OpenJournal& journal, const std::string& key, json::Value answer) {
    // The key must be in the journal, for the result is used without a test. Both callers have
    // either just inserted the record or found it.
    const auto record = find_request(journal.content.requests, key);
    if (!is_receipt(*record, answer)) return receipt_mismatch();
    (void)confirm(journal, record, answer);
    return answer;
}

// What was refused is no change any more. The text of a listing goes back to the drafts.
void take_back(OpenJournal& journal, const std::string& key) {
    const auto record = find_request(journal.content.requests, key);
    // The record must still be pending, or `std::get` throws. The draft is moved out before the
    // record that holds it is erased.
    if (auto& draft = std::get<Pending>(record->state).local_draft) journal.content.drafts.push_back(std::move(*draft));
    journal.content.requests.erase(record);
    (void)journal.save();                                     // otherwise the player removes it
}

enum class Sending : bool { first, again };

Result<json::Value> send(OpenJournal& journal, PageCall& call, const Change& change, const std::string& key,
                         Sending sending) {
    auto answer = call.ask(marketplace, change.action, change.data);
    if (answer) return settled(journal, key, std::move(*answer));
    // Only a first sending is taken back on a final refusal. One that is sent again stays pending
    // when it fails, and the player can still remove it in the history.
    if (sending == Sending::first && is_final(answer.error())) take_back(journal, key);
    return answer;
}

json::Value without_key(json::Value data) {
    if (auto* members = std::get_if<json::Object>(&data)) members->erase("requestKey");
    return data;
}

// Refused while an earlier change is in doubt that would do the same, for both could come true.
Result<> ensure_settled(const Journal& journal, const Change& change) {
    // A listing save is compared by the listing it is aimed at, not by its content: two saves with
    // different texts would overwrite each other, so the second has to wait for the first.
    const auto target = change.action == "listing-save" ? target_of(change.data) : std::nullopt;
    if (target && has_pending_save(journal, *target)) return draft_save_pending();
    // The request key is left out of the comparison, because a page that starts over draws a new
    // one. The same action with the same remaining data is then recognised as a repeat.
    const auto data = without_key(change.data);
    const bool is_in_doubt = std::ranges::any_of(journal.requests, [&](const Record& one) {
        return one.pending() && one.action == change.action && without_key(one.pending()->data) == data;
    });
    return is_in_doubt ? Result<>(refuse("request_pending", settle_first)) : Result<>();
}

Result<json::Value> send_new(Leases& leases, OpenJournal& journal, PageCall& call, const Change& change,
                             const std::string& key) {
    auto& requests = journal.content.requests;
    // With 19 in doubt one more is let through, and with 20 it is refused. Settled records do not
    // count.
    const auto pending = std::ranges::count_if(requests, [](auto& one) { return one.pending() != nullptr; });
    if (pending >= most_pending) return refuse("recovery_full", settle_first);
    std::optional<LocalDraft> draft;
    if (change.draft)
        draft = TRY(take_draft(leases, call, journal.content, *change.draft, change.action, change.data));
    TRY(ensure_settled(journal.content, change));
    requests.insert(requests.begin(), {.request_key = key,
                                       .action = change.action,
                                       .hash = *change.hash,
                                       .created_at = now_unix_ms(),
                                       .state = Pending{change.data, std::move(draft)}});
    // The journal must be saved before the sending. If the launcher ended in between, a change
    // that reached the service would otherwise have no local record by which to look it up. When
    // saving fails, nothing is sent.
    TRY(journal.save());
    return send(journal, call, change, key, Sending::first);
}

Result<json::Value> send_known(OpenJournal& journal, PageCall& call, const Change& change, const Record& known) {
    // A copy, because `known` refers into the vector, whose records are moved about when the
    // change is confirmed.
    const std::string key = known.request_key;
    const auto* pending = known.pending();
    // One key stands for one change. Reusing it with another action, hash or data is refused
    // before the service is asked, so that an answer is not credited to the wrong change.
    if (known.action != change.action || known.hash != change.hash || (pending && pending->data != change.data))
        return receipt_mismatch();
    auto answer = TRY(look_up(call, key));
    if (answer) return settled(journal, key, std::move(*answer));
    // A settled record has no data left to send. If the service does not know it, the two sides
    // disagree, and this is reported instead of guessing.
    if (!pending) return receipt_mismatch();
    return send(journal, call, change, key, Sending::again);
}

json::Value history_item(const Record& record) {
    json::Object item{{"requestKey", record.request_key}, {"action", record.action}, {"createdAt", record.created_at}};
    if (const auto* confirmed = std::get_if<Confirmed>(&record.state)) item["receipt"] = json::free(confirmed->receipt);
    return item;
}

// Answers the outcome.
Result<std::string> recover(OpenJournal& journal, PageCall& call, std::optional<Recovery> operation,
                            const std::optional<std::string>& key) {
    auto& requests = journal.content.requests;
    // A missing key ends up like an unknown one, so both are answered with `recovery_missing`,
    // before the operation is looked at.
    const auto record = key ? find_request(requests, *key) : requests.end();
    if (record == requests.end()) return refuse("recovery_missing", "This request is no longer in your local history.");
    if (operation == Recovery::remove) {
        // Works on pending records as well, without asking the service. That frees a place among
        // the pending ones, but a change that did arrive there is not undone.
        requests.erase(record);
        TRY(journal.save());
        return "removed";
    }
    if (!operation)
        return refuse("invalid_request", "Choose a Marketplace recovery action.");
    // Settled already, so neither check nor retry needs the service.
    if (!record->pending()) return "confirmed";
    auto answer = TRY(look_up(call, *key));
    if (!answer && operation == Recovery::check) return "unknown";
    // Reached only by a retry of a change that the service does not know. It sends the data kept
    // in the record, so the repeated request has the original key.
    if (!answer) answer = TRY(call.ask(marketplace, record->action, record->pending()->data));
    if (!is_receipt(*record, *answer)) return receipt_mismatch();
    // Here a failure to save is returned, unlike in `settled`, because noting the outcome is the
    // very thing that was asked for.
    TRY(confirm(journal, record, *answer));
    return "confirmed";
}

}

Result<json::Value> send_change(Changes& changes, PageCall& call, const Change& change) {
    auto files = TRY(begin_change(changes.journals));
    const std::string key = TRY(request_key_of(change));
    const auto* account_key = change.data.find<std::string>("accountKey");
    if (!account_key) return std::unexpected(account::account_changed_listing_error());
    OpenJournal journal = TRY(open_journal(std::move(files), call, *account_key));
    const auto known = find_request(journal.content.requests, key);
    // The key decides the path: one found in the journal is looked up before anything is sent, and
    // a new one is noted first.
    if (known != journal.content.requests.end()) return send_known(journal, call, change, *known);
    return send_new(changes.leases, journal, call, change, key);
}

void confirm_looked_up(Changes& changes, PageCall& call, const std::string& key, const json::Value& answer) {
    // There is no result to return: when the journal cannot be had, the record simply stays as it
    // is and can be settled from the history later.
    auto files = begin_change(changes.journals);
    if (!files) return;
    auto journal = open_journal(std::move(*files), call, std::nullopt);
    if (!journal) return;
    const auto record = find_request(journal->content.requests, key);
    const bool is_noted = record != journal->content.requests.end();
    // The page's answer is written down only when its action and hash fit the record found under
    // that key.
    if (is_noted && is_receipt(*record, answer)) (void)confirm(*journal, record, answer);
}

Result<json::Value> recover_change(Changes& changes, PageCall& call, std::optional<Recovery> operation,
                                   const std::optional<std::string>& request_key, const std::string& account_key) {
    auto files = TRY(begin_change(changes.journals));
    OpenJournal journal = TRY(open_journal(std::move(files), call, account_key));
    // Listing skips `recover`, so it needs no request key. The items are gathered afterwards and
    // so show what the operation has just removed or confirmed.
    const std::string outcome =
        operation == Recovery::list ? "listed" : TRY(recover(journal, call, operation, request_key));
    json::Array items;
    for (auto& record : journal.content.requests) items.push_back(history_item(record));
    return json::Object{{"accountKey", account_key}, {"items", std::move(items)}, {"outcome", outcome}};
}

}
