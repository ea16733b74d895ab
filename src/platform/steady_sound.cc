#include "platform/steady_sound.h"
#include <algorithm>
#include <array>
#include <fcntl.h>
#include <poll.h>

namespace platform {
namespace {

using namespace std::chrono_literals;

constexpr auto piece_time = 10ms;
constexpr std::size_t piece = 960;                            // samples
constexpr std::size_t most_delay = 4 * piece;
constexpr int page = 4'096;

}

// A program that starts reads its sound some time after its first picture. Whatever waits for it in the pipe would be
// heard that much too late, so there is little of it, and that is silence.
SteadySound::SteadySound(files::File given) : pipe(std::move(given)) {
    ::fcntl(pipe.fd(), F_SETPIPE_SZ, page);
    ::fcntl(pipe.fd(), F_SETFL, O_NONBLOCK);
    (void)pipe.write(std::array<std::byte, page>{});
}

void SteadySound::hear(std::uint32_t source, std::span<const std::int16_t> samples) {
    if (!due) return;
    Voice& voice = voices[source];
    voice.waiting.insert(voice.waiting.end(), samples.begin(), samples.end());
    voice.has_ended = false;
}

void SteadySound::end(std::uint32_t source) {
    if (const auto voice = voices.find(source); voice != voices.end()) voice->second.has_ended = true;
}

std::optional<SteadySound::Time> SteadySound::write_due(Time now) {
    constexpr std::chrono::milliseconds soon = 2ms, patience = 1s;
    if (!due) {
        if (!takes_more()) return now + soon;
        due = next_look = now;
    }
    for (; *due <= now; *due += piece_time) {
        if (!takes_more()) {
            if (!refused_since) refused_since = now;
            return now - *refused_since > patience ? std::nullopt : std::optional(now + soon);
        }
        if (!write_next()) return std::nullopt;
        refused_since.reset();
    }
    if (now >= next_look) drop_delay(), next_look = now + 1s;
    return due;
}

// Also when nobody can read any more: writing tells.
bool SteadySound::takes_more() const {
    pollfd end{pipe.fd(), POLLOUT, 0};
    return ::poll(&end, 1, 0) > 0;
}

// A voice that is behind waits for a whole piece: one gap gives it a reserve, in place of many small ones.
bool SteadySound::write_next() {
    std::array<int, piece> sum{};
    for (auto& [source, voice] : voices) {
        auto& waiting = voice.waiting;
        const auto count = waiting.size() >= piece || voice.has_ended ? std::min(waiting.size(), piece) : 0;
        std::transform(waiting.begin(), waiting.begin() + count, sum.begin(), sum.begin(), std::plus());
        waiting.erase(waiting.begin(), waiting.begin() + count);
        voice.least_waiting = std::min(voice.least_waiting, waiting.size());
    }
    std::erase_if(voices, [](auto& entry) { return entry.second.has_ended && entry.second.waiting.empty(); });
    std::array<std::int16_t, piece> mixed;
    std::ranges::transform(sum, mixed.begin(), [](int all) { return std::int16_t(std::clamp(all, -32'768, 32'767)); });
    return !pipe.write(std::as_bytes(std::span(mixed)));
}

// The sound card's clock is not ours, and a stop leaves sound behind.
void SteadySound::drop_delay() {
    for (auto& [source, voice] : voices) {
        if (voice.least_waiting > most_delay)
            voice.waiting.erase(voice.waiting.begin(), voice.waiting.begin() + (voice.least_waiting - piece));
        voice.least_waiting = voice.waiting.size();
    }
}

}
