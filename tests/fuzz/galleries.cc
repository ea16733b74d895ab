#include "fuzz/targets.h"
#include "json/read.h"
#include "media/cache_index.h"
#include "media/validation.h"

namespace {

std::string saved(std::string_view text) {
    const media::Index index = media::read_cache_index(text);
    const auto [heads, rest] = media::cache_index_text(index);
    std::string pages;
    for (std::size_t i = 0; i < heads.size(); ++i) pages += heads[i] + index.documents[i].page->text;
    return pages + rest;
}

}

// A page is the same after it was saved, and an index whose pages are sound reads as it was written.
void fuzz_galleries(std::string_view input) {
    if (auto document = json::read<media::Document>(input)) {
        const bool is_valid = media::validate_public_media_document(*document, document->project_id).has_value();
        const media::GalleryPage page(std::move(*document));
        const auto again = json::read<media::Document>(page.text);
        must(again && json::compact(*again) == page.text);
        must(media::validate_public_media_document(*again, again->project_id).has_value() == is_valid);
    }
    const auto text = saved(input);
    must(saved(text) == text);
}
