/*
 * Checks that asking for a snapshot brings the history of notices up to date with the download
 * queue, and that a failure to save it is shown in that same snapshot. Both cases ask for one
 * snapshot beforehand, because the first one only records what is already there.
 */
#include "downloads/queue.h"
#include "json/read.h"
#include "notifications/history.h"
#include "support/profile.h"
#include <doctest/doctest.h>

namespace {

// Replaces the whole queue with one job. The error is set for every status, so it alone does not
// make a job a failed one.
void end_job(Profile& profile, std::string id, downloads::Status status) {
    (*profile.store.lock())->downloads->stored.touch([&](downloads::Document& queue) {
        queue.jobs = {{.id = id, .game_id = "zelda64", .title = "Zelda 64", .status = status, .error = "No space."}};
    });
}

}

TEST_CASE("a snapshot has the notice of what it shows") {
    Profile profile;
    profile("snapshot");
    end_job(profile, "download-a", downloads::Status::downloading);
    CHECK_FALSE(profile("snapshot").contains("needs attention"));
    end_job(profile, "download-a", downloads::Status::failed);
    CHECK(profile("snapshot").contains(R"("title":"Zelda 64 download needs attention","message":"No space.")"));
}

TEST_CASE("notices that cannot be saved are said to be lost, and the file stays") {
    Profile profile;
    profile("snapshot");
    const auto file = profile.folder / "notifications-v1.json";
    const std::string before = text_in(file);
    // Only the renaming of the history file fails, as on a full disk; every other step goes on as
    // usual.
    files::interfere([&](files::Step step, const files::Path& path) {
        return step == files::Step::rename && path.native().contains("notifications")
                   ? std::make_error_code(std::errc::no_space_on_device)
                   : files::Failure();
    });
    end_job(profile, "download-a", downloads::Status::complete);
    const auto snapshot = json::read<json::Value>(profile("snapshot")).value();
    // Taken away before the checks, since it would otherwise apply to the cases that follow.
    files::interfere({});
    const std::string failure = "Notification history could not be saved. Existing records were kept. "
                                "Could not replace the local data file.";
    CHECK(*snapshot.find<std::string>("notificationWarning") == failure);
    CHECK(*snapshot.find<std::string>("warning") == failure);
    CHECK(text_in(file) == before);
    // The disk works again by now, but the failure is still held in the state, so the action is
    // refused with it.
    CHECK(profile("notification_action", R"({"action":"read-all","id":""})") == "! " + failure);
}
