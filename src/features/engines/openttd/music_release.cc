/*
 * Fetches a pinned music release and cuts its files out of it. The manifest read by reviewed_music
 * gives sizes and SHA-256 digests for three layers: the ZIP archive, the tar file in it, and each
 * file in that. download_music checks the first two and returns the tar file in memory;
 * stage_music checks the third while it writes the files to a folder.
 */
#include "engines/openttd/music_release.h"
#include "archive/zip.h"
#include "base/digest.h"
#include "base/public_address.h"
#include "catalogue/documents.h"
#include "catalogue/release_feed.h"
#include "files/guards.h"
#include "net/endpoints.h"
#include <charconv>

namespace engines::openttd {

constinit const json::Record Song::table = {"Member", json::lenient, {
    json::required("name", &Song::name),
    json::required("offset", &Song::offset),
    json::required("bytes", &Song::bytes),
    json::required("sha256", &Song::sha256)}};

constinit const json::Record MusicRelease::table = {"Pack", json::lenient, {
    json::required("url", &MusicRelease::url),
    json::required("archiveBytes", &MusicRelease::archive_bytes),
    json::required("archiveSha256", &MusicRelease::archive_sha256),
    json::required("tarMember", &MusicRelease::tar_member),
    json::required("tarBytes", &MusicRelease::tar_bytes),
    json::required("tarSha256", &MusicRelease::tar_sha256),
    json::required("files", &MusicRelease::files)}};

namespace {

// The content of the file of that name, in whatever folder. 0, where no content can be, when there is none.
std::uint64_t find_in_tar(std::string_view tar, const std::string& name) {
    // A tar file is a run of 512-byte blocks: a header for each member, then its content, padded
    // to whole blocks. The header begins with the path, in up to 100 bytes, and has the size in
    // octal digits from byte 124 on.
    constexpr std::size_t block = 512, size_field = 124;
    for (std::size_t header = 0; header + block <= tar.size();) {
        std::uint64_t size = 0;
        const char* digits = tar.data() + header + size_field;
        // Where there are no digits, as in the zero blocks that end a tar file, the size stays 0
        // and the loop moves on by one block.
        std::from_chars(digits, digits + 11, size, 8);
        const std::string_view path = tar.substr(header, 100);
        if (Path(path.substr(0, path.find('\0'))).filename() == name) return header + block;
        if (size > tar.size()) break;
        // Rounds the content up to whole blocks: 513 bytes take (513 + 511) / 512 * 512 = 1024, so
        // the next header is 1536 bytes further on.
        header += block + (size + block - 1) / block * block;
    }
    return 0;
}

}

const MusicRelease& reviewed_music() {
    static const auto read_once =
        catalogue::read_document<MusicRelease>("openmsx.json", "Invalid reviewed OpenMSX manifest");
    return read_once;
}

Result<std::string> download_music(net::Client& client, const MusicRelease& release, std::stop_token stop) {
    const auto different = fail("The OpenMSX download does not match the official archive.");
    net::Profile profile = catalogue::github_download_profile(client.endpoints().site);
    profile.whole = net::Seconds(30);
    profile.largest_answer = release.archive_bytes;
    profile.follows = is_plain_https;                         // whoever has it: its bytes are known
    auto answer = client.open(profile, {.address = release.url, .stop = std::move(stop)});
    // Too many bytes can show at opening or only while reading, so both places give the same
    // answer as a wrong digest.
    if (!answer && answer.error() == net::Failure::too_large) return different;
    if (!answer) return fail("Could not download OpenMSX from OpenTTD.");
    if (!answer->head().good()) return fail("The OpenTTD download server could not provide OpenMSX.");
    const auto archive = answer->rest();
    if (!archive && archive.error() == net::Failure::too_large) return different;
    if (!archive) return fail("The OpenMSX download was interrupted.");
    // Checked before the archive is opened, so that the ZIP reader gets no other bytes than the
    // pinned ones.
    if (archive->size() != release.archive_bytes || sha256_hex(*archive) != release.archive_sha256) return different;

    const auto zip = archive::Zip::open(archive::Input(*archive));
    if (!zip) return fail("Could not read the reviewed OpenMSX archive.");
    const auto* member = zip->find(release.tar_member);
    if (!member) return fail("The OpenMSX package is missing.");
    const auto source = zip->read(*member);
    // The one byte more lets a longer member show itself: with 1000 bytes pinned, 1001 can arrive,
    // and the size check below refuses them.
    auto tar = source ? archive::read_rest(*source, release.tar_bytes + 1) : std::nullopt;
    if (!tar) return fail("The OpenMSX package is incomplete.");
    if (tar->size() != release.tar_bytes || sha256_hex(*tar) != release.tar_sha256)
        return fail("The OpenMSX package does not match the reviewed files.");
    return std::move(*tar);
}

Result<> stage_music(const MusicRelease& release, std::string_view tar, const Path& folder) {
    const auto write = [](const Path& path, std::string_view content) {
        auto file = files::create(path, true);
        return file && !file->write(bytes_of(content));
    };
    for (const Song& song : release.files) {
        const std::uint64_t offset = song.offset ? song.offset : find_in_tar(tar, song.name);
        // Unsigned sums wrap around: an offset of 2^64 - 1 plus 2 bytes gives 1, which would pass
        // the comparison with the tar's size below.
        if (offset + song.bytes < offset) return fail("Invalid OpenMSX file size.");
        if (offset == 0 || offset + song.bytes > tar.size()) return fail("Missing reviewed OpenMSX file.");
        const std::string_view content = tar.substr(offset, song.bytes);
        if (sha256_hex(content) != song.sha256) return fail("An OpenMSX file differs from the reviewed release.");
        const Path path = TRY(files::join_archive_entry(folder, song.name));
        // The pack is flat. A name such as "a/b.mid" would put a folder in it, which state_of in
        // music.cc could not match with its count of entries.
        if (path.parent_path() != folder) return fail("An OpenMSX file has an invalid path.");
        if (!write(path, content)) return fail("Could not stage the OpenMSX files.");
    }
    // The marker comes after every file has passed, and the flush after the marker, so the caller
    // renames a folder whose content has been sent to the disk.
    if (!write(folder / music_marker, release.archive_sha256) || files::flush_disk(folder))
        return fail("Could not record the OpenMSX installation.");
    return {};
}

}
