/*
 * Turns a sentence for the player into a refusal with one of three fixed codes, so that a caller
 * can tell the holds apart without reading their wording.
 */
#include "workshop/held.h"
#include "account/errors.h"
#include "json/read.h"

namespace workshop {

std::unexpected<Error> compatibility_held(std::string sentence) {
    return std::unexpected(account::service_refusal(compatibility_code, std::move(sentence)));
}

std::unexpected<Error> requirements_held(std::string sentence) {
    return std::unexpected(account::service_refusal(requirements_code, std::move(sentence)));
}

std::unexpected<Error> removal_held(std::string sentence) {
    return std::unexpected(account::service_refusal(removal_code, std::move(sentence)));
}

std::unexpected<Error> overlap_held(std::string sentence, const Overlap& overlap) {
    json::Array items;
    for (auto& [name, shared] : overlap.items)
        items.emplace_back(json::Object{{"fileName", name}, {"sharedTextures", shared}});
    // An overlap has the same code as the plain compatibility hold. These details set it apart,
    // and they bring the token with which the player may accept it.
    const json::Object details{{"overlap", json::Object{{"items", std::move(items)}, {"token", overlap.token}}}};
    auto held = compatibility_held(std::move(sentence));
    held.error().details = json::compact(details);
    return held;
}

}
