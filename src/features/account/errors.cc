/*
 * Builds the errors of community requests: a sentence to show and a code for callers to act on.
 * How much of the service's own code and status survives depends on the area that was asked. A
 * changed account is reported in the form of a service refusal, with status 409.
 */
#include "account/errors.h"
#include "account/areas.h"
#include "base/text.h"
#include "json/read.h"

namespace account {
namespace {

Error account_changed(std::string_view what_to_do) {
    return service_refusal("account_changed", "The connected account changed. " + std::string(what_to_do));
}

}

Error service_refusal(std::string code, std::string sentence, int status) {
    Error refusal(std::move(sentence), std::move(code));
    refusal.status = status;
    return refusal;
}

Error community_error_from_answer(const Area& area, int status, const json::Value& answer) {
    auto *error = answer.find<std::string>("error"), *code = answer.find<std::string>("code");
    std::string message = error ? *error : area.wording.refused;
    // With "*" an area passes every code on; otherwise an unlisted or absent code ends in this
    // branch.
    if (area.codes != std::string_view("*") && !(code && has_word(area.codes, *code))) {
        if (code && is_one_of(*code, {session_expired, "not_found"})) return {message, *code};
        // Only the class of the status is left: 403 gives "refused", 503 an empty code.
        return {message, status >= 400 && status < 500 ? "refused" : ""};      // or nobody knows whether it was done
    }
    return service_refusal(code ? *code : "request_failed", std::move(message), status);
}

Error account_changed_view_error() {
    return account_changed("Reopen this community view and check any original saved result before continuing.");
}
Error account_changed_listing_error() {
    return account_changed("Reconnect the original account and check the original listing result before continuing.");
}
Error account_changed_creator_error() {
    return account_changed("Check the original Creator result before continuing.");
}
Error account_changed_media_error() { return account_changed("Review this media again."); }

}
