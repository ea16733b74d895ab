/*
 * Turns the cache index into text and back, and decides what may stay in it. Reading takes the
 * pages first, since sections and kept marks count only for files that an intact page shows.
 * Writing gives the pieces that go around the pages' own texts. The limits are applied here too,
 * by has_room_for() for pages and by enforce_cache_limits() for sections.
 */
#include "media/cache_index.h"
#include "base/digest.h"
#include "base/text.h"
#include "json/read.h"
#include "media/fetching.h"
#include "media/validation.h"
#include <algorithm>
#include <fmt/format.h>

namespace media {

using json::required;

constinit const json::Record SavedPage::table = {"SavedDocument", json::lenient, {
    required("key", &SavedPage::key),
    required("after", &SavedPage::after),
    required("touched", &SavedPage::touched),
    required("digest", &SavedPage::digest)}};

constinit const json::Record SavedChunk::table = {"SavedChunk", json::lenient, {
    required("hash", &SavedChunk::hash),
    required("index", &SavedChunk::index),
    required("bytes", &SavedChunk::bytes),
    required("digest", &SavedChunk::digest),
    required("touched", &SavedChunk::touched)}};

namespace {

constexpr std::size_t most_pages = 75, most_page_text = 4'194'304;
// Sections are numbered from 0, so one file can have 128 of them. is_cache_file_name() has the
// same bound and must change with it.
constexpr std::uint64_t last_chunk = 127;

// A page as the file has it, for reading: the members of SavedPage with the document beside them.
// head_of() and cache_index_text() write this form by hand, so they must agree with it.
struct StoredPage {
    SavedPage saved;
    Document document;
    static const json::Record table;
};
constinit const json::Record StoredPage::table = {"SavedDocument", json::lenient, {
    json::beside(&StoredPage::saved),
    required("document", &StoredPage::document)}};

// For reading only; cache_index_text() writes the same four members itself.
struct StoredIndex {
    std::uint32_t version = 0;
    std::vector<StoredPage> documents;
    std::vector<SavedChunk> chunks;
    std::vector<std::string> kept;
    static const json::Record table;
};
constinit const json::Record StoredIndex::table = {"Index", json::lenient, {
    required("version", &StoredIndex::version),
    required("documents", &StoredIndex::documents),
    required("chunks", &StoredIndex::chunks),
    required("kept", &StoredIndex::kept)}};

bool is_intact(const SavedPage& saved) {
    const Document& document = saved.page->document;
    // The page is built from the document just read, so a digest that agrees with its text shows
    // that the document is the one saved. The key ties it to its project and cursor.
    return (!saved.after || is_page_cursor(*saved.after)) && saved.key == document_key(document.project_id, saved.after) &&
           saved.digest == sha256_hex(saved.page->text) && validate_public_media_document(document, document.project_id);
}

bool is_wanted(const Index& index, const SavedChunk& chunk) {
    const auto size = index.size_of(chunk.hash);
    // The length must be exactly the one that the section's place in the file calls for, going by
    // the size that the pages give.
    return chunk.index < section_count(size) && chunk.bytes == section_length(size, chunk.index);
}

// The page's own text is put in as it stands.
std::string head_of(const SavedPage& saved) {
    // The closing brace becomes a comma and the object stays open: {"key":"k"} would turn into
    // {"key":"k","document": and cache_index_text() closes it after the page's text.
    std::string text = json::compact(saved);
    text.back() = ',';
    return text + R"("document":)";
}

}

std::optional<Asset> Index::find(std::string_view sha256) const {
    // The last saved page stands first, so it answers when several show the file.
    for (const SavedPage& saved : documents)
        if (auto asset = saved.page->find(sha256)) return asset;
    return std::nullopt;
}

bool Index::holds(std::string_view sha256) const {
    return std::ranges::any_of(documents, [&](auto& saved) { return saved.page->holds(sha256); });
}

std::uint64_t Index::size_of(std::string_view sha256) const {
    const auto asset = find(sha256);
    return asset ? asset->size_bytes : 0;
}

std::string document_key(std::string_view project, const std::optional<std::string>& after) {
    // No cursor and an empty one give the same key: for project p, both are the digest of p|.
    return sha256_hex(fmt::format("{}|{}", project, after.value_or("")));
}

std::string chunk_file_name(std::string_view sha256, std::uint64_t number) {
    // Number 7 ends the name with .007.chunk, in the three places that is_cache_file_name() asks
    // for.
    return fmt::format("{}.{:03}.chunk", sha256, number);
}

bool is_cache_file_name(std::string_view name) {
    const auto parts = split(name, '.');
    if (parts.size() != 3 || !is_sha256_text(parts[0]) || parts[1].size() != 3) return false;
    // A leading plus is passed over, so +12 is taken as 12. Three digits are compared as text,
    // which for equal lengths orders them as numbers: 127 is accepted and 128 is not.
    const std::string_view number = parts[1].substr(parts[1].starts_with('+'));
    return std::ranges::all_of(number, is_digit) && (number.size() < 3 || number <= "127") &&
           is_one_of(parts[2], {"chunk", "part"});
}

Index read_cache_index(std::string_view text) {
    auto stored = json::read<StoredIndex>(text);
    // Text that cannot be read, another version or too many entries cost the whole index; further
    // down, a single bad entry costs only itself.
    if (!stored || stored->version != 1 || stored->documents.size() > most_pages || stored->chunks.size() > cache_chunks ||
        stored->kept.size() > cache_chunks)
        return {};

    Index index;
    for (StoredPage& page : stored->documents) {
        // is_intact() looks at the page, so it has to be made first.
        page.saved.page = std::make_shared<const GalleryPage>(std::move(page.document));
        if (is_intact(page.saved)) index.documents.push_back(std::move(page.saved));
    }
    if (!has_room_for(index.documents)) return {};
    std::set<std::pair<std::string, std::uint64_t>> met;
    for (SavedChunk& chunk : stored->chunks) {
        const bool is_sound = is_sha256_text(chunk.hash) && is_sha256_text(chunk.digest) && chunk.index <= last_chunk;
        // The first sound entry for a hash and number takes the place; a later one with the same
        // pair is left out.
        if (is_sound && met.emplace(chunk.hash, chunk.index).second && is_wanted(index, chunk))
            index.chunks.push_back(std::move(chunk));
    }
    for (std::string& kept : stored->kept)
        if (index.holds(kept)) index.kept.insert(std::move(kept));
    return index;
}

IndexText cache_index_text(const Index& index) {
    IndexText text;
    std::string between = R"({"version":1,"documents":[)";
    for (const SavedPage& saved : index.documents) {
        // With two pages the file is heads[0], first text, heads[1], second text, rest. The second
        // head begins by closing the first page, and `rest` closes the second. Without pages
        // `rest` is the whole file, with an empty list of documents.
        text.heads.push_back(between + head_of(saved));
        between = "},";
    }
    if (!index.documents.empty()) between = "}";
    text.rest = between + R"(],"chunks":)" + json::compact(index.chunks) + R"(,"kept":)" + json::compact(index.kept) + '}';
    return text;
}

bool has_room_for(const std::vector<SavedPage>& pages) {
    std::size_t size = 0;
    // Counts a page as it will stand in the file, its head included, with one byte more for the
    // closing brace.
    for (const SavedPage& saved : pages) size += head_of(saved).size() + saved.page->text.size() + 1;
    return pages.size() <= most_pages && size <= most_page_text;
}

Result<ChunkNames> enforce_cache_limits(Index& index) {
    std::uint64_t bytes = 0, chunks = 0;
    for (auto& kept : index.kept) {
        const auto size = index.size_of(kept);
        // The full size counts, whether or not the sections have arrived, so the loop below passes
        // over sections of kept files.
        bytes += size, chunks += section_count(size);
    }
    std::vector<const SavedChunk*> loose;
    for (const SavedChunk& chunk : index.chunks)
        if (!index.kept.contains(chunk.hash)) loose.push_back(&chunk), bytes += chunk.bytes, ++chunks;
    // A stable order lets sections with equal times go in the order in which they were stored.
    std::ranges::stable_sort(loose, {}, &SavedChunk::touched);

    ChunkNames evicted;
    for (const SavedChunk* chunk : loose) {
        // With 510 chunks reserved and 4 loose ones there are 514, so the two oldest go and the
        // loop stops at 512, if the bytes fit as well.
        if (bytes <= cache_bytes && chunks <= cache_chunks) break;
        evicted.push_back(chunk_file_name(chunk->hash, chunk->index)), bytes -= chunk->bytes, --chunks;
    }
    // Still over the limits with all loose sections counted out: the kept files alone ask for too
    // much. The index is unchanged then, as nothing has been erased yet.
    if (bytes > cache_bytes || chunks > cache_chunks)
        return fail("Remove an offline media copy before saving another. The cache is limited to 256 MB and 512 chunks.");
    if (!evicted.empty())
        std::erase_if(index.chunks, [&](const SavedChunk& chunk) {
            // Compared by name, because erasing moves the elements that `loose` points to.
            return std::ranges::find(evicted, chunk_file_name(chunk.hash, chunk.index)) != evicted.end();
        });
    return evicted;
}

}
