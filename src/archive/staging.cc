#include "archive/staging.h"
#include "base/digest.h"
#include "base/relay.h"
#include "base/text.h"
#include "files/guards.h"

namespace archive {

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
    constexpr std::uint64_t piece = 256 * 1024, large_piece = 1'048'576, large = 32 * large_piece;
    auto file = files::create(TRY(files::join_archive_entry(staging, path)), true);
    if (!file) return fail("A staging file already exists or cannot be written.");
    Sha256 digest;
    auto hash = [&](std::span<const std::byte> bytes) { return digest.add(bytes), true; };
    auto write = [&](std::span<const std::byte> bytes) { return !file->write(bytes); };
    // One byte more than announced is enough to see that there is more.
    Relay relay = size > large ? Relay(4, large_piece, {hash, write}) : Relay(1, std::min(piece, size + 1), {hash, write});
    if (size > large) file->avoid_cache();
    std::uint64_t done = 0;
    for (bool more = true; more;) {
        auto room = relay.room();
        room = room.first(std::min<std::uint64_t>(room.size(), size + 1 - done));
        auto got = room.empty() ? std::nullopt : data.read(room);
        if (!got) return fail(wording.unreadable);
        relay.pass(*got);
        done += *got;
        more = *got == room.size() && done <= size;
        TRY(counter.go_on());
    }
    if (!relay.finish()) return fail(wording.unreadable);
    if (done != size) return fail(wording.wrong_size);
    file->start_flush();
    return OwnedFile{path, hex(digest.finish()), size};
}

}
