#pragma once
#include "archive/staging.h"
#include "archive/zip.h"
#include "engines/openmw/records.h"
#include "mod_formats/openmw_archive.h"

namespace engines::openmw {

// Who works on so many bytes gets what he asks whether he may go on.
using Progress = std::function<files::GoOn(std::uint64_t bytes)>;
inline files::GoOn unheard(std::uint64_t) { return files::always; }

std::uint64_t size_of(std::span<const FileRecord> files);

// Makes the folders in which these files will lie.
Result<> make_folders(const Path& folder, std::span<const FileRecord> files);

// Writes the members of an archive below a private folder, by names that were checked.
class Unpacking {
public:
    struct Wording { const char *unreadable, *not_created, *not_flushed; archive::WriteWording content; };
    Unpacking(Path folder, const Wording& wording, files::GoOn go_on)
        : folder(std::move(folder)), wording(wording), go_on(std::move(go_on)) {}

    Result<> begin(std::span<const FileRecord> files) const;  // refuses what the disk has no room for
    Result<> write(archive::Source& content, FileRecord& file) const;           // which gets its SHA-256
    // Several at once: `files` are what these entries hold.
    Result<> write(const archive::Zip& zip, std::span<const std::size_t> entries, std::span<FileRecord> files) const;
    Result<> finish() const;                                  // everything is on the disk then

private:
    const Path folder;
    const Wording wording;
    const files::GoOn go_on;
};

// For who knows only how large the archive is: tells `go_on` of these files as if they were as large together.
files::GoOn in_bytes_of(const archive::Input& archive, std::span<const FileRecord> files, const files::GoOn& go_on);

// Whether the entry's data is where the directory says, packed in a way that is known.
bool is_whole(const archive::Zip& zip, const archive::ZipEntry& entry);
// Whether the entry is a plain file or folder, which anybody may read.
bool is_plain(const archive::ZipEntry& entry);

// Makes room for a file that will be written.
Result<> place_file(mod_formats::PackageNames& names, std::string_view path, const char* not_created,
                    const char* too_many_folders);
inline constexpr char too_many_folders[] =
    "The mod contains too many nested directories. Prepare a smaller data package.";

inline constexpr std::uint64_t largest_file = 2'147'483'648, largest_package = 8'589'934'592;
inline constexpr char no_storage[] = "There is not enough writable storage for this mod.";

}
