/*
 * Writes the library's portable layout to a file and takes one back in two steps. The preview
 * reads the file, tries its layout on the current preferences without saving, and hands out a
 * fingerprint of the library. The restore gets both back and goes on only while the fingerprint
 * still matches. It holds the sync turn and then the store's lock until it ends, because it may
 * change the preferences and the sync record together.
 */
#include "layout_sync/layout_backup.h"
#include "account/session.h"
#include "base/digest.h"
#include "catalogue/games.h"
#include "preferences/document.h"
#include "preferences/layout.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace layout_sync {

using preferences::PreferencesDocument;

constinit const json::Record LayoutBackup::table = {"LayoutBackup", json::strict, {
    json::required("format", &LayoutBackup::format),
    json::required("version", &LayoutBackup::version),
    json::required("layout", &LayoutBackup::layout)}};

constinit const json::Record LayoutPreview::table = {"LayoutPreview", json::strict, {
    json::required("layout", &LayoutPreview::layout),
    json::required("expected", &LayoutPreview::expected)}};

namespace {

constexpr std::string_view format = "tolvu-library-layout";
constexpr std::uint64_t most_bytes = store::library_layout_export.limit;

// Changes with everything that a restore could overwrite, and with the account.
Result<std::string> library_fingerprint(const Core& core) {
    const auto& document = core.preferences->document();
    const Layout layout = TRY(build_portable_layout(document));
    // Hashed beside the portable layout, so that a changed collection of a game unknown to the
    // catalogue changes the fingerprint too. The ordered map gives the same text for the same
    // library.
    std::map<std::string, std::vector<std::string>> unknown_games;
    for (auto& [id, game] : document.games)
        if (!catalogue::find_game(id) && !game.collections.empty()) unknown_games[id] = game.collections;
    const auto* account = core.sessions->signed_in();
    return sha256_hex(fmt::format(
        "[{},{},{}]", json::compact(layout), json::compact(unknown_games),
        account ? fmt::format("[\"{}\",{}]", account->account_key, core.sessions->identity) : "null"));
}

// Gives a new document and leaves the current one alone, so the preview can use it as a trial run.
// One unknown game in a collection refuses the whole layout.
Result<PreferencesDocument> document_with(const Core& core, const Layout& layout) {
    for (auto& collection : layout.collections)
        if (!std::ranges::all_of(collection.games, catalogue::find_game))
            return fail("This backup contains games missing from this catalogue. Update Tolvu before importing it.");
    return apply_portable_layout(core.preferences->document(), layout);
}

Result<Layout> read_backup(const files::Path& path) {
    const auto too_large = fail("Choose a local library layout backup under 5 MB.");
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::link || kind == files::Kind::folder || kind == files::Kind::other) return too_large;
    auto file = files::open(path);
    if (!file) return fail("Could not open the library layout backup.");
    const auto text = file->read_rest(most_bytes);
    if (!text)
        return text.error() == std::errc::file_too_large ? too_large
                                                         : fail("Could not read the library layout backup.");

    constexpr std::string_view byte_order_mark = "\xef\xbb\xbf";
    // Skips the three bytes of a UTF-8 byte order mark, which some editors put before the text.
    auto backup = json::read<LayoutBackup>(
        std::string_view(*text).substr(text->starts_with(byte_order_mark) ? byte_order_mark.size() : 0));
    if (!backup) return fail("Choose a Tolvu library layout backup in JSON format.");
    if (backup->format != format || backup->version != 1)
        return fail("Choose a supported Tolvu library layout backup.");
    return std::move(backup->layout);
}

}

Result<> export_layout_backup(Store& store, const files::Path& path) {
    auto core = TRY(store.lock());
    Layout layout = TRY(build_portable_layout(core->preferences->document()));
    const LayoutBackup backup{std::string(format), 1, std::move(layout)};
    // The backup owns its layout by now, so the file is written without keeping others from the
    // store.
    core.release();
    return store::write_state_file(path, backup, most_bytes);
}

Result<LayoutPreview> preview_layout_backup(Store& store, const files::Path& path) {
    Layout layout = TRY(read_backup(path));
    auto core = TRY(store.lock());
    // Only a refusal matters here: the resulting document is dropped, and a layout that cannot be
    // applied is reported before a restore is offered.
    TRY(document_with(*core, layout));
    std::string fingerprint = TRY(library_fingerprint(*core));
    return LayoutPreview{std::move(layout), std::move(fingerprint)};
}

Result<> restore_layout_backup(Store& store, SyncLock& sync, const Layout& layout, std::string_view expected) {
    const auto turn = TRY(sync.take());
    auto core = TRY(store.lock());
    if (TRY(library_fingerprint(*core)) != expected)
        return fail("The library or account changed. Open the backup again and review it.");
    auto restored = TRY(document_with(*core, layout));
    // Moves the restored document away, so it must run only once; each path below calls it a
    // single time.
    const auto save = [&] {
        return core->preferences->change([&](PreferencesDocument& next) { next = std::move(restored); });
    };
    auto record = TRY(read_sync_record(*core));
    // With sync off, or with a choice already pending, there is nothing to mark.
    if (!record.active || record.needs_review) return save();
    record.needs_review = true;                               // first: what is not marked would be uploaded unseen
    TRY(write_sync_record(*core, record));
    auto saved = save();
    // After a successful save the mark stays, and `go_on` in run_library_sync uploads nothing
    // until a side is chosen. Without a save there is nothing to choose, so the mark is withdrawn.
    if (saved) return saved;
    record.needs_review = false;
    TRY(write_sync_record(*core, record));
    return saved;
}

}
