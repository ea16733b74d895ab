/*
 * Lists the earlier previews that can give saves, plans a copy and carries it out. Copying has two
 * halves: Staging::add checks each chosen save and copies it into a scratch folder, and only when
 * all are there does commit move them into the newer preview. An error in the first half therefore
 * adds no save to it. The store's lock is let go during requests and long file work, so sign-in,
 * running previews and folders are checked again under the lock just before the commit.
 */
#include "marketplace/previews/save_copy.h"
#include "base/digest.h"
#include "base/text.h"
#include "marketplace/previews/checks.h"
#include "marketplace/previews/installed.h"
#include "marketplace/previews/play.h"
#include "marketplace/previews/save_search.h"
#include "marketplace/previews/service.h"
#include "storage/busy.h"
#include "storage/unfinished.h"

namespace previews {

using files::Kind;

namespace {

// The limit for one copy. Four saves of the largest size, 64 MiB each, just fit.
constexpr std::uint64_t most_bytes = 256 * 1'048'576;

std::unexpected<Error> unwritten() {
    return fail("A folder or file could not be written. Any saves already copied were kept. Review the files and try "
                "again.");
}

// Either program could write a save while it is being read or moved, so both must be closed.
Result<> ensure_closed(const Core& core, const Target& target, std::string_view source) {
    if (running_preview(core, target.publication_id) || running_preview(core, source))
        return fail("Close both previews before copying saves.");
    return {};
}

// One after the other, under their numbers, from a first preview into a folder beside the second.
class Staging {
public:
    Staging(const SaveRoad& road, const Path& folder, const files::GoOn& go_on)
        : road(road), folder(folder), go_on(go_on) {}
    Result<> add(const Selection& save);
    Result<CopyResult> commit() const;                        // all of them, where the player has nothing yet

private:
    Result<> check(const Selection& save, const Path& path) const;
    Result<std::string> find_place(const Path& path);
    Result<> copy(const Selection& save, const Path& to) const;
    Result<bool> put(std::size_t number) const;               // false where something is
    Path staged(std::size_t number) const { return folder / std::to_string(number); }

    // References, not copies: the road, the folder and go_on must outlive this object, as the
    // locals of copy_saves do.
    const SaveRoad& road;
    const Path& folder;
    const files::GoOn& go_on;
    // The entry at a number belongs to the staged file of that number. add keeps this by appending
    // only after the copy has succeeded.
    std::vector<std::string> destinations;
    files::KnownPaths taken;                                  // the same
    std::uint64_t bytes = 0;
};

// By the same rules as the plan: pages may ask for anything.
Result<> Staging::check(const Selection& save, const Path& path) const {
    // The path must equal its parsed form, so another spelling of the same place is refused and
    // not quietly corrected.
    const bool is_planned = path == save.path && is_save(path) && is_sha256_text(save.sha256) && save.bytes > 0 &&
                            save.bytes <= largest_save;
    if (!is_planned || is_untouched(road, save.path, save.sha256)) return fail(save_changed);
    // The sum cannot overflow, since each part was bounded before. With 192 MiB staged, a save of
    // 64 MiB still passes; with 200 MiB it would make 264 and is refused.
    if (bytes + save.bytes > most_bytes) return fail("Choose saves totalling up to 256 MiB per copy.");
    return {};
}

Result<std::string> Staging::find_place(const Path& path) {
    std::string destination = destination_of(road, path);
    // Two selected saves may not go to one place, or the second would find the first there.
    // `existing` and `blocked` pass here, because put looks again when it moves the file.
    if (TRY(state_of(road, destination, go_on)) == SaveState::packaged || !taken.add(destination))
        return fail("A selected save conflicts with another file in the new preview.");
    TRY(files::join_archive_entry(road.to, destination));
    return destination;
}

Result<> Staging::copy(const Selection& save, const Path& to) const {
    const Path from = TRY(files::join_archive_entry(road.from, save.path));
    if (files::kind_of(from) != Kind::file) return fail(save_changed);
    Sha256 digest;
    const auto copied = files::copy(from, to, go_on, &digest);
    if (!copied) return std::unexpected(copied.error().worded({save_changed, unwritten().error().text, save_changed,
                                                               unwritten().error().text}));
    // Looks at the staged copy and not at the source, so the size, digest and program checks
    // concern the bytes that will be moved.
    const auto file = files::open(to);
    if (!file) return unwritten();
    if (*copied != save.bytes || hex(digest.finish()) != save.sha256 || is_program(*file)) return fail(save_changed);
    return {};
}

Result<> Staging::add(const Selection& save) {
    const Path path = TRY(files::archive_entry_path(save.path));
    TRY(check(save, path));
    // The destination counts as taken even if the copy then fails, so a failed add must end the
    // whole staging, as it does in copy_saves.
    std::string destination = TRY(find_place(path));
    TRY(copy(save, staged(destinations.size())));
    destinations.push_back(std::move(destination));
    bytes += save.bytes;
    return {};
}

Result<bool> Staging::put(std::size_t number) const {
    const std::string& destination = destinations[number];
    Path place = TRY(files::join_archive_entry(road.to, destination));
    if (files::kind_of(place) != Kind::missing) {
        // Takes files::always and not go_on, so a stop request does not break off the moves
        // halfway.
        const SaveState state = TRY(state_of(road, destination, files::always));
        if (state == SaveState::existing) return false;
        // `ready` with something there means a save that the newer preview came with and nobody
        // changed. Only this case uses the rename that may replace.
        if (state != SaveState::ready || files::rename(staged(number), place)) return unwritten();
        return true;
    }
    if (files::make_folders(place.parent_path())) return unwritten();
    place = TRY(files::join_archive_entry(road.to, destination));               // through no new link
    if (!files::rename_without_replace(staged(number), place)) return true;
    // The move failed. If something has appeared in the place meanwhile, it stays and the save
    // counts as kept; if nothing is there, writing itself went wrong.
    const Kind kind = files::kind_of(place);
    if (kind == Kind::missing || kind == Kind::unreadable) return unwritten();
    return false;
}

// Moves are not undone: after an error the saves already moved stay, as the message of unwritten
// says, but their count is lost.
Result<CopyResult> Staging::commit() const {
    CopyResult result;
    for (std::size_t i = 0; i < destinations.size(); ++i) {
        const bool came = TRY(put(i));
        ++(came ? result.copied : result.kept);
    }
    return result;
}

// Nothing of the new preview may be damaged before something is added to it.
Result<> verify(service::PageCall& call, const Target& target, const Path& preview, const files::GoOn& go_on) {
    // The recipe comes from the service and not from the record on disk, which may be damaged like
    // the other files.
    const Recipe recipe = TRY(fetch_reviewed_recipe(call, target));
    return verify_installed_preview(preview, recipe, PlayersFiles::may_be_gone, go_on);
}

Result<Release> find_source(service::PageCall& call, const Target& target, const std::string& source) {
    return find_release(TRY(fetch_save_history(call, target)), source);
}

}

Result<std::vector<SaveSource>> list_save_sources(service::PageCall& call, const Target& target) {
    // The lock lasts for this statement only, so the request below does not hold it.
    const Path data_folder = TRY(call.store.lock())->data_folder;
    const History history = TRY(fetch_save_history(call, target));
    TRY(check_recipe(target, TRY(load_installation(TRY(preview_folder(data_folder, target)))).recipe));
    std::vector<SaveSource> sources;
    // An earlier preview that cannot be opened is left out and does not spoil the list.
    for (const Release& release : history.sources)
        if (open_earlier_preview(data_folder, target, release))
            sources.push_back({release.publication_id, release.version});
    TRY(ensure_signed_in(*TRY(call.store.lock()), call.caller));
    return sources;
}

Result<std::vector<Save>> plan_save_copy(service::PageCall& call, PreviewsLock& lock, const Target& target,
                                         const std::string& source, std::stop_token stop) {
    const auto alone = TRY(begin_work(lock));
    const History history = TRY(fetch_save_history(call, target));
    auto core = TRY(call.store.lock());
    TRY(ensure_closed(*core, target, source));
    const Path data_folder = core->data_folder;
    // Lets others use the store during the search. What is needed from it was copied just before.
    core.release();
    const SaveRoad road = TRY(open_save_road(data_folder, target, TRY(find_release(history, source))));
    auto saves = TRY(find_saves(road, while_signed_in(call, std::move(stop), review_interrupted)));
    TRY(ensure_signed_in(*TRY(call.store.lock()), call.caller));
    return saves;
}

Result<CopyResult> copy_saves(service::PageCall& call, PreviewsLock& lock, const Target& target,
                              const std::string& source, const std::vector<Selection>& selection,
                              std::stop_token stop) {
    if (selection.empty() || selection.size() > most_saves) return fail("Choose the saves to copy first.");
    const auto alone = TRY(begin_work(lock));
    auto core = TRY(call.store.lock());
    // Takes over the stop token, so from here on operation.stop is the one to ask. It lives until
    // the function returns and marks the preview as busy that long.
    const storage::BusyGame operation(call.store, *core, key_of(target.publication_id), std::move(stop));
    const Path data_folder = core->data_folder;
    core.release();

    const Release release = TRY(find_source(call, target, source));
    // An early answer that spares needless work. It is asked again before the commit, since the
    // player may start a preview in between.
    TRY(ensure_closed(*TRY(call.store.lock()), target, source));
    const auto go_on = while_signed_in(call, operation.stop, copy_interrupted);
    const SaveRoad road = TRY(open_save_road(data_folder, target, release));
    const Path preview = TRY(preview_folder(data_folder, target));
    TRY(verify(call, target, preview, go_on));
    // Lies beside the preview, so the moves at the end normally stay on one volume, where a rename
    // works.
    const auto folder = storage::Scratch::make(call.store, preview.parent_path(), "stage-");
    if (!folder) return fail("Could not create the private preview staging folder.");
    Staging staging(road, folder->path, go_on);
    for (const Selection& save : selection) TRY(staging.add(save));
    // Contents go to disk before the files get their final names, or a crash could leave a save
    // there with only part of its data.
    if (files::flush_disk(folder->path)) return unwritten();
    // Asks the service a second time and compares all five fields of the release, so a source that
    // was withdrawn or rebuilt during staging ends the copy.
    if (TRY(find_source(call, target, source)) != release) return fail(save_changed);

    // Held until commit has returned, so what is checked below under this lock is not changed by
    // others who take it.
    const auto locked = TRY(call.store.lock());
    TRY(ensure_signed_in(*locked, call.caller));
    TRY(ensure_closed(*locked, target, source));
    if (TRY(preview_folder(data_folder, target)) != preview || files::kind_of(road.to) != Kind::folder)
        return unwritten();
    return staging.commit();
}

}
