#include "archive/package.h"
#include "files/guards.h"
#include "fuzz/targets.h"
#include "support/folder.h"

using namespace archive;

namespace {

std::uint64_t count_files(const Path& folder) {
    std::uint64_t count = 0;
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder)) count += !entry.is_directory();
    return count;
}

}

// The input is a game's package, of either format. What is told of its files is what lies on the disk, and nothing else
// does.
void fuzz_package(std::string_view input) {
    const bool is_seven_zip = input.starts_with("7z");
    TemporaryFolder folder;
    const Path package = folder / "package", staging = folder / "staging";
    write_text(package, is_seven_zip ? approved_seven_zip(input) : input);
    const auto files = is_seven_zip ? extract_7z_package(package, staging)
                                    : extract_zip_package(package, staging, {}, {.entries = 1'000, .bytes = 1 << 26});
    if (!files) return must(!is_seven_zip || !std::filesystem::exists(staging));
    must(count_files(staging) == files->size());
    for (auto& [name, sha256, bytes] : *files) {
        const Path file = staging / name;
        must(std::filesystem::file_size(file) == bytes && files::sha256_file(file) == sha256);
    }
}
