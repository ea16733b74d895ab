/*
 * Turns the internal state into the status that is shown to the player. Operations and selections
 * are filtered to the signed-in account, and each is converted into a view. For an operation the
 * view combines what is stored with what is known only while running: whether it is active, how
 * far it has got and whether its file is still held. Nothing here changes the state.
 */
#include "base/text.h"
#include "json/read.h"
#include "uploads/uploads.h"

namespace uploads {
namespace {

// What the player can do about it, which the stored phase alone does not tell.
std::string phase_of(const State& state, const Upload& one, bool has_file) {
    // The order of these tests matters. A finished or running upload shows its stored phase, even
    // when other conditions below would hold too.
    if (one.phase == "ready" || state.is_active(one.id)) return one.phase;
    // Once all bytes are stored the file is no longer needed, so this comes before the test for
    // it. A paused upload in this state shows "confirmation".
    if (one.provider_confirmed) return one.phase == "error" ? "error" : "confirmation";
    // A missing file hides a stored error, because the upload cannot go on without it.
    if (!has_file) return "needs-file";
    return one.phase == "error" ? "error" : "paused";
}

std::uint64_t transferred_of(const State& state, const Upload& one) {
    // The state has one live counter, which is valid only for the active upload.
    if (state.is_active(one.id)) return state.transferred;
    // An idle upload counts just its confirmed parts. For a file of 12'000'000 bytes, two parts
    // give 10'485'760, and three are capped at the size of the file.
    return one.provider_confirmed ? one.file.size_bytes : bytes_of_parts(one.parts.size(), one.file.size_bytes);
}

// Journals of earlier versions keep all that the service said.
std::string sentence_of(const std::string& error) {
    // Plain text does not parse as JSON and is returned unchanged, as is an object whose message
    // is missing or blank.
    const auto structured = json::read<json::Value>(error);
    const auto* message = structured ? structured->find<std::string>("message") : nullptr;
    return message && !trim(*message).empty() ? *message : error;
}

UploadView view_of(const State& state, const Upload& one) {
    // The account is dereferenced without a test; status_of has returned already when there is
    // none.
    const bool has_file = state.selection(one.selection_id, state.account->identity);
    return {.id = one.id,
            .selection_id = has_file ? std::optional(one.selection_id) : std::nullopt,
            .space_id = one.space_id,
            .project_id = one.project_id,
            .file = one.file,
            .asset_id = one.asset_id,
            .phase = phase_of(state, one, has_file),
            .active = state.is_active(one.id),
            .can_check_completion = one.asset_id.has_value(),
            .transferred_bytes = transferred_of(state, one),
            .confirmed_parts = one.parts.size(),
            .error = one.error.transform(sentence_of)};
}

// The six stored phases and the two that phase_of derives. A new result of phase_of must be added
// here, as the table allows only these.
constexpr std::string_view phases[] = {
    "reserving", "uploading", "validating", "ready", "paused", "error", "needs-file", "confirmation"};

}

constinit const json::Record SelectionView::table = {"UploadSelection", json::strict, {
    json::required("id", &SelectionView::id),
    json::required("file", &SelectionView::file),
    json::required("preview", &SelectionView::preview)}};

constinit const json::Record UploadView::table = {"Upload", json::strict, {
    json::required("id", &UploadView::id),
    json::required("selectionId", &UploadView::selection_id),
    json::required("spaceId", &UploadView::space_id),
    json::required("projectId", &UploadView::project_id),
    json::required("file", &UploadView::file),
    json::required("assetId", &UploadView::asset_id),
    json::required("phase", &UploadView::phase).one_of(phases),
    json::required("active", &UploadView::active),
    json::required("canCheckCompletion", &UploadView::can_check_completion),
    json::required("transferredBytes", &UploadView::transferred_bytes),
    json::required("confirmedParts", &UploadView::confirmed_parts),
    json::required("error", &UploadView::error)}};

constinit const json::Record Status::table = {"UploadStatus", json::strict, {
    json::required("needsIdentity", &Status::needs_identity),
    json::required("sessionTag", &Status::session_tag).unless_empty(),
    json::required("operations", &Status::operations),
    json::required("selections", &Status::selections),
    json::required("storageProblem", &Status::storage_problem).unless_empty()}};

SelectionView view_of(const Selection& selection) { return {selection.id, selection.info, selection.preview}; }

Status status_of(const State& state, std::string session_tag) {
    // Without an account the default status is answered, and neither operations nor a storage
    // problem are shown.
    if (!state.account) return {};
    Status status{.needs_identity = false,
                  .session_tag = std::move(session_tag),
                  .storage_problem = state.storage_problem};
    for (auto& one : state.operations)
        if (one.account_key == state.account->key) status.operations.push_back(view_of(state, one));
    for (auto& [id, selection] : state.selections)
        if (selection->owner == state.account->identity) status.selections.push_back(view_of(*selection));
    return status;
}

}
