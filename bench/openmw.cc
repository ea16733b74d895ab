/*
 * Compares taking a mod archive apart with a pipeline of plain tools, for a zip and a 7z of the
 * same files. The parent process makes the archives in a temporary folder, then starts itself
 * again with the word `openmw` for each round of its own side. That child runs prepare_mod_once
 * and prints its seconds and memory on one line. Parent and child share the current directory,
 * where the archives and the `profile` folder lie.
 */
#include "downloads/installer_payload.h"
#include "engines/openmw/preparation.h"
#include "engines/openmw/registry.h"
#include "games.h"
#include "support/folder.h"

// An archive of textures is taken apart while the player waits for what there is to choose. The plain tools flush
// nothing.
namespace {

using files::Path;

void make_archives() {
    Material material;
    // Sizes climb from 10,000 to 90,973 bytes, 151,459,500 in all, which is the 150 MB of the
    // heading. They are spread over 30 folders of 100 files.
    for (int i = 0; i < 3000; ++i)
        material.fill(fmt::format("mod/Textures/{:02}/{:04}.dds", i % 30, i), 10'000 + i * 27);
    run(fmt::format("cd mod && {0} a -mx=3 ../mod.zip . >/dev/null && {0} a -mx=3 -m0=lzma2:d=16m ../mod.7z . "
                    ">/dev/null", downloads::seven_zip()));
    run("rm -r mod");
}

}

// A process of its own shows how much memory it takes.
int prepare_mod_once(const char* archive) {
    const long before = peak_memory();
    const auto begin = steady_now();
    // The path is relative to the current directory, so the caller has to clear `profile` there if
    // it wants a fresh import.
    const Path data_folder = std::filesystem::absolute("profile");
    const auto storage = engines::openmw::mod_storage_folder(data_folder);
    const auto plan = engines::openmw::prepare_pending_import(storage.value(), std::filesystem::absolute(archive), {});
    if (!plan) return fmt::print(stderr, "{}\n", plan.error().text), 1;
    fmt::print("{} {}\n", seconds_since(begin), (peak_memory() - before) / 1024);
    return 0;
}

void openmw_benchmarks() {
    if (!are_installed({"bsdtar", downloads::seven_zip()})) {
        fmt::print("Taking mods apart is compared with bsdtar and 7zip, which `./launcher bench` installs.\n");
        return;
    }
    // Resolved here to a full path, because inside a shell command /proc/self/exe would name
    // another program.
    const auto self = std::filesystem::read_symlink("/proc/self/exe");
    TemporaryFolder folder;
    std::filesystem::current_path(folder.path);
    make_archives();
    Comparison::head("Taking a mod of 150 MB apart");
    for (std::string archive : {"mod.zip", "mod.7z"}) {
        Comparison preparing;
        for (int round = 0; round < 5; ++round) {
            // The sync writes out what earlier steps left behind, so that it does not slow the
            // side that is timed next.
            run("rm -rf profile plain && mkdir plain && sync");
            preparing.add_plain(fmt::format("sha256sum {0} >/dev/null && bsdtar -xf {0} -C plain && "
                                            "find plain -type f -exec sha256sum {{}} + >/dev/null && "
                                            "sha256sum {0} >/dev/null", archive));
            run("rm -rf plain && sync");
            preparing.add_own(fmt::format("{} openmw {}", self.native(), archive));
        }
        preparing.print(archive.c_str(), archive == "mod.zip" ? 0.5 : 1.1);
    }
}
