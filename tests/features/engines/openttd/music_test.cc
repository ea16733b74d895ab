/*
 * Builds a small OpenTTD installation and a two-file music archive in memory, then installs,
 * inspects and removes that music through a scripted local web service. The fixture turns results
 * into short strings, so a test reads as a row of expected states and refusals. The release
 * description takes its sizes and hashes from the generated archive, which lets a test falsify one
 * detail at a time. Kills and edits in the middle of an operation check what is left in the game's
 * folder.
 */
#include "engines/openttd/music.h"
#include "preferences/document.h"
#include "storage/unfinished.h"
#include "support/killed.h"
#include "support/local_service.h"
#include "support/openttd.h"
#include "support/profile.h"
#include "support/zip.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace engines::openttd;

namespace {

// A file becomes a 512-byte header, its content and zeros up to the next multiple of 512; two zero
// blocks end the archive.
std::string tar(const std::vector<std::pair<std::string, std::string>>& files) {
    std::string archive;
    for (auto& [name, content] : files) {
        std::string header(512, '\0');
        // Both replacements put in as many bytes as they take out, so the header keeps its length.
        // The size is written in octal: 600 becomes 00000001130.
        header.replace(0, name.size(), name).replace(124, 11, fmt::format("{:011o}", content.size()));
        // 2 bytes get 510 of padding and 600 get 424. The outer remainder turns 512 into 0 for
        // content that fills its last block.
        archive += header + content + std::string((512 - content.size() % 512) % 512, '\0');
    }
    return archive + std::string(1024, '\0');
}

// OpenTTD is installed, and its server has music.
struct Game : Profile {
    // Members are initialised in the order of declaration. The release measures and hashes both
    // archives, so they come before it.
    const std::string music = tar({{"openmsx/one.mid", "la"}, {"openmsx/set.obm", std::string(600, 'x')}});
    const std::string archive = make_zip({{.name = "openmsx.tar", .content = music, .deflated = true}});
    MusicRelease release{
        "https://cdn.openttd.org/music.zip", archive.size(), sha256_hex(archive), "openmsx.tar", music.size(),
        sha256_hex(music),
        {{"set.obm", 0, 600, sha256_hex(std::string(600, 'x'))}, {"one.mid", 512, 2, sha256_hex("la")}}};
    const TemporaryFolder kept_by_service;
    support::LocalService service{{.folder = kept_by_service.path, .hosts = {"cdn.openttd.org"}}};
    net::Client client{service.endpoints()};
    const files::Path root = folder / "games/openttd/release-1", place = root / "baseset/tolvu-openmsx-0.4.2";

    Game() {
        auto core = *store.lock();
        REQUIRE(core->preferences->change([](auto& document) { document.settings.offline = false; }));
        REQUIRE(put_game(*core->library, "openttd", {{install_openttd(root, {{"baseset/readme.txt", "1"}}), {}}}));
        answer(archive);
    }
    void answer(std::string content) {
        service.script("GET https://cdn.openttd.org/music.zip", support::Reply{200, std::move(content)});
    }
    // The state is used as an index, so the enumerators have to keep this order, counted from 0.
    static std::string told(const Result<MusicState>& state) {
        return state ? std::array{"available", "installed", "modified"}[int(*state)] : "! " + state.error().text;
    }
    std::string state() { return told(music_state(store, release)); }
    std::string install() { return told(install_music(store, client, {}, release)); }
    std::string remove() { return told(remove_music(store, release)); }
};

}

TEST_CASE("OpenMSX comes and goes as a whole") {
    Game game;
    CHECK(game.state() == "available");
    CHECK(game.install() == "installed");
    CHECK(text_in(game.place / "one.mid") == "la");
    CHECK(text_in(game.place / ".tolvu-openmsx") == game.release.archive_sha256);
    CHECK(game.install() == "installed");
    CHECK(game.remove() == "available");
    CHECK(game.remove() == "available");
    // Counts only the direct entries of the root, so a working folder left beside them would show
    // up as a third.
    CHECK(std::distance(std::filesystem::directory_iterator(game.root), {}) == 2);

    CHECK(game.install() == "installed");
    write_text(game.place / "mine.mid", "");
    const char* not_ours = "! The OpenMSX folder has files Tolvu cannot replace or remove.";
    CHECK(game.state() == "modified");
    CHECK(game.install() == not_ours);
    CHECK(game.remove() == not_ours);
}

TEST_CASE("OpenMSX is not fetched for a disk that has no room for it") {
    Game game;
    // More than a disk can offer. The refusal has to come before the request, which the empty list
    // of requests proves.
    game.release.tar_bytes = UINT64_MAX / 2;
    CHECK(game.install().starts_with("! Free up at least "));
    CHECK(game.service.asked("GET https://cdn.openttd.org/music.zip").empty());
}

TEST_CASE("killed while OpenMSX goes, the next start has all of it or nothing; what the player changed stays") {
    Game game;
    REQUIRE(game.install() == "installed");
    TemporaryFolder data;                                     // as each attempt finds it
    copy_folder(game.folder.path, data.path);
    int step = 1;
    // Each round starts from the same copy and is killed one step later, until a removal runs to
    // its end and killed turns false.
    for (bool killed = true; killed; ++step) {
        copy_folder(data.path, game.folder.path);
        killed = killed_at(step, [&] { game.remove(); });
        // Loads the folder afresh, as the next start would, and lets it finish what the kill
        // interrupted.
        Store next{Rank::core, "Library busy.", app::load(game.folder.path).value()};
        storage::finish_leftovers(next);
        CHECK(std::distance(std::filesystem::directory_iterator(game.root), {}) == 2);
        const std::string state = game.state();
        // Still installed is a valid outcome only after a kill; a removal that ran through must
        // leave nothing.
        CHECK((state == "available" || (killed && state == "installed")));
    }
    // The last attempt is not killed, so this stands for at least nine kills and shows that the
    // loop tested something.
    CHECK(step > 10);

    copy_folder(data.path, game.folder.path);
    // Edits a song from within the removal, after it has begun with unchanged files.
    const At at(files::Step::rename, 1, game.root, [&] {
        write_text(game.place / "one.mid", "mine");
        return files::Failure();
    });
    CHECK(game.remove() == "! OpenMSX changed during removal. Its files were restored.");
    CHECK(text_in(game.place / "one.mid") == "mine");
}

TEST_CASE("only the reviewed OpenMSX is installed") {
    Game game;
    std::string changed = game.archive;
    // One flipped bit keeps the size right, so only the hash can tell; the other variant is a byte
    // too long.
    changed[40] ^= 1;
    for (auto& wrong : {changed, game.archive + "x"}) {
        game.answer(wrong);
        CHECK(game.install() == "! The OpenMSX download does not match the official archive.");
    }
    game.answer(game.archive);
    // A reference into the release in use: assigning to it changes what the next installation
    // expects.
    auto& song = game.release.files[1];
    const Song real = song;
    struct { Song song; const char* refusal; } cases[] = {
        {{"one.mid", 513, 2, real.sha256}, "! An OpenMSX file differs from the reviewed release."},
        {{"two.mid", 0, 2, real.sha256}, "! Missing reviewed OpenMSX file."},
        {{"one.mid", ~0ull, 2, real.sha256}, "! Invalid OpenMSX file size."},
        {{"a/one.mid", 512, 2, real.sha256}, "! An OpenMSX file has an invalid path."}};
    for (auto& [wrong, refusal] : cases) {
        song = wrong;
        CHECK(game.install() == refusal);
        CHECK(game.state() == "available");
    }
    song = real;
    // The player's file appears while the request is being answered, after the installation has
    // started.
    game.service.script("GET https://cdn.openttd.org/music.zip", [&](auto&) {
        write_file(game.place / "mine.mid", "");
        return support::Reply{200, game.archive};
    });
    CHECK(game.install() == "! The OpenMSX folder changed while the download was running.");
    CHECK(std::distance(std::filesystem::directory_iterator(game.root), {}) == 2);
}

TEST_CASE("the reviewed OpenMSX is described in full") {
    CHECK(reviewed_music().files.size() == 35);
    std::uint64_t bytes = 1024;
    // A song takes a header and its content rounded up to whole blocks: 600 bytes count as 512 +
    // 1024.
    for (const Song& song : reviewed_music().files) bytes += 512 + (song.bytes + 511) / 512 * 512;
    CHECK(bytes <= reviewed_music().tar_bytes);
}
