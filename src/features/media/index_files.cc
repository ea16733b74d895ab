/*
 * Keeps the cache index in a latest file and a draft beside it, and replaces the first only when
 * the second is flushed. A write measures the text, opens the draft, fills it, waits for the
 * section if there is one, and then changes names. The two lists of heads remember which pages
 * each file begins with, which lets a write skip pages already there.
 */
#include "media/index_files.h"
#include "base/digest.h"
#include "store/state_files.h"

namespace media {

using files::Path;

namespace {

constexpr auto& rule = store::media_cache_index;
constexpr const char *not_flushed = "Could not flush the public media cache.",
                     *not_replaced = "Could not replace the public media cache file.";

Path draft_of(Path place) { return place.replace_extension("part"); }

std::uint64_t size_of_pages(const Index& index, const IndexText& text) {
    std::uint64_t size = 0;
    for (std::size_t i = 0; i < text.heads.size(); ++i)
        size += text.heads[i].size() + index.documents[i].page->text.size();
    return size;
}

// The file has so much of the pages already: all or nothing.
bool fill(files::File& file, const Index& index, const IndexText& text, std::uint64_t known) {
    // With `known` at 300,000 and a rest of 2,000 bytes, only the 2,000 are written. After one
    // failure the later pieces are skipped and the result stays false.
    bool is_written = !file.skip(known);
    const auto write = [&](std::string_view piece) { is_written = is_written && !file.write(bytes_of(piece)); };
    for (std::size_t i = 0; !known && i < text.heads.size(); ++i)
        write(text.heads[i]), write(index.documents[i].page->text);
    write(text.rest);
    return is_written && !file.end_here() && !file.flush();
}

}

Draft::Draft(Path place) : place(std::move(place)), path(draft_of(this->place)) {}

Result<> Draft::open() {
    const auto kind = files::kind_of(place);
    if (kind != files::Kind::missing && kind != files::Kind::file)
        return fail("The media cache contains an unexpected link or file type.");
    if (files::kind_of(path) != files::Kind::file && files::remove(path))
        return fail("The temporary media cache file is busy.");
    auto opened = files::write_over(path);
    if (!opened) return fail("Could not write the public media cache.");
    file = std::move(*opened);
    return {};
}

IndexFiles::IndexFiles(const Path& folder) : latest(folder / rule.name) {}

Index IndexFiles::read() const {
    const auto index_in = [](const Path& file) {
        return read_cache_index(files::read_whole(file, rule.limit).value_or(""));
    };
    Index index = index_in(latest);
    // An index without documents counts as unreadable here, and the draft's is tried instead.
    return index.documents.empty() ? index_in(draft_of(latest)) : index;
}

Result<> IndexFiles::write(const Index& next, Draft* section) {
    IndexText text = cache_index_text(next);
    const std::uint64_t pages_size = size_of_pages(next, text);
    if (pages_size + text.rest.size() > rule.limit) return fail("The media cache index reached its size limit.");

    Draft draft(latest);
    if (!section) (void)files::remove(draft.path);
    TRY(draft.open());
    // The heads are taken out before anything is written, so that after a failure the next write
    // trusts nothing in the draft and writes all pages.
    const bool has_pages = std::exchange(heads_in_draft, {}) == text.heads &&
                           draft.file.size().value_or(0) >= pages_size;
    if (!fill(draft.file, next, text, has_pages ? pages_size : 0)) return fail(not_flushed);
    // This blocks until the other thread has finished the section.
    if (section && !section->is_flushed.get()) return fail(not_flushed);
    if (section && files::rename(section->path, section->place)) return fail(not_replaced);
    // After an exchange the draft path holds the former latest index, which is kept for the next
    // write. If the exchange fails, a plain rename replaces the file and no draft remains.
    draft.is_wanted = section && !files::exchange(draft.path, draft.place);
    if (!draft.is_wanted && files::rename(draft.path, draft.place)) return fail(not_replaced);
    // This must come before the next line, which overwrites the heads that now belong to the
    // draft.
    if (draft.is_wanted) heads_in_draft = std::move(heads_in_latest);
    heads_in_latest = std::move(text.heads);
    return {};
}

}
