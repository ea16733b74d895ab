#pragma once
#include "downloads/cache.h"
#include "downloads/job_status.h"
#include "net/client.h"

namespace downloads {

// A job in the worker's hands: what its steps share.
struct JobRun {
    Store& store;
    net::Client& client;
    const Job job;                                            // as it was when the worker took it
    const std::stop_token stop;                               // the player stopped it, or the program ends
    std::uint64_t done = 0;                                   // bytes of the files that are complete
    std::uint64_t reused = 0;                                 // of them, not fetched
    std::optional<net::Seconds> retry_after = {};             // set by failures that may pass: the server's wish

    // Tells the queue how far the job is. Refuses when it may not go on, and also when the player stopped it and has
    // resumed it since: that is for the next run.
    Result<> tell(Core& core, const Progress& now) const {
        if (stop.stop_requested()) return fail("Paused.");
        return apply_job_status(core, job.id, now);
    }
    Result<> tell(Status status, std::uint64_t of_this_file = 0, std::uint64_t percent = 0) const {
        auto core = TRY(store.lock());
        return tell(*core, {status, done + of_this_file, 0, percent});
    }
};

}
