/*
 * Parses each line against the last address that parsed, and checks that its text stands alone and
 * reads back the same. The whole input then goes through the encoders and back.
 */
#include "base/address.h"
#include "base/text.h"
#include "fuzz/targets.h"

// An address and, behind a line feed, one that continues it.
void fuzz_address(std::string_view input) {
    const auto lines = split(input, '\n');
    std::optional<Address> base;
    for (auto line : lines) {
        auto address = Address::parse(line, base ? &*base : nullptr);
        // A refused line leaves the base as it was for the next one.
        if (!address) continue;
        const auto text = address->text();
        const auto again = Address::parse(text);
        must(again && again->text() == text && again->host == address->host && again->port == address->port);
        must(is_valid_utf8(text) && text.find_first_of("\t\n\r") == text.npos);
        base = std::move(address);
    }
    must(percent_decode(encode_component(input)) == input);
    const auto fields = decode_form(input);
    must(decode_form(encode_form(fields)) == fields);
}
