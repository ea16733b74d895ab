/*
 * Drives SteadySound with a clock that the test moves by hand and reads the result from a pipe.
 * The usual step is 10 ms: sources hand in samples with hear(), write_due() writes what the clock
 * asks for, and read() empties the pipe. With 48,000 frames a second in two channels such a step
 * is 960 samples, and the expected lengths follow from that.
 */
#include "platform/steady_sound.h"
#include <algorithm>
#include <csignal>
#include <doctest/doctest.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <unistd.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

// A sound whose clock the test moves, and the program that reads it.
struct Stream {
    // SIGPIPE is ignored, so that a closed reader shows as a failed write and does not end the
    // test program.
    Stream() {
        ::signal(SIGPIPE, SIG_IGN);
        int ends[2];
        REQUIRE(::pipe2(ends, O_CLOEXEC) == 0);
        reader = files::File(ends[0]);
        sound.emplace(files::File(ends[1]));
    }
    std::vector<std::int16_t> read() {
        // Asks how many bytes wait in the pipe, so that the read takes just those and does not
        // block when there are none.
        int size = 0;
        ::ioctl(reader.fd(), FIONREAD, &size);
        std::vector<std::int16_t> samples(std::size_t(size) / 2);
        REQUIRE(reader.read(std::as_writable_bytes(std::span(samples))) == std::size_t(size));
        return samples;
    }
    // Lets time pass, with somebody who reads all the while, and answers what he got.
    std::vector<std::int16_t> pass(std::chrono::milliseconds time, auto&& meanwhile) {
        std::vector<std::int16_t> all;
        // Sound that `meanwhile` hands in is there before the clock moves, so it can be heard in
        // the same step.
        for (const auto end = now + time; now < end;) {
            meanwhile();
            now += 10ms;
            REQUIRE(sound->write_due(now));
            const auto more = read();
            all.insert(all.end(), more.begin(), more.end());
        }
        return all;
    }
    std::vector<std::int16_t> pass(std::chrono::milliseconds time) { return pass(time, [] {}); }
    // Takes the sound past its opening silence: the first read shows that somebody listens,
    // write_due() notices it at the same time of the clock, and the second read clears what that
    // wrote. Tests then start from an empty pipe.
    void begin() {
        read();
        sound->write_due(now);
        read();
    }
    void hear(std::uint32_t source, std::int16_t sample, std::size_t count = 960) {
        sound->hear(source, std::vector(count, sample));
    }

    files::File reader;
    std::optional<SteadySound> sound;
    SteadySound::Time now{1h};
};

using Samples = std::vector<std::int16_t>;

}

TEST_CASE("the sound begins when somebody reads it, and what came before is dropped") {
    Stream stream;
    // Three seconds pass without a reader, and none of the sevens may be heard later.
    for (int step = 0; step < 300; ++step, stream.now += 10ms) {
        stream.hear(1, 7);
        REQUIRE(stream.sound->write_due(stream.now));
    }
    // 2,048 samples are 1,024 frames, which last 21.3 ms.
    CHECK(stream.read() == Samples(2'048, 0));                // 21 ms of silence, however long it took
    REQUIRE(stream.sound->write_due(stream.now));
    CHECK(stream.read() == Samples(960, 0));
    stream.hear(1, 5);
    CHECK(stream.pass(10ms) == Samples(960, 5));
}

TEST_CASE("a quiet game gives silence by the clock, and several sounds are added up") {
    Stream stream;
    stream.begin();
    CHECK(stream.pass(1s) == Samples(96'000, 0));

    stream.hear(1, 20'000);
    stream.hear(2, -300);
    CHECK(stream.pass(10ms) == Samples(960, 19'700));
    stream.hear(1, 20'000);
    stream.hear(2, 20'000);
    // The sum of 40,000 does not fit into 16 bits and stops at the highest value instead of
    // wrapping round; the negative sum below stops at the lowest.
    CHECK(stream.pass(10ms) == Samples(960, 32'767));
    stream.hear(1, -20'000);
    stream.hear(2, -20'000);
    CHECK(stream.pass(10ms) == Samples(960, -32'768));
}

TEST_CASE("a sound that comes late has one gap, and its end is heard") {
    Stream stream;
    stream.begin();
    // 700 samples are less than a step, so they are held back and the whole step stays silent.
    stream.hear(1, 9, 700);
    CHECK(stream.pass(10ms) == Samples(960, 0));
    // Each step adds 960 and takes 960, so 700 always remain as a reserve and no second gap comes.
    CHECK(stream.pass(100ms, [&] { stream.hear(1, 9); }) == Samples(9'600, 9));
    stream.sound->end(1);
    // After end() the reserve is played although it does not fill a step, with 260 samples of
    // silence behind it.
    Samples rest(700, 9);
    rest.resize(960);
    CHECK(stream.pass(10ms) == rest);
}

TEST_CASE("what is left behind by a stop, or by another clock, does not delay the sound for long") {
    Stream stream;
    stream.begin();
    stream.hear(1, 1, 20 * 960);                              // 200 ms at once
    // Sound comes in as fast as it is played, so the 200 ms would remain as a delay for good if
    // nothing were dropped.
    stream.pass(2s, [&] { stream.hear(1, 2); });
    stream.hear(1, 3);
    const auto late = stream.pass(50ms, [&] { stream.hear(1, 3); });
    // The newest sound has to come through within these 50 ms.
    CHECK(late.back() == 3);
}

TEST_CASE("a reader who comes late gets all of it; one who stays away ends it") {
    Stream stream;
    stream.begin();
    const auto wait = [&](std::chrono::milliseconds time) {
        for (const auto end = stream.now + time; stream.now < end; stream.now += 10ms) {
            stream.hear(1, 4);
            if (!stream.sound->write_due(stream.now)) return false;
        }
        return true;
    };
    REQUIRE(wait(900ms));
    Samples all;
    // The clock stands still here, so each write_due() only hands on what had waited for room.
    for (Samples more; !(more = stream.read()).empty(); stream.sound->write_due(stream.now))
        all.insert(all.end(), more.begin(), more.end());
    // 900 ms are 90 steps; one of them may be lost to the gap at the beginning.
    CHECK(std::ranges::count(all, 4) >= 89 * 960);

    // A leap of the clock between two writes must not be taken for a reader who stayed away.
    stream.now += 5s;                                         // ours, not the reader's
    stream.pass(3s);                                          // who is behind all the while, but reads on
    CHECK(wait(900ms));
    // Nobody reads in either wait, so the sound gives up somewhere between 0.9 and 1.9 seconds.
    CHECK_FALSE(wait(1s));
}

TEST_CASE("the sound ends with its reader") {
    Stream stream;
    stream.begin();
    // Closes the only reading end, so the next write fails.
    stream.reader = {};
    CHECK_FALSE(stream.sound->write_due(stream.now + 10ms));
}
