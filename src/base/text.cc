/*
 * Checks, cleans and cuts UTF-8 text, with ICU for what depends on Unicode. Much of it goes
 * through all_characters, which decodes one character at a time and turns wrong bytes into U+FFFD,
 * so that callers always see a valid character. Other functions work on single bytes, where only
 * ASCII matters or where the bytes must stay as they are. Functions that answer a string_view
 * point into the caller's text, which has to outlive the answer.
 */
#include "base/text.h"
#include <charconv>
#include <algorithm>
#include <fmt/format.h>
#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>
#include <unicode/utf8.h>

namespace {

bool is_ascii(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char byte) { return byte < 0x80; });
}

char ascii_lower(char letter) { return letter >= 'A' && letter <= 'Z' ? char(letter + 32) : letter; }

// Besides the ASCII ones, this covers delete and the range from 0x80 to 0x9f.
bool is_control(char32_t character) { return character < 0x20 || (character >= 0x7f && character <= 0x9f); }

// Calls `look` with each character until it answers false; a wrong byte counts as U+FFFD.
template <class F> bool all_characters(std::string_view text, F&& look) {
    auto bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    for (std::size_t at = 0; at < text.size();) {
        UChar32 character;
        // Moves `at` behind the character, or behind the wrong bytes, so the loop always gets on.
        U8_NEXT_OR_FFFD(bytes, at, text.size(), character);
        if (!look(char32_t(character))) return false;
    }
    return true;
}

void append(std::string& text, char32_t character) {
    std::uint8_t encoded[4];
    std::size_t size = 0;
    // Checks neither the character nor the space: four bytes are enough for any valid character,
    // and all_characters hands out no others.
    U8_APPEND_UNSAFE(encoded, size, character);
    text.append(reinterpret_cast<const char*>(encoded), size);
}

// Texts of several lines may have tabs and line feeds.
bool is_printable(char32_t character) { return !is_control(character) || character == '\t' || character == '\n'; }

}

std::string_view trim(std::string_view text) {
    auto bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    // ICU's backward step works with signed offsets, so the text must be shorter than 2 GiB.
    std::int32_t begin = 0, end = std::int32_t(text.size());
    while (begin < end) {
        auto next = begin;
        UChar32 character;
        U8_NEXT(bytes, next, end, character);
        // A wrong byte decodes to a negative number. It is no white space and ends the trimming,
        // so it stays in the text.
        if (character < 0 || !u_isUWhiteSpace(character)) break;
        begin = next;
    }
    while (end > begin) {
        auto before = end;
        UChar32 character;
        // Steps back over one whole character, however many bytes it has, but not past begin.
        U8_PREV(bytes, begin, before, character);
        if (character < 0 || !u_isUWhiteSpace(character)) break;
        end = before;
    }
    return text.substr(std::size_t(begin), std::size_t(end - begin));
}

std::string single_spaced(std::string_view text) {
    auto bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    std::string line;
    bool has_gap = false;
    for (std::size_t at = 0, begin = 0; at < text.size(); begin = at) {
        UChar32 character;
        U8_NEXT(bytes, at, text.size(), character);
        const bool is_space = character >= 0 && u_isUWhiteSpace(character);
        // A gap is only remembered here, and written when another character follows. So blanks at
        // the start and the end vanish, and " a \t b " becomes "a b". Wrong bytes are copied
        // unchanged.
        if (is_space) has_gap = !line.empty();
        else (std::exchange(has_gap, false) ? line += ' ' : line) += text.substr(begin, at - begin);
    }
    return line;
}

bool has_white_space(std::string_view text) {
    return !all_characters(text, [](char32_t character) { return !u_isUWhiteSpace(UChar32(character)); });
}

std::string lower_case(std::string_view text) {
    // Plain ASCII needs no ICU.
    if (is_ascii(text)) return ascii_lower(text);
    std::string lower;
    icu::StringByteSink<std::string> sink(&lower);
    UErrorCode error = U_ZERO_ERROR;
    // The empty locale means ICU's root rules, so the result does not depend on the language of
    // the system.
    icu::CaseMap::utf8ToLower("", 0, {text.data(), std::int32_t(text.size())}, sink, nullptr, error);
    return lower;
}

std::string ascii_lower(std::string_view text) {
    std::string lower(text);
    for (char& letter : lower) letter = ascii_lower(letter);
    return lower;
}

bool same_ignoring_ascii_case(std::string_view a, std::string_view b) {
    return std::ranges::equal(a, b, {}, [](char c) { return ascii_lower(c); }, [](char c) { return ascii_lower(c); });
}

std::size_t count_characters(std::string_view text) {
    std::size_t count = 0;
    // The raised count is never zero and so also serves as the "go on" that all_characters
    // expects.
    all_characters(text, [&](char32_t) { return ++count; });
    return count;
}

std::string_view first_characters(std::string_view text, std::size_t most) {
    // In UTF-8 the bytes after a character's first one look like 10xxxxxx.
    const auto starts = [](char byte) { return (byte & 0xC0) != 0x80; };
    std::size_t end = 0;
    // Stops in front of the first character too many, so none is cut in half. With "aéb" and most
    // = 2, "a" and "é" use up the two, and "b" ends the loop at byte 3.
    for (; end < text.size(); ++end) if (starts(text[end]) && most-- == 0) break;
    return text.substr(0, end);
}

bool is_valid_utf8(std::string_view text) {
    auto bytes = reinterpret_cast<const std::uint8_t*>(text.data());
    for (std::size_t at = 0; at < text.size();) {
        UChar32 character;
        // Plain U8_NEXT reports a wrong byte as negative, whereas the form with U+FFFD could not
        // be told from a text that really contains this character.
        U8_NEXT(bytes, at, text.size(), character);
        if (character < 0) return false;
    }
    return true;
}

std::string valid_utf8(std::string_view bytes) {
    if (is_valid_utf8(bytes)) return std::string(bytes);
    std::string valid;
    all_characters(bytes, [&](char32_t character) {
        append(valid, character);
        return true;
    });
    return valid;
}

std::string from_utf16(std::u16string_view text) {
    std::string encoded;
    // false says that no zero needs to follow the text. The UnicodeString only borrows the
    // characters, for the length of this call.
    return icu::UnicodeString(false, text.data(), std::int32_t(text.size())).toUTF8String(encoded);
}

std::vector<std::string_view> split(std::string_view text, char separator) {
    std::vector<std::string_view> pieces;
    for (std::size_t at; (at = text.find(separator)) != text.npos; text.remove_prefix(at + 1))
        pieces.push_back(text.substr(0, at));
    // What follows the last separator is a piece even when empty: "a,,b" gives three pieces, "a,"
    // two, and an empty text one.
    pieces.push_back(text);
    return pieces;
}

std::vector<std::string_view> words(std::string_view text) {
    // Without this an empty text would give one empty word. Two blanks in a row still have an
    // empty word between them.
    return text.empty() ? std::vector<std::string_view>() : split(text, ' ');
}

Result<std::string> check_text(std::string_view text, std::size_t most_characters) {
    // The limit applies before trimming, so blanks around the text count as well.
    if (!all_characters(text, is_printable) || count_characters(text) > most_characters)
        return fail(fmt::format("Use text up to {} characters, without control characters.", most_characters));
    return std::string(trim(text));
}

std::string printable(std::string_view text, std::size_t most_characters) {
    std::string clean;
    // Cut first, then cleaned: each character is replaced by exactly one, so the limit still holds
    // afterwards. Wrong bytes come out as U+FFFD.
    all_characters(first_characters(text, most_characters), [&](char32_t character) {
        append(clean, is_printable(character) ? character : U' ');
        return true;
    });
    return clean;
}

bool text_within(std::string_view text, std::size_t least, std::size_t most) {
    auto count = count_characters(text);
    // Stricter than check_text: tabs and line feeds are refused too. Both bounds are allowed and
    // count characters, not bytes.
    return count >= least && count <= most && all_characters(text, [](char32_t c) { return !is_control(c); });
}

bool is_slug(std::string_view text) {
    return text.size() >= 1 && text.size() <= 35 && std::ranges::all_of(text, [](char c) {
        return c == '-' || is_digit(c) || is_letter(c);
    });
}

namespace {
bool is_lower_hexadecimal(char c) { return is_digit(c) || (c >= 'a' && c <= 'f'); }
}

bool is_canonical_uuid(std::string_view text) {
    for (std::size_t i = 0; i < text.size(); ++i) {
        // Hyphens belong exactly at these places, which makes groups of 8, 4, 4, 4 and 12 digits.
        bool hyphen = i == 8 || i == 13 || i == 18 || i == 23;
        if (hyphen ? text[i] != '-' : !is_lower_hexadecimal(text[i])) return false;
    }
    // Checked last, because a shorter text, even an empty one, passes the loop.
    return text.size() == 36;
}

bool is_temporary_name(std::string_view text, std::string_view beginning) {
    if (!text.starts_with(beginning)) return false;
    text.remove_prefix(beginning.size());
    // After the beginning comes either a whole UUID or exactly six letters or digits, nothing
    // more.
    return is_canonical_uuid(text) ||
           (text.size() == 6 && std::ranges::all_of(text, [](char c) { return is_letter(c) || is_digit(c); }));
}

bool is_sha256_text(std::string_view text) { return text.size() == 64 && std::ranges::all_of(text, is_lower_hexadecimal); }
bool is_sha256_in_any_case(std::string_view text) { return is_sha256_text(ascii_lower(text)); }
bool is_account_key(std::string_view text) { return text.size() == 32 && std::ranges::all_of(text, is_lower_hexadecimal); }

bool is_name(std::string_view text, std::size_t least, std::size_t most) {
    auto is_part = [](char c) { return is_small_letter(c) || is_digit(c) || c == '-'; };
    return text.size() >= least && text.size() <= most && std::ranges::all_of(text, is_part);
}

bool has_letter_or_digit(std::string_view text) {
    // The inner test asks for characters that are neither, and all_characters stops at the first
    // that is one. Numbers of every Unicode kind count, so "½" is enough.
    return !all_characters(text, [](char32_t c) { return !u_hasBinaryProperty(c, UCHAR_ALPHABETIC) && !(U_GET_GC_MASK(c) & U_GC_N_MASK); });
}

bool is_one_of(std::string_view text, std::span<const std::string_view> choices) {
    return std::ranges::find(choices, text) != choices.end();
}
bool is_one_of(std::string_view text, std::initializer_list<std::string_view> choices) {
    return is_one_of(text, std::span(choices.begin(), choices.end()));
}

bool all_different(std::span<const std::string> texts) {
    // Sorts views, so no text is copied and the caller's order stays. Equal texts end up side by
    // side, where one pass finds them.
    std::vector<std::string_view> sorted(texts.begin(), texts.end());
    std::ranges::sort(sorted);
    return std::ranges::adjacent_find(sorted) == sorted.end();
}

std::optional<std::uint64_t> whole_number(std::string_view digits) {
    std::uint64_t number = 0;
    const auto [end, error] = std::from_chars(digits.begin(), digits.end(), number);
    // All of the text must be used up: "12a" stops at the "a" and gives nothing. An empty text, a
    // sign, a leading blank or a number above 64 bits gives nothing either.
    return error == std::errc() && end == digits.end() ? std::optional(number) : std::nullopt;
}
