/*
 * Binds five named commands to functions that work on Uploads, the file picker or the profile
 * download. An upload action arrives as one of five small structs, is read by its strict table,
 * and goes through std::visit to the overload of answer_to for its type, which answers with a
 * small JSON object. Choosing a file confirms the account first and compares the owner before and
 * after the picker. A failure anywhere leaves the function at once through TRY, so an answer is
 * built only after the work succeeded.
 */
#include "shell/shell.h"
#include "uploads/profile_copy.h"
#include "uploads/uploads.h"

namespace uploads {
namespace {

using commands::Command, commands::Run;

struct Begin { std::string selection_id, space_id, project_id; static const json::Record table; };
// The selection is optional here, unlike in Begin: its key may be left out of the data, and then
// Uploads::resume gets an empty optional.
struct Resume { std::string id; std::optional<std::string> selection_id; static const json::Record table; };
struct Pause { std::string id; static const json::Record table; };
struct Forget { std::string id; static const json::Record table; };
struct Release { std::string id; static const json::Record table; };
// The inherited constructors let each alternative convert to an Action, and std::visit accepts the
// type because it derives from std::variant.
struct Action : std::variant<Begin, Resume, Pause, Forget, Release> {
    using variant::variant;
    static const json::Choice table;
};

constinit const json::Record Begin::table = {"Action::Begin", json::strict, {
    json::required("selectionId", &Begin::selection_id),
    json::required("spaceId", &Begin::space_id),
    json::required("projectId", &Begin::project_id)}};
constinit const json::Record Resume::table = {"Action::Resume", json::strict, {
    json::required("id", &Resume::id), json::defaulted("selectionId", &Resume::selection_id)}};
constinit const json::Record Pause::table = {"Action::Pause", json::strict, {json::required("id", &Pause::id)}};
constinit const json::Record Forget::table = {"Action::Forget", json::strict, {json::required("id", &Forget::id)}};
constinit const json::Record Release::table = {"Action::Release", json::strict, {json::required("id", &Release::id)}};
// The names stand in the same order as the alternatives of Action; a new action needs its place in
// both lists.
constinit const json::Choice Action::table = {"Action", "action", "", {"begin", "resume", "pause", "forget", "release"}};

Result<json::Value> answer_to(Uploads& uploads, const Begin& begin) {
    return json::Object{{"id", TRY(uploads.begin(begin.selection_id, begin.space_id, begin.project_id))}};
}
Result<json::Value> answer_to(Uploads& uploads, const Resume& resume) {
    TRY(uploads.resume(resume.id, resume.selection_id));
    return json::Object{{"id", resume.id}};
}
Result<json::Value> answer_to(Uploads& uploads, const Pause& pause) {
    TRY(uploads.pause(pause.id));
    return json::Object{{"paused", true}};
}
Result<json::Value> answer_to(Uploads& uploads, const Forget& forget) {
    TRY(uploads.forget(forget.id));
    return json::Object{{"forgotten", true}};
}
Result<json::Value> answer_to(Uploads& uploads, const Release& release) {
    TRY(uploads.release_selection(release.id));
    return json::Object{{"released", true}};
}

Result<json::Value> project_media_upload_action(Uploads& uploads, Action action) {
    // The type held by the variant picks the overload, so an alternative without its own answer_to
    // does not compile.
    return std::visit([&](auto& one) { return answer_to(uploads, one); }, action);
}

Result<Status> project_media_upload_state(Uploads& uploads) { return uploads.status(); }

Result<Status> project_media_upload_sync(Uploads& uploads) {
    // The account is confirmed first, so a failure there is answered instead of a status.
    TRY(uploads.confirm_account());
    return uploads.status();
}

Result<std::optional<SelectionView>> choose_project_media(Uploads& uploads, shell::Shell& shell) {
    TRY(uploads.confirm_account());
    // The picker can stay open for long, and the account may change meanwhile. The owner is
    // remembered here to be compared once a path has come back.
    const auto before = TRY(uploads.owner());
    const auto path = TRY(shell.pick({.title = "Choose project media: image, H.264 MP4 or WebVTT captions",
                                      .filters = {{"Project media", {"png", "jpg", "jpeg", "webp", "mp4", "vtt"}}},
                                      .not_local = "Choose a file stored on this computer."}));
    // Closing the picker without a choice is no error: the answer is an empty optional.
    if (!path) return std::nullopt;
    // This must come before add_selection, or a file chosen under one account would be added under
    // another.
    if (TRY(uploads.owner()) != before)
        return fail("The account changed while choosing this file. Choose it again for the current account.");
    return TRY(uploads.add_selection(*path));
}

// Run::at_once is given only to the command that just reads the status; the others are tasks.
constexpr Command rows[] = {
    commands::command<choose_project_media>("choose_project_media", Run::task).in_chat()
        .when_interrupted("Media file selection was interrupted."),
    commands::command<project_media_upload_action>("project_media_upload_action", Run::task, "data").in_chat()
        .when_unknown("Choose a valid private upload action.")
        .when_interrupted("The private upload action was interrupted."),
    commands::command<project_media_upload_state>("project_media_upload_state", Run::at_once).in_chat()
        .when_interrupted("Upload state is busy."),
    commands::command<project_media_upload_sync>("project_media_upload_sync", Run::task).in_chat()
        .when_interrupted("The media account check was interrupted."),
    commands::command<save_profile_media_copy>("save_profile_media_copy", Run::task, "item")
        .only("main", "Open Your profile in the library.")
        .when_interrupted("The profile download was interrupted."),
};

}
}

// A const object at namespace scope has internal linkage by default. This declaration gives it
// external linkage, so that other sources can refer to it.
extern const std::span<const commands::Command> upload_commands;
constinit const std::span<const commands::Command> upload_commands = uploads::rows;
