/*
 * Fetches a shareware episode for one of two engines and puts it where the engine will use it: a
 * file beside the program for DevilutionX, a folder passed as a start argument for RigelEngine.
 * Both installs read what they need under the library lock, let it go for the slow checks and the
 * download, then take it again and look anew, because the library may have changed. A
 * storage::BusyGame made under that second lock covers the writing of the files. Content is
 * checked by hash before it gets its final name, and existing data that differs is left where it
 * is.
 */
#include "launch/programs/shareware.h"
#include "archive/zip.h"
#include "base/digest.h"
#include "base/public_address.h"
#include "base/text.h"
#include "catalogue/release_feed.h"
#include "files/guards.h"
#include "launch/state.h"
#include "library/document.h"
#include "net/endpoints.h"
#include "platform/runner.h"
#include "preferences/document.h"
#include "storage/busy.h"
#include "storage/state.h"
#include <fmt/format.h>

namespace launch {

using files::Kind, files::Path;

// A size of 0 stands for an unknown one: download then falls back to largest_unknown, and the hash
// alone decides.
constinit const json::Record DiabloEpisode::table = {"DiabloEpisode", json::strict, {
    json::required("url", &DiabloEpisode::url),
    json::required("bytes", &DiabloEpisode::bytes),
    json::required("sha256", &DiabloEpisode::sha256)}};

constinit const json::Record DukeEpisode::table = {"Package", json::strict, {
    json::required("url", &DukeEpisode::url),
    json::required("archiveBytes", &DukeEpisode::archive_bytes),
    json::required("archiveSha256", &DukeEpisode::archive_sha256),
    json::required("files", &DukeEpisode::files)}};

constinit const json::Record Shareware::table = {"Shareware", json::strict, {
    json::required("devilutionx", &Shareware::devilutionx),
    json::required("rigelengine", &Shareware::rigelengine)}};

namespace {

constexpr std::uint64_t largest_unknown = 64 << 20;
constexpr const char* the_episode = "the shareware episode";

struct Wanted {
    // The references point to the caller's strings, which must live until download returns.
    const std::string& url;
    std::uint64_t bytes;
    const std::string& sha256;
    const char *unreachable, *refused, *different;            // what the player is told
};

Result<std::string> download(net::Client& client, net::Profile profile, const Wanted& wanted, std::stop_token stop) {
    profile.largest_answer = profile.largest_refusal = wanted.bytes ? wanted.bytes : largest_unknown;
    auto stream = client.open(profile, {.address = wanted.url, .stop = std::move(stop)});
    if (!stream) return fail(stream.error() == net::Failure::too_large ? wanted.different : wanted.unreachable);
    if (!stream->head().good()) return fail(wanted.refused);
    auto content = stream->rest();
    // An answer that grows too large is not an interruption; it goes on to the next test and is
    // reported as different content.
    if (!content && content.error() != net::Failure::too_large) return fail("Shareware download interrupted.");
    if (!content || (wanted.bytes && content->size() != wanted.bytes) || sha256_hex(*content) != wanted.sha256)
        return fail(wanted.different);
    return std::move(*content);
}

// Goes from cheap to costly: the file is hashed only when its kind and size fit. A size that
// cannot be read comes back as the largest number and so matches no wanted one.
Result<bool> is_file(const Path& path, std::uint64_t bytes, std::string_view sha256) {
    files::Failure failure;
    return files::kind_of(path) == Kind::file && (!bytes || std::filesystem::file_size(path, failure) == bytes) &&
           TRY(files::sha256_file(path)) == sha256;
}

// ---- Diablo

constexpr std::string_view devilutionx = "devilutionx";

// Where the engine looks for it: beside its program.
Result<Path> diablo_target(const Core& core) {
    TRY(storage::ensure_game_not_busy(core, devilutionx));
    const library::Entry* entry = core.library->find(devilutionx);
    if (!entry || !entry->now.managed) return fail("Install DevilutionX in Tolvu first.");
    const auto& installed = entry->now.managed->current;
    const Path library = TRY(storage::resolve_installation_root(core.storage->locations, devilutionx, installed));
    if (!files::path_inside(installed.root, installed.executable))
        return fail("Could not verify the managed DevilutionX folder.");
    // The program's folder relative to the library: for /games/app/bin/devilutionx in the library
    // /games it is app/bin, and the target becomes /games/app/bin/spawn.mpq.
    const auto folder = files::path_inside(library, installed.executable.parent_path());
    if (!folder) return fail("Invalid DevilutionX executable folder.");
    return files::join_archive_entry(library, (*folder / "spawn.mpq").generic_string());
}

// Has three outcomes: false when nothing is there, true when size and hash fit, and an error for a
// different file, which therefore is not overwritten.
Result<bool> has_episode(const Path& target, const DiabloEpisode& episode) {
    const Kind kind = files::kind_of(target);
    if (kind == Kind::missing) return false;
    if (kind == Kind::unreadable) return fail("Could not check the existing shareware data.");
    if (!TRY(is_file(target, episode.bytes, episode.sha256)))
        return fail("A different spawn.mpq already exists. Move it yourself to install the verified episode.");
    return true;
}

Result<> place_episode(Store& store, const Path& target, std::string_view content) {
    // The temporary file stands in the target's own folder, so that it can take its final name by
    // a rename. A name that could not be reserved counts as a failed create.
    const auto temporary = storage::Scratch::reserve(store, target.parent_path(), ".tmp");
    const auto failed = temporary ? files::place(target, content, temporary->path) : files::Step::create;
    if (!failed) return {};
    if (failed == files::Step::create) return fail("Could not stage the shareware data.");
    if (failed != files::Step::rename) return fail("Could not save the shareware data.");
    return fail("Could not install spawn.mpq. Check the game folder and try again.");
}

// ---- Duke Nukem II

constexpr std::string_view rigelengine = "rigelengine";

Result<Path> duke_folder(const Core& core) {
    TRY(storage::ensure_game_not_busy(core, rigelengine));
    const library::Entry* entry = core.library->find(rigelengine);
    if (!entry || !entry->now.managed) return fail("Install RigelEngine in Tolvu first.");
    return files::join_archive_entry(core.data_folder, "shareware/rigelengine");
}

// The archive's folders are left away.
Path place_of(const files::OwnedFile& file, const Path& folder) { return folder / Path(file.path).filename(); }

std::uint64_t size_of(const DukeEpisode& episode) {
    std::uint64_t bytes = 0;
    for (auto& file : episode.files) bytes += file.bytes;
    return bytes;
}

// Checks the listed files and ignores others in the folder. One missing or changed file gives an
// error and not false, so that nothing is unpacked over a folder the player may have changed.
Result<bool> has_episode(const Path& folder, const DukeEpisode& episode) {
    const Kind kind = files::kind_of(folder);
    if (kind == Kind::missing) return false;
    if (kind != Kind::folder) return fail("The shareware folder is unavailable.");
    for (auto& file : episode.files) {
        const Path path = place_of(file, folder);
        if (files::kind_of(path) == Kind::unreadable) return fail("Could not read shareware data.");
        if (!TRY(is_file(path, file.bytes, file.sha256)))
            return fail("The existing shareware folder contains missing or changed data. Move the folder before "
                        "reinstalling.");
    }
    return true;
}

// From wherever the archive's site keeps it.
net::Profile mirror_profile(const std::string& url) {
    const auto address = Address::parse(url);
    return {.connect = {}, .head = {}, .read = {}, .whole = net::Seconds(90), .most_redirects = 5,
            .follows = [site = address ? address->host : ""](const Address& next) {
                // The dot belongs to the comparison: from site.example a redirect may go to
                // dl.site.example but not to mysite.example.
                return is_plain_https(next) && (next.host == site || next.host.ends_with("." + site));
            }};
}

Result<> unpack_file(const archive::Zip& zip, const files::OwnedFile& file, const Path& folder) {
    const auto* entry = zip.find(file.path);
    if (!entry) return fail("Missing reviewed shareware data.");
    // The size stated in the archive has to fit before the entry is unpacked; the hash of the
    // content is checked later, in the staging folder.
    if (entry->size != file.bytes) return fail("Unexpected shareware file size.");
    const auto source = zip.read(*entry);
    const auto content = source ? archive::read_rest(*source, file.bytes) : std::nullopt;
    auto unpacked = files::create(place_of(file, folder), true);
    if (!unpacked) return fail("Could not stage shareware data.");
    if (!content || unpacked->write(bytes_of(*content)) || unpacked->flush())
        return fail("Could not write shareware data.");
    return {};
}

Result<> unpack_episode(Store& store, const archive::Zip& zip, const DukeEpisode& episode, const Path& folder) {
    const Path parent = folder.parent_path();
    if (files::make_folders(parent)) return fail("Could not create the shareware folder.");
    // Made beside the final folder, so that it can become that folder by one rename.
    const auto staging = storage::Scratch::make(store, parent, ".tmp");
    if (!staging) return fail("Could not stage the shareware files.");
    for (auto& file : episode.files) TRY(unpack_file(zip, file, staging->path));
    // Reads the staged files back from the disk and compares their hashes, so a bad one stops the
    // install before the folder gets its final name.
    TRY(has_episode(staging->path, episode));
    // Flushing comes before the rename, so that the final name does not reach the disk ahead of
    // the entries inside. The rename fails if a folder has appeared there meanwhile.
    if (files::flush_folder(staging->path) || files::rename_without_replace(staging->path, folder))
        return fail("Could not activate the shareware folder.");
    (void)files::flush_folder(parent);
    return {};
}

Result<> download_episode(Store& store, net::Client& client, const DukeEpisode& episode, std::stop_token stop) {
    constexpr const char* different = "The shareware download did not match the verified archive.";
    const std::string content = TRY(download(
        client, mirror_profile(episode.url),
        {episode.url, episode.archive_bytes, episode.archive_sha256,
         "Could not download the Duke Nukem II shareware archive.", different, different},
        std::move(stop)));
    const auto zip = archive::Zip::open(archive::Input(content));
    if (!zip) return fail("Invalid shareware ZIP.");

    auto core = TRY(store.lock());                            // much may have changed meanwhile
    // Asks again whether the engine is installed and not busy, as the first answer dates from
    // before the download.
    const Path folder = TRY(duke_folder(*core));
    // Made while the lock is still held, so that the game cannot become busy with something else
    // after the test in duke_folder. It lives to the end of the function and so covers the
    // unpacking.
    const storage::BusyGame installing(store, *core, std::string(rigelengine));
    core.release();
    if (TRY(has_episode(folder, episode))) return {};
    return unpack_episode(store, *zip, episode, folder);
}

// Unless the player starts the engine in another way.
Result<std::string> start_with_episode(Core& core, const Path& folder) {
    const library::Entry* entry = core.library->find(rigelengine);
    if (!entry) return fail("Missing RigelEngine installation.");
    if (!is_valid_utf8(folder.native())) return fail("Invalid shareware folder name.");
    const std::vector<std::string> arguments = {
        platform::Runner::find(core.launch->configuration_folder).spell(folder)};
    // Empty arguments get the folder; equal ones need no change; others are the player's and stay,
    // with a message that names the folder.
    if (entry->now.arguments.empty()) {
        library::Entry ready = *entry;
        ready.now.arguments = arguments;
        TRY(put_library_entry(*core.library, std::move(ready)));
    } else if (entry->now.arguments != arguments) {
        return fmt::format("Episode one is installed in {}. Your custom launch arguments are active.", folder.native());
    }
    return "Duke Nukem II shareware is ready. Launch RigelEngine to play episode one.";
}

}

Result<std::string> install_diablo_episode(Store& store, net::Client& client, const DiabloEpisode& episode,
                                           std::stop_token stop) {
    constexpr const char* there_already = "The verified shareware episode is already installed.";
    auto core = TRY(store.lock());
    const Path target = TRY(diablo_target(*core));
    const bool is_offline = core->preferences->is_offline();
    core.release();
    if (TRY(has_episode(target, episode))) return there_already;
    // Comes after the look at the target, so an episode that is in place is reported even when
    // offline.
    if (is_offline) return fail("Enable online features to download the shareware episode.", "offline");
    TRY(files::ensure_free_space(target.parent_path(), episode.bytes, the_episode));

    net::Profile profile = catalogue::github_download_profile(client.endpoints().site);
    profile.whole = net::Seconds(120);
    constexpr const char* unreachable = "Could not download the Diablo shareware episode.";
    const std::string content = TRY(download(
        client, std::move(profile),
        {episode.url, episode.bytes, episode.sha256, unreachable, unreachable,
         "The shareware download did not match the verified release."},
        std::move(stop)));

    auto core_again = TRY(store.lock());
    // An update during the download can move the program to another folder. The file would then
    // land beside a program that is no longer in use, so this ends in an error.
    if (TRY(diablo_target(*core_again)) != target) return fail("The DevilutionX installation changed. Try again.");
    const storage::BusyGame installing(store, *core_again, std::string(devilutionx));
    core_again.release();
    if (TRY(has_episode(target, episode))) return there_already;
    TRY(place_episode(store, target, content));
    return "Diablo shareware is ready. Launch DevilutionX to play.";
}

Result<std::string> install_duke_episode(Store& store, net::Client& client, const DukeEpisode& episode,
                                         std::stop_token stop) {
    auto core = TRY(store.lock());
    const Path folder = TRY(duke_folder(*core)), disk = core->data_folder;
    const bool is_offline = core->preferences->is_offline();
    core.release();
    // With the files in place this goes straight to the start arguments, so a run can set them
    // without a download, even offline.
    if (!TRY(has_episode(folder, episode))) {
        if (is_offline) return fail("Enable online features to download shareware.", "offline");
        // Measured at the data folder, because the shareware folder need not exist yet.
        TRY(files::ensure_free_space(disk, size_of(episode), the_episode));
        TRY(download_episode(store, client, episode, std::move(stop)));
    }
    auto core_again = TRY(store.lock());
    return start_with_episode(*core_again, folder);
}

Result<bool> lacks_free_episode(Core& core, std::string game) {
    // A file that exists counts as present whatever it holds; its hash is left to the install.
    if (game == devilutionx) return files::kind_of(TRY(diablo_target(core))) == Kind::missing;
    if (game != rigelengine) return false;
    // duke_folder has already failed if the library has no such entry, so the answer of find can
    // be used here untested. Empty arguments count as lacking, because the engine would start
    // without being given the folder.
    return files::kind_of(TRY(duke_folder(core))) == Kind::missing || core.library->find(game)->now.arguments.empty();
}

}
