/*
 * Opens a mod package held in memory, limits what unpacking it may cost, and answers the parsed
 * "mod.json" without judging its fields. The directory and the entries are held against the rules
 * before the one entry that matters is looked up and read.
 */
#include "mod_formats/n64_package.h"
#include "json/read.h"
#include "mod_formats/mod_archive.h"
#include "mod_formats/pack_archive.h"

namespace mod_formats {

Result<json::Value> validate_n64_mod_package(std::string_view package) {
    constexpr std::uint64_t largest_metadata = 64 << 10;
    constexpr ArchiveRules rules = {
        .most_entries = 4'096,
        .most_bytes = 64 << 20,
        .too_many = "N64 mod package exceeds its entry budget.",
        .unreadable_entry = "Invalid N64 mod entry.",
        .too_large = "N64 mod exceeds its expanded-size budget.",
        .unsafe = "N64 mod contains an unsafe or oversized entry."};
    TRY(check_zip_directory(package, rules.most_entries));
    const auto zip = open_pack_zip(archive::Input(package));
    if (!zip) return fail("Invalid N64 mod package.");
    TRY(check_entries(*zip, rules));

    const archive::ZipEntry* metadata = find_entry(*zip, "mod.json");
    if (!metadata) return fail("N64 mod metadata is missing.");
    // The declared size is compared first, so that an entry claiming more than 65,536 bytes (64 <<
    // 10) is refused before it is read. The length that really came out is compared again below.
    if (metadata->size > largest_metadata) return fail("N64 mod metadata exceeds its budget.");
    const auto text = read_entry(*zip, *metadata, largest_metadata);
    if (!text) return fail("N64 mod metadata could not be read.");
    if (text->size() > largest_metadata) return fail("N64 mod metadata exceeds its budget.");
    auto mod = json::read<json::Value>(*text);
    if (!mod) return fail("Invalid N64 mod metadata.");
    return mod;
}

}
