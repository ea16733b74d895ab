/*
 * Packs copies of the sample files again with tools/pack.mjs and compares the archive, byte for
 * byte, with the one beside the test program.
 */
#include "support/folder.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

TEST_CASE("the samples are the same bytes at every build") {
    const auto sample = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "sample";
    if (!std::filesystem::exists(sample / "kv.zip")) return;  // a build for players
    TemporaryFolder folder;
    const std::string payload = "Wendmark_KV.nrm", library = "WendmarkRaradu_KV005.dll";
    for (auto& name : {payload, library}) write_text(folder / name, text_in(sample / name));   // made anew, later
    // Together with the new file times, this exposes a packer that takes times or permissions from
    // the disk into the archive.
    std::filesystem::permissions(folder / library, std::filesystem::perms::owner_all);
    const auto command = fmt::format("cd '{}' && node '{}' kv.zip {} {}", folder.path.native(),
                                     PROJECT "/tools/pack.mjs", payload, library);
    REQUIRE(std::system(command.c_str()) == 0);
    CHECK(text_in(folder / "kv.zip") == text_in(sample / "kv.zip"));
}
