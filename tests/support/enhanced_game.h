/*
 * Builds a Windows game with old graphics libraries, an SDK folder with newer ones and, on
 * request, a pack, all as small made-up files in a test's profile. `EnhancedGame` lays the files,
 * registers the states that the commands need and imports the game into the library; a test then
 * runs commands on it by calling the object. Folders are described as maps from path to content,
 * so `now()` can be compared with `original` to see what a command has changed or restored.
 */
#pragma once
#include "base/digest.h"
#include "enhancer/one_at_a_time.h"
#include "enhancer/pack.h"
#include "enhancer/sdk.h"
#include "enhancer/streamline.h"
#include "library/document.h"
#include "library/launch_target.h"
#include "store/state_files.h"
#include "support/desktop.h"
#include "support/profile.h"
#include "support/program.h"
#include <map>

// A library for 64-bit Windows programs, as far as anybody looks: it has no sections.
inline std::string x64_library(std::string_view content) {
    // The two bytes are the machine number 0x8664 in little-endian order. With the 18 zeros they
    // make up the 20 bytes of a COFF header, whose count of sections is therefore 0.
    return windows_program("\x64\x86" + std::string(18, '\0') + std::string(content));
}

using FolderContent = std::map<std::string, std::string>;     // by path below the folder

inline FolderContent content_of(const std::filesystem::path& folder) {
    FolderContent content;
    // The iterator would throw for a folder that does not exist; here that reads as an empty one.
    // Empty folders inside leave no trace in the map either.
    if (!std::filesystem::exists(folder)) return content;
    for (auto& entry : std::filesystem::recursive_directory_iterator(folder))
        if (!entry.is_directory()) content[entry.path().lexically_relative(folder)] = text_in(entry);
    return content;
}

// Adds and overwrites, but removes nothing: files that `content` does not name stay as they are.
inline void lay(const std::filesystem::path& folder, const FolderContent& content) {
    for (auto& [name, text] : content) {
        std::filesystem::create_directories((folder / name).parent_path());
        write_text(folder / name, text);
    }
}

// The launcher's copy of the SDK as a test has laid it there.
struct LaidSdk final : enhancer::Sdk {
    explicit LaidSdk(files::Path folder) : place(std::move(folder)) {}
    const files::Path& folder() const override { return place; }
    bool is_reviewed() const override { return false; }
    // Fetching the SDK fails here, so a test depends on what `lay_sdk` has put into the folder.
    Result<> ensure(std::stop_token) override { return fail("Nobody publishes an SDK here."); }
    const files::Path place;
};

// Somebody's own Windows game with older libraries, and the newer ones in the launcher's copy of the SDK.
struct EnhancedGame : Profile {
    static constexpr std::string_view named = R"({"gameId":"boats"})";
    const files::Path root = folder / "Boats", sdk = folder / "streamline-sdk-v2",
                      backups = folder / "exe-dlss-backups", pack = folder / "experimental-dlss5-pack";
    const FolderContent original = {{"Boats.exe", windows_program()},
                                    {"NVNGX_DLSS.dll", x64_library("old resolution")},
                                    {"plugins/sl.common.dll", x64_library("old runtime")},
                                    {"plugins/nvngx_dlssg.dll", windows_program("32-bit")},
                                    {"DXGI.dll", "the game's own"},
                                    {"dlss5.ini", "; mine"}};
    // Not const, unlike `original`: a test may change it and call `lay_sdk` again, which writes
    // the files and a receipt to match.
    FolderContent newer = {{"sl.interposer.dll", x64_library("interposer")},
                           {"sl.common.dll", x64_library("new runtime")},
                           {"nvngx_dlss.dll", x64_library("new resolution")}};
    LaidSdk laid_sdk{sdk};
    enhancer::OneAtATime work{Rank::feature, "Library busy."};
    Desktop desktop;

    EnhancedGame() {
        states.add(*desktop.shell);
        states.add<enhancer::Sdk>(laid_sdk);
        states.add(work);
        // The files come first, because the import below validates Boats.exe on the disk.
        lay(root, original);
        lay_sdk();
        (void)library::import_executable(*(*store.lock())->library, "boats", "Boats",
                                         files::validate_windows_executable(root / "Boats.exe").value());
    }
    void lay_sdk() const {
        lay(sdk, newer);
        enhancer::StreamlineReceipt receipt{.version = "2.14.16", .archive_sha256 = std::string(64, 'a')};
        // The receipt gets the digest of each file as it was laid, so the two agree until a test
        // alters a file afterwards.
        for (auto& [name, content] : newer) receipt.files[name] = sha256_hex(content);
        (void)store::write_state_file(sdk / store::streamline_receipt.name, receipt, store::streamline_receipt.limit);
    }
    // A pack with a library that the game has too, under a name in other letters, and one that it lacks.
    void bring_pack(std::string_view hook = "hook") {
        lay(folder / "brought", {{"dxgi.dll", x64_library(hook)}, {"nvngx_dlssnr.dll", x64_library("neural")}});
        (void)enhancer::import_pack(store, pack, folder / "brought", files::always);
    }
    std::string operator()(std::string_view command) const { return Profile::operator()(command, named); }
    FolderContent now() const { return content_of(root); }
};
