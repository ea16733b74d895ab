/*
 * Splits the bytes in an installed version's folder into those that still match the install record
 * and all others, by scanning it once and comparing the files in parallel.
 */
#include "storage/footprint.h"
#include "base/parallel.h"
#include "files/guards.h"
#include "files/installed_files.h"
#include <atomic>
#include <unordered_map>

namespace storage {

using json::required;

constinit const json::Record Footprint::table = {"InstalledFootprint", json::strict, {
    required("version", &Footprint::version),
    required("role", &Footprint::role),
    required("packageBytes", &Footprint::package_bytes),
    required("otherBytes", &Footprint::other_bytes)}};

Result<Footprint> measure_version(const library::InstalledVersion& version, std::string role,
                                  const files::GoOn& go_on) {
    // The keys are views into `version.files`, which must stay unchanged while the map is in use.
    std::unordered_map<std::string_view, const files::OwnedFile*> installed;
    for (auto& file : version.files) installed.emplace(file.path, &file);

    const auto found = TRY(files::scan_installed_files(version.root, go_on)).files;
    std::atomic<std::uint64_t> package = 0, other = 0;
    // Several files are compared at once, hence the atomic sums.
    TRY(in_parallel(found.size(), [&](std::size_t i) -> Result<> {
        const auto& [name, bytes, modified] = found[i];
        const auto record = installed.find(name);
        // A file of 10 bytes that was recorded with 12 counts as other without being hashed, and
        // so does one with no record.
        bool is_unchanged = record != installed.end() && record->second->bytes == bytes; // only then worth reading
        if (is_unchanged) {
            const files::Path path = TRY(files::join_archive_entry(version.root, name));
            TRY(files::check_library_folder(path));
            is_unchanged = TRY(files::sha256_file(path, go_on)) == record->second->sha256;
        }
        (is_unchanged ? package : other) += bytes;
        return {};
    }));
    return Footprint{version.version, std::move(role), package, other};
}

}
