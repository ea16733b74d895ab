#pragma once
#include "base/throttle.h"
#include "downloads/job_run.h"

namespace downloads {

// Tells the queue how the transfer of a file goes on, and keeps it below the player's limit. Its refusals end the job.
class Pace {
public:
    Pace(JobRun& run, std::uint64_t present) : run(run), present(present) {}

    Result<> received(std::uint64_t count);
    void had_already(std::uint64_t count) { present += count; }                 // and does not fetch

private:
    using Instant = std::chrono::steady_clock::time_point;
    static constexpr std::chrono::milliseconds between_reports{100}, between_saves{2000};
    Result<> tell(std::uint64_t speed);
    std::uint64_t average_speed() const;

    JobRun& run;
    std::uint64_t present, fetched = 0;                       // bytes of the file
    const Instant begin = steady_now();
    Instant told = begin - between_reports, saved = begin;
    Throttle* limit = nullptr;                                // since it was first told
};

}
