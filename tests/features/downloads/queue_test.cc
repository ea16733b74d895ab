/*
 * Puts the download queue through its rules by direct calls and by the commands that a page sends.
 * Jobs come in through enqueue_download and are then mostly pushed into the wanted state by
 * editing the stored document, so a case needs no real transfer. The outcome is read from the
 * answer, from the jobs in memory and from the files in the profile's folder. Some tests load that
 * folder a second time, which shows what a start of the app would make of it.
 */
#include "base/clock.h"
#include "catalogue/official.h"
#include "catalogue/releases.h"
#include "downloads/cache.h"
#include "downloads/queue.h"
#include "json/read.h"
#include "library/document.h"
#include "preferences/document.h"
#include "support/profile.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>

using namespace downloads;

namespace {

// Orders the first asset of the game's official release. A game without such a release makes
// value() throw, so a wrong name ends the test at once.
Order order(std::string_view game) {
    auto release = catalogue::reviewed_official_release(game).value();
    // Copied before the release is moved. The members of a braced initialiser are evaluated in
    // order, so reading the id there would look into a release that has already been moved from.
    const auto asset = release.assets.at(0).id;
    return {.release = std::move(release), .asset_id = asset};
}

// A player's queue, with games that are in every build.
struct Queue : Profile {
    // The temporary from lock() ends with the return statement, so callers use the state without
    // it. That suits tests in which one thread works on the queue.
    State& operator*() { return *(*store.lock())->downloads; }
    std::string add(std::string_view game) { return enqueue_download(**this, order(game)).value(); }
    // Puts a job straight into a state, past the rules of control_job. Called without an error
    // text, it also empties the one the job had.
    void set(std::string_view id, Status status, std::string error = "") {
        (**this).stored.touch([&](Document& now) {
            // The id has to be in the queue: the result of find is used unchecked, and for an
            // unknown id it would be the end of the list.
            Job& job = *std::ranges::find(now.jobs, id, &Job::id);
            job.status = status;
            job.error = std::move(error);
        });
    }
    // What a start makes of the file.
    std::vector<Job> restarted() {
        // The second state is read from the folder, so the edits must be on disk first. Its jobs
        // are copied out and it is dropped again, while the queue under test stays as it was.
        REQUIRE((**this).stored.save());
        return load_download_queue(folder.path).value()->jobs();
    }
};

}

TEST_CASE("a game has one download, of a package that was reviewed") {
    Queue queue;
    const std::string id = queue.add("dolphin");
    // A reference into the list, read only until the next order is accepted, since that may move
    // or replace the jobs.
    const Job& job = (*queue).jobs().at(0);
    CHECK(job.id == id);
    CHECK(job.title == "Dolphin");
    CHECK(job.total == job.asset.size);
    CHECK(enqueue_download(*queue, order("dolphin")).error().text == "This game already has a queued download.");
    // A failed job does not block its game as a queued one does. The count at the end is still 1,
    // so the second order took the failed job's place instead of standing beside it.
    queue.set(id, Status::failed);
    queue.add("dolphin");

    Order wrong = order("retroarch");
    // No asset of the release has this id, so there is no package to choose.
    wrong.asset_id = 1;
    CHECK(enqueue_download(*queue, wrong).error().text == "Choose a supported Windows package with a SHA-256 digest.");
    wrong = order("retroarch");
    wrong.release.assets[0].url = "https://github.com/libretro/RetroArch/releases/download/1/RetroArch.7z";
    CHECK(enqueue_download(*queue, wrong).error().text == "Invalid managed download metadata.");
    wrong = order("retroarch");
    wrong.release.prerelease = true;
    // Adopting an install that is already there asks for more than a plain download: a prerelease
    // is turned down.
    wrong.adoption_source = queue.folder.path;
    CHECK(enqueue_download(*queue, wrong).error().text ==
          "Choose a reviewed Stable package to adopt an existing install.");
    // None of the refused orders left a job behind.
    CHECK((*queue).jobs().size() == 1);
}

TEST_CASE("finished downloads make room, and take their files along") {
    Queue queue;
    const std::string id = queue.add("dolphin");
    // Worked out while the job is in the list, because the name of the part file needs both the
    // job's id and its asset's id.
    const auto part = queue.folder / "downloads" / fmt::format("{}-{}.part", id, (*queue).jobs()[0].asset.id);
    std::filesystem::create_directory(part.parent_path());
    write_text(part, "package");
    std::filesystem::create_directories(queue.folder / "downloads" / openttd_base_package / "mine");      // no package
    // A queued job is not finished, so clearing succeeds without removing anything. The same call
    // takes the job and its part file once the job is cancelled.
    CHECK(queue("clear_downloads") == "null");
    CHECK((*queue).jobs().size() == 1);
    queue.set(id, Status::cancelled);
    CHECK(queue("clear_downloads") == "null");
    CHECK((*queue).jobs().empty());
    CHECK_FALSE(std::filesystem::exists(part));

    const std::string other = queue.add("dolphin");
    // A folder stands where a file is expected, which makes the clearing of this job's files fail.
    std::filesystem::create_directory(queue.folder / "downloads" / (other + ".part"));
    queue.set(other, Status::complete);
    CHECK(queue("clear_downloads") ==
          "! Some download files could not be cleared. Close anything using them and try again.");
    // The job stays when its files could not be removed, so a later attempt still knows what to
    // clear.
    CHECK((*queue).jobs().size() == 1);
    std::filesystem::remove(queue.folder / "downloads" / (other + ".part"));
}

TEST_CASE("sixty downloads fill the queue, but the oldest that failed makes way for a new one") {
    Queue queue;
    queue.add("dolphin");
    // Makes sixty jobs of sixty different games out of the first one, so the queue must hold at
    // least one job before. Called again on a full list, it only renames the jobs and resets their
    // status and time.
    const auto fill = [&](Status status) {
        (*queue).stored.touch([&](Document& now) {
            now.jobs.resize(60, now.jobs[0]);
            for (std::size_t i = 0; i < now.jobs.size(); ++i) {
                now.jobs[i].id = fmt::format("download-{}", i);
                now.jobs[i].game_id = fmt::format("game-{}", i);
                now.jobs[i].status = status;
                // Number 7 becomes the oldest. The others lie a whole second ahead, so it stays
                // the oldest even when the clock ticks on during the loop.
                now.jobs[i].created_at = now_unix_ms() + (i == 7 ? 0 : 1'000);
            }
        });
    };
    fill(Status::paused);
    CHECK(enqueue_download(*queue, order("retroarch")).error().text ==
          "The queue is full. Clear completed downloads first.");
    (*queue).stored.touch([](Document& now) { now.jobs.back().status = Status::complete; });
    // One completed job is enough to make room: 60 less that one, plus the new one, is 60 again.
    queue.add("retroarch");
    CHECK((*queue).jobs().size() == 60);

    fill(Status::failed);
    // Number 3 is moved back by two seconds and so lies about one second before number 7. It is
    // now the oldest failed job, and yet number 7 has to go, because an id of this form is kept
    // for the website.
    const std::string remote = "download-remote-" + Uuid::random().text();
    (*queue).stored.touch([&](Document& now) { now.jobs[3].id = remote, now.jobs[3].created_at -= 2'000; });
    // The path is taken from the job while it exists. The file must disappear together with the
    // job that gives way.
    const auto package = job_cache_paths(queue.folder.path, (*queue).jobs()[7]).at(0);
    std::filesystem::create_directories(package.parent_path());
    write_text(package, "package");
    queue.add("retroarch");
    CHECK((*queue).jobs().size() == 60);
    CHECK_FALSE((*queue).find("download-7"));
    CHECK_FALSE(std::filesystem::exists(package));
    CHECK((*queue).find(remote));                             // the website may ask yet
}

TEST_CASE("on a full disk a download can be cancelled and cleared, which makes the room") {
    Queue queue;
    const std::string id = queue.add("dolphin");
    queue.set(id, Status::paused);
    const auto part = job_cache_paths(queue.folder.path, (*queue).jobs().at(0)).at(0);
    std::filesystem::create_directories(part.parent_path());
    write_text(part, "most of it");
    files::interfere([&](files::Step step, const files::Path&) {
        // Writing fails for as long as the part file exists. A cancel that insisted on saving the
        // queue before it deleted the file would never get through, and the disk would stay full.
        const bool is_full = step == files::Step::write && std::filesystem::exists(part);
        return is_full ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    CHECK(control_job(*queue, id, Action::cancel, false));
    CHECK(clear_finished_downloads(*queue));
    // The hook refers to local variables and would fail later writes too, so it is taken out
    // before the next case.
    files::interfere({});
    CHECK((*queue).jobs().empty());

    const std::string running = queue.add("dolphin");
    queue.set(running, Status::downloading);
    // This time no write succeeds at all, because deleting cannot free the space.
    files::interfere([&](files::Step step, const files::Path&) {          // as long as the worker has the file open
        return step == files::Step::write ? std::make_error_code(std::errc::no_space_on_device) : files::Failure();
    });
    CHECK(control_job(*queue, running, Action::cancel, false));
    files::interfere({});
    // The cancel holds in memory although it could not be saved, and the running transfer has been
    // told to stop.
    CHECK((*queue).find(running)->status == Status::cancelled);
    CHECK((*queue).running.stop_requested());
}

TEST_CASE("failed downloads make room once their game has a later one") {
    Queue queue;
    queue.add("dolphin");
    (*queue).stored.touch([](Document& now) {
        // All sixty jobs are copies for the same game, so each but the last has a later one that
        // replaces it.
        now.jobs.resize(60, now.jobs[0]);
        for (std::size_t i = 0; i < now.jobs.size(); ++i) {
            now.jobs[i].id = fmt::format("download-{}", i);
            now.jobs[i].status = Status::failed;
        }
        now.jobs[7].id = "download-remote-" + Uuid::random().text();             // the website may ask yet
    });
    // Both ids are copied now, because the next order throws most of these jobs out.
    const std::string last = (*queue).jobs().back().id, remote = (*queue).jobs()[7].id;
    queue.add("retroarch");
    // Of the 60 jobs 58 go. The last failed one and the website's one stay, and the new order
    // makes three.
    CHECK((*queue).jobs().size() == 3);
    CHECK((*queue).find(last));
    CHECK((*queue).find(remote));
    (*queue).stored.touch([&](Document& now) { now.jobs[1].asset.sha256 = std::string(64, '0'); });
    // The last failed job now has another digest than the official package. It cannot be
    // continued, so the new order removes it instead of taking it up again.
    queue.add("dolphin");
    CHECK_FALSE((*queue).find(last));
    CHECK(control_job(*queue, last, Action::cancel, false).error().code == "no_download");      // pages go by that
}

TEST_CASE("a new download goes on with what had come of the very same file, and of no other") {
    const auto request = Uuid::random();
    // Fails a download that has a part file, orders the same game again and tells whether the old
    // job went on. The first function changes the failed job, the second the new order, so each
    // case below differs in one point only.
    const auto is_continued = [&](auto change_failed, auto change_order) {
        Queue queue;
        const std::string id = queue.add("dolphin");
        const auto part = job_cache_paths(queue.folder.path, (*queue).jobs().at(0)).at(0);
        std::filesystem::create_directories(part.parent_path());
        (*queue).stored.touch([&](Document& now) {
            now.jobs[0].status = Status::failed;
            change_failed(now.jobs[0]);
        });
        // Written at the path worked out before the job was changed, so the altered cases also
        // start with a file that could be mistaken for a usable part.
        write_text(part, "half of it");
        Order next = order("dolphin");
        change_order(next);
        // Getting the old id back is the sign that the job was continued. Otherwise a new job has
        // replaced it.
        const bool is_same = enqueue_download(*queue, next).value() == id;
        CHECK((*queue).jobs().size() == 1);
        CHECK((*queue).jobs()[0].status == Status::queued);
        // The part file has to share the fate of its job: kept if it goes on, deleted if not, so
        // bytes of another file are never joined to the new one.
        CHECK(std::filesystem::exists(part) == is_same);
        return is_same;
    };
    const auto as_it_was = [](auto&) {};
    CHECK(is_continued(as_it_was, as_it_was));
    CHECK_FALSE(is_continued([](Job& job) { job.asset.sha256 = std::string(64, '0'); }, as_it_was));
    CHECK_FALSE(is_continued([](Job& job) { job.asset.size -= 1; }, as_it_was));
    // The package is the same here, but a cancelled job is not taken up again, unlike a failed
    // one.
    CHECK_FALSE(is_continued([](Job& job) { job.status = Status::cancelled; }, as_it_was));
    // An order from the website gets its id from the request, so it cannot go on under the id of
    // an earlier job.
    CHECK_FALSE(is_continued(as_it_was, [&](Order& next) { next.remote_request = request; }));
    CHECK_FALSE(is_continued(as_it_was, [](Order& next) { next.adoption_source = "/"; }));
}

TEST_CASE("what the website asked for keeps its id to itself") {
    Queue queue;
    Order remote = order("dolphin");
    remote.remote_request = Uuid::random();
    const std::string id = enqueue_download(*queue, remote).value();
    queue.set(id, Status::failed);
    // The player's order is for the same package, yet it gets a job of its own, because the
    // website still asks about the first by its id.
    const std::string next = queue.add("dolphin");
    CHECK(next != id);
    CHECK((*queue).find(id));
    // Cancelled so that the game is free for the next order.
    queue.set(next, Status::cancelled);
    // One hour past the two days for which the end of a remote install is kept.
    const ClocksAhead later{std::chrono::hours(49)};          // then it asks no more
    CHECK(queue.add("dolphin") != id);
    CHECK_FALSE((*queue).find(id));
    CHECK_FALSE(has_recent_remote_activity(*queue));
}

TEST_CASE("install requests from elsewhere are counted for a day, and their ends told for two") {
    Queue queue;
    Order remote = order("dolphin");
    remote.remote_request = Uuid::random();
    const std::string id = enqueue_download(*queue, remote).value();
    CHECK(id == "download-remote-" + remote.remote_request->text());
    queue.set(id, Status::complete);
    (*queue).stored.touch([](Document& now) {
        while (now.remote_receipts.size() < 2048) now.remote_receipts[Uuid::random()] = now_unix_ms();
    });
    // A new request id, since the limit is about further requests. The first order and the random
    // ones already make up the 2048 of the day.
    remote.remote_request = Uuid::random();
    CHECK(enqueue_download(*queue, remote).error().text == "Too many remote installs were received today.");
    CHECK((*queue).jobs().size() == 1);
    CHECK(queue("clear_downloads") == "null");
    // Clearing removes the job but notes how it ended, so the website can still be told.
    CHECK((*queue).stored->remote_outcomes.begin()->second.installed);

    ClocksAhead tomorrow{std::chrono::hours(24)};
    CHECK(enqueue_download(*queue, remote));
    // The 2048 receipts have aged out and only the new request is counted. The outcome outlasts
    // them, as it is kept for a second day.
    CHECK((*queue).stored->remote_receipts.size() == 1);
    CHECK((*queue).stored->remote_outcomes.size() == 1);
    // Adds to the clock that is already ahead, which makes 48 hours in all and ends the outcome's
    // time.
    ClocksAhead day_after{std::chrono::hours(24)};
    CHECK(queue("clear_downloads") == "null");
    CHECK((*queue).stored->remote_outcomes.empty());
}

TEST_CASE("the player pauses, resumes, cancels and reorders downloads") {
    Queue queue;
    const std::string dolphin = queue.add("dolphin"), retroarch = queue.add("retroarch");
    auto control = [&](std::string_view id, std::string_view action) {
        return queue("control_download", fmt::format(R"({{"id":"{}","action":"{}"}})", id, action));
    };
    auto status = [&](std::string_view id) { return (*queue).find(id)->status; };

    CHECK(control("gone", "pause") == "! Download not found.");
    // Actions are matched with their case: "resume" is known, "Resume" is not.
    CHECK(control(dolphin, "Resume") == "! Unknown download action.");
    CHECK(control(dolphin, "resume") == "! Enable online features first.");
    queue.set_offline(false);
    CHECK(control(dolphin, "pause") == "null");
    CHECK(status(dolphin) == Status::paused);
    CHECK(control(dolphin, "resume") == "null");
    CHECK(status(dolphin) == Status::queued);

    const std::string front = fmt::format(R"({{"id":"{}"}})", retroarch);
    CHECK(queue("prioritize_download", front) == "null");
    CHECK((*queue).jobs()[0].id == retroarch);
    // Moving to the front is for jobs that wait. One that is already downloading has left the
    // line.
    queue.set(retroarch, Status::downloading);
    CHECK(queue("prioritize_download", front) == "! Only waiting downloads can be reordered.");

    CHECK(control(retroarch, "cancel") == "null");
    // Pausing a cancelled job is answered without an error but changes nothing, so a late click
    // cannot bring it back.
    CHECK(control(retroarch, "pause") == "null");
    CHECK(status(retroarch) == Status::cancelled);
    // Only dolphin is counted, since the cancelled job can be neither paused nor resumed.
    CHECK(queue("control_downloads", R"({"action":"pause_all"})") == "1");
    CHECK(queue("control_downloads", R"({"action":"resume_all"})") == "1");
    CHECK(queue("control_downloads", R"({"action":"stop_all"})") == "! Unknown bulk download action.");
    CHECK(queue("control_downloads", R"({"action":"pause_all","selection":[]})") == "! Unexpected download selection.");

    // The new file is written but cannot take the place of the old one, so the change is not
    // saved.
    files::interfere([](auto step, auto&) {
        return step == files::Step::rename ? std::make_error_code(std::errc::io_error) : files::Failure();
    });
    CHECK(control(dolphin, "pause") == "! Could not replace the local data file.");
    files::interfere({});
    // A pause that could not be saved is undone in memory, whereas a cancel on a full disk stands.
    CHECK(status(dolphin) == Status::queued);
}

TEST_CASE("a download waits as long as its server asked for, and not for a clock that ran ahead") {
    const auto left = [](std::int64_t ms) { return wait_left({.retry = {.next_at = now_unix_ms() + ms}}); };
    // The ten seconds of slack allow for the time that passes between the two readings of the
    // clock.
    CHECK(left(900'000) > 890'000);
    CHECK(left(-5) == 0);
    // A whole day is more than is believed. It is dropped and not cut down to a shorter wait, so
    // the download may start at once.
    CHECK(left(86'400'000) == 0);
}

TEST_CASE("stopped downloads are recovered as the player saw them, or not at all") {
    Queue queue;
    queue.set_offline(false);
    const std::string failed = queue.add("dolphin"), paused = queue.add("retroarch");
    queue.set(failed, Status::failed, "No.");
    queue.set(paused, Status::paused);
    // Builds one entry of a selection: the status and the progress as the player saw them, and the
    // true creation time. The id must be in the queue, as the job is read for that time.
    auto pick = [&](const std::string& id, std::string_view status, int downloaded = 0) {
        return fmt::format(R"({{"id":"{}","status":"{}","downloaded":{},"createdAt":{}}})", id, status, downloaded,
                           (*queue).find(id)->created_at);
    };
    auto recover = [&](std::string picks) {
        return queue("control_downloads", fmt::format(R"({{"action":"recover_selected","selection":[{}]}})", picks));
    };
    CHECK(queue("control_downloads", R"({"action":"recover_selected"})") == "! Choose downloads to recover.");
    CHECK(recover("") == "! Review the current download selection.");
    CHECK(recover(pick(failed, "failed", 1)) == "! A download changed. Review the selection again.");
    // The first entry is right and the second is not. A single mismatch refuses the whole
    // selection, which is why the paused job is still paused below.
    CHECK(recover(pick(paused, "paused") + "," + pick(failed, "paused")) ==
          "! A download changed. Review the selection again.");
    CHECK(recover(pick(paused, "paused") + "," + pick(paused, "paused")) ==
          "! Choose only one download for RetroArch. Check for an existing job.");
    CHECK((*queue).find(paused)->status == Status::paused);
    CHECK(recover(pick(paused, "paused") + "," + pick(failed, "failed")) == "2");
    CHECK((*queue).find(failed)->status == Status::queued);
    CHECK((*queue).find(failed)->error.empty());
}

TEST_CASE("after a start, the player's downloads wait for him and automatic ones go on") {
    Queue queue;
    for (auto game : {"dolphin", "retroarch"}) queue.add(game);
    auto edit = [&](auto change) {
        (*queue).stored.touch([&](Document& now) {
            for (Job& job : now.jobs) change(job);
        });
    };
    // Both jobs were running when the app ended, and they differ only in who started them.
    edit([](Job& job) {
        job.status = Status::downloading, job.speed = 5,
        job.origin = job.game_id == "dolphin" ? Origin::manual : Origin::automatic;
    });
    auto jobs = queue.restarted();
    CHECK(jobs[0].status == Status::paused);
    CHECK(jobs[0].error == "Paused when the app closed. Resume when ready.");
    CHECK(jobs[0].speed == 0);
    CHECK(jobs[1].status == Status::queued);

    // In the live queue both jobs are still downloading, since the restart worked on a copy from
    // the file.
    pause_unfinished_downloads(*queue);                       // a quiet end leaves the same
    CHECK((*queue).jobs()[0].error == "Paused when the app closed. Resume when ready.");
    CHECK(load_download_queue(queue.folder.path).value()->jobs()[1].status == Status::queued);

    // The catalogue has moved on: what is finished stays, the rest cannot go on.
    edit([](Job& job) {
        // One byte more than the official package has, so the stored job no longer matches it.
        // That matters only for a job which still has something to fetch.
        job.asset.size += 1, job.status = job.game_id == "dolphin" ? Status::complete : Status::paused;
    });
    jobs = queue.restarted();
    CHECK(jobs[0].status == Status::complete);
    CHECK(jobs[1].status == Status::failed);
    CHECK(jobs[1].error == "Invalid managed download metadata.");

    // A changed size fails one job, but a release that belongs to another game than its job makes
    // the whole file unreadable, finished jobs included.
    edit([](Job& job) { job.release.game_id = "other"; });
    REQUIRE((*queue).stored.save());
    CHECK(load_download_queue(queue.folder.path).error().text == "Invalid managed download metadata.");
    write_text(queue.folder / "downloads-v1.json", R"({"version":2,"jobs":[]})");
    CHECK(load_download_queue(queue.folder.path).error().text == "Unsupported download queue.");
}

TEST_CASE("a game is installed from the newest release that is known") {
    Queue queue;
    auto install = [&](std::string_view game, std::uint64_t asset) {
        return queue("queue_install", fmt::format(R"({{"gameId":"{}","assetId":{}}})", game, asset));
    };
    const std::uint64_t asset = order("dolphin").asset_id;
    CHECK(install("dolphin", asset) == "! Enable online features first.");
    queue.set_offline(false);
    // No release of ares is known yet, so there is nothing to pick an asset from. For dolphin the
    // official release is enough.
    CHECK(install("ares", 1) == "! Check the developer's latest release first.");
    CHECK(install("dolphin", 1) == "! Choose a supported Windows package.");
    CHECK(install("dolphin", asset).starts_with("\"download-"));
    CHECK(install("dolphin", asset) == "! Finish or cancel this game's download first.");
    // Queuing an install also puts the game into the player's library.
    CHECK((*queue.store.lock())->preferences->document().games.at("dolphin").library_saved);
    CHECK(queue("queue_updates") == R"({"queued":0,"skipped":0,"held":0})");
    CHECK(queue("repair_game", R"({"gameId":"retroarch"})") == "! This copy is managed outside Tolvu.");
    auto snapshot = json::read<json::Object>(queue("snapshot"));
    // The refused installs and the repair have added no job.
    CHECK(std::get<json::Array>(snapshot->at("downloads")).size() == 1);
}
