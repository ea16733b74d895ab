/*
 * Judges ZIP archives by their size, end record and entries, and reads single entries.
 * check_zip_directory needs only the raw bytes, so it can run before the archive is opened as a
 * Zip. check_entries stops at the first entry that breaks a rule. find_entry and read_entry apply
 * none of these rules, so whoever relies on them must call check_entries first.
 */
#include "mod_formats/mod_archive.h"
#include "base/text.h"
#include "files/guards.h"
#include <algorithm>
#include <set>

namespace mod_formats {
namespace {

constexpr std::uint64_t largest_archive = 8 << 20, largest_directory = 2 << 20, largest_entry = 32 << 20;

bool names_device(std::string_view name) {
    return std::ranges::any_of(split(name, '/'), [](std::string_view part) {
        // Each part of the path is judged without its extension and the spaces before that:
        // "mods/CON .txt" is tested as "mods" and "CON". A part of spaces alone leaves an empty
        // name.
        const std::string_view stem = part.substr(0, part.find('.'));
        const std::string_view device = stem.substr(0, stem.find_last_not_of(' ') + 1);
        return files::is_device_name(device) || same_ignoring_ascii_case(device, "clock$");
    });
}

}

// What else is stored of the name does not count.
std::string member_name(const archive::ZipEntry& entry) {
    return is_valid_utf8(entry.raw_name) ? entry.raw_name : entry.name();
}

Result<> check_entries(const archive::Zip& zip, const ArchiveRules& rules) {
    if (zip.entries().size() > rules.most_entries) return fail(rules.too_many);
    std::uint64_t total = 0;
    std::set<std::string> names;
    for (const archive::ZipEntry& entry : zip.entries()) {
        if (!entry.is_readable() || !zip.read_packed(entry)) return fail(rules.unreadable_entry);
        const std::string name = member_name(entry);
        TRY(files::check_archive_name(name));
        // The sizes are what the archive claims. A sum that wrapped round would look small and
        // pass the limit below.
        if (__builtin_add_overflow(total, entry.size, &total)) return fail(rules.too_large);
        const bool is_foreign = rules.names && std::ranges::find(*rules.names, name) == rules.names->end();
        // Names are compared in lower case, since "A.txt" and "a.txt" would be one file on a disk
        // that ignores case.
        if (is_foreign || entry.size > largest_entry || total > rules.most_bytes || entry.is_link() ||
            names_device(name) || !names.insert(ascii_lower(name)).second)
            return fail(rules.unsafe);
    }
    return {};
}

Result<> check_zip_directory(std::string_view archive, std::uint16_t most_entries) {
    if (archive.size() < 22 || archive.size() > largest_archive) return fail("Mod ZIP exceeds its byte budget.");
    const auto end = archive::ZipEnd::find(archive::Input(archive));
    if (!end) return fail("Mod ZIP directory is unavailable.");
    if (!end->is_within(most_entries, largest_directory)) return fail("Mod ZIP directory exceeds its review budget.");
    return {};
}

const archive::ZipEntry* find_entry(const archive::Zip& zip, std::string_view name) {
    const auto found = std::ranges::find(zip.entries(), name, member_name);
    return found == zip.entries().end() ? nullptr : &*found;
}

std::optional<std::string> read_entry(const archive::Zip& zip, const archive::ZipEntry& entry, std::uint64_t most) {
    auto source = zip.read(entry);
    if (!source) return std::nullopt;
    // The one byte more tells content that is too long from content that just fits: with a limit
    // of 10, an entry of 25 bytes comes back as 11.
    std::string content(most + 1, '\0');
    const auto count = source->read(std::as_writable_bytes(std::span(content)));
    if (!count) return std::nullopt;
    content.resize(*count);
    return content;
}

}
