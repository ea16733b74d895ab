#pragma once
#include <functional>
#include <future>
#include <memory>
#include <mutex>
#include <thread>
#include <vector>

namespace shell {

// The thread that owns the windows, as the other threads reach it. Made on that thread.
class WindowThread {
public:
    // `wake` makes the thread call `run_jobs` soon. It is called from any thread.
    explicit WindowThread(std::function<void()> wake) : wake(std::move(wake)) {}

    void post(std::function<void()> job);                     // later, in order; dropped when the loop has ended
    // At once on the window thread, else posted.
    void tell(std::function<void()> job) { is_current() ? job() : post(std::move(job)); }
    // Waits for the job's answer: an empty one when the loop ended before.
    template <class F> auto ask(F job) -> std::invoke_result_t<F> {
        if (is_current()) return job();
        auto answer = std::make_shared<std::promise<std::invoke_result_t<F>>>();
        auto answered = answer->get_future();
        post([answer, job = std::move(job)] { answer->set_value(job()); });
        answer.reset();                                       // a dropped job breaks its promise
        try { return answered.get(); } catch (const std::future_error&) { return {}; }
    }

    bool is_current() const { return std::this_thread::get_id() == owner; }
    void run_jobs();
    void end();

private:
    const std::thread::id owner = std::this_thread::get_id();
    const std::function<void()> wake;
    std::mutex mutex;
    std::vector<std::function<void()>> jobs;
    bool has_ended = false;
};

}
