#include "workshop/held.h"
#include "base/text.h"
#include "json/read.h"

namespace workshop {
constinit const json::Record Overlap::Item::table = {"OverlapItem", json::lenient, {
    json::required("fileName", &Item::file_name),
    json::required("sharedTextures", &Item::shared_textures)}};
constinit const json::Record Overlap::table = {"Overlap", json::lenient, {
    json::required("items", &Overlap::items),
    json::required("token", &Overlap::token)}};
constinit const json::Record Held::table = {"Held", json::lenient, {
    json::required("code", &Held::code),
    json::required("message", &Held::message)}};

namespace {

struct Document {                                             // in the order of its keys
    std::string code, message;
    std::optional<Overlap> overlap = {};
    std::uint64_t status = 409;
    static const json::Record table;
};
constinit const json::Record Document::table = {"HeldDocument", json::lenient, {
    json::required("code", &Document::code),
    json::required("message", &Document::message),
    json::required("overlap", &Document::overlap).unless_empty(),
    json::required("status", &Document::status)}};

}

std::unexpected<Error> compatibility_held(std::string sentence) {
    return fail(json::compact(Document{compatibility_code, std::move(sentence)}));
}

std::unexpected<Error> requirements_held(std::string sentence) {
    return fail(json::compact(Document{requirements_code, std::move(sentence)}));
}

std::unexpected<Error> removal_held(std::string sentence) {
    return fail(json::compact(Document{removal_code, std::move(sentence)}));
}

std::unexpected<Error> overlap_held(std::string sentence, Overlap overlap) {
    return fail(json::compact(Document{compatibility_code, std::move(sentence), std::move(overlap)}));
}

std::optional<Held> read_held(const Error& error) {
    auto held = json::read<Held>(error.text);
    if (!held || !is_one_of(held->code, {compatibility_code, requirements_code, removal_code})) return std::nullopt;
    return std::move(*held);
}

std::string held_message(const Error& error) {
    const auto held = read_held(error);
    return held ? held->message : error.text;
}

}
