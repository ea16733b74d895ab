#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <stop_token>
#include <string>
#include <thread>
#include <vector>

// A thread with a job of its own. It is asked to stop and joined when the value is destroyed.
class Worker {
public:
    // False when the system refuses a thread. Ends the job before it, if any. An exception that leaves the body ends
    // only the thread; why is written to standard error.
    bool start(std::string name, std::function<void(std::stop_token)> body);
    // The same for what goes on for as long as the program: after an exception and a pause it begins anew.
    bool keep(std::string name, std::function<void(std::stop_token)> body,
              std::chrono::milliseconds pause = std::chrono::seconds(10));
    void stop();                                              // asks, and waits for the end
    bool running() const { return is_running; }

private:
    std::atomic<bool> is_running = false;
    std::jthread thread;
};

// What a worker sleeps on between its rounds: the end of the time, a call, or the request to stop ends the sleep.
class Bell {
public:
    void ring();
    // False when the thread is to stop.
    bool wait(std::stop_token stop, std::chrono::milliseconds at_most);

private:
    std::mutex mutex;
    std::condition_variable_any rung;
    bool is_rung = false;
};

// The same for a thread that waits for descriptors too.
class DoorBell {
public:
    DoorBell();
    DoorBell(const DoorBell&) = delete;
    ~DoorBell();
    int descriptor() const { return button; }                 // can be read once somebody rang
    void ring();
    bool answer();                                            // whether somebody rang since the last time

private:
    const int button;
};

// A pool that grows with what is waiting, up to `most` threads, and takes its jobs in order.
class Workers {
public:
    explicit Workers(std::size_t most);
    ~Workers();                                               // finishes what runs, drops what waits
    // An exception that leaves a job ends only that job. Where the system refuses even the first thread, the job is
    // done here and now.
    void run(std::function<void()> job);

private:
    void work(std::stop_token stop);
    const std::size_t most;
    std::mutex mutex;
    std::condition_variable_any waiting;
    std::deque<std::function<void()>> jobs;
    std::size_t idle = 0;
    bool closed = false;
    std::vector<std::jthread> threads;
};
