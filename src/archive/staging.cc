/*
 * Decides where the entries of a package lie, makes their folders and writes their files, hashing
 * the bytes on the way. The layout is built first, one entry at a time, and its folders have to be
 * made before files are written into them. Many threads may write at once; they share the progress
 * count and the answer to it under one lock, so one refusal stops them all.
 */
#include "archive/staging.h"
#include "base/clock.h"
#include "base/digest.h"
#include "files/guards.h"
#include "files/hashed_file.h"

namespace archive {

namespace {

constexpr std::uint64_t large = 32 * 1'048'576;
constexpr std::size_t most_unlisted = 50'000;                 // as many as a package may have entries

// Reads to the end, or one byte more than announced, which is enough to see that there is more.
template <class Room, class Take>
Result<> pass(Source& content, std::uint64_t size, const WriteWording& wording, const files::GoOn& go_on, Room&& room,
              Take&& take) {
    std::uint64_t done = 0;
    for (bool more = true; more;) {
        std::span<std::byte> piece = room();
        if (piece.empty()) return fail(wording.unwritable);
        // At least one byte is asked for, since `done` is never above `size` here. With 10 of 10
        // bytes done, a source that still gives one makes 11, which is too long.
        piece = piece.first(std::min<std::uint64_t>(piece.size(), size + 1 - done));
        const auto got = content.read(piece);
        if (!got) return fail(wording.damaged);
        done += *got;
        if (done > size) return fail(wording.too_long);
        if (!take(piece.first(*got))) return fail(wording.unwritable);
        // A source must fill the piece unless it is at its end, as a short read ends the loop.
        more = *got == piece.size();
        TRY(go_on(*got));
    }
    return done == size ? Result<>() : fail(wording.too_short);
}

// One thread unpacks, one hashes and one writes. The file would fill the memory, so it goes past it.
Result<std::string> write_large(Source& content, files::File file, std::uint64_t size, const WriteWording& wording,
                                const files::GoOn& go_on) {
    file.avoid_cache();
    files::HashedFile hashed(std::move(file), 4, 1'048'576);
    // Taking always succeeds here, because a failed write shows as an empty room or in `finish`.
    TRY(pass(content, size, wording, go_on, [&] { return hashed.room(); },
             [&](auto bytes) { return hashed.pass(bytes.size()), true; }));
    const auto digest = hashed.finish();
    if (!digest) return fail(wording.unwritable);
    return *digest;
}

}

Result<std::string> write_entry(Source& content, files::File file, std::uint64_t size, const WriteWording& wording,
                                const files::GoOn& go_on) {
    if (size >= large) return write_large(content, std::move(file), size, wording, go_on);
    thread_local std::vector<std::byte> piece(256 * 1024);    // kept for the thread's next entry
    Sha256 digest;
    TRY(pass(content, size, wording, go_on, [&] { return std::span(piece); },
             [&](auto bytes) { return digest.add(bytes), !file.write(bytes); }));
    file.start_flush();
    return hex(digest.finish());
}

// Adds the folders above a path before the path itself, by calling itself for the parent. After
// "Data/a.txt", the entry "data/b.txt" finds "Data" and becomes "Data/b.txt".
Layout::Clash Layout::add(std::string& path, Kind kind) {
    if (const std::string* known = paths.find(path)) {
        // `kinds` knows only the first spelling, so this comes before the lookup.
        path = *known;
        Kind& there = kinds.at(path);
        if (kind == Kind::unlisted_folder) return there == Kind::file ? Clash::below_a_file : Clash::none;
        if (there != Kind::unlisted_folder) return Clash::same_name;
        // The folder stood only in other names until now. It is in the folder list already, so
        // just the count and the kind change.
        --unlisted;
        there = kind;
        return kind == Kind::file ? Clash::above_others : Clash::none;
    }
    if (kind == Kind::unlisted_folder && ++unlisted > most_unlisted) return Clash::too_many_folders;
    Clash clash = Clash::none;
    if (const std::size_t slash = path.rfind('/'); slash != path.npos) {
        std::string parent = path.substr(0, slash);
        clash = add(parent, Kind::unlisted_folder);
        if (clash == Clash::too_many_folders) return clash;
        path.replace(0, slash, parent);
    }
    if (kind != Kind::file) folder_list.push_back(path);
    paths.add(path);
    kinds.emplace(path, kind);
    return clash;
}

Result<> Staging::make_folders(const Layout& layout) {
    for (auto& path : layout.folders()) {
        TRY(go_on());
        if (files::make_folders(TRY(files::join_archive_entry(folder, path))))
            return fail("Could not create a package folder.");
    }
    return {};
}

Result<> Staging::tell() {
    // Needs the lock. Once refused, `answer` stays so and the progress is not asked again.
    if (answer && progress) answer = progress(begun, entries);
    told = steady_now();
    return answer;
}

Result<> Staging::begin() {
    std::lock_guard lock(mutex);
    // Told before counting, so the first entry reports 0 as begun.
    auto result = tell();
    ++begun;
    return result;
}

Result<> Staging::go_on() {
    std::lock_guard lock(mutex);
    // Within 100 ms of the last report the kept answer is returned, which brings another thread's
    // refusal here too.
    return steady_now() - told < std::chrono::milliseconds(100) ? answer : tell();
}

Result<files::File> Staging::create(const std::string& path) const {
    auto file = files::create(TRY(files::join_archive_entry(folder, path)), true);
    if (!file) return fail("A staging file already exists or cannot be written.");
    return std::move(*file);
}

Result<OwnedFile> Staging::write(Source& content, const std::string& path, std::uint64_t size) {
    // Both wrong lengths share one message, and a failed write gets that of unreadable data.
    const WriteWording words = {wording.unreadable, wording.wrong_size, wording.wrong_size, wording.unreadable};
    auto sha256 = TRY(write_entry(content, TRY(create(path)), size, words, [this](std::uint64_t) { return go_on(); }));
    return OwnedFile{path, std::move(sha256), size};
}

Result<> Staging::finish() {
    if (files::flush_disk(folder)) return fail("Could not flush a package file.");
    std::lock_guard lock(mutex);
    // The full count is told only after the flush; `begin`, called once for each entry, stops at
    // one less.
    begun = entries;
    return tell();
}

}
