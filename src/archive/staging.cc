#include "archive/staging.h"
#include "base/digest.h"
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
    if (kind != Kind::file) folder_list.push_back(path);
    places.emplace(key, Place{path, kind});
    return clash;
}

Result<> Staging::make_folders(const Layout& layout) const {
    for (auto& path : layout.folders())
        if (files::make_folders(TRY(files::join_archive_entry(folder, path))))
            return fail("Could not create a package folder.");
    return {};
}

Result<> Staging::tell() {
    if (answer && progress) answer = progress(begun, entries);
    told = std::chrono::steady_clock::now();
    return answer;
}

Result<> Staging::begin() {
    std::lock_guard lock(mutex);
    auto result = tell();
    ++begun;
    return result;
}

Result<> Staging::go_on() {
    std::lock_guard lock(mutex);
    return std::chrono::steady_clock::now() - told < std::chrono::milliseconds(100) ? answer : tell();
}

Result<files::File> Staging::create(const std::string& path) const {
    auto file = files::create(TRY(files::join_archive_entry(folder, path)), true);
    if (!file) return fail("A staging file already exists or cannot be written.");
    return std::move(*file);
}

Result<OwnedFile> Staging::write(Source& content, const std::string& path, std::uint64_t size) {
    constexpr std::uint64_t usual_piece = 256 * 1024, large_piece = 1'048'576;
    auto file = TRY(create(path));
    if (size >= large) file.avoid_cache();
    thread_local std::vector<files::Page> pages;              // kept for the thread's next entry
    pages.resize((size >= large ? large_piece : usual_piece) / sizeof(files::Page));
    const auto piece = std::as_writable_bytes(std::span(pages));

    Sha256 digest;
    std::uint64_t done = 0;
    for (bool more = true; more;) {
        // One byte more than announced is enough to see that there is more.
        const auto room = piece.first(std::min<std::uint64_t>(piece.size(), size + 1 - done));
        const auto got = content.read(room);
        if (!got || file.write(room.first(*got))) return fail(wording.unreadable);
        digest.add(room.first(*got));
        done += *got;
        more = *got == room.size() && done <= size;
        TRY(go_on());
    }
    if (done != size) return fail(wording.wrong_size);
    file.start_flush();
    return OwnedFile{path, hex(digest.finish()), size};
}

Result<> Staging::finish() {
    if (files::flush_disk(folder)) return fail("Could not flush a package file.");
    std::lock_guard lock(mutex);
    begun = entries;
    return tell();
}

}
