#include "base/text.h"
#include "json/read.h"
#include "uploads/uploads.h"

namespace uploads {
namespace {

// What the player can do about it, which the stored phase alone does not tell.
std::string phase_of(const State& state, const Operation& one, bool has_file) {
    if (one.phase == "ready" || state.is_active(one.id)) return one.phase;
    if (one.provider_confirmed) return one.phase == "error" ? "error" : "confirmation";
    if (!has_file) return "needs-file";
    return one.phase == "error" ? "error" : "paused";
}

std::uint64_t transferred_of(const State& state, const Operation& one) {
    if (state.is_active(one.id)) return state.transferred;
    return one.provider_confirmed ? one.file.size_bytes : bytes_of_parts(one.parts.size(), one.file.size_bytes);
}

// Of a refusal by the service only its sentence.
std::string sentence_of(const std::string& error) {
    const auto structured = json::read<json::Value>(error);
    const auto* message = structured ? structured->find<std::string>("message") : nullptr;
    return message && !trim(*message).empty() ? *message : error;
}

template <class T> json::Value or_null(const std::optional<T>& value) {
    return value ? json::Value(*value) : json::Value(nullptr);
}

json::Value operation_view(const State& state, const Operation& one) {
    const bool has_file = state.selection(one.selection_id, state.account->identity);
    return json::Object{{"id", one.id},
                        {"selectionId", has_file ? json::Value(one.selection_id) : json::Value(nullptr)},
                        {"spaceId", one.space_id},
                        {"projectId", one.project_id},
                        {"file", json::free(one.file)},
                        {"assetId", or_null(one.asset_id)},
                        {"phase", phase_of(state, one, has_file)},
                        {"active", state.is_active(one.id)},
                        {"canCheckCompletion", one.asset_id.has_value()},
                        {"transferredBytes", transferred_of(state, one)},
                        {"confirmedParts", std::uint64_t(one.parts.size())},
                        {"error", one.error ? json::Value(sentence_of(*one.error)) : json::Value(nullptr)}};
}

}

constinit const json::Record SelectionView::table = {"UploadSelection", json::strict, {
    json::required("id", &SelectionView::id),
    json::required("file", &SelectionView::file),
    json::required("preview", &SelectionView::preview)}};

SelectionView view_of(const Selection& selection) { return {selection.id, selection.info, selection.preview}; }

json::Value status_of(const State& state, std::string session_tag) {
    json::Array operations, selections;
    if (!state.account)
        return json::Object{{"needsIdentity", true}, {"selections", selections}, {"operations", operations}};
    for (auto& one : state.operations)
        if (one.account_key == state.account->key) operations.push_back(operation_view(state, one));
    for (auto& [id, selection] : state.selections)
        if (selection->owner == state.account->identity)
            selections.push_back(json::free(view_of(*selection)));
    return json::Object{{"needsIdentity", false},
                        {"sessionTag", std::move(session_tag)},
                        {"operations", std::move(operations)},
                        {"selections", std::move(selections)},
                        {"storageProblem", or_null(state.storage_problem)}};
}

}
