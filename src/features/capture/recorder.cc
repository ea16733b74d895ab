/*
 * Installs the program that films, checks it and starts it. install_recorder downloads the archive
 * to a fixed name and compares its digest; only then does unpack extract the program under a
 * pending name, rename it and write the record last. recorder_ready later holds the program
 * against that record. Installation and remove_recorder_leftovers share the fixed names, so the
 * clean-up must not run while an installation does.
 */
#include "capture/recorder.h"
#include "archive/staging.h"
#include "archive/zip.h"
#include "base/digest.h"
#include "base/text.h"
#include "capture/library.h"
#include "capture/replay.h"
#include "files/guards.h"
#include "net/endpoints.h"
#include "store/state_files.h"
#include <unistd.h>

namespace capture {
namespace {

constexpr std::string_view archive_address = "/ffmpeg/builds/packages/ffmpeg-9.1-essentials_build.zip";
constexpr const char* archive_sha256 = RECORDER_SHA256;
constexpr std::string_view program_entry = "ffmpeg-9.1-essentials_build/bin/ffmpeg.exe";
constexpr std::string_view licence_entry = "ffmpeg-9.1-essentials_build/LICENSE";
constexpr std::uint64_t largest_archive = 146'800'640, largest_program = 314'572'800, longest_licence = 128'000;
constexpr std::size_t piece_size = 65'536;
constexpr std::uint64_t most_memory = 536'870'912;

constexpr auto& record_file = store::recorder_record;
constexpr const char* download_name = "download.zip";
constexpr const char* damaged = "damaged_recorder";
constexpr const char* program_name = "ffmpeg.exe";
constexpr const char* pending_name = "ffmpeg.exe.pending";
constexpr std::string_view source_notice =
    "FFmpeg 9.1 (essentials build, GPLv3). The release archive is published on the build host's builds page, the "
    "corresponding source and build instructions with FFmpeg's source at commit 74e4393595.\n";

// Refuses a link and a size out of range before the whole file is read for its digest. unpack uses
// it on the pending file and recorder_ready on the installed one, so both pass the same checks.
Result<std::string> hash_recorder_executable(const Path& program) {
    if (files::is_link(program)) return fail("Recorder files need repair.");
    auto file = files::open(program);
    if (!file) return fail("Recorder is not installed.");
    const auto size = file->size();
    if (!size) return fail("Recorder unavailable.");
    if (*size < 1 || *size > largest_program) return fail("Recorder size is invalid.");
    const auto digest = files::sha256_of_program(program);
    if (!digest) return fail("Recorder could not be checked.");
    return *digest;
}

// Hashes the bytes as they are written, which saves a second reading. The digest can be compared
// only at the end, so the file must not be unpacked unless this succeeds.
Result<> download(net::Stream& stream, files::File& file) {
    Sha256 digest;
    std::vector<std::byte> piece(piece_size);
    for (std::uint64_t total = 0;;) {
        const auto count = stream.read(piece);
        if (!count && count.error() != net::Failure::too_large) return fail("Recorder download was interrupted.");
        // The sum grows only after a good read, and the piece that takes it past the limit is not
        // written. The stream's own limit gives the same answer.
        if (!count || (total += *count) > largest_archive) return fail("Recorder download exceeded its limit.");
        if (!*count) break;
        digest.add(std::span(piece).first(*count));
        if (file.write(std::span(piece).first(*count))) return fail("Could not save the recorder download.");
    }
    if (hex(digest.finish()) != archive_sha256) return fail("Recorder checksum did not match. Nothing was installed.");
    return {};
}

Result<> extract_program(const archive::Zip& zip, const Path& pending) {
    const auto* entry = zip.find(program_entry);
    if (!entry) return fail("Recorder executable was missing from its verified archive.");
    if (entry->size > largest_program) return fail("Recorder executable is too large.");
    auto file = files::create(pending, true, 0755);
    if (!file) return fail("Recorder staging is unavailable.");
    constexpr const char* unreadable = "Recorder could not be extracted.";
    const auto content = zip.read(*entry);
    if (!content) return fail(unreadable);
    TRY(archive::write_entry(*content, std::move(*file), entry->size,
                             {unreadable, "Recorder executable is too large.", unreadable, unreadable}, files::always));
    // Flushed before unpack renames it, lest a power cut leave the final name on a program that is
    // not wholly on disk.
    return files::flush_disk(pending) ? fail(unreadable) : Result<>();
}

Result<std::string> read_licence(const archive::Zip& zip) {
    const auto* entry = zip.find(licence_entry);
    if (!entry) return fail("Recorder license is missing.");
    const auto content = zip.read(*entry);
    std::string text(longest_licence, '\0');
    const auto count = content ? content->read(std::as_writable_bytes(std::span(text))) : std::nullopt;
    // The buffer starts as 128'000 zero bytes. Without the cut to what was read, the rest of them
    // would end up in the licence file.
    if (count) text.resize(*count);
    if (!count || !is_valid_utf8(text)) return fail("Recorder license could not be read.");
    return text;
}

Result<> write_beside(const Path& path, std::string_view text, const char* otherwise) {
    return files::replace(path, text, Path(path) += ".tmp") ? fail(otherwise) : Result<>();
}

// The program that works stays until the new one is whole and takes its name.
Result<> unpack(const Path& root) {
    auto file = files::open(root / download_name);
    const auto input = file ? archive::Input::of(std::move(*file)) : std::nullopt;
    if (!input) return fail("Recorder download unavailable.");
    const auto zip = archive::Zip::open(*input);
    if (!zip) return fail("Recorder archive is invalid.");
    const Path program = root / program_name, pending = root / pending_name;
    if (files::is_link(program) || files::is_link(pending)) return fail("Recorder destination is unsafe.");

    TRY(extract_program(*zip, pending));
    // Taken from the extracted file, since recorder_ready will compute the same digest from the
    // installed program and compare the two.
    const std::string digest = TRY(hash_recorder_executable(pending));
    const std::string licence = TRY(read_licence(*zip));
    // Both texts are written before the rename, so a failure here leaves the installed program as
    // it was.
    TRY(write_beside(root / "LICENSE-FFmpeg.txt", licence, "Could not retain the recorder license."));
    TRY(write_beside(root / "SOURCE-FFmpeg.txt", source_notice, "Could not retain recorder source information."));
    if (files::rename(pending, program)) return fail("Could not install the recorder.");
    const json::Value record =
        json::Object{{"archiveSha256", archive_sha256}, {"exeSha256", digest}, {"version", "9.1"}};
    // Written last. If the launcher ends between the rename and this line, an old record does not
    // match a changed program and recorder_ready asks for repair; with no record it answers
    // "no_recorder".
    return store::write_state_file(root / record_file.name, record, record_file.limit);
}

}

void remove_recorder_leftovers(const Path& root) {
    if (files::kind_of(root) != files::Kind::folder) return;
    // Only the names that an installation uses for its unfinished work; a link under one of them
    // is left alone.
    for (const char* name : {download_name, pending_name})
        if (!files::is_link(root / name)) (void)files::remove(root / name);
    remove_replay_leftovers(root);
}

Result<> install_recorder(const Path& root, net::Client& client, std::stop_token stop) {
    TRY(ensure_capture_folder(root));
    const Path archive = root / download_name;
    if (files::is_link(archive)) return fail("Recorder staging path is unsafe.");
    const net::Profile profile = {
        .whole = net::Seconds(180), .largest_answer = largest_archive, .largest_refusal = largest_archive};
    const std::string address = client.endpoints().recorder + std::string(archive_address);
    auto stream = client.open(profile, {.address = address, .stop = stop});
    if (!stream && stream.error() == net::Failure::too_large) return fail("Recorder download exceeded its limit.");
    if (!stream || (stream->head().status >= 400 && stream->head().status <= 599))
        return fail("Recorder download failed. Try again later.");
    // A missing or unreadable length counts as 0, so no room is asked for the download itself.
    // download still counts what arrives.
    const auto bytes = whole_number(stream->head().header("content-length").value_or(""));
    TRY(files::ensure_free_space(root, bytes.value_or(0), "the recorder"));

    // A failure here returns before the clean-up below, so whatever already lies under that name
    // stays.
    auto file = files::create(archive, true);
    if (!file) return fail("A previous recorder download needs cleanup. Reopen Tolvu before retrying.");
    auto installed = download(*stream, *file);
    *file = {};
    // The assignment above closes the file first, because unpack opens the archive again by its
    // name.
    if (installed) installed = unpack(root);
    (void)files::remove(archive);
    // Left over when unpack fails before its rename. The program installed earlier has another
    // name and is not touched.
    if (!installed) (void)files::remove(root / pending_name);
    return installed;
}

bool is_recorder_installed(const Path& root) {
    return files::kind_of(root / record_file.name) == files::Kind::file;
}

Result<Path> recorder_ready(const Path& root) {
    TRY(ensure_capture_folder(root));
    const auto record = store::read_state_file<json::Value>(root / record_file.name, record_file.limit);
    // A record that exists but cannot be read gets no code; only a missing record file gets
    // "no_recorder".
    if (!record) return fail(record.error().text, is_recorder_installed(root) ? "" : "no_recorder");
    const Path program = root / program_name;
    const auto digest = hash_recorder_executable(program);
    if (!digest) return fail(digest.error().text, damaged);
    // Both digests must match: a record of another archive calls for repair even if the program is
    // unchanged since.
    if (record->has("archiveSha256", archive_sha256) && record->has("exeSha256", *digest)) return program;
    return fail("Repair the recorder before capturing.", damaged);
}

Result<platform::Process> start_recorder(platform::Command command, const char* refusal) {
    command.environment["TOLVU_LAUNCHER"] = std::to_string(::getpid());         // with which it ends
    auto process = platform::Process::start(command);
    if (!process) return fail(refusal);
    // The limit is set on a process that already runs. One that cannot be limited is stopped and
    // not handed out.
    if (process->limit_memory(most_memory)) return std::move(*process);
    process->stop();
    return fail("Could not enforce recorder memory limits.");
}

}
