/*
 * Runs jobs on threads, lets threads sleep until they are called, and keeps a job's exception from
 * ending the program. `Worker` and `Workers` get their threads from `start_thread` and run what
 * they are given through `shielded`. `Bell::wait` enters each sleeper in one list for the whole
 * program, through which `wake_sooner` reaches them. It takes the list's mutex before a bell's,
 * and nothing here may take them the other way round.
 */
#include "base/workers.h"
#include "base/sleepers.h"
#include <fmt/format.h>
#include <pthread.h>
#include <sys/eventfd.h>
#include <system_error>
#include <unistd.h>

namespace {

// Nothing when the system refuses a thread.
template <class F> std::jthread start_thread(F&& body) {
    try {
        return std::jthread(std::forward<F>(body));
    } catch (const std::system_error&) {
        return {};
    }
}

// Whether the job came to its end. Whoever waits for an answer gets it from the job's own guard.
template <class F, class... A> bool shielded(const char* name, const F& job, A... arguments) {
    try {
        job(arguments...);
        return true;
    } catch (const std::exception& broken) {
        fmt::print(stderr, "{} ended early: {}\n", name, broken.what());
        return false;
    }
}

}

bool Worker::start(std::string name, std::function<void(std::stop_token)> body) {
    // Joins the thread before it, so that its last write to `is_running` cannot come after the one
    // below.
    stop();
    is_running = true;
    // Linux refuses thread names of more than 15 bytes.
    thread = start_thread([this, name = name.substr(0, 15), body = std::move(body)](std::stop_token stop) {
        pthread_setname_np(pthread_self(), name.c_str());
        shielded(name.c_str(), body, stop);
        is_running = false;
    });
    if (!thread.joinable()) is_running = false;
    return thread.joinable();
}

bool Worker::keep(std::string name, std::function<void(std::stop_token)> body, std::chrono::milliseconds pause) {
    return start(name, [=, body = std::move(body)](std::stop_token stop) {
        // Nobody rings this bell; it makes the pause one that a request to stop cuts short. A body
        // that returns normally ends the loop.
        for (Bell nobody; !shielded(name.c_str(), body, stop);)
            if (!nobody.wait(stop, pause)) return;
    });
}

// Assigning to a `std::jthread` asks the old thread to stop and joins it.
void Worker::stop() { thread = {}; }

void Bell::ring() {
    std::lock_guard lock(mutex);
    is_rung = true;
    rung.notify_one();
}

namespace {

// Somebody who sleeps, in the list of all for as long as he does.
struct Sleeper {
    Sleeper(std::mutex& bell, std::condition_variable_any& rung, std::chrono::milliseconds at_most)
        : bell(bell), rung(rung), end(std::chrono::steady_clock::now() + at_most) {
        std::lock_guard lock(all_mutex);
        all.push_back(this);
    }
    ~Sleeper() {
        std::lock_guard lock(all_mutex);
        std::erase(all, this);
    }
    std::mutex& bell;                                         // guards the end
    std::condition_variable_any& rung;
    std::chrono::steady_clock::time_point end;

    static inline std::mutex all_mutex;
    static inline auto& all = *new std::vector<Sleeper*>;     // some sleep until the very end of the program
};

}

bool Bell::wait(std::stop_token stop, std::chrono::milliseconds at_most) {
    // Stands before the lock, so that it leaves the list only after the lock is released;
    // otherwise this thread and `wake_sooner` could each wait for the other's mutex.
    Sleeper self(mutex, rung, at_most);
    std::unique_lock lock(mutex);
    while (!is_rung && !stop.stop_requested() && std::chrono::steady_clock::now() < self.end) {
        const auto end = self.end;                            // may change while nobody holds the lock
        rung.wait_until(lock, stop, end, [&] { return is_rung || self.end != end; });
    }
    is_rung = false;
    return !stop.stop_requested();
}

void wake_sooner(std::chrono::milliseconds by) {
    std::lock_guard lock(Sleeper::all_mutex);
    for (Sleeper* sleeper : Sleeper::all) {
        std::lock_guard bell(sleeper->bell);
        // A sleep of 10 seconds that is shortened by 4 ends 6 seconds after it began. The sleeper
        // has to be notified, as it still waits for the old end.
        sleeper->end -= by;
        sleeper->rung.notify_all();
    }
}

DoorBell::DoorBell() : button(::eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}
DoorBell::~DoorBell() { ::close(button); }
void DoorBell::ring() { ::eventfd_write(button, 1); }
// Reading sets the counter back to zero, so three rings give true once and then false. With
// nothing to read it fails at once instead of blocking.
bool DoorBell::answer() {
    eventfd_t rings = 0;
    return ::eventfd_read(button, &rings) == 0;
}

Workers::Workers(std::size_t most) : most(most) {}

Workers::~Workers() {
    std::unique_lock lock(mutex);
    closed = true;
    auto dropped = std::move(jobs);
    auto last = std::move(threads);
    lock.unlock();
    // All are asked before `last` joins the first of them, so they finish side by side. The mutex
    // is free by now because `work` needs it to return.
    for (auto& thread : last) thread.request_stop();
}

void Workers::run(std::function<void()> job) {
    std::unique_lock lock(mutex);
    if (closed) return;
    // As many waiting jobs as idle threads leave none for this one: with one idle and one job in
    // the queue, 1 <= 1 starts another thread.
    if (idle <= jobs.size() && threads.size() < most)
        if (auto thread = start_thread([this](std::stop_token stop) { work(stop); }); thread.joinable())
            threads.push_back(std::move(thread));
    if (threads.empty()) {
        // The job may call `run` itself, which needs the mutex.
        lock.unlock();
        shielded("a job", job);
        return;
    }
    jobs.push_back(std::move(job));
    waiting.notify_one();
}

void Workers::work(std::stop_token stop) {
    std::unique_lock lock(mutex);
    for (;;) {
        ++idle;
        bool found = waiting.wait(lock, stop, [&] { return !jobs.empty(); });
        --idle;
        if (!found || stop.stop_requested()) return;
        auto job = std::move(jobs.front());
        jobs.pop_front();
        lock.unlock();
        shielded("a job", job);
        // What the job holds is destroyed here, while the mutex is free.
        job = {};
        lock.lock();
    }
}
