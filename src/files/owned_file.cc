/*
 * Hashes an installation's files on many threads and compares them with the recorded hashes,
 * either to report on them or to remove the unchanged ones. Both public functions check the root
 * first, then let `inspect` give one state for each listed file, in the order of the list, and
 * count these. Removal happens within that same pass, right after a file's hash has matched.
 */
#include "files/owned_file.h"
#include "base/parallel.h"
#include "json/table.h"
#include <algorithm>

namespace files {

constinit const json::Record OwnedFile::table = {"OwnedFile", json::lenient, {
    json::required("path", &OwnedFile::path),
    json::required("sha256", &OwnedFile::sha256),
    json::required("bytes", &OwnedFile::bytes)}};

constinit const json::Record IntegrityResult::table = {"IntegrityResult", json::strict, {
    json::required("checked", &IntegrityResult::checked),
    json::required("healthy", &IntegrityResult::healthy),
    json::required("missing", &IntegrityResult::missing),
    json::required("changed", &IntegrityResult::changed)}};

namespace {

enum class State : std::uint8_t { missing, changed, unchanged };

// What became of each file, in their order. Every unchanged one goes through `then`, if that is given, on many threads.
Result<std::vector<State>> inspect(const Path& root, std::span<const OwnedFile> files, const GoOn& go_on,
                                   const HashFile& hash = sha256_file, Result<> (*then)(const Path&) = nullptr) {
    // All states start as missing, the enum's zero, so the early return below has nothing to
    // write. Each call writes only its own element, which needs no lock.
    std::vector<State> states(files.size());
    TRY(in_parallel(files.size(), [&](std::size_t i) -> Result<> {
        TRY(go_on(0));
        const Path path = TRY(join_archive_entry(root, files[i].path));
        Failure unreadable;
        const auto kind = std::filesystem::status(path, unreadable).type();
        if (kind == std::filesystem::file_type::none) return fail("The file cannot be read.");
        // `status` follows links, so a link to nothing ends here as missing, and so does a folder
        // in the file's place.
        if (kind != std::filesystem::file_type::regular) return {};
        // A link counts as changed without being hashed, even if its target holds the right bytes.
        const bool is_unchanged = !is_link(path) && TRY(hash(path, go_on)) == files[i].sha256;
        states[i] = is_unchanged ? State::unchanged : State::changed;
        return is_unchanged && then ? then(path) : Result<>();
    }));
    return states;
}

}

Result<IntegrityResult> verify_owned_files(const Path& root, std::span<const OwnedFile> files, const GoOn& go_on) {
    if (is_link(root)) return fail("The installation directory is a link.");
    const auto states = TRY(inspect(root, files, go_on));
    IntegrityResult result{.checked = files.size()};
    for (std::size_t i = 0; i < files.size(); ++i) {
        if (states[i] == State::unchanged) { ++result.healthy; continue; }
        auto& listed = states[i] == State::missing ? result.missing : result.changed;
        if (listed.size() < 100) listed.push_back(files[i].path);
    }
    return result;
}

Result<Removal> remove_unchanged_owned_files(const Path& given_root, std::span<const OwnedFile> files,
                                             const Path& given_library, const GoOn& go_on, const HashFile& hash) {
    // A root that is gone is a success with both counts 0; `canonical` would fail on it.
    if (kind_of(given_root) == Kind::missing) return Removal{};
    Failure failure;
    const Path root = std::filesystem::canonical(given_root, failure);
    if (failure) return fail("The installation directory is unavailable.");
    const Path library = std::filesystem::canonical(given_library, failure);
    if (failure) return fail("The managed library is unavailable.");
    const auto inside = path_inside(library, root);
    // Both paths are canonical by now, so the link test needs the root as it was given. An empty
    // rest means that the root is the library itself, which is refused.
    if (is_link(given_root) || !inside || inside->empty())
        return fail("This directory is outside the managed library.");

    // Files removed before a failure stay removed; a second run finds them missing and counts them
    // in neither number.
    const auto states = TRY(inspect(root, files, go_on, hash, [](const Path& path) -> Result<> {
        if (files::remove(path)) return fail("Could not remove an engine file. Close the game and try again.");
        return {};
    }));
    return Removal{std::uint64_t(std::ranges::count(states, State::unchanged)),
                   std::uint64_t(std::ranges::count(states, State::changed))};
}

}
