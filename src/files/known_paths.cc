/*
 * Keeps paths so that spellings which differ only in capitals count as one. The key is the path in
 * capitals, the value the spelling that was known first. Adding a path adds the folders above it
 * before, and a new path takes over their known spelling.
 */
#include "files/known_paths.h"
#include <unicode/uchar.h>
#include <unicode/utf8.h>

namespace files {
namespace {

// Beyond the first 65,536 characters, Windows knows no capitals. Wrong bytes stay what they are: they tell names apart.
std::string in_capitals(std::string_view path) {
    const auto bytes = reinterpret_cast<const std::uint8_t*>(path.data());
    std::string capitals;
    capitals.reserve(path.size());
    for (std::size_t at = 0, begin = 0; at < path.size(); begin = at) {
        UChar32 character;
        U8_NEXT(bytes, at, path.size(), character);
        const UChar32 capital = character < 0 || character > 0xFFFF ? character : u_toupper(character);
        // A character outside ASCII whose capital lies inside it stays as it is: "ı" must not
        // become "I", or two different names would match.
        if (capital == character || (character >= 0x80 && capital < 0x80)) {
            capitals += path.substr(begin, at - begin);
            continue;
        }
        std::uint8_t encoded[4];
        std::size_t size = 0;
        U8_APPEND_UNSAFE(encoded, size, capital);
        capitals.append(reinterpret_cast<const char*>(encoded), size);
    }
    return capitals;
}

}

bool is_same_path(std::string_view one, std::string_view other) { return in_capitals(one) == in_capitals(other); }

KnownPaths::KnownPaths(std::span<const OwnedFile> files) {
    for (const OwnedFile& file : files) add(file.path);
}

bool KnownPaths::add(std::string_view path) {
    if (find(path)) return false;
    if (const auto slash = path.rfind('/'); slash != path.npos) add(path.substr(0, slash));
    // With "Data" known, "data/a.txt" is kept as "Data/a.txt".
    return known.emplace(in_capitals(path), spelled(path)).second;
}

const std::string* KnownPaths::find(std::string_view path) const {
    const auto found = known.find(in_capitals(path));
    return found == known.end() ? nullptr : &found->second;
}

std::string KnownPaths::spelled(std::string_view path) const {
    if (const std::string* as_known = find(path)) return *as_known;
    const auto slash = path.rfind('/');
    return slash == path.npos ? std::string(path) : spelled(path.substr(0, slash)).append(path.substr(slash));
}

}
