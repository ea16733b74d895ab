/*
 * Runs a short script whose output goes to a log of at most 8 bytes, and follows it on a second
 * thread while the process may open no more descriptors.
 */
#include "platform/output_log.h"
#include "support/folder.h"
#include "support/soon.h"
#include <atomic>
#include <doctest/doctest.h>
#include <sys/resource.h>

TEST_CASE("a program is followed to its end, also when no descriptor is free") {
    TemporaryFolder folder;
    platform::OutputLog log(files::create(folder / "log", false).value(), 8);
    platform::Command command{"sh", {"-c", "echo begun; sleep 0.2; echo done"}, folder.path};
    log.connect(command);
    const auto program = platform::Process::start(command).value();

    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    const int next = ::dup(0);
    ::close(next);
    const rlimit low{rlim_t(next), usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &low);
    std::stop_source impatience;
    std::atomic<bool> has_ended = false;
    {
        const std::jthread follower([&] { log.follow(program, impatience.get_token()), has_ended = true; });
        CHECK(soon([&] { return has_ended.load(); }, std::chrono::seconds(10)));
        // The thread is joined at the end of this block; the stop request keeps a follower that
        // hangs from blocking the test there.
        impatience.request_stop();
    }
    ::setrlimit(RLIMIT_NOFILE, &usual);
    // "begun", the line break and "do" make 8 bytes.
    CHECK(text_in(folder / "log") == "begun\ndo");
}
