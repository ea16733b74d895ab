#pragma once
#include "base/result.h"
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Rules for texts. All text is UTF-8; "characters" are Unicode scalar values, white space and letter case are Unicode's.
std::string_view trim(std::string_view text);
std::string single_spaced(std::string_view text);             // trimmed, each white space inside it one space
bool has_white_space(std::string_view text);
std::string lower_case(std::string_view text);                // full Unicode lower-casing, root locale
std::string ascii_lower(std::string_view text);
bool same_ignoring_ascii_case(std::string_view a, std::string_view b);
std::size_t count_characters(std::string_view text);
std::string_view first_characters(std::string_view text, std::size_t most);
bool is_valid_utf8(std::string_view text);
std::string valid_utf8(std::string_view bytes);               // wrong bytes become U+FFFD
std::string from_utf16(std::u16string_view text);             // half a pair becomes U+FFFD
std::vector<std::string_view> split(std::string_view text, char separator);
std::vector<std::string_view> words(std::string_view text);    // between single spaces; none in an empty text
std::optional<std::uint64_t> whole_number(std::string_view digits);           // none when there is anything else

// Of ASCII only.
constexpr bool is_digit(char c) { return c >= '0' && c <= '9'; }
constexpr bool is_small_letter(char c) { return c >= 'a' && c <= 'z'; }
constexpr bool is_letter(char c) { return is_small_letter(char(c | 0x20)); }
constexpr int hexadecimal_value(char c) {                     // of either case; -1 for all else
    if (is_digit(c)) return c - '0';
    return is_letter(c) && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
}

// The trimmed text, or "Use text up to N characters, without control characters." Tabs and line feeds may stand inside.
Result<std::string> check_text(std::string_view text, std::size_t most_characters);
// What `check_text` accepts of the text: the start of one that is too long, with spaces for control characters.
std::string printable(std::string_view text, std::size_t most_characters);
// Whether the text has that many characters and no control character at all.
bool text_within(std::string_view text, std::size_t least, std::size_t most);
bool is_slug(std::string_view text);                          // 1 to 35 ASCII letters, digits and hyphens
bool is_canonical_uuid(std::string_view text);                // 36 bytes, lower case
bool is_sha256_text(std::string_view text);                   // 64 lower-case hexadecimal digits
bool is_sha256_in_any_case(std::string_view text);
// Whether it is such a name as the launcher gives to what it clears later: the beginning, then a UUID or six random
// letters and digits. Nothing else is ever cleared by its name.
bool is_temporary_name(std::string_view text, std::string_view beginning);
bool is_account_key(std::string_view text);                   // 32 of them
// Whether the text is that long and consists of lower-case ASCII letters, digits and hyphens.
bool is_name(std::string_view text, std::size_t least, std::size_t most);
inline bool is_game_id(std::string_view text) { return is_name(text, 1, 100); }
bool has_letter_or_digit(std::string_view text);              // of any script
bool is_one_of(std::string_view text, std::initializer_list<std::string_view> choices);
bool is_one_of(std::string_view text, std::span<const std::string_view> choices);
bool all_different(std::span<const std::string> texts);
