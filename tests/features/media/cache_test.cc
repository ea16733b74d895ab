/*
 * The tests drive one Cache in a temporary folder through its public calls, then open the same
 * folder again to see what a new start would find. A page has to be saved before the sections of
 * its files can be stored, and an index beside the chunk folder ties pages, sections and kept
 * marks together. Time, disk errors and sudden ends are brought about by helpers, so that eviction
 * order and recovery can be checked step by step.
 */
#include "media/cache.h"
#include "base/clock.h"
#include "support/folder.h"
#include "support/killed.h"
#include "support/published_media.h"
#include <doctest/doctest.h>

using namespace media;
using support::published;

namespace {

constexpr std::size_t mebibyte = 1'048'576;

SharedPage page_of(const std::vector<Asset>& assets, std::string project = "angband", int id = 1) {
    return std::make_shared<const GalleryPage>(support::gallery_page(std::move(project), assets, id));
}

// A film of three sections and a picture, and the cache with their page.
struct Shelf {
    // The order of the members matters: folder is built from home, and cache opens folder while
    // the object is still being made.
    TemporaryFolder home;
    std::filesystem::path folder = home / "public-media-v1", chunks = folder / "chunks", file = folder / "index-v1.json";
    // The film has 2 * 1,048,576 + 902,848 = 3,000,000 bytes, so its last section is shorter than
    // the others. The two letters make the sections differ in content as well.
    support::PublishedFile poster = published(1, "image", "poster"),
                           film = published(2, "video", std::string(2 * mebibyte, 'a') + std::string(902'848, 'b'));
    Cache cache = open();

    Shelf() { CHECK(cache.save_document(page_of({poster.asset, film.asset}), {})); }
    Cache open() const { return Cache::open(folder).value(); }
    // The last section comes out short because substr stops at the end. A number of 3 would start
    // past the end and throw, which is why the test of that case passes its own empty text.
    std::string section(std::size_t number) const { return film.content.substr(number * mebibyte, mebibyte); }
    Result<> store(Cache& into, std::size_t number) const { return into.store_chunk(film.asset, number, section(number)); }
    void store_all() { for (auto number : {0, 1, 2}) CHECK(store(cache, number)); }
    std::size_t files() const { return std::ranges::distance(std::filesystem::directory_iterator(chunks)); }
};

// The hash belongs to the short text of the id while size_bytes claims much more. That is enough
// where the cache reckons with sizes alone, but no full set of sections could match it.
Asset large(int id, std::uint64_t mebibytes) {                // of which nothing needs to be there
    Asset film = published(id, "video", std::to_string(id)).asset;
    film.size_bytes = mebibytes * mebibyte;
    return film;
}

}

TEST_CASE("sections make a copy only when they are the file's own") {
    Shelf shelf;
    const Asset& film = shelf.film.asset;
    const std::string refusal = "This media chunk does not match a reviewed public asset.";
    // The refusals differ in cause: section 3 lies past the end, a full mebibyte is offered where
    // 902,848 bytes are due, and the last picture stands on no saved page.
    CHECK(shelf.cache.store_chunk(film, 3, "").error().text == refusal);
    CHECK(shelf.cache.store_chunk(film, 2, shelf.section(1)).error().text == refusal);
    CHECK(shelf.cache.store_chunk(published(9, "image", "x").asset, 0, "x").error().text == refusal);

    shelf.store_all();
    CHECK(shelf.cache.verify_complete_copy(film));
    CHECK(shelf.open().read_chunk(film, 2) == shelf.section(2));

    // The damage keeps the size, so opening and has_every_chunk do not notice it.
    // verify_complete_copy looks at the content and drops the bad section alone, which leaves
    // 3,000,000 - 1,048,576 = 1,951,424 bytes in two files.
    write_text(shelf.chunks / chunk_file_name(film.sha256, 1), std::string(mebibyte, 'x'));
    Cache damaged = shelf.open();
    CHECK(damaged.has_every_chunk(film));
    CHECK_FALSE(damaged.verify_complete_copy(film));
    CHECK(damaged.copy_state(film).cached_bytes == film.size_bytes - mebibyte);
    CHECK(shelf.files() == 2);

    // Each section is what was stored, but together they are another file.
    CHECK(damaged.keep_copy(film.sha256));
    // Storing succeeds, because one section alone cannot be held against the hash of the whole
    // film. With all three there the hash can be compared, and the mismatch costs the whole copy
    // and its kept mark.
    CHECK(damaged.store_chunk(film, 1, std::string(mebibyte, 'x')));
    const auto state = damaged.copy_state(film);
    CHECK_FALSE(state.complete);
    CHECK_FALSE(state.kept);
    CHECK(state.cached_bytes == 0);
    CHECK(shelf.files() == 0);
}

TEST_CASE("what is kept has its whole room, and only the rest makes way") {
    Shelf shelf;
    Cache& cache = shelf.cache;
    // Keeping the first two reserves 240 of 256 MiB although none of their sections are stored.
    // The third would need 260 and is refused, while the film's three sections still fit in the 16
    // left.
    const Asset one = large(11, 120), two = large(12, 120), three = large(13, 20);
    CHECK(cache.save_document(page_of({shelf.poster.asset, one, two, three}, "angband", 2), "next"));
    shelf.store_all();
    CHECK(cache.keep_copy(one.sha256));
    CHECK(cache.keep_copy(two.sha256));
    const std::string full = "Remove an offline media copy before saving another. The cache is limited to 256 MB and 512 chunks.";
    CHECK(cache.keep_copy(three.sha256).error().text == full);
    CHECK(cache.cache_summary().reserved_bytes == 240 * mebibyte);
    CHECK(cache.has_every_chunk(shelf.film.asset));

    // Room for 16 sections: the one that was not used for the longest time goes first.
    for (std::uint64_t number = 0; number < 13; ++number) {
        // Each store happens one second later than the one before, so the order of last use is
        // certain. Reading section 0 of the film at number 5 makes it younger than sections 1 and
        // 2.
        ClocksAhead later{std::chrono::seconds(number + 1)};
        if (number == 5) CHECK(cache.read_chunk(shelf.film.asset, 0));
        CHECK(cache.store_chunk(three, number, std::string(mebibyte, 'c')));
    }
    ClocksAhead later(std::chrono::minutes(1));
    // The 13 sections and the film's three fill the 16 places, so this one pushes out section 1 of
    // the film, the longest unused.
    CHECK(cache.store_chunk(three, 13, std::string(mebibyte, 'c')));
    CHECK(cache.read_chunk(shelf.film.asset, 0));
    CHECK_FALSE(cache.read_chunk(shelf.film.asset, 1));
    CHECK(shelf.files() == cache.cache_summary().chunks);

    CHECK(cache.remove_copy(one.sha256));
    // With the first copy gone, 120 + 20 = 140 MiB are reserved, and the request refused before
    // now succeeds.
    CHECK(cache.keep_copy(three.sha256));
    // The argument has to be a hash, so a path that leads to the index is refused rather than used
    // to find a file.
    CHECK(cache.remove_copy("../index-v1.json").error().text == "Choose a valid cached media file.");
}

TEST_CASE("a copy that lost sections to make room is no longer complete") {
    Shelf shelf;
    shelf.store_all();
    CHECK(shelf.cache.copy_state(shelf.film.asset).complete);
    // The three large files reserve 254 MiB, and what is left is at most 2,097,152 bytes, too
    // little for the film's 3,000,000. Sections are pushed out by the marks alone, without a new
    // one being stored.
    const std::vector<Asset> others = {shelf.poster.asset, large(11, 120), large(12, 120), large(13, 14)};
    CHECK(shelf.cache.save_document(page_of(others, "angband", 2), "next"));
    for (auto& other : others) CHECK(shelf.cache.keep_copy(other.sha256));    // leaves room for one of its three
    const auto state = shelf.cache.copy_state(shelf.film.asset);
    CHECK(state.cached_bytes < state.size_bytes);
    CHECK_FALSE(state.complete);
}

TEST_CASE("the oldest page makes way for the 76th, unless it shows something that is kept") {
    Shelf shelf;
    CHECK(shelf.cache.keep_copy(shelf.film.asset.sha256));
    // Each page has its own picture and its own cursor, so none replaces another, and its clock
    // runs ahead by its number, so a lower number is older.
    const auto save = [&](int number) {
        ClocksAhead later{std::chrono::seconds(number)};
        const Asset picture = published(100 + number, "image", std::to_string(number)).asset;
        CHECK(shelf.cache.save_document(page_of({picture}, "angband", number), std::to_string(number)));
    };
    for (int number = 1; number <= 75; ++number) save(number);
    // With the page from Shelf there were 76. That one is the oldest but shows the kept film, so
    // page 1 went in its place.
    CHECK(shelf.cache.cache_summary().documents == 75);
    CHECK(shelf.cache.find_saved_document("angband", {}));
    CHECK_FALSE(shelf.cache.find_saved_document("angband", "1"));
    CHECK(shelf.cache.find_saved_document("angband", "75"));
    CHECK(shelf.cache.save_document(page_of({}), "a b").error().text ==
          "The public media document is invalid; the previous saved copy was kept.");

    // Withdrawing a file takes it out of saved pages and removes its kept mark, but the page
    // itself stays and still counts towards the 75.
    CHECK(shelf.cache.withdraw_from_documents(shelf.film.asset.sha256));
    CHECK(shelf.cache.find_saved_document("angband", {})->document.galleries.empty());
    CHECK(shelf.cache.cache_summary().kept.empty());
    CHECK(shelf.open().cache_summary().documents == 75);
}

TEST_CASE("a start takes from the index what holds together, and clears away the rest") {
    Shelf shelf;
    shelf.store_all();
    CHECK(shelf.cache.keep_copy(shelf.film.asset.sha256));
    const std::string index = text_in(shelf.file), hash = shelf.film.asset.sha256;
    const TemporaryFolder kept;
    // The cases start from this copy, with six stray names beside the three sections, so that what
    // one start clears away is there again for the next.
    copy_folder(shelf.folder, kept.path);
    for (auto name : {".128.chunk", ".12.chunk", ".000.chunk.old"}) write_text(kept.path / "chunks" / (hash + name), "");
    for (auto name : {".000.part", ".100.chunk", ".+12.chunk"}) write_text(kept.path / "chunks" / (hash + name), "");

    struct Case { std::string old, fresh; std::size_t documents, chunks, kept; };
    // A case replaces the first occurrence of old by fresh, then names what must be found. A fault
    // in the page or the list loses everything, since sections and marks need a page that shows
    // their file. A fault in one section loses that section: 902,847 no longer fits its size, a
    // second index 0 is a duplicate and 128 is out of range. A missing cursor counts as null.
    for (auto& [old, fresh, documents, chunks, marks] : std::vector<Case>{
             {"", "", 1, 3, 1},
             {R"("version":1)", R"("version":2)", 0, 0, 0},
             {R"("after":null,)", "", 1, 3, 1},
             {R"("after":null,)", R"("after":"x",)", 0, 0, 0},
             {"Robin's harbour", "Robin's garden!", 0, 0, 0},
             {R"("bytes":902848)", R"("bytes":902847)", 1, 2, 1},
             {R"("index":1,)", R"("index":0,)", 1, 2, 1},
             {R"("index":2,)", R"("index":128,)", 1, 2, 1},
             {R"("kept":[")" + hash, R"("kept":[")" + sha256_hex("other"), 1, 3, 0},
             {R"("chunks":[)", R"("chunks":[7,)", 0, 0, 0}}) {
        CAPTURE(fresh);
        copy_folder(kept.path, shelf.folder);
        std::string text = index;
        // A text that is not found would make replace throw, so a change in how the index is
        // written stops here with a clear message.
        REQUIRE(text.contains(old));
        write_text(shelf.file, text.replace(text.find(old), old.size(), fresh));
        const auto found = shelf.open().cache_summary();
        CHECK(found.documents == documents);
        CHECK(found.chunks == chunks);
        CHECK(found.kept.size() == marks);
        CHECK(shelf.files() == chunks + 3);                   // names of another form are nobody's business
    }
    std::filesystem::remove_all(shelf.folder);
    // The link leads to a usable cache folder and is still refused, because the folder itself must
    // not be a link.
    std::filesystem::create_symlink(kept.path, shelf.folder);
    CHECK(Cache::open(shelf.folder).error().text == "Choose a regular application cache directory.");
    CHECK(Cache::open(shelf.home / "no/such").error().text == "The public media cache is not writable.");
}

TEST_CASE("on a full disk nothing half written stays, and what the player removes makes room") {
    Shelf shelf;
    shelf.store_all();
    const std::string film = shelf.film.asset.sha256, other(mebibyte, 'c');
    // The hook fails each write while a section file exists. Removal can therefore save its index
    // only after the section files are deleted; the other order would never get past a full disk.
    files::interfere([&](files::Step step, auto&) {           // as long as there is any section
        const bool is_full = step == files::Step::write && shelf.files() > 0;
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    CHECK(shelf.store(shelf.cache, 0).error().text == "Could not flush the public media cache.");
    CHECK(shelf.cache.keep_copy(film).error().text == "Could not flush the public media cache.");
    // The failed calls leave the three old sections alone and no half-written index beside them.
    CHECK(shelf.files() == 3);
    CHECK_FALSE(std::filesystem::exists(shelf.folder / "index-v1.part"));
    SUBCASE("one copy") { CHECK(shelf.cache.remove_copy(film)); }
    SUBCASE("all") { CHECK(shelf.cache.reset_media_cache()); }
    // The hook refers to shelf and must be taken out before shelf goes.
    files::interfere({});
    CHECK(shelf.files() == 0);
    CHECK(shelf.open().cache_summary().chunks == 0);
}

TEST_CASE("a power cut while a section is stored costs nothing but the last one") {
    Shelf shelf;
    const std::string film = shelf.film.asset.sha256;
    CHECK(shelf.cache.keep_copy(film));
    CHECK(shelf.store(shelf.cache, 0));
    CHECK(shelf.store(shelf.cache, 1));
    const auto other = shelf.folder / "index-v1.part";        // the disk had not noted yet that the names changed
    // The exchange reports a failure, so false means that it worked. Afterwards the index under
    // the main name is cut to 700 characters, and opening has to manage with the one under the
    // other name.
    CHECK_FALSE(files::exchange(shelf.file, other));
    write_text(shelf.file, text_in(shelf.file).substr(0, 700));
    const auto found = shelf.open().cache_summary();
    CHECK(found.kept.contains(film));
    CHECK(found.chunks == 2);
}

TEST_CASE("a page is not written over an older index, which a power cut may bring back") {
    Shelf shelf;
    CHECK(shelf.store(shelf.cache, 0));
    const auto older = shelf.home / "older";
    // The link is a second name for the same file. If saving wrote into that file in place, the
    // text under this name would change too; it stays only when a new file is made.
    std::filesystem::create_hard_link(shelf.folder / "index-v1.part", older);
    const std::string text = text_in(older);
    CHECK(shelf.cache.save_document(page_of({shelf.poster.asset}, "openttd", 5), {}));
    CHECK(text_in(older) == text);
}

TEST_CASE("killed at any moment, the next start has the old state or the new one") {
    Shelf shelf;
    CHECK(shelf.store(shelf.cache, 0));
    CHECK(shelf.store(shelf.cache, 1));
    const TemporaryFolder before;
    copy_folder(shelf.folder, before.path);
    const auto other = page_of({published(5, "image", "other").asset}, "angband", 5);

    int old_pages = 0, old_chunks = 0;
    bool was_killed = true;
    // Each round starts from the same folder and ends the work one step later, until a run gets
    // through without being killed.
    for (int step = 1; was_killed; ++step) {                  // the second page takes the place of the first
        CAPTURE(step);
        copy_folder(before.path, shelf.folder);
        was_killed = killed_at(step, [&] { (void)shelf.open().save_document(other, {}); });
        Cache cache = shelf.open();
        const bool is_old = cache.find_saved_document("angband", {})->text != other->text;
        old_pages += is_old;
        // The new page no longer shows the film, so its two sections belong to the old state: two
        // with the old page, none with the new. Any other pairing would be a mixture of both.
        CHECK(cache.cache_summary().chunks == (is_old ? 2 : 0));
        CHECK(shelf.files() == cache.cache_summary().chunks);
    }
    was_killed = true;
    for (int step = 1; was_killed; ++step) {
        CAPTURE(step);
        copy_folder(before.path, shelf.folder);
        was_killed = killed_at(step, [&] { Cache cache = shelf.open(); (void)shelf.store(cache, 2); });
        Cache cache = shelf.open();
        old_chunks += !cache.has_every_chunk(shelf.film.asset);
        CHECK(cache.read_chunk(shelf.film.asset, 0));
        // A section cut short must not count as present, so a film that seems whole must also
        // match its hash.
        CHECK(cache.verify_complete_copy(shelf.film.asset) == cache.has_every_chunk(shelf.film.asset));
    }
    // The counts make sure that the kills really struck before the change took effect; otherwise
    // the loops could pass without having tested anything.
    CHECK(old_pages > 3);
    CHECK(old_chunks > 6);
}

TEST_CASE("killed at any moment of a long copy, every section that was stored is there") {
    Shelf shelf;
    const TemporaryFolder before;
    copy_folder(shelf.folder, before.path);
    // The note lies outside the cache folder and is no part of what the cache recovers from. It
    // holds the number of sections that were stored before the end came.
    const auto noted = shelf.home / "noted";
    std::uint64_t most = 0;
    bool was_killed = true;
    for (int step = 1; was_killed; ++step) {
        CAPTURE(step);
        copy_folder(before.path, shelf.folder);
        write_text(noted, "0");
        was_killed = killed_at(step, [&] {
            Cache cache = shelf.open();
            // The second time round the sections are already there, so the count stays at 3 while
            // the index is renewed.
            for (std::size_t number : {0, 1, 2, 0, 1, 2}) {
                (void)shelf.store(cache, number);
                write_text(noted, std::to_string(cache.cache_summary().chunks));
                ClocksAhead later{std::chrono::minutes(1)};
                if (number == 2) (void)cache.find_saved_document("angband", {});         // the index has a new time then
            }
        });
        Cache cache = shelf.open();
        const auto found = cache.cache_summary().chunks;
        // A kill may fall between a store and its note, so there may be more sections than noted
        // but not fewer.
        CHECK(found >= std::stoul(text_in(noted)));
        // Sections are stored in the order 0, 1, 2, so a count of 2 has to mean that 0 and 1 can
        // be read.
        for (std::uint64_t number = 0; number < found; ++number) CHECK(cache.read_chunk(shelf.film.asset, number));
        most = std::max(most, found);
    }
    CHECK(most == 3);
}
