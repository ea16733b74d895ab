/*
 * Times how long the media cache takes to keep a film of 128 sections, against writing the same
 * bytes to a plain file with synchronous writes. The cache is first filled with large gallery
 * pages, so that its index has a realistic weight, and then gets a page that shows the film.
 * Keeping goes in order: keep_copy, one store_chunk for each section, then verify_complete_copy,
 * and all three count towards the time.
 */
#include "media/cache.h"
#include "media/fetching.h"
#include "support/folder.h"
#include "support/published_media.h"
#include <fcntl.h>
#include <unistd.h>

namespace {

using media::GalleryPage, media::section_size;

template <class F> double seconds(F&& work) {
    const auto begin = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - begin).count();
}

// As `dd bs=1M count=128 oflag=dsync` does it.
void write_flushed(const files::Path& path, std::string_view content) {
    // O_DSYNC lets each write return only when its data has reached the disk; without it the page
    // cache would make the bare disk look far quicker.
    const int file = ::open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_DSYNC, 0600);
    // Each step writes and drops a full section, so the content has to be a whole multiple of
    // section_size, as the film is.
    for (; !content.empty(); content.remove_prefix(section_size))
        if (::write(file, content.data(), section_size) < 0) throw std::runtime_error("The disk is full.");
    ::close(file);
}

// Pages with as much text as there may be.
void fill(media::Cache& cache) {
    std::vector<media::Asset> pictures;
    for (int number = 0; number < 24; ++number)
        pictures.push_back(support::published(1'000 + number, "image", std::to_string(number)).asset);
    auto document = support::gallery_page("angband", pictures);
    // Four copies of the first gallery follow it, each with an id of its own.
    for (int id = 2; id <= 5; ++id) {
        document.galleries.push_back(media::Gallery(document.galleries[0]));
        document.galleries.back().id = support::uuid(id);
    }
    const auto page = std::make_shared<const GalleryPage>(std::move(document));
    // The sum counts the page about to be saved, so the loop stops before the total would reach
    // 4,150,000. With a text of 100,000 bytes it saves 41 pages: the 41st brings the sum to
    // 4,116,000, a 42nd would make it 4,216,400.
    for (std::size_t text = page->text.size(), number = 0; text < 4'150'000; text += page->text.size() + 400)
        cache.save_document(page, std::to_string(number++)).value();
}

}

// Keeping the largest film beside full pages, against the bare disk.
void media_benchmarks() {
    TemporaryFolder folder;
    const auto poster = support::published(1, "image", "poster"),
               film = support::published(2, "video", std::string(128 * section_size, 'f'));
    auto cache = media::Cache::open(folder / "public-media-v1").value();
    fill(cache);
    const auto shown = support::gallery_page("angband", {poster.asset, film.asset});
    cache.save_document(std::make_shared<const GalleryPage>(shown), {}).value();

    const double bare = seconds([&] { write_flushed(folder / "bare", film.content); });
    const double kept = seconds([&] {
        cache.keep_copy(film.asset.sha256).value();
        for (std::size_t number = 0; number < 128; ++number)
            cache.store_chunk(film.asset, number, std::string_view(film.content).substr(number * section_size, section_size)).value();
        if (!cache.verify_complete_copy(film.asset)) throw std::runtime_error("The copy is not the film.");
    });
    // With 400 ms for the bare disk and 600 ms for the cache this prints 1.50 times.
    fmt::print("{:<44}{:>10.3f} ms, {:.2f} times the bare disk, beside {} bytes of pages\n", "Media: keeping 128 MiB", kept * 1e3,
               kept / bare, std::filesystem::file_size(folder / "public-media-v1/index-v1.json"));
}
