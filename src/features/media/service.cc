/*
 * Gets gallery pages and sections of media files from the network or from the copies on disk, and
 * decides which of the two may answer. Pages come first: the files they name, in memory or in the
 * cache, are the ones that find_reviewed_asset will give. For a file, confirm_media_transport then
 * tells whether sections may be fetched, and media_section brings them one by one. Network
 * questions go through `reach`, whose memory of failures lets saved copies step in early. The
 * cache's lock is released before each of these questions, so a slow service does not block
 * readers of the disk.
 */
#include "media/service.h"
#include "base/digest.h"
#include "base/text.h"
#include "catalogue/projects.h"
#include "media/running_copies.h"
#include "media/validation.h"
#include "preferences/online.h"

namespace media {

constinit const json::Record Transport::table = {"Transport", json::strict, {
    json::required("mode", &Transport::mode),
    json::required("warning", &Transport::warning)}};

// Another type than the Transport above, which it hides inside LoadedPage.
constinit const json::Record LoadedPage::Transport::table = {"Transport", json::strict, {
    json::required("mode", &LoadedPage::Transport::mode),
    json::required("capturedAt", &LoadedPage::Transport::captured_at),
    json::required("warning", &LoadedPage::Transport::warning)}};

constinit const json::Record LoadedPage::table = {"LoadedPage", json::strict, {
    json::beside(&LoadedPage::page),
    json::required("transport", &LoadedPage::transport)}};

namespace {

constexpr std::size_t most_live_pages = 8, most_live_text = 4'194'304, most_transports = 512;
constexpr std::chrono::seconds patience_for_copies{4};        // what is here waits no longer for the service
constexpr const char* changed = "The complete media fingerprint changed. ";

}

Result<Service*> State::service() {
    // This happens once even if threads race for it, and a failure is kept as well: later calls
    // get the same error and no new attempt. The State owns the service, so the pointer is good
    // only as long as the State lives.
    std::call_once(asked, [&] { opened = open(); });
    if (!opened) return std::unexpected(opened.error());
    return opened->get();
}

Result<std::unique_ptr<Service>> State::open() {
    // The folder is copied out of the store, but `copies` remains a pointer to the object that
    // Core refers to, which must outlive the service.
    const auto [folder, copies] =
        TRY(store.read([](const Core& core) { return std::pair(core.data_folder, &*core.media_copies); }));
    return std::make_unique<Service>(store, client, TRY(Cache::open(folder / "public-media-v1")), *copies);
}

Service::Service(Store& store, net::Client& client, Cache opened, RunningCopies& copies)
    : store(store), client(client), copies(copies), cache(Rank::service, "Media cache busy.", std::move(opened)) {}

bool Service::is_offline() {
    // If the setting cannot be read, the program counts as offline and the network is left alone.
    return ::is_offline(store).value_or(true);
}

// ---- pages

Result<SharedPage> Service::saved_gallery_page(const std::string& project, const std::optional<std::string>& after) {
    if (auto page = TRY(cache.lock())->find_saved_document(project, after)) return page;
    return fail("No saved gallery page is available. Load it online first.");
}

void Service::remember(SharedPage page, const std::optional<std::string>& after) {
    auto held = live.lock();
    if (!held) return;
    auto& pages = **held;
    // A page loaded again replaces its older self, which is the one with the same project and
    // cursor.
    std::erase_if(pages, [&](const LivePage& old) {
        return old.after == after && old.page->document.project_id == page->document.project_id;
    });
    pages.push_front({std::move(page), after});
    std::size_t size = 0, count = 0;
    // Counts from the newest page on and stops at eight pages or 4 MiB of text. Of three pages
    // with 1.5 MiB each, two stay, as the third would make 4.5 MiB. A single page above 4 MiB is
    // not held at all; find_reviewed_asset then depends on the cache.
    while (count < std::min(pages.size(), most_live_pages) && (size += pages[count].page->text.size()) <= most_live_text)
        ++count;
    pages.resize(count);
}

Result<LoadedPage> Service::load_gallery_page(const std::string& project, const std::optional<std::string>& after) {
    if (!catalogue::project_index_ids().contains(project) || (after && !is_page_cursor(*after)))
        return fail("Choose a current catalogue media page.");
    const auto loaded = [](const SharedPage& page, Mode mode, std::optional<std::string> warning = {}) {
        return LoadedPage{page->document, {mode, page->document.captured_at, std::move(warning)}};
    };
    if (is_offline()) return loaded(TRY(saved_gallery_page(project, after)), Mode::cached);

    // A failure here only means that there is nothing to fall back on, so it is not returned.
    const auto saved = saved_gallery_page(project, after);
    // If the service has lately kept somebody waiting for four seconds or more in vain, the saved
    // page is given without asking.
    if (saved && reach.lets_wait(patience_for_copies)) return loaded(*saved, Mode::cached_fallback, in_trouble);
    const auto patience = saved ? patience_for_copies : std::chrono::seconds();
    auto fetched = reach.ask([&] { return fetch_gallery_page(client, project, after, patience); });
    if (!fetched) {
        const auto kind = fetched.error().kind;
        // These two are answers and not trouble, so a saved page must not cover them up.
        const bool is_refused = kind == FetchError::Kind::gone || kind == FetchError::Kind::rejected;
        if (saved && !is_refused) return loaded(*saved, Mode::cached_fallback, fetched.error().text);
        return std::unexpected(fetched.error());
    }
    const auto page = std::make_shared<const GalleryPage>(std::move(*fetched));
    // The lambda catches the return that TRY makes on failure. Without it, a full disk or a busy
    // cache would cost the reader a page that has already arrived; this way it becomes the
    // warning.
    const auto save = [&]() -> Result<> { return TRY(cache.lock())->save_document(page, after); };
    const auto kept = save();
    remember(page, after);
    return loaded(page, Mode::network, kept ? std::nullopt : std::optional(kept.error().text));
}

void Service::withdraw_media(const std::string& sha256) {
    // Memory and disk must both forget the file, or find_reviewed_asset would go on finding it. A
    // shown page is replaced and not altered, so whoever still holds the old one can read on.
    if (auto pages = live.lock())
        for (LivePage& shown : **pages)
            if (shown.page->holds(sha256)) shown.page = shown.page->without(sha256);
    if (auto held = cache.lock()) (void)(*held)->withdraw_from_documents(sha256);
    record_transport(sha256, Mode::unavailable, "This media is no longer public. Refresh its gallery.");
}

// ---- files

Result<Asset> Service::find_reviewed_asset(std::string_view sha256) {
    if (!is_sha256_text(sha256)) return fail("Choose a reviewed public media file.");
    // Memory goes first as it is quicker and also has pages that could not be saved. If it is
    // busy, the cache is still asked.
    if (auto pages = live.lock())
        for (const LivePage& shown : **pages)
            if (auto asset = shown.page->find(sha256)) return std::move(*asset);
    if (auto asset = TRY(cache.lock())->find_asset(sha256)) return std::move(*asset);
    return fail("Load this reviewed public gallery before opening its media.");
}

void Service::record_transport(const std::string& sha256, Mode mode, std::optional<std::string> warning) {
    auto records = transports.lock();
    if (!records) return;
    // When a new digest comes to 512 records, all are dropped, which leaves just the new one. A
    // digest already known is updated without that, so nothing may depend on a record staying.
    if ((*records)->size() >= most_transports && !(*records)->contains(sha256)) (*records)->clear();
    (**records)[sha256] = {mode, std::move(warning)};
}

bool Service::complete_copy_verified(const Asset& asset) {
    auto held = cache.lock();
    // A busy cache counts as no complete copy. The check can also remove damaged sections, which
    // keep_section relies on.
    return held && (*held)->verify_complete_copy(asset);
}

Fetched<Mode> Service::confirm_media_transport(const Asset& asset, Ask how) {
    // Found out before anything else, because it decides what happens offline, in trouble and
    // after a failed question.
    const bool is_here = complete_copy_verified(asset);
    if (is_offline()) {
        if (is_here) return Mode::cached;
        return transient("This complete media file is not saved offline. Download a copy while online.");
    }
    const auto stand_in = [&](std::string why) {
        record_transport(asset.sha256, Mode::cached_fallback, std::move(why));
        return Mode::cached_fallback;
    };
    // Ask::always skips these shortcuts and the short patience, but a complete copy still stands
    // in if the question then fails as transient.
    if (how == Ask::sparingly) {
        if (is_here && reach.is_troubled()) return stand_in(in_trouble);
        if (!is_here && !reach.is_worth_asking()) return transient(in_trouble);
    }
    const auto patience = is_here && how == Ask::sparingly ? patience_for_copies : std::chrono::seconds();
    auto confirmed = reach.ask([&] { return confirm_media_file(client, asset, patience); });
    if (confirmed) return Mode::network;
    FetchError& problem = confirmed.error();
    // The pages forget the file first; the error is still returned below, even if a complete copy
    // is here.
    if (problem.kind == FetchError::Kind::gone) withdraw_media(asset.sha256);
    if (problem.kind == FetchError::Kind::transient && is_here) return stand_in(std::move(problem.text));
    return std::unexpected(std::move(problem));
}

// Whoever comes later for the same file waits and then finds the section saved.
Result<std::shared_ptr<Service::Turn>> Service::turn_for(const std::string& sha256) {
    auto held = TRY(turns.lock());
    // The map holds turns weakly, and those that nobody uses are cleared out here, so it does not
    // grow with every file ever opened.
    std::erase_if(*held, [](auto& turn) { return turn.second.expired(); });
    auto& known = (*held)[sha256];
    auto turn = known.lock();
    if (!turn) known = turn = std::make_shared<Turn>(Rank::feature, "Media download busy.");
    return turn;
}

Fetched<std::string> Service::media_section(const Asset& asset, std::uint64_t number, bool may_fetch,
                                            std::stop_token stop) {
    const auto turn = turn_for(asset.sha256);
    if (!turn) return rejected(turn.error().text);
    // Held until the function returns, through fetching and storing. `turn` is declared earlier
    // and so destroyed later, which keeps the lock's object alive until it is released.
    const auto own_turn = (*turn)->lock();
    if (!own_turn) return transient(own_turn.error().text);

    // Looked up only once the turn is ours, else two callers could both miss the section and fetch
    // it twice. What is saved is given offline too, and when may_fetch is false.
    if (auto held = cache.lock())
        if (auto bytes = (*held)->read_chunk(asset, number)) return std::move(*bytes);
    if (!may_fetch || is_offline())
        return transient("This media section is unavailable offline. Save a complete copy while online.");
    const auto cancelled = rejected("Offline media download cancelled.");
    if (stop.stop_requested()) return cancelled;
    auto bytes = reach.ask([&] { return fetch_media_section(client, asset, number, stop); }, stop);
    // Asked again after the fetch, as a stop may have cut it short: the caller then hears of the
    // cancelling and not of a network error, and nothing is stored.
    if (stop.stop_requested()) return cancelled;
    if (bytes) TRY(keep_section(asset, number, *bytes));
    return bytes;
}

// Nothing is kept, or given to anybody, that is known to be another file.
Fetched<> Service::keep_section(const Asset& asset, std::uint64_t number, std::string_view bytes) {
    // A file of one section can be judged right away. A larger one has a digest only for the
    // whole, so it is judged below when its last section arrives.
    if (asset.size_bytes <= section_size && sha256_hex(bytes) != asset.sha256)
        return rejected(std::string(changed) + "Refresh the gallery.");
    auto held = cache.lock();
    // Without the cache the section is still good for the caller; it is just not kept.
    if (!held) return {};
    // A failed save becomes a warning and the bytes are still given. Otherwise the order of the
    // three tests matters: verifying drops bad sections, and only then does has_chunk tell whether
    // this one was among them. Say section 2 completes a file of three: if section 0 was the
    // damaged one, section 2 remains and is accepted; if section 2 itself is gone, it is rejected.
    if (auto stored = (*held)->store_chunk(asset, number, bytes); !stored)
        record_transport(asset.sha256, Mode::network, std::move(stored.error().text));
    else if ((*held)->has_every_chunk(asset) && !(*held)->verify_complete_copy(asset) &&
             !(*held)->has_chunk(asset, number))              // else another section was damaged, and goes alone
        return rejected(std::string(changed) + "The invalid cached copy was removed.");
    return {};
}

}
