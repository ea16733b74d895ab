/*
 * Loads and saves the list of uploads in one state file, and refuses to touch storage that is not
 * of the expected kind. Both ways check the folder before the file. Loading accepts the list only
 * as a whole: one invalid or repeated operation fails it all, and nothing is written back.
 */
#include "uploads/journal.h"
#include "store/state_files.h"
#include <algorithm>
#include <set>

namespace uploads {
namespace {

// Whether the journal may lie there, or does.
Result<> check_storage_path(const files::Path& path, files::Kind expected) {
    const auto kind = files::kind_of(path);
    // A missing path passes too, since the first start has neither folder nor file.
    if (kind == files::Kind::missing || kind == expected) return {};
    if (kind == files::Kind::unreadable) return fail("Private upload storage cannot be inspected.");
    if (kind == files::Kind::link) return fail("Private upload storage must not contain links.");
    return fail("Private upload storage is unavailable. Keep the existing journal before repairing it.");
}

files::Path file_in(const files::Path& folder) { return folder / store::media_transfers.name; }

}

Result<std::vector<Upload>> load_journal(const files::Path& folder) {
    TRY(check_storage_path(folder, files::Kind::folder));
    files::Failure unchanged;
    if (files::make_folders(folder)) return fail("Private upload storage is not writable.");
    // The error code is not looked at: a folder whose permissions cannot be changed is still used.
    std::filesystem::permissions(folder, std::filesystem::perms::owner_all, unchanged);
    TRY(check_storage_path(file_in(folder), files::Kind::file));

    auto journal = TRY(store::load_state_file<Journal>(file_in(folder), store::media_transfers.limit));
    auto& operations = journal.operations;
    if (journal.version != 1 || operations.size() > most_operations ||
        !std::ranges::all_of(operations, [](auto& one) { return is_valid(one); }))
        return fail("The upload journal cannot be recovered safely. Keep a copy before repairing it.");
    // The views point into the operations, which must not be moved or changed while the set is in
    // use.
    std::set<std::string_view> ids;
    for (auto& one : operations)
        if (!ids.insert(one.id).second) return fail("The upload journal contains repeated operations.");
    // The name is a reference to a member of the local journal; without the move the whole list
    // would be copied.
    return std::move(operations);
}

Result<> save_journal(const files::Path& folder, const std::vector<Upload>& operations) {
    const auto file = file_in(folder);
    TRY(check_storage_path(folder, files::Kind::folder));
    TRY(check_storage_path(file, files::Kind::file));
    // The temporary name beside the journal is checked as well, so a link or folder there stops
    // the save before the write.
    TRY(check_storage_path(files::Path(file) += ".tmp", files::Kind::file));
    // The version is left at its default of 1, the only one that load_journal accepts.
    return store::write_state_file(file, Journal{.operations = operations}, store::media_transfers.limit);
}

}
