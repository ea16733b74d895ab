#pragma once
#include "platform/game_sound.h"
#include "support/folder.h"
#include "support/soon.h"
#include <cmath>
#include <csignal>
#include <cstdint>
#include <numbers>
#include <vector>

// A sound server that plays into nothing, for what this test and its programs have to say. There is none where the
// system's own is another.
struct SoundServer {
    SoundServer() {
        const std::string socket = folder / "socket";
        ::setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
        platform::Command command{"pulseaudio", {"-n", "--daemonize=no", "--exit-idle-time=-1", "--use-pid-file=no",
            "--load=module-null-sink sink_name=first", "--load=module-null-sink sink_name=second",
            "--load=module-native-protocol-unix auth-anonymous=1 socket=" + socket}};
        command.environment = {{"XDG_RUNTIME_DIR", folder.path}, {"HOME", folder.path}};
        if (!platform::is_installed("pulseaudio")) return;
        process = platform::Process::start(command).value();
        is_there = soon(platform::GameSound::is_supported);
    }
    ~SoundServer() { stop(), ::unsetenv("PULSE_SERVER"); }
    void stop() { process.stop(); }

    // A sound file of a pure tone: 48,000 samples a second for each of two channels, of 16 bits.
    std::filesystem::path tone(int pitch, int seconds = 60) {
        std::vector<std::int16_t> samples(48'000 * 2 * seconds);
        for (std::size_t at = 0; at < samples.size(); ++at)
            samples[at] = std::int16_t(8'000 * std::sin(2 * std::numbers::pi * pitch * double(at / 2) / 48'000));
        const auto file = folder / std::to_string(pitch);
        write_text(file, {reinterpret_cast<const char*>(samples.data()), samples.size() * 2});
        return file;
    }

    TemporaryFolder folder;
    platform::Process process;
    bool is_there = false;
};

// How loud a tone is in a sound of two channels: 8,000 when it is one of the server's, as it was played.
inline double loudness(const std::vector<std::int16_t>& samples, int pitch) {
    double x = 0, y = 0;
    for (std::size_t at = 0; at < samples.size(); at += 2) {
        const double angle = 2 * std::numbers::pi * pitch * double(at / 2) / 48'000;
        x += samples[at] * std::cos(angle), y += samples[at] * std::sin(angle);
    }
    return samples.empty() ? 0 : 4 * std::hypot(x, y) / double(samples.size());
}
