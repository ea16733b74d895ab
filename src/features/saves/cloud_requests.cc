/*
 * Sends requests for one account and refuses an answer that names another. Before a save counts,
 * its answer is held against what the caller already knows: the slot, with a digest after an
 * upload or a revision after a download.
 */
#include "saves/cloud_requests.h"
#include "base/base64.h"
#include "base/digest.h"
#include "json/read.h"
#include "saves/freedoom.h"

namespace saves {

Result<> check_cloud_account(const Core& core, const CloudAccount& account) {
    const auto caller = account::live_caller(core);
    // The caller is compared first, so signed_in() is dereferenced only while the caller is still
    // the one that asked.
    if (caller != account.caller || core.sessions->signed_in()->account_key != account.key)
        return std::unexpected(account::account_changed_view_error());
    return {};
}

Result<json::Value> send_cloud_save_request(net::Client& client, Store& store, CloudAccount& account,
                                            std::string action, json::Object fields,
                                            std::optional<net::Seconds> patience) {
    // A status request goes without these two fields, yet its answer must name the account all the
    // same.
    if (action != "status") {
        fields["accountKey"] = account.key;
        fields["gameId"] = std::string(freedoom_phase_1.game);
    }
    const auto& area = account::cloud_saves;
    auto answer = TRY(account::for_same_caller(store, account.caller, area.account_changed, [&] {
        return service::send_community_request(
            client, area, {action, fields, account.caller.token, patience});
    }));
    if (!answer.has("accountKey", account.key)) return std::unexpected(area.account_changed());
    return answer;
}

std::optional<Remote> uploaded_save(const json::Value& answer, Slot slot, std::string_view sha256) {
    auto save = json::read_free<Remote>(answer);
    return save && save->slot == slot && save->digest == sha256 ? std::optional(std::move(*save)) : std::nullopt;
}

Result<std::string> verify_downloaded_save(const json::Value& answer, Slot slot, const json::Value& revision) {
    auto* contents = answer.find<std::string>("contents");
    if (!contents) return fail("The cloud save was incomplete.");
    auto save = from_base64(*contents);
    if (!save) return fail("The cloud save could not be decoded.");
    // Size and digest are worked out from the decoded bytes, so a save that was cut or altered no
    // longer fits what the answer says of it.
    const bool is_wanted = answer.whole("slot") == slot && answer.has("revision", revision);
    const bool is_whole = answer.whole("bytes") == save->size() && answer.has("digest", sha256_hex(*save));
    if (!is_wanted || !is_whole || save->size() > largest_save || !is_crispy_doom_save(*save))
        return fail("The cloud save could not be verified.");
    return std::move(*save);
}

}
