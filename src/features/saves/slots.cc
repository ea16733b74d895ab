/*
 * Derives the names of a slot's files and reads saves from them, judging by the first bytes
 * whether they are Crispy Doom's. Labels and file reads both rest on that check, which also makes
 * sure that the fixed offsets exist. A missing file is an empty answer, not an error, through to
 * the digest.
 */
#include "saves/slots.h"
#include "base/digest.h"
#include "base/text.h"
#include <algorithm>
#include <fmt/format.h>

namespace saves {
namespace {

// A text of a fixed length, ended earlier by a zero.
std::string_view field(std::string_view content, std::size_t at, std::size_t length) {
    // A start beyond the end would throw, so the size is checked before this is called.
    const auto whole = content.substr(at, length);
    return whole.substr(0, whole.find('\0'));
}

std::string description(std::string_view content) {
    const auto text = field(content, 0, 24);
    // One byte outside printable ASCII drops the whole description, and the label falls back to
    // the map.
    const bool is_plain = std::ranges::all_of(text, [](char c) { return c >= ' ' && c <= '~'; });
    return is_plain ? std::string(trim(text)) : "";
}

std::string map_name(std::string_view content) {
    const unsigned char episode = content[41], map = content[42];
    const bool is_known = episode >= 1 && episode <= 4 && map >= 1 && map <= 9;
    return is_known ? fmt::format("E{}M{}", episode, map) : "";
}

}

Path slot_file_path(const Path& folder, Slot slot) { return folder / fmt::format("doomsav{}.dsg", slot); }
// "doomsav23.dsg" gives "doomsav23.tolvu-previous.dsg". Both functions need the slot's own file,
// since only the last extension is replaced.
Path previous_copy_of(const Path& slot_file) { return Path(slot_file).replace_extension("tolvu-previous.dsg"); }
Path history_copy_of(const Path& slot_file, std::string_view sha256) {
    return Path(slot_file).replace_extension(fmt::format("tolvu-previous-{}.dsg", sha256));
}

bool is_crispy_doom_save(std::string_view content) {
    if (content.size() < save_head || content.substr(24, 8) != "version ") return false;
    const auto version = field(content, 32, 8);
    // The test for emptiness is needed because `all_of` is true of an empty text.
    return !version.empty() && std::ranges::all_of(version, is_digit);
}

std::optional<std::string> save_label(std::string_view head) {
    if (!is_crispy_doom_save(head)) return std::nullopt;
    const auto name = description(head), map = map_name(head);
    if (name.empty() && map.empty()) return std::nullopt;
    if (name.empty()) return map;
    // A description that starts with the map is not given it twice: "E1M3 hangar" stays as it is,
    // and "Hangar run" becomes "Hangar run · E1M3".
    if (map.empty() || name.substr(0, name.find(' ')) == map) return name;
    return name + " · " + map;
}

Result<std::optional<std::string>> inspect_save_slot(const Path& path) {
    const auto odd = fail("This save slot exceeds the limit or uses a linked file.");
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing) return std::nullopt;
    if (kind == files::Kind::unreadable) return fail("Could not inspect this save slot.");
    if (kind != files::Kind::file) return odd;

    auto file = files::open(path);
    const auto size = file ? file->size() : std::unexpected(file.error());
    if (!size) return fail("Could not read this save slot.");
    if (*size > largest_save) return odd;
    auto content = file->read_rest(largest_save);
    // The file can grow after its size was taken, so the read has the limit too.
    const bool has_grown = !content && content.error() == std::errc::file_too_large;
    if (!content && !has_grown) return fail("Could not read this save slot.");
    if (has_grown || !is_crispy_doom_save(*content))
        return fail("This slot does not contain a supported Crispy Doom save.");
    return std::move(*content);
}

Result<std::optional<std::string>> digest_of_slot(const Path& file) {
    const auto save = TRY(inspect_save_slot(file));
    return save ? std::optional(sha256_hex(*save)) : std::nullopt;
}

}
