#pragma once
#include "engines/openmw/records.h"
#include "files/guards.h"

// Packages on the disk: folders below "packages" in the mod storage folder, each named by its digest. Their files are
// never changed; a damaged package is replaced whole.
namespace engines::openmw {

// How a file is read: wholly each time (`files::sha256_file`), or only after it changed (`files::sha256_of_program`).
using HashFile = Result<std::string>(const Path& path, const files::GoOn& go_on);

// The size and SHA-256 of an ordinary file of at most 2 GiB. This is quick beside all other work on the file, so `go_on`
// hears of no progress.
struct Fingerprint {
    std::uint64_t bytes;
    std::string sha256;
    bool operator==(const Fingerprint&) const = default;
};
Result<Fingerprint> hash_mod_file(const Path& path, const files::GoOn& go_on = files::always);

// Whether the file is still what the record says. `go_on` hears of all its bytes, while they are read.
Result<bool> is_as_recorded(const Path& path, const FileRecord& file, const files::GoOn& go_on,
                            HashFile& hash = files::sha256_of_program);

Path package_folder(const Path& storage, const Package& package);

// Removes packages that the registry on the disk names for no version of any mod: what it has let go of, and what an
// import left that was killed.
void remove_unneeded(const Path& storage);

// Whether the package's folder holds its files as they were imported, and nothing else. Tells `go_on` of all bytes.
Result<> verify_imported_package(const Path& storage, const Package& package, const files::GoOn& go_on = files::always,
                                 HashFile& hash = files::sha256_of_program);

// The new folder in which a package is put together. What is not activated goes with the value.
class PackageStaging {
public:
    // Removes what work before this left behind, so there may be only one at a time.
    static Result<PackageStaging> begin(const Path& storage);
    PackageStaging(PackageStaging&& other) noexcept : storage(other.storage), staged(std::exchange(other.staged, {})) {}
    ~PackageStaging();
    const Path& folder() const { return staged; }

    // Notes the content files and archives that lie at the top of the package's data root.
    Result<> list_content(Package& package, const char* built_in_refusal) const;

    // Puts the folder in the place of the package. One that is there and undamaged stays; a damaged one is kept aside.
    struct Wording { const char *not_activated, *linked, *not_removed, *not_preserved, *not_repaired; };
    Result<> activate(const Package& package, const Wording& wording);

private:
    PackageStaging(Path storage, Path staged) : storage(std::move(storage)), staged(std::move(staged)) {}
    Path storage, staged;
};

// The archive's name as a title: "Great Mod.final.zip" is "Great Mod.final".
std::string title_of_archive(const Path& archive);
// The parts of a package that follow from its digest. Without a `mod_id` it gets one of its own.
Package new_package(std::string title, std::string sha256, const std::optional<std::string>& mod_id);

}
