/*
 * Fetches the Streamline SDK archive, unpacks chosen members into the launcher's folder and later
 * tells whether that copy is still whole. The expected length and digest come from a configuration
 * file, without which nothing is fetched. An install goes from download through staging under a
 * pending name to renaming, and ends with a receipt of digests. Reading the receipt hashes the
 * files again, so a copy counts only while they match it. Leftovers are cleared before and after
 * each attempt.
 */
#include "enhancer/streamline.h"
#include "archive/staging.h"
#include "archive/zip.h"
#include "base/digest.h"
#include "base/text.h"
#include "catalogue/release_feed.h"
#include "enhancer/module.h"
#include "files/guards.h"
#include "net/endpoints.h"
#include "store/state_files.h"
#include <fmt/format.h>

namespace enhancer {
namespace {

using files::Path;

constexpr const char* releases = "https://github.com/NVIDIA-RTX/Streamline/releases";
// 310 times 1,048,576 bytes, the limit that `too_large` names; change both together.
constexpr std::uint64_t largest_archive = 325'058'560;
constexpr const char* download_name = "streamline-download.zip";
// Staging, renaming and clean-up all build on this suffix, and scan.cc passes over names that end
// in it.
constexpr std::string_view pending = ".pending";
constexpr auto& receipt_file = store::streamline_receipt;
constexpr const char* no_download =
    "Could not download NVIDIA Streamline SDK from GitHub Releases. Check your connection and try again.";
constexpr const char* too_large = "Streamline SDK download exceeded its 310 MiB limit.";

// The archive that somebody looked at.
struct ReviewedArchive {                                      // `streamline.json`
    std::uint64_t bytes = 0;
    std::string sha256;
    static const json::Record table;
};

// `entry` is the path inside the archive, `name` the plain file name on disk. Names must stay free
// of folders, because read_streamline_receipt refuses a receipt that has a separator in one. A
// member that is not required may be absent and is then left out of the receipt.
struct Member { const char *entry, *name; bool is_required; };
constexpr Member members[] = {
    {"bin/x64/sl.interposer.dll", "sl.interposer.dll", true},
    {"bin/x64/sl.common.dll", "sl.common.dll", true},
    {"bin/x64/sl.dlss.dll", "sl.dlss.dll", true},
    {"bin/x64/sl.dlss_d.dll", "sl.dlss_d.dll", false},
    {"bin/x64/sl.dlss_g.dll", "sl.dlss_g.dll", false},
    {"bin/x64/sl.directsr.dll", "sl.directsr.dll", false},
    {"bin/x64/sl.nis.dll", "sl.nis.dll", true},
    {"bin/x64/sl.reflex.dll", "sl.reflex.dll", false},
    {"bin/x64/sl.pcl.dll", "sl.pcl.dll", false},
    {"bin/x64/sl.deepdvc.dll", "sl.deepdvc.dll", false},
    {"bin/x64/nvngx_dlss.dll", "nvngx_dlss.dll", false},
    {"bin/x64/nvngx_dlssd.dll", "nvngx_dlssd.dll", false},
    {"bin/x64/nvngx_dlssg.dll", "nvngx_dlssg.dll", false},
    {"bin/x64/nvngx_deepdvc.dll", "nvngx_deepdvc.dll", false},
    {"bin/x64/nvngx_dlss.license.txt", "LICENSE-NVIDIA-NGX-DLSS.txt", true},
    {"bin/x64/nis.license.txt", "LICENSE-NVIDIA-NIS.txt", true},
    {"bin/x64/reflex.license.txt", "LICENSE-NVIDIA-Reflex.txt", false},
};

// A missing file, unreadable JSON and a malformed digest all give the same empty answer, which
// install_streamline_sdk reports as a failed download.
std::optional<ReviewedArchive> reviewed_archive(const Path& configuration_folder) {
    const auto text = files::read_whole(configuration_folder / "streamline.json", 4'096);
    auto archive = text ? json::read<ReviewedArchive>(*text) : fail("");
    if (!archive || !is_sha256_text(archive->sha256)) return std::nullopt;
    return std::move(*archive);
}

// Hashes each piece as it is written, so the archive need not be held in memory. Length and digest
// are compared only at the end: until this succeeds, the file on disk is unchecked and must not be
// unpacked.
Result<> download(net::Stream& stream, files::File& file, const ReviewedArchive& reviewed) {
    Sha256 digest;
    std::vector<std::byte> piece(65'536);
    std::uint64_t total = 0;
    while (true) {
        const auto count = stream.read(piece);
        if (!count)
            return fail(count.error() == net::Failure::too_large ? too_large
                                                                 : "Streamline SDK download was interrupted.");
        // A read of zero bytes is the end of the stream, not an error.
        if (!*count) break;
        total += *count;
        digest.add(std::span(piece).first(*count));
        if (file.write(std::span(piece).first(*count))) return fail("Could not save Streamline SDK archive to disk.");
    }
    if (total == reviewed.bytes && hex(digest.finish()) == reviewed.sha256) return {};
    return fail("Streamline SDK archive length or SHA-256 did not match NVIDIA's v2.14.16 release. Nothing was "
                "installed.");
}

// Writes a member beside its place and answers its digest.
Result<std::string> stage(const archive::Zip& zip, const archive::ZipEntry& entry, const Path& folder,
                          const char* name) {
    // The declared size is checked before anything is read or created; an empty member is refused
    // as well.
    if (entry.size < 1 || entry.size > largest_module)
        return fail(fmt::format("Streamline file {} exceeded its size bound.", name));
    const Path target = folder / name, staged = Path(target) += pending;
    // Writing through a link would change a file somewhere else, so both the final and the pending
    // name are checked before the leftover is removed.
    if (files::is_link(target) || files::is_link(staged))
        return fail("Streamline destination contains an unsafe symbolic link.");
    (void)files::remove(staged);
    auto file = files::create(staged, true);
    if (!file) return fail("Could not stage Streamline SDK binary.");
    constexpr const char* damaged = "Could not extract Streamline SDK binary.";
    const auto content = zip.read(entry);
    if (!content) return fail(damaged);
    // `wording` keeps only pointers into this text, so it has to live until write_entry returns.
    const std::string other_size = fmt::format("Extracted Streamline file {} size is invalid.", name);
    const archive::WriteWording wording = {damaged, other_size.c_str(), other_size.c_str(), damaged};
    std::string sha256 = TRY(archive::write_entry(*content, std::move(*file), entry.size, wording, files::always));
    // write_entry took over the file, hence the second opening. Flushing here puts the content on
    // disk before unpack gives it its final name.
    if (auto written = files::open(staged); !written || written->flush()) return fail(damaged);
    return sha256;
}

// Nothing takes its place before all of it is there. The receipt comes last: until then the copy does not count.
Result<> unpack(const Path& folder, const Path& archive, const ReviewedArchive& reviewed) {
    auto file = files::open(archive);
    if (!file) return fail("Downloaded Streamline archive is unavailable.");
    // Hashes the archive again from disk, so the check covers what was stored and not just what
    // arrived.
    const auto sha256 = files::sha256_file(archive);
    if (!sha256) return fail("Could not read downloaded Streamline archive.");
    if (*sha256 != reviewed.sha256)
        return fail("Streamline SDK checksum did not match NVIDIA's verified release digest. Nothing was installed.");
    const auto input = archive::Input::of(std::move(*file));
    if (!input) return fail("Streamline archive could not be reopened.");
    const auto zip = archive::Zip::open(*input);
    if (!zip) return fail("Streamline archive is not a valid ZIP file.");

    StreamlineReceipt receipt{.version = std::string(streamline_version), .archive_sha256 = *sha256};
    // A failure in this loop leaves the files in use as they were; only pending ones remain, and
    // the caller's clean-up removes them.
    for (auto& [entry_name, name, is_required] : members) {
        if (const auto* entry = zip->find(entry_name)) receipt.files[name] = TRY(stage(*zip, *entry, folder, name));
        else if (is_required)
            return fail(fmt::format("Required file {} was missing from the verified Streamline archive.", name));
    }
    // If a rename fails halfway, old and new files are mixed. An earlier receipt then no longer
    // matches the replaced files whose digests differ, so the copy is not taken for whole.
    for (auto& [name, digest] : receipt.files)
        if (files::rename((folder / name) += pending, folder / name))
            return fail(fmt::format("Could not activate Streamline binary {}.", name));
    const std::string notice =
        fmt::format("NVIDIA Streamline SDK v{0} (MIT / NVIDIA NGX Redistributable)\n"
                    "Source & Release Tag: {1}/tag/v{0}\nArchive SHA-256: {2}\n",
                    streamline_version, releases, *sha256);
    const Path source = folder / "SOURCE-Streamline.txt";
    if (files::replace(source, notice, Path(source) += pending))
        return fail("Could not retain Streamline SDK source notice.");
    return store::write_state_file(folder / receipt_file.name, receipt, receipt_file.limit);
}

Result<> fetch_and_unpack(const Path& folder, net::Client& client, const ReviewedArchive& reviewed,
                          std::stop_token stop) {
    // Starts from the profile for GitHub downloads and sets its own limits: 300 seconds for the
    // whole transfer, and the archive limit for the answer.
    net::Profile profile = catalogue::github_download_profile(client.endpoints().site);
    profile.whole = net::Seconds(300);
    profile.largest_answer = largest_archive;
    // The version goes in twice, as the tag and within the file name.
    const auto address = fmt::format("{0}/download/v{1}/streamline-sdk-v{1}.zip", releases, streamline_version);
    auto stream = client.open(profile, {.address = address, .stop = std::move(stop)});
    // Too large an answer gets its own message. Other failures and a bad status share the general
    // one.
    if (!stream && stream.error() == net::Failure::too_large) return fail(too_large);
    if (!stream || !stream->head().good()) return fail(no_download);
    const Path archive = folder / download_name;
    auto file = files::create(archive, true);
    if (!file) return fail("A previous Streamline SDK download is still cleaning up. Retry shortly.");
    // Only a verified archive gets past this line. The handle is then given up by assigning an
    // empty file, before unpack opens the archive by its path.
    TRY(download(*stream, *file, reviewed));
    *file = {};
    return unpack(folder, archive, reviewed);
}

}

constinit const json::Record ReviewedArchive::table = {"StreamlineArchive", json::strict, {
    json::required("bytes", &ReviewedArchive::bytes),
    json::required("sha256", &ReviewedArchive::sha256)}};

constinit const json::Record StreamlineReceipt::table = {"StreamlineReceipt", json::lenient, {
    json::required("version", &StreamlineReceipt::version),
    json::required("archiveSha256", &StreamlineReceipt::archive_sha256),
    json::required("files", &StreamlineReceipt::files)}};

// Reads each listed file in full, so a call costs as much as hashing the whole copy. One missing
// or changed file makes the entire copy count as absent.
std::optional<StreamlineReceipt> read_streamline_receipt(const Path& folder) {
    const Path path = folder / receipt_file.name;
    if (files::kind_of(path) != files::Kind::file) return std::nullopt;
    auto receipt = store::read_state_file<StreamlineReceipt>(path, receipt_file.limit);
    // Also turns away a receipt that lists no files, which would otherwise pass the loop below
    // without a single check.
    if (!receipt || !receipt->files.contains("sl.interposer.dll")) return std::nullopt;
    for (auto& [name, sha256] : receipt->files) {
        // The names are joined to the folder, so "../x.dll" or "sub/x.dll" would lead out of it or
        // below it.
        if (name.find_first_of("/\\") != name.npos || name.contains("..")) return std::nullopt;
        const auto now = hash_module(folder / name);
        if (!now || now->sha256 != sha256) return std::nullopt;
    }
    return std::move(*receipt);
}

bool is_streamline_reviewed(const Path& configuration_folder) {
    return reviewed_archive(configuration_folder).has_value();
}

Result<> install_streamline_sdk(const Path& folder, net::Client& client, const Path& configuration_folder,
                                std::stop_token stop) {
    if (files::is_link(folder)) return fail("Streamline SDK directory cannot be a symbolic link.");
    if (files::make_folders(folder)) return fail("Could not create local Streamline SDK folder.");
    clean_streamline_download(folder);
    // The clean-up just before leaves links in place, so one under the download's name is still
    // there to be refused here.
    if (files::is_link(folder / download_name)) return fail("Streamline download staging path is unsafe.");
    const auto reviewed = reviewed_archive(configuration_folder);
    if (!reviewed) return fail(no_download);
    // The result is kept instead of returned at once, so that the clean-up runs after success and
    // failure alike; after success it removes the archive.
    auto installed = fetch_and_unpack(folder, client, *reviewed, std::move(stop));
    clean_streamline_download(folder);
    return installed;
}

// Does nothing if the folder is missing. It goes by name alone, so it must not run during an
// install, whose archive and pending files it would delete.
void clean_streamline_download(const Path& folder) {
    if (files::kind_of(folder) != files::Kind::folder) return;
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const std::string name = entry->path().filename();
        const bool is_ours = name == download_name || name.ends_with(pending);
        if (is_ours && !files::is_link(entry->path())) (void)files::remove(entry->path());
    }
}

}
