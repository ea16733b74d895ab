#include "catalogue/documents.h"
#include "base/embedded.h"
#include <cstdlib>
#include <fmt/format.h>

extern "C" const Embedded documents[];

std::string_view catalogue::document(std::string_view name) {
    if (const Embedded* found = find_embedded(documents, name)) return found->text();
    fmt::print(stderr, "The program lacks its document {}.\n", name);
    std::abort();
}
