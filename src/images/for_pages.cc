#include "images/for_pages.h"
#include "images/image.h"

namespace images {

bool is_for_pages(std::string_view content) {
    const auto header = read_header(content);
    return header && std::uint64_t(header->size.width) * header->size.height <= 4'096 * 4'096;
}

}
