#pragma once
#include "archive/zip.h"
#include "files/look.h"

// Reads what other people's mods tell of themselves. Whatever comes from a file may be anything.
namespace mod_formats {

using files::Path;

inline constexpr char unreadable_metadata[] = "The pack's metadata could not be checked.";

// A ZIP archive that all readers see alike, within limits that a well-formed pack never reaches. A name may be there
// twice.
Result<archive::Zip> open_pack_zip(const archive::Input& input);

// A pack of textures (`.rtz`) or a mod (`.nrm`): such an archive, with each name once.
class PackArchive {
public:
    static Result<PackArchive> open(const Path& path);        // a plain file
    static Result<PackArchive> of(const archive::Input& input);

    const archive::Zip& zip() const { return directory; }
    const std::optional<files::Look>& look() const { return opened; }           // of the file that was opened

    // An entry's whole content. More than that, packed or not, is not even begun.
    struct Limits { std::uint64_t bytes, packed; };
    Result<std::string> read(const archive::ZipEntry& entry, Limits limits) const;

private:
    explicit PackArchive(archive::Zip zip) : directory(std::move(zip)) {}
    archive::Zip directory;
    std::optional<files::Look> opened;
};

}
