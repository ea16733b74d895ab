#pragma once
#include "files/owned_file.h"
#include <unordered_map>

namespace files {

// Whether Windows takes two paths for the same one. It compares character by character and in capitals: "ß" is never
// "ss", and no other character is a letter of ASCII.
bool is_same_path(std::string_view one, std::string_view other);

// Paths with "/" between folders, found in any spelling that Windows takes for the same.
class KnownPaths {
public:
    KnownPaths() = default;
    explicit KnownPaths(std::span<const OwnedFile> files);
    // Takes in a path and the folders on its way. What is known already keeps the spelling that came first; answers
    // whether the path was new.
    bool add(std::string_view path);
    const std::string* find(std::string_view path) const;     // as it is spelled; null when it is not known
    // The path in the known spelling, as far as it is known: a new file in the folder that is there.
    std::string spelled(std::string_view path) const;

private:
    std::unordered_map<std::string, std::string> known;       // by the path in capitals
};

}
