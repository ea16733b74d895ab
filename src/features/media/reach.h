#pragma once
#include "base/clock.h"
#include "media/fetch_error.h"
#include <mutex>
#include <stop_token>

namespace media {

// Whether the service is within reach. Every question passes through it, so it hears of every answer, good or bad.
class Reach {
public:
    // What `fetch` answers. When the question was given up, that says nothing about the service.
    template <class F> auto ask(const F& fetch, const std::stop_token& stop = {}) {
        const auto since = begin();
        auto answer = fetch();
        end(since, answer || answer.error().kind != FetchError::Kind::transient, stop.stop_requested());
        return answer;
    }
    // It failed last, less than a minute ago.
    bool is_troubled() const { return lets_wait({}); }
    // It also let whoever asked wait so long for nothing.
    bool lets_wait(std::chrono::seconds so_long) const;
    // While it is silent, one at a time still asks: so its return is noticed.
    bool is_worth_asking() const;

private:
    using Instant = std::chrono::steady_clock::time_point;
    Instant begin();
    void end(Instant since, bool has_answered, bool is_given_up);

    mutable std::mutex mutex;                                 // over all that follows
    int asking = 0;
    Instant last_answer, trouble_ends;
    Instant::duration waited{};                               // for nothing, last
};

}
