/*
 * Serves the bundled texts by name, looking first in a map that tests may fill and then among the
 * embedded files. Callers get views and not copies, so the map must stay as it is once reading has
 * begun. A name found in neither place ends the process.
 */
#include "catalogue/documents.h"
#include "base/embedded.h"
#include "files/files.h"
#include <cstdlib>
#include <fmt/format.h>
#include <map>

extern "C" const Embedded documents[];

namespace catalogue {

namespace {

std::map<std::string, std::string, std::less<>> in_their_place;

}

std::string_view document(std::string_view name) {
    if (auto other = in_their_place.find(name); other != in_their_place.end()) return other->second;
    const Embedded* found = find_embedded(documents, name);
    if (!found) refuse_build("Missing bundled document", name);
    return found->text();
}

void take_documents_from(const std::filesystem::path& folder) {
    for (const auto& file : std::filesystem::directory_iterator(folder)) {
        std::string text = files::read_whole(file.path(), 100'000'000).value();
        // try_document announces this spare room to the parser with json::Padding::there.
        text.reserve(text.size() + 64);                       // that fast parsers want after it
        in_their_place[file.path().filename()] = std::move(text);
    }
}

void refuse_build(std::string_view sentence, std::string_view problem) {
    fmt::print(stderr, "{}: {}\n", sentence, problem);
    std::abort();
}

}
