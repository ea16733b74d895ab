/*
 * Keeps gallery pages and file sections in a folder, with an index in memory that says what is
 * there. A change is made on a copy of the index, which goes to disk before take() puts it in
 * place of the old one and deletes the files no longer wanted. change_pages() also lets go of
 * sections that no page shows, and shrink() serves removals on a full disk. read_chunk() tests a
 * section against its digest and drops it when it differs. Times of use set by reads stay in
 * memory until a later change writes them. There is no lock here, so callers must take turns.
 */
#include "media/cache.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "media/fetching.h"
#include "media/validation.h"
#include <algorithm>

namespace media {

using files::Path;

constinit const json::Record CopyState::table = {"CopyState", json::strict, {
    json::required("hash", &CopyState::hash),
    json::required("sizeBytes", &CopyState::size_bytes),
    json::required("cachedBytes", &CopyState::cached_bytes),
    json::required("complete", &CopyState::complete),
    json::required("kept", &CopyState::kept),
    json::required("capturedAt", &CopyState::captured_at)}};

constinit const json::Record CacheSummary::table = {"CacheSummary", json::strict, {
    json::required("bytes", &CacheSummary::bytes),
    json::required("reservedBytes", &CacheSummary::reserved_bytes),
    json::required("byteLimit", &CacheSummary::byte_limit),
    json::required("chunks", &CacheSummary::chunks),
    json::required("chunkLimit", &CacheSummary::chunk_limit),
    json::required("documents", &CacheSummary::documents),
    json::required("kept", &CacheSummary::kept)}};

namespace {

// ---- files and folders

Result<> check_cache_folder(const Path& path) {
    // Makes the folder only when its parent is there already; a missing parent is an error.
    std::error_code ignored;
    if (!std::filesystem::exists(path, ignored) &&
        (!std::filesystem::exists(path.parent_path(), ignored) || files::make_folders(path)))
        return fail("The public media cache is not writable.");
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing || kind == files::Kind::unreadable)
        return fail("The public media cache is unavailable.");
    if (kind != files::Kind::folder) return fail("Choose a regular application cache directory.");
    return {};
}

Path chunk_folder(const Path& folder) { return folder / "chunks"; }

Result<> ensure_cache_folders(const Path& folder) {
    // The outer folder comes first, because check_cache_folder() does not make a folder whose
    // parent is missing.
    TRY(check_cache_folder(folder));
    return check_cache_folder(chunk_folder(folder));
}

void delete_chunk_files(const Path& folder, const ChunkNames& names) {
    for (auto& name : names) (void)files::remove(chunk_folder(folder) / name);
}

// ---- sections of one file

template <class Chunks> auto chunk_of(Chunks& chunks, std::string_view sha256, std::uint64_t number) {
    // Works on a const and on a changeable list alike. The iterator must not be used after
    // sections were added to the list or erased from it.
    return std::ranges::find_if(chunks, [&](auto& chunk) { return chunk.index == number && chunk.hash == sha256; });
}

// Takes the sections out of the index and answers their names.
template <class F> ChunkNames drop_chunks(Index& index, F is_unwanted) {
    ChunkNames names;
    std::erase_if(index.chunks, [&](const SavedChunk& chunk) {
        const bool is_dropped = is_unwanted(chunk);
        if (is_dropped) names.push_back(chunk_file_name(chunk.hash, chunk.index));
        return is_dropped;
    });
    return names;
}

}

Result<Cache> Cache::open(Path folder) {
    TRY(ensure_cache_folders(folder));
    Cache cache(std::move(folder));
    cache.index = cache.index_files.read();
    // If the kept files alone go past the limits, the whole index counts for nothing, and the
    // sweep below deletes every section file, as none is named any more. The names of sections
    // evicted here are not needed, since the sweep finds those files too.
    if (!enforce_cache_limits(cache.index)) cache.index = {};
    TRY(cache.sweep_chunk_folder());
    return cache;
}

Result<> Cache::save_cache_index(const Index& next, Draft* section) {
    TRY(ensure_cache_folders(folder));
    return index_files.write(next, section);
}

// What was found right stays so only while all of it is there as it was.
void Cache::take(Index next, const ChunkNames& dropped) {
    // Compares with the old index, so it must run before the new one is moved in. A section stored
    // again with equal bytes leaves the mark in place; one with other bytes takes it away.
    for (const SavedChunk& before : index.chunks) {
        if (!verified.contains(before.hash)) continue;
        const auto now = chunk_of(next.chunks, before.hash, before.index);
        if (now == next.chunks.end() || now->digest != before.digest) verified.erase(before.hash);
    }
    index = std::move(next);
    delete_chunk_files(folder, dropped);
}

Result<> Cache::change(Index next, const ChunkNames& dropped) {
    // A failed write returns here, with the index in memory and the section files as they were.
    TRY(save_cache_index(next));
    take(std::move(next), dropped);
    return {};
}

// By which the player wants room: on a full disk the sections go first, as the index may name missing ones.
Result<> Cache::shrink(Index next, const ChunkNames& dropped) {
    // Hands over a copy of the index, since the second try needs it again. If both tries fail, the
    // files are gone while the index in memory still lists them; read_chunk() then takes out such
    // a section when it is asked for.
    if (change(next, dropped)) return {};
    // The marks go along with the files, or verify_complete_copy() would answer true for a copy
    // with nothing behind it.
    verified.clear();
    delete_chunk_files(folder, dropped);
    return change(std::move(next), dropped);
}

Result<> Cache::sweep_chunk_folder() const {
    TRY(ensure_cache_folders(folder));
    std::set<std::string> wanted;
    for (const SavedChunk& chunk : index.chunks) wanted.insert(chunk_file_name(chunk.hash, chunk.index));
    ChunkNames strays;
    std::error_code failed;
    // An error ends the walk and is reported before anything is deleted. Names are gathered first,
    // so that the folder does not change while it is being read, and files with names of another
    // form are left alone.
    for (auto entry = std::filesystem::directory_iterator(chunk_folder(folder), failed);
         !failed && entry != std::filesystem::directory_iterator(); entry.increment(failed)) {
        std::string name = entry->path().filename();
        if (is_cache_file_name(name) && !wanted.contains(name)) strays.push_back(std::move(name));
    }
    if (failed) return fail("Could not inspect the public media cache.");
    delete_chunk_files(folder, strays);
    return {};
}

// ---- pages

// With other pages: what no page shows any more is not kept, and its sections go.
Result<> Cache::change_pages(Index next) {
    std::erase_if(next.kept, [&](auto& sha256) { return !next.holds(sha256); });
    const auto dropped = drop_chunks(next, [&](const SavedChunk& chunk) { return !next.holds(chunk.hash); });
    return change(std::move(next), dropped);
}

// Puts the page first, in place of one with the same project and cursor, then drops old pages
// until the rest fits. All of it happens on a copy, so a failure leaves the pages in use as they
// were.
Result<> Cache::save_document(SharedPage page, const std::optional<std::string>& after) {
    const std::string& project = page->document.project_id;
    TRY(validate_public_media_document(page->document, project));
    if (after && !is_page_cursor(*after)) return fail("Choose a current media page.");

    Index next = index;
    auto& pages = next.documents;
    const std::string key = document_key(project, after);
    std::erase_if(pages, [&](auto& saved) { return saved.key == key; });
    // Braced values are evaluated from left to right, so the digest is made before the page is
    // moved away.
    pages.insert(pages.begin(), {key, after, now_unix_ms(), sha256_hex(page->text), std::move(page)});
    while (!has_room_for(pages)) {
        std::optional<std::size_t> oldest;                    // never the new one, which stands first
        // Pages that show a kept file are passed over, as change_pages() would drop the mark of a
        // file that no page shows. With times 50 for the new page and 30, 10 and 20 behind it, the
        // page with 10 goes, or the one with 20 if the other shows a kept file.
        for (std::size_t i = 1; i < pages.size(); ++i)
            if ((!oldest || pages[i].touched < pages[*oldest].touched) &&
                std::ranges::none_of(next.kept, [&](auto& sha256) { return pages[i].page->holds(sha256); }))
                oldest = i;
        if (!oldest) return fail("Remove an offline gallery copy before saving more metadata.");
        pages.erase(pages.begin() + *oldest);
    }
    return change_pages(std::move(next));
}

SharedPage Cache::find_saved_document(std::string_view project, const std::optional<std::string>& after) {
    const auto saved = std::ranges::find(index.documents, document_key(project, after), &SavedPage::key);
    if (saved == index.documents.end()) return nullptr;
    // Set in memory only; it reaches the disk with the next change, which starts from a copy of
    // this index.
    saved->touched = now_unix_ms();
    return saved->page;
}

// Every page counts as saved again, one after the other.
Result<> Cache::withdraw_from_documents(std::string_view sha256) {
    Index next = index;
    // Gives the order that putting the pages in front one at a time would give: A, B, C becomes C,
    // B, A.
    std::ranges::reverse(next.documents);
    for (SavedPage& saved : next.documents) {
        saved.touched = now_unix_ms();
        if (!saved.page->holds(sha256)) continue;
        saved.page = saved.page->without(sha256);
        // read_cache_index() compares the digest with the text, so a changed page with its old
        // digest would be left out at the next start.
        saved.digest = sha256_hex(saved.page->text);
    }
    return change_pages(std::move(next));
}

// ---- sections

Result<> Cache::store_chunk(const Asset& asset, std::uint64_t number, std::string_view bytes) {
    TRY(ensure_cache_folders(folder));
    // A section is taken only at its exact length and only for a file that a saved page shows, so
    // the page must be saved before it.
    if (!is_valid_public_asset(asset) || !index.holds(asset.sha256) || number >= section_count(asset.size_bytes) ||
        bytes.size() != section_length(asset.size_bytes, number))
        return fail("This media chunk does not match a reviewed public asset.");

    Index next = index;
    if (auto old = chunk_of(next.chunks, asset.sha256, number); old != next.chunks.end()) next.chunks.erase(old);
    // The digest is still empty here: the limits need only size and time, and a section that is
    // evicted at once need not be hashed.
    next.chunks.push_back({asset.sha256, number, bytes.size(), "", now_unix_ms()});
    const auto evicted = TRY(enforce_cache_limits(next));
    // Looked up after the eviction, which moves the elements. The new section can be evicted
    // itself: when kept files reserve all 512 chunks, it would be one too many and, not being
    // kept, it goes.
    const auto stored = chunk_of(next.chunks, asset.sha256, number);
    if (stored == next.chunks.end()) return fail("The public media cache is full. Remove an offline copy and retry.");
    Draft section{chunk_folder(folder) / chunk_file_name(asset.sha256, number)};
    TRY(section.open());
    // While its digest and the index are made; after them, should the system refuse a thread.
    section.is_flushed = std::async([&] {
        // Works on references to `bytes` and `section`, which must both live until it has ended.
        return !section.file.write(bytes_of(bytes)) && !section.file.end_here() && !section.file.flush();
    });
    stored->digest = sha256_hex(bytes);
    TRY(save_cache_index(next, &section));
    take(std::move(next), evicted);
    return {};
}

std::optional<std::string> Cache::read_chunk(const Asset& asset, std::uint64_t number) {
    const auto chunk = chunk_of(index.chunks, asset.sha256, number);
    if (chunk == index.chunks.end() || !ensure_cache_folders(folder)) return std::nullopt;
    auto bytes = files::read_whole(chunk_folder(folder) / chunk_file_name(asset.sha256, number), chunk->bytes);
    // Length and digest must both agree before the bytes are handed out. A missing or unreadable
    // file is treated as a damaged one.
    if (bytes && bytes->size() == chunk->bytes && sha256_hex(*bytes) == chunk->digest) {
        chunk->touched = now_unix_ms();
        return bytes;
    }
    Index next = index;
    // `chunk` points into the index in use, so the section is looked up again in the copy.
    next.chunks.erase(chunk_of(next.chunks, asset.sha256, number));
    (void)save_cache_index(next);
    // Goes on even when the index could not be written, as the section is of no use. Should the
    // old index be read again, the missing file leads back here.
    take(std::move(next), {chunk_file_name(asset.sha256, number)});
    return std::nullopt;
}

bool Cache::has_chunk(const Asset& asset, std::uint64_t number) const {
    return chunk_of(index.chunks, asset.sha256, number) != index.chunks.end();
}

bool Cache::has_every_chunk(const Asset& asset) const {
    // Asks the index only; a section whose file has gone from the folder still counts.
    for (std::uint64_t number = 0; number < section_count(asset.size_bytes); ++number)
        if (!has_chunk(asset, number)) return false;
    return true;
}

// When the whole is right, so is each section: only else are they looked at one by one, and a damaged one goes alone.
bool Cache::verify_complete_copy(const Asset& asset) {
    // The mark spares a second reading, until take() removes it or shrink() clears them all.
    if (verified.contains(asset.sha256)) return true;
    if (!has_every_chunk(asset)) return false;
    Sha256 whole;
    std::vector<std::byte> bytes(section_size + 1);           // a longer file is another one
    for (std::uint64_t number = 0; number < section_count(asset.size_bytes); ++number) {
        const auto file = files::open(chunk_folder(folder) / chunk_file_name(asset.sha256, number));
        // A file that cannot be opened or read adds nothing, which makes the digest of the whole
        // differ.
        whole.add(std::span(bytes).first(file ? file->read_at(0, bytes).value_or(0) : 0));
        chunk_of(index.chunks, asset.sha256, number)->touched = now_unix_ms();
    }
    if (hex(whole.finish()) == asset.sha256) return verified.insert(asset.sha256), true;
    // read_chunk() takes the first damaged section out of the index, so that the others need not
    // be fetched again. If each section agrees with its own digest, none can be singled out, and
    // the whole copy goes with its kept mark.
    for (std::uint64_t number = 0; number < section_count(asset.size_bytes); ++number)
        if (!read_chunk(asset, number)) return false;
    (void)remove_copy(asset.sha256);
    return false;
}

// ---- copies to keep

Result<> Cache::keep_copy(const std::string& sha256) {
    // A file that no page shows has size 0 here and would reserve no room.
    if (!index.holds(sha256)) return fail("Load this public gallery before saving it offline.");
    Index next = index;
    next.kept.insert(sha256);
    const auto evicted = TRY(enforce_cache_limits(next));
    return change(std::move(next), evicted);
}

Result<> Cache::release_copy(const std::string& sha256) {
    Index next = index;
    next.kept.erase(sha256);
    return change(std::move(next), {});
}

Result<> Cache::remove_copy(const std::string& sha256) {
    if (!is_sha256_text(sha256)) return fail("Choose a valid cached media file.");
    Index next = index;
    next.kept.erase(sha256);
    const auto dropped = drop_chunks(next, [&](const SavedChunk& chunk) { return chunk.hash == sha256; });
    return shrink(std::move(next), dropped);
}

Result<> Cache::reset_media_cache() {
    Index all = index;
    // Pages and kept marks go with the sections, as the new index is empty. The names are taken
    // from a copy, so that the index in use stays whole until the write has succeeded.
    TRY(shrink({}, drop_chunks(all, [](auto&) { return true; })));
    return sweep_chunk_folder();
}

CopyState Cache::copy_state(const Asset& asset) {
    // The check comes first, as it can remove a section or the whole copy with its kept mark; what
    // follows then counts what is left. So asking for the state may write the index.
    CopyState state = {.hash = asset.sha256, .size_bytes = asset.size_bytes, .complete = verify_complete_copy(asset)};
    for (const SavedChunk& chunk : index.chunks)
        if (chunk.hash == asset.sha256) state.cached_bytes += chunk.bytes;
    state.kept = index.kept.contains(asset.sha256);
    for (const SavedPage& saved : index.documents)
        if (!state.captured_at && saved.page->holds(asset.sha256)) state.captured_at = saved.page->document.captured_at;
    return state;
}

CacheSummary Cache::cache_summary() const {
    // `bytes` counts the sections that are there, `reserved_bytes` the full size of kept files: a
    // kept file of 5 MB with 2 MB fetched adds 2 MB to the first and 5 MB to the second.
    CacheSummary summary = {.chunks = index.chunks.size(), .documents = index.documents.size(), .kept = index.kept};
    for (const SavedChunk& chunk : index.chunks) summary.bytes += chunk.bytes;
    for (auto& kept : index.kept) summary.reserved_bytes += index.size_of(kept);
    return summary;
}

}
