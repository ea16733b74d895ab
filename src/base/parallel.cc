/*
 * Runs numbered jobs on the caller's thread and some workers, which all draw the next number from
 * one counter. The mutex guards the counter and the failure kept so far, and is let go while a job
 * runs.
 */
#include "base/parallel.h"
#include "base/workers.h"
#include <algorithm>

Result<> in_parallel(std::size_t count, const std::function<Result<>(std::size_t)>& job, std::size_t most) {
    std::mutex mutex;
    std::size_t next = 0, failed = count;
    Result<> first_failure;
    std::exception_ptr broken;

    auto work = [&] {
        std::unique_lock lock(mutex);
        while (next < count) {
            const std::size_t number = next++;
            lock.unlock();
            Result<> result;
            std::exception_ptr thrown;
            try {
                result = job(number);
            } catch (...) {
                thrown = std::current_exception();
            }
            lock.lock();
            // failed begins as count, so the first failure is always kept. If 5 has failed, a
            // later failure of 3 replaces it and one of 7 is dropped.
            if ((result && !thrown) || number > failed) continue;
            failed = number;
            first_failure = std::move(result);
            broken = thrown;
            // Nobody draws a number after this, but jobs already running finish and may still
            // report a lower one.
            next = count;
        }
    };

    most = std::min({most, count, std::size_t(std::max(1u, std::thread::hardware_concurrency()))});
    {
        // The workers end with this block, before the failure is read without the mutex.
        std::deque<Worker> others(most > 0 ? most - 1 : 0);
        for (auto& other : others) other.start("parallel", [&](std::stop_token) { work(); });
        work();
    }
    if (broken) std::rethrow_exception(broken);
    return first_failure;
}
