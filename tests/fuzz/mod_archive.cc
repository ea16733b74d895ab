#include "base/digest.h"
#include "base/text.h"
#include "fuzz/targets.h"
#include "mod_formats/mod_archive.h"
#include "mod_formats/source_archive.h"

using namespace mod_formats;

// The input is an archive of the mod host, and the review says of it what is true. What comes out of it is a mod whose
// names all stay where it is.
void fuzz_mod_archive(std::string_view input) {
    Package package{.minimum_game_version = "1.2.0", .archive_bytes = input.size(), .archive_sha256 = sha256_hex(input),
                    .payload_path = "evening_sky.nrm", .nrm_id = "evening_sky", .version = "1.0.0"};
    if (const auto zip = archive::Zip::open(archive::Input(input)))
        if (const auto* entry = find_entry(*zip, package.payload_path))
            if (const auto payload = read_entry(*zip, *entry, 1 << 20))
                package.payload_bytes = payload->size(), package.payload_sha256 = sha256_hex(*payload);

    const auto payload = verify_mod_download(package, input, "mm");
    if (!payload) return;
    must(payload->size() == package.payload_bytes);
    const auto mod = archive::Zip::open(archive::Input(*payload));
    for (auto& entry : mod->entries())
        for (auto part : split(entry.raw_name, '/')) must(part != ".." && !part.contains('\\'));
}
