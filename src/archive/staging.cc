#include "archive/staging.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"

namespace archive {

constexpr std::uint64_t usual_piece = 256 * 1024, largest_piece = 1'048'576;

Layout::Clash Layout::add(std::string& path, Kind kind) {
    const std::string key = lower_case(path);
    if (auto known = places.find(key); known != places.end()) {
        Place& place = known->second;
        path = place.path;
        if (kind == Kind::unlisted_folder) return place.kind == Kind::file ? Clash::below_a_file : Clash::none;
        if (place.kind != Kind::unlisted_folder) return Clash::same_name;
        place.kind = kind;
        return kind == Kind::file ? Clash::above_others : Clash::none;
    }
    Clash clash = Clash::none;
    if (const std::size_t slash = path.rfind('/'); slash != path.npos) {
        std::string parent = path.substr(0, slash);
        clash = add(parent, Kind::unlisted_folder);
        path.replace(0, slash, parent);
    }
    if (kind != Kind::file) folders.push_back(path);
    places.emplace(key, Place{path, kind});
    return clash;
}

Result<> Layout::make_folders(const Path& staging) const {
    for (auto& folder : folders)
        if (files::make_folders(TRY(files::join_archive_entry(staging, folder)))) return fail("Could not create a package folder.");
    return {};
}

Result<> Counter::tell() {
    if (answer && progress) answer = progress(begun, total);
    told = std::chrono::steady_clock::now();
    return answer;
}

Result<> Counter::begin() {
    std::lock_guard lock(mutex);
    auto result = tell();
    ++begun;
    return result;
}

Result<> Counter::go_on() {
    std::lock_guard lock(mutex);
    return std::chrono::steady_clock::now() - told < std::chrono::milliseconds(100) ? answer : tell();
}

Result<> Counter::finish() {
    std::lock_guard lock(mutex);
    begun = total;
    return tell();
}

Result<OwnedFile> write_entry(Source& data, const Path& staging, const std::string& path, std::uint64_t size, Counter& counter, const Wording& wording) {
    auto file = files::create(TRY(files::join_archive_entry(staging, path)), true);
    if (!file) return fail("A staging file already exists or cannot be written.");
    if (size >= large) file->avoid_cache();
    // One byte more than announced is enough to see that there is more.
    const std::size_t pages = (size >= large ? largest_piece : std::min(size, usual_piece)) / sizeof(files::Page) + 1;
    const auto memory = std::make_unique_for_overwrite<files::Page[]>(pages);
    const auto piece = std::as_writable_bytes(std::span(memory.get(), pages));
    Sha256 digest;
    std::uint64_t done = 0;
    for (bool more = true; more;) {
        const auto room = piece.first(std::min<std::uint64_t>(piece.size(), size + 1 - done));
        const auto got = data.read(room);
        if (!got || file->write(room.first(*got))) return fail(wording.unreadable);
        digest.add(room.first(*got));
        done += *got;
        more = *got == room.size() && done <= size;
        TRY(counter.go_on());
    }
    if (done != size) return fail(wording.wrong_size);
    file->start_flush();
    return OwnedFile{path, hex(digest.finish()), size};
}

}
