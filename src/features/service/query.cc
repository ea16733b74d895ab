/*
 * Builds the query string of a GET address from a request's data. The area's question that fits
 * the action and data decides which fields may go; a strict area first refuses unknown or
 * misshapen ones, while elsewhere what does not fit is silently dropped. The remaining values are
 * measured, form-encoded and joined with the question's fixed part. The address changes only at
 * the very end, so a refusal leaves it as it was.
 */
#include "service/query.h"
#include "base/address.h"
#include "base/text.h"
#include "json/read.h"
#include <algorithm>

namespace service {

using account::Area, account::Question, account::has_word;

namespace {

// The first entry that fits wins, so one with a `when` must stand before a general one, and empty
// `actions` fit every action. Some entry has to fit, since the result is dereferenced at once.
const Question& question_for(const Area& area, std::string_view action, const json::Value& data) {
    return *std::ranges::find_if(area.questions, [&](const Question& question) {
        auto& when = question.special.when;
        auto* value = when.field ? data.find<std::string>(when.field) : nullptr;
        const bool fits = !when.field || (value && *value == when.value);
        return fits && (!*question.actions || has_word(question.actions, action));
    });
}

// The marketplace takes no field that it does not know, and none of another form.
Result<> check_fields(std::string_view fields, const json::Object& data) {
    for (auto& [name, value] : data)
        if (!has_word(fields, name)) return fail("Choose a supported marketplace query field.");
    for (auto& [name, value] : data) {
        // Without a whole number this is 0, which the range refuses just like a real 0.
        const auto number = value.whole().value_or(0);
        const bool is_current = number >= 1 && number <= 1'000'000'000;
        if (name == "before") {
            if (!is_current) return fail("Choose a current listing-history cursor.");
        } else if (has_word("revision listingRevision ownershipRevision", name)) {
            if (!is_current) return fail("Choose a current listing revision.");
        } else if (!std::holds_alternative<std::string>(value)) return fail("Choose a valid marketplace query value.");
    }
    return {};
}

// The value as it is sent. What has another form than the field's is left out.
std::optional<std::string> text_of(const Area& area, std::string_view name, const json::Value& value) {
    if (auto* text = std::get_if<std::string>(&value)) return *text;
    // `page` and `year` must be whole: 2 is sent, 2.5 is left out, while another field in
    // `area.numbers` may be 2.5.
    const bool is_whole = value.whole().has_value(), is_count = name == "page" || name == "year";
    const bool is_number = std::holds_alternative<std::int64_t>(value) || std::holds_alternative<double>(value);
    if (!has_word(area.numbers, name) || !(is_whole || (is_number && !is_count))) return std::nullopt;
    return json::compact(value);
}

// In bytes, before encoding makes the value longer.
std::size_t longest_value(const Question& question, std::string_view name, std::string_view value) {
    if (name == "q" || name == "version") return 320;
    if (name == "credit") return 2'048;
    if (name == "ids") return 443;
    if (name != "after") return 160;
    auto& cursor = question.special.long_cursor;
    return cursor.beginning && value.starts_with(cursor.beginning) ? cursor.size : 256;
}

}

Result<> append_allowed_query(std::string& address, const Area& area, std::string_view action,
                              const json::Value& data) {
    const Question& question = question_for(area, action, data);
    // std::get throws on anything but an object; write_request has ruled that out before it calls.
    if (area.is_strict) TRY(check_fields(question.fields, std::get<json::Object>(data)));

    std::vector<std::pair<std::string, std::string>> pairs;
    for (auto name : words(question.fields)) {
        auto* value = data.find(name);
        auto text = value ? text_of(area, name, *value) : std::nullopt;
        if (!text) continue;
        if (text->size() > longest_value(question, name, *text)) return fail("That search is too long.");
        pairs.emplace_back(name, std::move(*text));
    }
    std::string query = encode_form(pairs);
    const std::string_view always = question.special.always;
    // With no pairs, the fixed part follows the "?" directly, without a stray "&".
    if (!query.empty() && !always.empty()) query += "&";
    query += always;
    if (!query.empty()) address += "?" + query;
    return {};
}

}
