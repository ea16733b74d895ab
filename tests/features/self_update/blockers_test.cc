/*
 * Asks what keeps the launcher from restarting while games, storage work and downloads are put
 * into a test profile by hand. Blockers are added to the shared store one after another, and the
 * sentence that comes back shows which of them is told first.
 */
#include "self_update/blockers.h"
#include "downloads/queue.h"
#include "launch/state.h"
#include "storage/game_work.h"
#include "support/profile.h"
#include <doctest/doctest.h>

TEST_CASE("a restart waits for games first, then for their data, for storage and for downloads") {
    Profile it;
    const auto blocker = [&] {
        const char* found = self_update::core_restart_blocker(**it.store.lock());
        return std::string(found ? found : "");
    };
    const auto download = [&](downloads::Status status) {
        (*it.store.lock())->downloads->stored.touch([&](auto& document) {
            // The second job carries the status under test behind one that has failed, so a look
            // at the first job alone would miss it.
            document.jobs.resize(2);
            document.jobs[0].status = downloads::Status::failed;
            document.jobs[1].status = status;
        });
        return blocker();
    };
    CHECK(blocker() == "");
    using enum downloads::Status;
    for (auto status : {failed, paused, cancelled, complete}) CHECK(download(status) == "");
    for (auto status : {queued, scheduled, downloading, activating})
        CHECK(download(status) == "Pause or finish game downloads and installs before restarting.");
    const storage::BusyGame brief{it.store, **it.store.lock(), "openmw", {}, storage::BusyGame::Takes::a_moment};
    CHECK(download(complete) == "");                          // it is over before the launcher has ended
    // From here each blocker comes on top of the last, and the change of answer shows that the new
    // one ranks higher.
    const storage::BusyGame operation{it.store, **it.store.lock(), "openttd"};
    CHECK(blocker() == "Finish the library storage operation before restarting.");
    (*it.store.lock())->storage->works[{"openttd", storage::WorkKind::preparation}] =
        std::make_shared<storage::WorkProgress>();
    CHECK(blocker() == "Finish or cancel original-data preparation before restarting.");
    (*it.store.lock())->launch->games["openttd"];
    CHECK(blocker() == "Close tracked games before restarting to update.");
}
