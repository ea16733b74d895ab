/*
 * Plays tones through a sound server of the test's own and listens to what the capture of one
 * game's sound writes into a pipe. A shell script stands for the game, and pacat plays the tones
 * below it. Loudness at each test pitch tells which programs were heard. The cases that need a
 * server end early without checks where there is none.
 */
#include "platform/game_sound.h"
#include "support/sound_server.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fcntl.h>
#include <fmt/format.h>

using namespace platform;
using namespace std::chrono_literals;

namespace {

constexpr int tones[] = {400, 700, 1'000};                    // that the tests play

// Holds both ends of one capture: the sound gets the pipe's writing end, the listener keeps the
// reading end. SIGPIPE is ignored, so that writing to a closed pipe gives an error and does not
// kill the test program. Members go in reverse order, so the sound is gone before its reader
// closes.
struct Listener {
    explicit Listener(const Process& game) : sound(GameSound::start(game.id()).value()) {
        ::signal(SIGPIPE, SIG_IGN);
        int ends[2];
        REQUIRE(::pipe2(ends, O_CLOEXEC) == 0);
        reader = files::File(ends[0]);
        REQUIRE(sound.feed(files::File(ends[1])));
    }
    // The next piece of it; less at its end.
    std::vector<std::int16_t> hear(std::chrono::milliseconds time) {
        // 48,000 frames a second in two channels are 96 samples a millisecond: 100 ms are 9,600
        // samples.
        std::vector<std::int16_t> samples(std::size_t(time.count()) * 96);
        samples.resize(reader.read(std::as_writable_bytes(std::span(samples))).value() / 2);
        return samples;
    }
    // These tones and no other, as soon as a piece comes without a gap: a busy computer leaves some.
    bool hears(std::initializer_list<int> pitches) {
        return soon([&] {
            const auto samples = hear(100ms);
            // A wanted tone has to lie within 400 of 8,000, and each of the others below 8, so a
            // foreign program that leaks in fails the check as surely as a missing tone.
            return std::ranges::all_of(tones, [&](int pitch) {
                const bool is_wanted = std::ranges::count(pitches, pitch) > 0;
                return std::abs(loudness(samples, pitch) - (is_wanted ? 8'000 : 0)) < (is_wanted ? 400 : 8);
            });
        });
    }

    files::File reader;
    GameSound sound;
};

Process run(std::string script) { return Process::start({"/bin/sh", {"-c", std::move(script)}}).value(); }

std::string play(const std::filesystem::path& tone) {
    return fmt::format("pacat --rate=48000 --latency-msec=200 {}", tone.native());
}

}

TEST_CASE("without a sound server the launcher says so") {
    ::setenv("PULSE_SERVER", "unix:/no/such/socket", 1);
    CHECK_FALSE(GameSound::is_supported());
    // With exec, sleep takes the shell's place and keeps its process number.
    auto game = run("exec sleep 60");
    const auto refused = GameSound::start(game.id());
    REQUIRE_FALSE(refused);
    CHECK(refused.error().text == "Game audio needs Windows build 20348 or newer. Choose video only on this system.");
    game.stop();
    ::unsetenv("PULSE_SERVER");
}

TEST_CASE("the game is heard, whatever it starts and wherever it plays, and nobody else") {
    SoundServer server;
    if (!server.is_there) return;
    CHECK(GameSound::is_supported());
    const auto first = play(server.tone(400)), second = play(server.tone(700)), foreign = play(server.tone(1'000));
    auto other = run("exec " + foreign);
    // The first tone plays from the start; the second waits for the file "go" and then begins in a
    // session of its own, which must not hide it from the capture.
    auto game = run(fmt::format("{} & while [ ! -e {}/go ]; do sleep .02; done; setsid {} & wait", first,
                                server.folder.path.native(), second));
    {
        Listener listener(game);
        CHECK(listener.hears({400}));
        write_text(server.folder / "go", "");
        CHECK(listener.hears({400, 700}));

        // Another device, as when somebody plugs in headphones.
        auto moved = run("for sound in $(pactl list short sink-inputs | cut -f1); do "
                         "pactl move-sink-input $sound second; done");
        CHECK(soon([&] { return moved.exit_code() == 0; }));
        CHECK(listener.hears({400, 700}));
    }
    game.stop();
    other.stop();
}

TEST_CASE("the sound ends when it is no longer wanted, and when the server goes away") {
    SoundServer server;
    if (!server.is_there) return;
    auto game = run("exec sleep 60");
    auto listener = std::make_optional<Listener>(game);
    CHECK(listener->hear(100ms) == std::vector<std::int16_t>(9'600, 0));
    // The reading end is taken out first, so that it outlives the listener and can show what the
    // pipe still gives.
    const files::File reader = std::move(listener->reader);
    listener.reset();
    std::array<std::byte, 65'536> rest;
    // A read that comes back with less than it asked for has met the end of the pipe. File closes
    // what it holds, hence the copy of the descriptor.
    CHECK(files::File(::dup(reader.fd())).read(rest).value() < rest.size());

    listener.emplace(game);
    CHECK_FALSE(listener->sound.has_ended());
    server.stop();
    CHECK(soon([&] { return listener->sound.has_ended(); }));
    game.stop();
    CHECK(GameSound::start(game.id()).error().text.starts_with("Game audio needs"));
}
