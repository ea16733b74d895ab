/*
 * Reads OpenTTD's settings text, finds the language in it, and writes back a text in which that
 * one line differs. find_language returns a range of bytes in the original text, and with_language
 * joins what lies before and after it, so that comments, order and spacing elsewhere survive. The
 * text first read has to be handed to replace_settings as `known`, which compares it with the file
 * again before replacing it. The other functions do not call check_settings; that is left to the
 * caller.
 */
#include "engines/openttd/settings_file.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include "storage/unfinished.h"
#include <algorithm>
#include <fmt/format.h>

namespace engines::openttd {
namespace {

using files::Kind;

constexpr std::uint64_t largest = 4 << 20;
constexpr std::size_t longest_line = 1022;                    // what the game reads in one piece
constexpr std::string_view blanks = " \t", line_end = "\r\n";
constexpr const char* too_large = "OpenTTD’s configuration is too large to edit safely.";

// Where the first [misc] section has the language, or where it would be added.
struct Place {
    std::size_t begin = 0, end = 0;                           // without the line's blanks and its end
    std::optional<std::string> value;                         // none: the section lacks it
    bool has_section = false;
};

std::string_view strip(std::string_view text, std::string_view what) {
    const auto first = text.find_first_not_of(what);
    // For text made up of `what` alone the search finds nothing, and the subtraction must not be
    // reached.
    return first == text.npos ? "" : text.substr(first, text.find_last_not_of(what) - first + 1);
}

std::optional<std::string_view> section_named_by(std::string_view line) {
    const auto end = line.find(']');
    if (!line.starts_with('[') || end == line.npos) return std::nullopt;
    return line.substr(1, end - 1);
}

// The value, when the line sets the language.
std::optional<std::string> language_of(std::string_view line) {
    constexpr std::string_view quoted = "\"language\"", plain = "language";
    const bool is_quoted = line.starts_with(quoted);
    // A plain key runs to the first blank or equals sign, so "language_x = 1" gives the key
    // "language_x" and is not taken for the language.
    const std::size_t key = is_quoted ? quoted.size() : std::min(line.find_first_of(" \t="), line.size());
    if (!is_quoted && line.substr(0, key) != plain) return std::nullopt;
    // Skips the whole run of blanks and equals signs. In `language = "german.lng"` the key ends at
    // 8 and the value starts at 11, with its quote.
    std::string_view value = line.substr(std::min(line.find_first_not_of(" \t=", key), line.size()));
    if (value.starts_with('"')) {
        // A lone quote is both the first and the last character, and must not be cut off twice.
        const bool is_closed = value.size() > 1 && value.ends_with('"');
        value = value.substr(1, value.size() - 1 - is_closed);
    }
    return std::string(value);
}

Place find_language(std::string_view text) {
    Place place;
    for (std::size_t begin = 0; begin < text.size();) {
        // The start of the next line. For a last line without a line feed, the search gives npos,
        // the minimum is size - 1, and `next` becomes the size, which ends the loop.
        const std::size_t next = std::min(text.find('\n', begin), text.size() - 1) + 1;
        const std::string_view whole = text.substr(begin, next - begin), line = strip(whole, " \t\r\n");
        const auto section = section_named_by(line);
        if (section && place.has_section) break;
        // Until a language line is found, the place is an empty range right after the section's
        // header, where a new line can go in.
        if (section == "misc") place = {.begin = next, .end = next, .value = {}, .has_section = true};
        if (auto value = place.has_section && !section ? language_of(line) : std::nullopt) {
            // The range starts after the indentation, which is thereby kept, and stops before the
            // line end. Blanks behind the value lie inside it and are replaced along with it.
            place.begin = begin + whole.find_first_not_of(blanks);
            place.end = begin + whole.find_last_not_of(line_end) + 1;
            place.value = std::move(value);
            break;
        }
        begin = next;
    }
    return place;
}

}

Result<Settings> read_settings(const Path& path) {
    const auto unreadable = fail("OpenTTD’s configuration cannot be read.");
    const auto unusual = fail("OpenTTD’s configuration must be a regular local settings file.");
    const Kind kind = files::kind_of(path);
    // A missing file is a success without text, which replace_settings tells apart from a file
    // that is empty.
    if (kind == Kind::missing) return Settings();
    if (kind == Kind::unreadable) return unreadable;
    if (kind != Kind::file) return unusual;
    auto file = files::open(path);
    const auto size = file ? file->size() : std::unexpected(file.error());
    if (!size) return unreadable;
    if (*size > largest) return unusual;
    // The limit holds here too, since the file may have grown after its size was asked.
    auto text = file->read_rest(largest);
    if (!text) return text.error() == std::errc::file_too_large ? fail(too_large) : unreadable;
    return std::move(*text);
}

Result<> check_settings(std::string_view text) {
    if (!is_valid_utf8(text)) return fail("OpenTTD’s configuration is not in its supported UTF-8 format.");
    // The split is at line feeds, so a carriage return counts: with "\r\n" a line may have 1021
    // other bytes.
    const auto is_too_long = [](std::string_view line) { return line.size() > longest_line; };
    if (text.starts_with("\xef\xbb\xbf") || text.contains('\0') || std::ranges::any_of(split(text, '\n'), is_too_long))
        return fail("OpenTTD’s configuration uses an unsupported format. Change its language in the game.");
    return {};
}

std::string language_in(std::string_view text) { return find_language(text).value.value_or(""); }

std::string with_language(std::string_view text, std::string_view language) {
    const Place place = find_language(text);
    // A missing line is not equal to an empty language, so even then a line with an empty value is
    // added.
    if (place.value == language) return std::string(text);
    const std::string_view end = text.empty() || text.contains("\r\n") ? "\r\n" : "\n";
    const std::string line = fmt::format("language = {}", language.empty() ? "\"\"" : language);
    const auto ended = [&](std::string_view part) { return part.empty() || part.ends_with('\n') ? "" : end; };
    // With "\n" as the line end, "[a]\nb = 1" becomes "[a]\nb = 1\n\n[misc]\nlanguage =
    // german.lng\n": the open line is ended first, then comes a blank one.
    if (!place.has_section) return fmt::format("{}{}[misc]{}{}{}", text, ended(text), end, line, end);
    const std::string_view before = text.substr(0, place.begin), after = text.substr(place.end);
    if (place.value) return fmt::format("{}{}{}", before, line, after);
    return fmt::format("{}{}{}{}{}", before, ended(before), line, end, after);
}

Result<> replace_settings(Store& store, const Path& path, const Settings& known, std::string_view text) {
    if (text.size() > largest) return fail(too_large);
    if (files::make_folders(path.parent_path())) return fail("OpenTTD’s settings folder could not be created.");
    const Path folder = TRY(files::validate_local_folder(path.parent_path())), target = folder / path.filename();
    const auto temporary = storage::Scratch::reserve(store, folder, ".tmp");
    files::Failure unknown;
    const auto mode = std::filesystem::status(target, unknown).permissions();
    auto staged = temporary ? files::create(temporary->path, true, known && !unknown ? unsigned(mode) & 0777 : 0644)
                            : std::unexpected(files::Failure());
    if (!staged) return fail("Could not stage the OpenTTD language change.");
    // Flushed before the rename, so that the settings file's name does not come to stand for
    // content that is not on the disk yet.
    if (staged->write(bytes_of(text)) || staged->flush()) return fail("Could not write the OpenTTD language change.");

    if (TRY(read_settings(target)) != known) return fail(settings_changed);      // perhaps by the game
    // Where there was no file, one that the game has created since the check just above makes the
    // rename fail and is kept.
    if ((known ? files::rename : files::rename_without_replace)(temporary->path, target))
        return fail("Could not save the language. Close OpenTTD and try again.");
    (void)files::flush_folder(folder);
    return {};
}

}
