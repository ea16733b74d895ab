/*
 * Finds and removes unpacked archives by walking the "imports" folder itself; the folders and the
 * plan in each are the only record used. Listing and removal get a token's folder from the same
 * function, which accepts only tokens that parse as a UUID and paths that lead through no link.
 */
#include "engines/openmw/pending_imports.h"
#include "base/text.h"
#include "base/uuid.h"
#include "store/state_files.h"

namespace engines::openmw {

constinit const json::Record PendingImport::table = {"PendingImport", json::strict, {
    json::required("token", &PendingImport::token),
    json::required("plan", &PendingImport::plan),
    json::required("revision", &PendingImport::revision)}};

std::vector<PendingImport> list_pending_imports(const Path& storage) {
    const auto& [name, limit] = store::openmw_import_plan;
    const Path imports = storage / "imports";
    std::vector<PendingImport> pending;
    if (files::leads_through_link(imports)) return pending;
    files::Failure failure;
    std::filesystem::directory_iterator entry(imports, failure), end;
    // The limit counts directory entries, not results, so a stray name uses up one of the four
    // places. An error while walking ends the loop and leaves the list as far as it got.
    for (std::size_t i = 0; i < most_pending_imports && !failure && entry != end; ++i, entry.increment(failure)) {
        const std::string token = valid_utf8(entry->path().filename().native());
        const auto folder = pending_import_folder(storage, token);
        if (!folder) continue;
        auto read = store::read_state_file<Pending>(*folder / name, limit);
        // A plan counts only if it names the folder it lies in. A missing, unreadable or foreign
        // plan still yields an entry, with revision 0, so that the folder can be removed.
        const bool is_whole = read && read->plan.token == token;
        if (is_whole) pending.push_back({token, std::move(read->plan), read->revision});
        else pending.push_back({token, std::nullopt});
    }
    return pending;
}

Result<Path> pending_import_folder(const Path& storage, std::string_view token) {
    const auto id = Uuid::parse(token);
    if (!id) return fail("Choose a current archive import.");
    // Built from the parsed id and not from the caller's text, so no separator or ".." in a token
    // reaches the path.
    Path folder = storage / "imports" / id->text();
    if (files::leads_through_link(folder)) return fail("The import storage changed. Choose the archive again.");
    return folder;
}

Result<> remove_pending_import(const Path& storage, std::string_view token) {
    if (files::remove_tree(TRY(pending_import_folder(storage, token))))
        return fail("The pending import could not be removed.");
    return {};
}

}
