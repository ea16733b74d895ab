#pragma once
#include "files/files.h"
#include "files/owned_file.h"
#include <functional>
#include <vector>

// Unpacks the packages that games come in, into a new private folder. The directory is reviewed whole before anything
// is written: names that leave the folder or collide on Windows, links, and packages that explode in size are refused.
// When a call succeeds, everything is on the disk.
namespace archive {

using files::OwnedFile, files::Path;

// Told how many of the entries were begun: before each, now and then during a long one, and at the end. It may be
// called from any thread, but never twice at once. A refusal stops the extraction and is its answer.
using Progress = std::function<Result<>(std::uint64_t done, std::uint64_t total)>;

struct ZipLimits { std::uint64_t entries = 50'000, bytes = 4'294'967'296; };

// The files come in the order of the directory. After a failure the staging folder stays, for the caller to remove.
Result<std::vector<OwnedFile>> extract_zip_package(const Path& package, const Path& staging,
                                                   const Progress& progress = {}, ZipLimits limits = {});

// How much memory a decoder may take, which depends on the game: 65,536, 262,144 or 524,288 KiB.
struct SevenZipLimits { std::uint32_t decoder_kib = 65'536; bool large_catalogue = false; };

// The empty files come last. After a failure the staging folder is gone.
Result<std::vector<OwnedFile>> extract_7z_package(const Path& package, const Path& staging,
                                                  const Progress& progress = {}, SevenZipLimits limits = {});

}
