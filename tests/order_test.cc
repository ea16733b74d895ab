#include <algorithm>
#include <doctest/doctest.h>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <vector>

// The root CMakeLists.txt names the layers and the features, lowest first. The linker does not keep that order.
namespace {

using std::string, std::vector;
using Path = std::filesystem::path;

const vector<string> order = [] {
    vector<string> folders;
    std::istringstream names(ORDER);
    for (string name; std::getline(names, name, ' ');) folders.push_back(name);
    folders.push_back("programs");
    return folders;
}();

// The place of "library/records.h", or of "engines/openmw/registry.h".
std::ptrdiff_t place_of(const string& file) {
    const auto is_its_folder = [&](const string& folder) { return file.starts_with(folder + "/"); };
    return std::ranges::find_if(order, is_its_folder) - order.begin();
}

bool is_ours(const string& file) {
    return std::filesystem::exists(Path(SOURCES) / file) || std::filesystem::exists(Path(SOURCES) / "features" / file);
}

// However they are spaced, and our own in angle brackets too.
vector<string> includes_of(const Path& file) {
    constexpr std::string_view begin = "#include";
    vector<string> found;
    std::ifstream text(file);
    for (string line; std::getline(text, line);) {
        std::erase_if(line, [](unsigned char c) { return std::isspace(c); });
        if (!line.starts_with(begin)) continue;
        const auto at = begin.size() + 1;
        const string name = line.substr(at, line.find_first_of("\">", at) - at);
        if (line[begin.size()] == '"' || is_ours(name)) found.push_back(name);
    }
    return found;
}

}

TEST_CASE("nothing includes what stands above it") {
    std::size_t seen = 0;
    for (auto& entry : std::filesystem::recursive_directory_iterator(SOURCES)) {
        if (!entry.is_regular_file()) continue;
        string name = entry.path().lexically_relative(SOURCES);
        if (name.starts_with("features/")) name.erase(0, name.find('/') + 1);
        CAPTURE(name);
        const auto place = place_of(name);
        REQUIRE(place < std::ssize(order));                   // its folder has to stand in the list
        for (const string& included : includes_of(entry.path())) {
            CAPTURE(included);
            CHECK(place_of(included) <= place);
            ++seen;
        }
    }
    CHECK(seen > 0);
}
