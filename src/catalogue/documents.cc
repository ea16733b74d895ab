/*
 * Finds the documents built into the program by their names.
 */
#include "catalogue/documents.h"
#include "base/embedded.h"
#include <cstdlib>
#include <fmt/format.h>

extern "C" const Embedded documents[];

namespace catalogue {

std::string_view document(std::string_view name) {
    const Embedded* found = find_embedded(documents, name);
    // Does not return, so `found` is not null below.
    if (!found) refuse_build("Missing bundled document", name);
    return found->text();
}

void refuse_build(std::string_view sentence, std::string_view problem) {
    fmt::print(stderr, "{}: {}\n", sentence, problem);
    std::abort();
}

}
