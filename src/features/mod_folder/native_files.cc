/*
 * Exchanges the two files of a native mod by way of a receipt on disk. stage_change records the
 * wanted release and the stamps of what is live; advance_change then retires the old files,
 * installs the new ones and commits, saving the receipt after each phase. A phase that finds its
 * work done passes, so a change that was cut off can be run again. An install takes its files from
 * the kept release, so store_generation must have succeeded first. Objects from open() hold a
 * lock, while find_version and the questions at the end work without one.
 */
#include "mod_folder/native_files.h"
#include "base/digest.h"
#include "base/text.h"
#include "files/guards.h"
#include "files/look.h"
#include "mod_folder/pack_slot.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace mod_folder {

using mod_formats::Policy, mod_formats::ReviewedBundle;

namespace {

// Holds the receipt, the kept releases and a folder for each change. Existing receipts are found
// by this name, so another name would lose sight of them.
constexpr std::string_view bookkeeping = ".tolvu-native-kv-v1";
// 12 << 20 is 12,582,912 bytes. A larger file counts as a conflict wherever it is stamped.
constexpr std::uint64_t largest_file = 12 << 20;
// Index 0 is the payload and 1 the library, here as in `live`, in a generation's files and in the
// numbered names inside a change's folder. The orders must stay the same.
constexpr std::array stored_names = {"payload.nrm", "library.dll"};

// Nothing when nothing is there; all but a plain file is a conflict.
Result<std::optional<Stamp>> stamp_file(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing) return std::nullopt;
    const auto look = files::look_of(path);
    if (kind != files::Kind::file || !look || look->size > largest_file) return fail(native_files_conflict);
    auto sha256 = files::sha256_of_program(path);
    if (!sha256) return fail(native_change_staged);
    // The second look catches a file that changed while it was being read; its digest would belong
    // to neither state.
    if (files::look_of(path) != look) return fail(native_files_conflict);
    return Stamp{look->size, std::move(*sha256)};
}

// An empty `expected` demands that nothing is there.
Result<> ensure_is(const Path& path, const std::optional<Stamp>& expected) {
    if (TRY(stamp_file(path)) != expected) return fail(native_files_conflict);
    return {};
}

Result<> ensure_folder(const Path& path) {
    if (files::kind_of(path) != files::Kind::folder) return fail(native_files_conflict);
    return {};
}

Result<Path> ensure_child_folder(const Path& folder, const std::string& name) {
    Path child = folder / name;
    if (files::kind_of(child) == files::Kind::missing && files::make_folders(child)) return fail(native_change_staged);
    TRY(ensure_folder(child));
    return child;
}

// It stays moved, also when the power fails.
Result<> move(const Path& from, const Path& to) {
    // The rename fails when the target exists, so nothing is overwritten. The flushes may fail
    // without failing the move, as the file has its new name by then.
    if (files::rename_without_replace(from, to)) return fail(native_change_staged);
    (void)files::flush_folder(to.parent_path());
    (void)files::flush_folder(from.parent_path());
    return {};
}

// Makes the file with that content, unless it is there already. It appears whole or not at all; another one is moved
// aside.
Result<> provide(const Path& path, const Stamp& wanted, const Path& aside, std::string_view content) {
    const auto found = TRY(stamp_file(path));
    if (found == wanted) return {};
    // The place aside must be free as well. If an earlier interruption left a file there, the move
    // fails and both files stay.
    if (found) TRY(move(path, aside));
    if (files::replace(path, content, Path(path) += ".tmp")) return fail(native_change_staged);
    return ensure_is(path, wanted);
}

using Stamps = std::array<std::optional<Stamp>, 2>;

Result<Stamps> stamp_files(const std::array<Path, 2>& paths) {
    Stamps stamps;
    for (std::size_t i = 0; i < paths.size(); ++i) stamps[i] = TRY(stamp_file(paths[i]));
    return stamps;
}

// A missing file does not count as changed. Payload gone and library as installed is incomplete;
// payload gone and library edited is changed, because the loop looks at both files before anything
// is called incomplete.
NativeFiles::Live compare(const Stamps& found, const Generation& installed) {
    for (std::size_t i = 0; i < found.size(); ++i)
        if (found[i] && found[i] != installed.files[i]) return NativeFiles::Live::changed;
    return found[0] && found[1] ? NativeFiles::Live::intact : NativeFiles::Live::incomplete;
}

// Nothing when the folder cannot be read.
std::optional<std::vector<Path>> entries_in(const Path& folder) {
    files::Failure failure;
    std::vector<Path> entries;
    std::filesystem::directory_iterator entry(folder, failure);
    for (; !failure && entry != std::filesystem::directory_iterator(); entry.increment(failure))
        entries.push_back(entry->path());
    // An error halfway also drops the entries found so far, so that no caller takes a part for the
    // whole.
    return failure ? std::nullopt : std::optional(std::move(entries));
}

Path aside_in(const Path& folder, std::size_t index) { return folder / fmt::format("interrupted-{}", index); }

// The id becomes part of a folder's name, so it must be a plain UUID that cannot lead elsewhere.
// The phase is bounded because it is cast to the enum later. `next` is not looked at here;
// load_receipt compares it with the reviewed release.
bool is_possible(const NativeChange& change) {
    const auto fits = [](const std::optional<Stamp>& stamp) {
        return !stamp || (stamp->bytes <= largest_file && is_sha256_text(stamp->sha256));
    };
    return is_canonical_uuid(change.id) && change.phase <= std::uint8_t(Phase::commit) &&
           std::ranges::all_of(change.retiring, fits);
}

}

// `store` is built from `state`, which works because the class declares `state` first. The
// archive's digest in the folder's name keeps the files of different releases apart.
NativeFiles::NativeFiles(const Path& mods, const Policy& policy, files::File lock)
    : live{pack_file(mods, uuid_of(policy.id), "nrm"), mods / policy.library.path},
      state(mods / bookkeeping), store(state / ("generation-" + policy.archive_sha256)),
      generation{policy.archive_sha256, policy.version,
                 {Stamp{policy.payload.bytes, policy.payload.sha256},
                  Stamp{policy.library.bytes, policy.library.sha256}}},
      lock(std::move(lock)) {}

Result<NativeFiles> NativeFiles::open(const Path& mods, const Policy& policy) {
    TRY(ensure_folder(mods));
    files::Failure failure;
    const Path root = std::filesystem::canonical(mods, failure);
    if (failure) return fail(native_change_staged);
    // The lock is taken on the canonical path, not on the caller's spelling, and before anything
    // is created.
    NativeFiles files(root, policy, TRY(lock_activation(root)));
    TRY(ensure_child_folder(root, files.state.filename()));
    return files;
}

// A receipt that cannot be read counts as nothing installed. The version is the receipt's, so it
// may be that of an earlier release than the policy's.
std::optional<std::string> NativeFiles::find_version(const Path& mods, const Policy& policy) {
    const NativeFiles files(mods, policy, files::File());
    const auto current = files.load_receipt().value_or(NativeReceipt()).current;
    return current && files.compare_live(*current) == Live::intact ? std::optional(current->version) : std::nullopt;
}

// ---- releases that are kept

Result<> NativeFiles::store_generation(const ReviewedBundle& bundle) const {
    TRY(ensure_child_folder(state, store.filename()));
    const std::array<std::string_view, 2> contents = {bundle.payload, bundle.library};
    for (std::size_t i = 0; i < contents.size(); ++i) {
        // Each file is checked just before it is stored. If the second is wrong, the first may lie
        // there already, but is_stored asks for both.
        if (Stamp{contents[i].size(), sha256_hex(contents[i])} != generation.files[i])
            return fail(native_files_conflict);
        TRY(provide(store / stored_names[i], generation.files[i], aside_in(store, i), contents[i]));
    }
    return {};
}

Result<bool> NativeFiles::is_stored() const {
    if (files::kind_of(store) == files::Kind::missing) return false;
    return TRY(stamp_file(store / stored_names[0])) == generation.files[0] &&
           TRY(stamp_file(store / stored_names[1])) == generation.files[1];
}

Result<Path> NativeFiles::stored_file(std::size_t index) const {
    TRY(ensure_folder(store));
    Path path = store / stored_names[index];
    TRY(ensure_is(path, generation.files[index]));
    return path;
}

// ---- the receipt

Result<NativeReceipt> NativeFiles::load_receipt() const {
    const Path path = state / store::native_mod_receipt.name;
    // No receipt means that nothing was ever installed. Stamping it first also turns away a folder
    // or an oversized file before it is parsed.
    if (!TRY(stamp_file(path))) return NativeReceipt();
    auto receipt = TRY(store::read_state_file<NativeReceipt>(path, store::native_mod_receipt.limit));
    const auto& pending = receipt.pending;
    if (pending && !is_possible(*pending)) return fail(native_files_conflict);
    // A change to an earlier release ends here: what of it is live already can leave.
    if (pending && pending->next && pending->next != generation) {
        // After retire_library, files of `next` may be live, so it becomes the current release and
        // can be retired like any other. Before that the current one stays, perhaps with files
        // missing. Only the returned copy changes; the disk follows with the next save.
        if (pending->phase > std::uint8_t(Phase::retire_library)) receipt.current = pending->next;
        receipt.pending.reset();
    }
    return receipt;
}

Result<> NativeFiles::save_receipt(const NativeReceipt& receipt) const {
    const Path path = state / store::native_mod_receipt.name;
    // The stamps themselves are not needed. These two calls stop the save when something other
    // than a plain file has the receipt's name or that of its temporary file.
    TRY(stamp_file(path));
    TRY(stamp_file(Path(path) += ".tmp"));
    return store::write_state_file(path, receipt, store::native_mod_receipt.limit);
}

Result<NativeFiles::Live> NativeFiles::compare_live(const Generation& installed) const {
    return compare(TRY(stamp_files(live)), installed);
}

// ---- changes

Result<> NativeFiles::stage_change(const std::optional<Generation>& next, bool repair) const {
    constexpr std::size_t full = 32;
    NativeReceipt receipt = TRY(load_receipt());
    if (receipt.pending) return fail(native_change_staged);
    const Stamps there = TRY(stamp_files(live));
    // Files are the launcher's own only if the receipt names a current release. Without one, a
    // library of the player's in that place is a conflict even with `repair`.
    const bool is_own = receipt.current && (repair || compare(there, *receipt.current) != Live::changed);
    if (!is_own && there != Stamps()) return fail(native_files_conflict);
    const auto entries = entries_in(state);
    if (!entries) return fail(native_change_staged);
    // The receipt and the kept releases count too, not just the folders of changes. With 31
    // entries one more change can start; with 32 it cannot.
    if (entries->size() >= full)
        return fail("Native mod recovery history is full. Keep a copy and review it before another change.");

    // `retiring` holds the stamps of this moment, so a file that is edited between now and its
    // retirement stops the change.
    receipt.pending = NativeChange{.id = Uuid::random().text(), .next = next, .retiring = there};
    // The folder comes before the receipt, because advance_change refuses a recorded change whose
    // folder is missing.
    const Path folder = TRY(ensure_child_folder(state, folder_of(*receipt.pending).filename()));
    auto saved = save_receipt(receipt);
    if (!saved) (void)files::remove(folder);                  // nobody knows of it
    return saved;
}

Result<> NativeFiles::advance_change() const {
    NativeReceipt receipt = TRY(load_receipt());
    while (receipt.pending) {
        NativeChange& change = *receipt.pending;
        TRY(ensure_folder(folder_of(change)));
        TRY(do_phase(change));
        // The comparison sees the phase just done, and the receipt then gets the one after it. At
        // commit, `next` is taken out first: `change` refers into the receipt and is gone once the
        // receipt is assigned.
        if (change.phase++ == std::uint8_t(Phase::commit)) {
            const auto next = std::move(change.next);
            receipt = {.current = next, .previous = std::move(receipt.current), .rollback_available = true};
        }
        // If the power fails before this, the same phase runs again and finds its work done.
        TRY(save_receipt(receipt));
        if (!receipt.pending) clear_history(receipt);
    }
    return {};
}

// Files of the reviewed release, and of the one before it, are the launcher's own and can be had again: they go,
// wherever changes have put them. What the player changed stays.
void NativeFiles::clear_history(const NativeReceipt& receipt) const {
    // Files are known by size and digest, not by name, so a retired file that the player had
    // edited matches none of these and stays.
    std::vector<Stamp> own(generation.files.begin(), generation.files.end());
    if (receipt.previous) own.insert(own.end(), receipt.previous->files.begin(), receipt.previous->files.end());
    for (const Path& folder : entries_in(state).value_or(std::vector<Path>())) {
        if (folder == store || files::kind_of(folder) != files::Kind::folder) continue;
        for (const Path& file : entries_in(folder).value_or(std::vector<Path>())) {
            // A file that cannot be stamped counts as unknown and stays, unless it is a temporary
            // one.
            const auto stamp = stamp_file(file).value_or(std::nullopt);
            const bool is_half_written = file.extension() == ".tmp";
            if (is_half_written || (stamp && std::ranges::find(own, *stamp) != own.end())) (void)files::remove(file);
        }
        (void)files::remove(folder);                          // unless something is left in it
    }
}

Result<> NativeFiles::do_phase(const NativeChange& change) const {
    switch (Phase(change.phase)) {
    case Phase::retire_payload: return retire(0, change);
    case Phase::retire_library: return retire(1, change);
    case Phase::install_library: return install(1, change);
    case Phase::install_payload: return install(0, change);
    case Phase::commit: break;
    }
    // Before the commit both files must be as wanted, or both places empty for a removal.
    // Otherwise the change stays pending.
    for (std::size_t i = 0; i < live.size(); ++i)
        TRY(ensure_is(live[i], change.next ? std::optional(change.next->files[i]) : std::nullopt));
    return {};
}

Result<> NativeFiles::retire(std::size_t index, const NativeChange& change) const {
    const auto& expected = change.retiring[index];
    const Path retired = folder_of(change) / fmt::format("retired-{}", index);
    const auto there = TRY(stamp_file(live[index])), moved = TRY(stamp_file(retired));
    // Done before, or there was nothing to retire. With A expected: A live and nothing retired
    // leads to the move, nothing live and A retired ends here, and B live is a conflict.
    if (moved == expected && !there) return {};
    if (moved || there != expected) return fail(native_files_conflict);
    TRY(move(live[index], retired));
    // Stamped again after the move, since the file could have been exchanged between the first
    // stamp and the rename.
    if (ensure_is(retired, expected)) return {};
    (void)move(retired, live[index]);                         // another file came in between
    return fail(native_files_conflict);
}

Result<> NativeFiles::install(std::size_t index, const NativeChange& change) const {
    // For a removal there is nothing to put in place, but the place must be empty.
    if (!change.next) return ensure_is(live[index], std::nullopt);
    const Stamp& wanted = change.next->files[index];
    const Path source = TRY(stored_file(index)), folder = folder_of(change);
    // The wanted file is there from an earlier run, or else it is somebody's and is not replaced.
    if (TRY(stamp_file(live[index]))) return ensure_is(live[index], wanted);
    const Path incoming = folder / fmt::format("incoming-{}", index);
    const auto content = files::read_whole(source, largest_file);
    if (!content) return fail(native_change_staged);
    // The content was read after stored_file had verified it, so provide checks what it wrote
    // against the stamp once more. The live name then appears by a rename and never holds half a
    // file.
    TRY(provide(incoming, wanted, aside_in(folder, index), *content));
    TRY(move(incoming, live[index]));
    return ensure_is(live[index], wanted);
}

// ---- seen from outside

static NativeReceipt receipt_beside(const Path& mods) {
    // A receipt that is missing or cannot be read counts as empty here, so these questions have an
    // answer without the lock.
    const auto& [name, limit] = store::native_mod_receipt;
    return store::read_state_file<NativeReceipt>(mods / bookkeeping / name, limit).value_or(NativeReceipt());
}

static bool has_file(const std::optional<Generation>& release, const Path& file) {
    files::Failure failure;
    const auto size = std::filesystem::file_size(file, failure);
    return release && std::ranges::any_of(release->files, [&](const Stamp& one) {
        // The size goes first, so that only a file of the right length is read and hashed. The
        // name plays no part: a copy under another name matches too.
        return one.bytes == size && stamp_file(file).value_or(std::nullopt) == one;
    });
}

static bool is_installed(const NativeReceipt& receipt, const Path& file) {
    // The files of a pending release go live before the commit, so they count already.
    return has_file(receipt.current, file) || (receipt.pending && has_file(receipt.pending->next, file));
}

bool is_native_file_or_record(const Path& file) {
    // Everything below the bookkeeping folder counts, whatever it contains.
    return std::ranges::find(file, Path(bookkeeping)) != file.end() ||
           is_installed(receipt_beside(file.parent_path()), file);
}

bool is_unchanged_native_file_or_record(const Path& file) {
    const auto record = std::ranges::find(file, Path(bookkeeping));
    if (record == file.end()) return is_installed(receipt_beside(file.parent_path()), file);
    // The receipt and temporary files count as unchanged without being read.
    if (file.filename() == store::native_mod_receipt.name || file.extension() == ".tmp") return true;
    Path mods;
    // Puts together the part of the path before the bookkeeping folder, which is the mods folder
    // whose receipt applies.
    for (auto part = file.begin(); part != record; ++part) mods /= *part;
    const NativeReceipt receipt = receipt_beside(mods);
    // Inside the records the previous release counts too, because its retired files lie there.
    // Beside the mods it does not.
    return is_installed(receipt, file) || has_file(receipt.previous, file);
}

}
