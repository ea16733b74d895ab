/*
 * Checks how a pack of graphics libraries is imported and how its state is read back. The importer
 * hands an archive, a folder or a single file to import_pack, then reads what was kept through
 * load_pack_status on the same root. That root lasts for a whole test, so an import meets what the
 * one before it left there, and the order of the calls decides what a check sees.
 */
#include "enhancer/pack.h"
#include "support/enhanced_game.h"
#include "support/killed.h"
#include "support/zip.h"
#include <doctest/doctest.h>

using namespace enhancer;

namespace {

// The same bytes serve for DLSS, proxy and add-on files alike, so the file's name decides what it
// is taken for.
const std::string neural = x64_library("neural");

struct Importer : Profile {
    const files::Path root = folder / "experimental-dlss5-pack";
    // Returns an empty string on success and the refusal's text otherwise, so one comparison
    // covers both outcomes.
    std::string bring(const files::Path& chosen) {
        const auto imported = import_pack(store, root, chosen, files::always);
        return imported ? "" : imported.error().text;
    }
    std::string bring_archive(const std::vector<ZipMember>& members) {
        write_text(folder / "pack.ZIP", make_zip(members));
        return bring(folder / "pack.ZIP");
    }
    std::string names() const {
        std::string names;
        for (auto& file : load_pack_status(root).files) names += file.file_name + " ";
        return names;
    }
};

constexpr const char* none = "No recognized 64-bit DLSS 5 (nvngx_dlssnr.dll / sl.dlss_nr.dll), OptiScaler, or RenoDX "
                             "binaries were found.";

}

TEST_CASE("of an archive, a folder or one file, a pack takes what it knows") {
    Importer player;
    CHECK(player.bring_archive({{"x64/NVNGX_DLSSNR.dll", neural}, {"readme.txt", "hello"}, {"a/dxgi.dll", neural},
                                {"b/DXGI.dll", neural, true}, {"ReShade.ini", "[a]"}}) == "");
    const auto status = load_pack_status(player.root);
    // Folders are dropped from the names. a/dxgi.dll and b/DXGI.dll differ only in case once that
    // is done, so one of them stays: the later.
    CHECK(player.names() == "DXGI.dll NVNGX_DLSSNR.dll ReShade.ini ");
    CHECK((status.installed && status.has_dlss5_binary && status.has_optiscaler_proxy && !status.has_renodx_addon));
    CHECK(status.source_name == "pack.ZIP");
    CHECK(content_of(player.root).size() == 4);

    // Three folders down is still searched, four is not. The empty dxgi.dll is passed over here,
    // while an archive that holds one is refused.
    lay(player.folder / "chosen", {{"1/2/3/Some.addon64", neural}, {"1/2/3/4/winmm.dll", neural}, {"dxgi.dll", ""}});
    CHECK(player.bring(player.folder / "chosen") == "");
    CHECK(player.names() == "Some.addon64 ");
    CHECK(player.bring(player.folder / "chosen/1/2/3/4/winmm.dll") == "");
    CHECK(player.names() == "winmm.dll ");
    CHECK(content_of(player.root).size() == 2);
    // Still a valid x64 library, but no longer the bytes that were imported, so the pack stops
    // counting as installed.
    write_text(player.root / "winmm.dll", x64_library("changed"));
    CHECK_FALSE(load_pack_status(player.root).installed);
}

TEST_CASE("a pack that is refused, or broken off, leaves the one before it") {
    Importer player;
    REQUIRE(player.bring_archive({{"winmm.dll", neural}}) == "");
    write_text(player.folder / "notes.txt", "");
    write_text(player.folder / "dxgi.dll", windows_program("32-bit"));
    std::filesystem::create_symlink(player.folder / "dxgi.dll", player.folder / "version.dll");
    // The imports run in this order while the array is built, all against the pack with winmm.dll,
    // which must survive every refusal.
    const std::pair<std::string, std::string> cases[] = {
        {player.bring_archive({{"dlss5.ini", "[a]"}}), none},
        {player.bring_archive({{"dxgi.dll", ""}}), "dxgi.dll exceeds safe file size limits."},
        {player.bring_archive({{"dxgi.dll", neural}, {"dlss5.ini", std::string("a\0b", 3)}}),
         "Configuration .ini file contains invalid binary NUL bytes."},
        {player.bring_archive({{.name = "dxgi.dll", .content = neural, .crc = 1}}),
         "Could not extract file from experimental pack .zip."},
        {player.bring_archive({{"../dxgi.dll", neural}}), none},
        {player.bring(player.folder / "notes.txt"),
         "Choose a .zip archive, a folder, or a recognized DLSS 5 / OptiScaler / RenoDX x64 DLL."},
        {player.bring(player.folder / "dxgi.dll"), "dxgi.dll is not a valid 64-bit Windows (x64 PE) graphics module."},
        {player.bring(player.folder / "version.dll"),
         "Selected experimental pack path is missing or is an unsafe symbolic link."}};
    for (auto& [answer, refusal] : cases) CHECK(answer == refusal);
    CHECK(player.names() == "winmm.dll ");

    int kills = 0;
    lay(player.folder / "next", {{"dxgi.dll", neural}});
    // Each round stops the import one step later, on top of what the last round left, until a
    // round runs to its end. That round is counted too, so more than 5 means at least five kills.
    for (bool killed = true; killed; ++kills) {
        killed = killed_at(kills + 1, [&] { (void)player.bring(player.folder / "next"); });
        CHECK((player.names() == "winmm.dll " || player.names() == "dxgi.dll "));
    }
    CHECK(kills > 5);
    CHECK(player.names() == "dxgi.dll ");
}
