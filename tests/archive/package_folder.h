/*
 * Gives a package test a temporary folder with the archive written to a file, and a staging path
 * whose parent exists while it does not itself.
 */
#pragma once
#include "base/result.h"
#include "support/folder.h"
#include <algorithm>
#include <vector>

// A package, and where to unpack it.
struct PackageFolder : TemporaryFolder {
    std::filesystem::path package = path / "package", staging = path / "game/payload";

    explicit PackageFolder(std::string_view archive) {
        std::filesystem::create_directory(path / "game");
        write_text(package, archive);
    }
    std::vector<std::string> left() const {                   // in the staging folder
        std::vector<std::string> names;
        // A refused extraction may have removed the folder, and iterating over a missing one would
        // throw.
        if (!std::filesystem::exists(staging)) return names;
        for (auto& entry : std::filesystem::recursive_directory_iterator(staging))
            names.push_back(entry.path().lexically_relative(staging));
        // The iterator promises no order.
        std::ranges::sort(names);
        return names;
    }
};

template <class T> std::string sentence(const Result<T>& result) { return result ? "" : result.error().text; }
