/*
 * Unpacks one of three known kinds of Windows setup program by running innoextract or 7-Zip, and
 * turns the result into a staged install. The program writes into a private folder below the
 * staging folder, while run polls it and calls review again and again, so that limits on files and
 * bytes hold during the unpacking and not just after it. Then the wanted files are listed once
 * more, moved up into the staging folder, hashed there, and the private folder is removed. The
 * file list starts with paths and sizes, and gets its digests only in take_over. A failure at any
 * step goes to the caller as a Result, and what was unpacked by then stays on disk.
 */
#include "downloads/installer_payload.h"
#include "archive/staging.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include "json/read.h"
#include "platform/processes.h"
#include <algorithm>
#include <fmt/format.h>
#include <set>
#include <sys/mman.h>
#include <thread>

namespace downloads {
namespace {

using catalogue::InstallerPayload;

// The limit itself still passes: 2048 files are accepted and the 2049th is refused.
constexpr std::size_t most_files = 2048;

// What is taken out of each kind, as the programs that read it name its place, and how large all of it may be.
struct Payload { const char* folder; std::uint64_t budget; };
// Indexed by the numeric value of InstallerPayload, so the entries must stand in the order of that
// enum. The budgets are 400, 350 and 150 MiB: 400 * 1,048,576 = 419,430,400.
constexpr Payload payloads[] = {                              // by kind
    {"app", 419'430'400}, {".update-staging", 367'001'600}, {"tmp/xerenge", 157'286'400}};

// A Failure is true when something went wrong, the reverse of a Result; this turns one into the
// other, so that TRY can be used on it.
Result<> check(files::Failure failure) { return failure ? fail(files::describe(failure)) : Result<>(); }
Result<> refuse_same_name() { return check(std::make_error_code(std::errc::file_exists)); }

// The files that are there by now, without digests. Tells the progress.
Result<std::vector<OwnedFile>> review(const Path& folder, const Payload& payload, const archive::Progress& progress) {
    // Called about every 50 ms while the program still writes, and once more when it has ended. It
    // counts from zero each time, so the sums never go stale when files grow between two calls.
    std::vector<OwnedFile> found;
    std::uint64_t total = 0;
    files::Failure failure;
    for (std::filesystem::recursive_directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        files::Failure is_folder;
        // Asking a folder for its size gives an error, and this is how folders are left out. The
        // error has a variable of its own, because one in failure would end the loop.
        const std::uint64_t bytes = entry->file_size(is_folder);
        if (is_folder) continue;
        found.push_back({entry->path().lexically_relative(folder), "", bytes});
        total += bytes;
        if (found.size() > most_files) return fail("Installer has too many files.");
        if (total > payload.budget) return fail("Installer payload exceeds its size limit.");
    }
    // A missing folder is no error here: the program may not have made it yet at the first calls.
    // The result is then an empty list.
    if (failure && failure != std::errc::no_such_file_or_directory) return fail(files::describe(failure));
    if (progress) TRY(progress(total, payload.budget));
    // Directory order is arbitrary; sorting makes the list, and so the order of the moves in
    // take_over, the same for the same installer.
    std::ranges::sort(found, {}, &OwnedFile::path);
    return found;
}

// ---- the programs that read installers

struct Said { int code = 0; std::string output, errors; };

std::string content(const files::File& file) {
    // Reads at most 16 MiB (16 << 20 = 16,777,216 bytes). A size that cannot be told or a read
    // that fails gives an empty text, not an error.
    std::string text(std::min<std::uint64_t>(file.size().value_or(0), 16 << 20), '\0');
    text.resize(file.read_at(0, std::as_writable_bytes(std::span(text))).value_or(0));
    return text;
}

using Ask = std::function<Result<>()>;                        // whether the program may go on

// Runs a program to its end and gathers what it said. A nonzero exit code is no failure here: the
// caller judges it together with the texts. The folder must exist already, since the file that
// takes the output is made in it.
Result<Said> run(platform::Command command, std::string_view package, const Path& folder, const Ask& go_on) {
    const auto output = files::unnamed(folder);
    if (!output) return fail(files::describe(output.error()));
    const files::File errors(::memfd_create("installer", MFD_CLOEXEC));         // a full disk would not take them
    command.output = output->fd();
    command.errors = errors.fd();
    // The callers look for English phrases in the messages, which a translated program would not
    // print.
    command.environment["LC_ALL"] = "C.UTF-8";
    auto process = platform::Process::start(command);
    if (!process) return fail(fmt::format("Install the package {} to unpack this installer.", package));
    Result<> answer;
    while (!process->exit_code()) {
        // After the first refusal go_on is not asked again, and the loop goes on until the stopped
        // process has really ended. Only then does the refusal go to the caller, so that nothing
        // writes into the folder any more.
        if (answer && !(answer = go_on())) process->stop();
        std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    TRY(answer);
    return Said{*process->exit_code(), content(*output), content(errors)};
}

constexpr const char* unreadable = "The installer could not be unpacked.";

std::unexpected<Error> disk_is_full() {
    return fail(files::describe(std::make_error_code(std::errc::no_space_on_device)));
}

// "app/data/a" [en de] - encrypted
bool is_encrypted(std::string_view line) { return line.ends_with(" - encrypted"); }

// It warns of a wrong checksum, and of versions that it may misread, and goes on: so nothing may be said at all.
Result<> unpack_inno(const Path& installer, const Path& into, const char* folder, const Ask& go_on) {
    // Takes just the payload's folder out of the installer, for example "/app". Two files with one
    // name are made an error, which is recognised below by "Collision: ".
    const platform::Command command{
        "innoextract", {"-q", "--collisions", "error", "-I", fmt::format("/{}", folder), "-d", into, installer}};
    const Said said = TRY(run(command, "innoextract", into.parent_path(), go_on));
    const std::string_view errors = said.errors, slice = "could not open slice ";
    // Looked for before the exit code, because encrypted files have to be refused also when the
    // program ends with 0.
    if (std::ranges::any_of(split(said.output, '\n'), is_encrypted))
        return fail("Encrypted installers are not supported for extraction");
    if (said.code == 0 && errors.empty()) return {};
    if (errors.contains("Unexpected setup data version"))
        return fail("This installer is newer than the installed innoextract reads.");
    if (errors.contains("Not a supported Inno Setup installer")) return fail("File is not an Inno installer");
    if (errors.starts_with("Collision: ")) return refuse_same_name();
    if (const std::size_t at = errors.find(slice); at != errors.npos) {
        // The number stands between the phrase and the next colon: "could not open slice 2: ..."
        // gives "2". Without a colon the whole rest is taken.
        const std::string_view rest = errors.substr(at + slice.size());
        return fail(fmt::format("this installer keeps its data in slices beside it, and slice {} was not supplied",
                                rest.substr(0, rest.find(':'))));
    }
    constexpr std::uint64_t nearly_nothing = 1'048'576;       // it writes in pieces, and does not say what failed
    // Less than 1 MiB free counts as full. Where the free space cannot be told, the fallback
    // equals the limit and is not below it, so the disk does not count as full and the general
    // message is used.
    const bool is_full = files::disk_space(into).free.value_or(nearly_nothing) < nearly_nothing;
    return errors.contains("Error writing file") && is_full ? disk_is_full() : fail(unreadable);
}

// Of two files with one name it would keep the last, also where one of them leaves its folder and comes back.
Result<> check_names(std::string_view listing) {
    // This prefix repeats the second folder in payloads; the two have to be changed together, or
    // no line would match and nothing would be checked.
    constexpr std::string_view staged = "Path = .update-staging/";
    std::set<std::string_view> names;
    for (std::string_view line : split(listing, '\n')) {
        if (!line.starts_with(staged)) continue;
        // Refuses a name that is not fit to be a path inside an archive before anything is
        // unpacked. The set holds views into the listing, which therefore has to outlive it.
        TRY(files::archive_entry_path(line.substr(staged.size())));
        if (!names.insert(line).second) return refuse_same_name();
    }
    return {};
}

// Runs 7-Zip twice: first to list the names, then to unpack. The second run answers each question
// with yes, so it would overwrite without a word; that is why check_names has to pass in between.
Result<> unpack_nsis(const Path& installer, const Path& into, const char* folder, const Ask& go_on) {
    const auto run_7zip = [&](std::vector<std::string> arguments) {
        return run({seven_zip(), std::move(arguments)}, "7zip", into.parent_path(), go_on);
    };
    const Said listing = TRY(run_7zip({"l", "-tnsis", "-slt", installer}));
    // The archive type is fixed to NSIS, so a file that 7-Zip cannot list as such ends here and
    // not in the general message for a failed unpacking.
    if (listing.code != 0) return fail("no usable NSIS signature found in the PE overlay");
    TRY(check_names(listing.output));
    const Said said = TRY(run_7zip({"x", "-tnsis", "-y", "-ssc", "-o" + into.native(), installer,
                                    fmt::format("{}/*", folder)}));
    if (said.code == 0) return {};
    // 28 is ENOSPC on Linux.
    return said.errors.contains("errno=28") ? disk_is_full() : fail(unreadable);
}

constexpr const char* version_note = "version.json";

// The game reads from this file which release it is.
Result<> add_version(const Path& folder, std::string_view version) {
    // Removes each leading "v": "v1.2" becomes "1.2". For a text of nothing but "v" the search
    // finds no end, and the minimum keeps the removal within the text, which leaves it empty.
    version.remove_prefix(std::min(version.find_first_not_of('v'), version.size()));
    const json::Object content = {{"gt4gs", nullptr}, {"gt4raradu", std::string(version)}, {"schema", std::uint64_t(1)},
                                  {"settings_schema", std::uint64_t(1)}};
    TRY(check(files::make_folders(folder)));
    auto file = files::create(folder / version_note, true);
    return check(file ? file->write(bytes_of(json::compact(json::Value(content)))) : file.error());
}

// ---- into their place

// Folders that the installer spells in several ways become one, as they would on Windows.
Result<> take_over(std::vector<OwnedFile>& files, const Path& from, const Path& staging) {
    archive::Layout layout;
    for (OwnedFile& file : files) {
        // The source is named before the layout sees the path: it has to be the spelling that is
        // on disk, also if the layout changed the path. The unpacked folder lies inside staging,
        // so each move is a rename within one tree.
        const Path source = from / file.path;
        if (layout.add(file.path, archive::Layout::Kind::file) != archive::Layout::Clash::none)
            return refuse_same_name();
        const Path target = TRY(files::join_archive_entry(staging, file.path));
        TRY(check(files::make_folders(target.parent_path())));
        TRY(check(files::rename_without_replace(source, target)));
        // Fills in the digest that review left empty, from the file at its final place.
        file.sha256 = TRY(files::sha256_file(target));
    }
    return {};
}

}

// When neither is installed the answer is still "7z", and the advice to install the package comes
// from run when the program cannot be started.
const char* seven_zip() { return platform::is_installed("7zz") ? "7zz" : "7z"; }

Result<StagedInstall> extract_installer_payload(InstallerPayload kind, const Path& installer, const Path& staging,
                                                std::string_view executable, std::string_view version,
                                                const archive::Progress& progress) {
    const Payload& payload = payloads[std::size_t(kind)];
    // The private folder lies inside staging and carries the launcher's own prefix, to keep it
    // apart from the names of the game's files that are moved up beside it.
    const Path unpacked = staging / fmt::format("{}setup", files::own_file_prefix), folder = unpacked / payload.folder;
    // refuse_same_name fails whenever it is called, so an existing staging folder ends the call
    // here.
    if (files::kind_of(staging) != files::Kind::missing) TRY(refuse_same_name());
    TRY(check(files::make_folders(staging)));

    const bool is_nsis = kind == InstallerPayload::gt4nsis;
    const auto watch = [&]() -> Result<> {
        TRY(review(folder, payload, progress));
        return {};
    };
    TRY((is_nsis ? unpack_nsis : unpack_inno)(installer, unpacked, payload.folder, watch));
    // Has to come before the last review, so that the note is listed, moved and hashed like the
    // files from the installer.
    if (is_nsis) TRY(add_version(folder, version));

    // The calls during the unpacking may have missed the last files written, or all of them when
    // the program was quick. This one sees the finished folder and applies the limits to it.
    auto files = TRY(review(folder, payload, progress));
    TRY(take_over(files, folder, staging));
    TRY(check(files::remove_tree(unpacked)));
    TRY(check(files::flush_disk(staging)));
    // The whole path is compared, without regard to ASCII case, so the launcher must lie just
    // where executable says. The path that is returned uses the spelling in the list.
    const auto launcher =
        std::ranges::find_if(files, [&](auto& file) { return same_ignoring_ascii_case(file.path, executable); });
    if (launcher == files.end()) return fail("Reviewed game launcher missing from installer.");
    Path program = staging / launcher->path;
    return StagedInstall{std::move(program), std::move(files), is_nsis ? version_note : ""};
}

}
