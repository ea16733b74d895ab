/*
 * Records one game's sound from a PulseAudio server and hands it to a `SteadySound`, which writes
 * to a pipe. `start` connects a `Listener` and finds the sounds that already play; `feed` then
 * moves the work to a thread of its own. The server's callbacks run only inside `Server::wait`, on
 * the thread that calls it, so the listener's maps and sound need no lock. That holds as long as
 * only one thread at a time uses the listener; `has_ended` is the one member meant to be read from
 * elsewhere.
 */
#include "platform/game_sound.h"
#include "base/clock.h"
#include "base/freed_by.h"
#include "platform/steady_sound.h"
#include <atomic>
#include <pulse/pulseaudio.h>

namespace platform {
namespace {

using namespace std::chrono_literals;

// Letting go of an operation does not cancel it: its callback still comes. It is null when the
// request could not be made.
void forget(pa_operation* operation) { if (operation) pa_operation_unref(operation); }

// A connection to the sound server. What the server says is heard, and answered, during `wait`.
class Server {
public:
    // Only begins to connect, and starts no server where none runs. The state moves on during
    // `wait`.
    Server() : loop(pa_mainloop_new()), context(pa_context_new(pa_mainloop_get_api(loop.get()), "Tolvu")) {
        pa_context_connect(context.get(), nullptr, PA_CONTEXT_NOAUTOSPAWN, nullptr);
    }
    ~Server() { pa_context_disconnect(context.get()); }

    pa_context* get() const { return context.get(); }
    bool is_connected() const { return pa_context_get_state(get()) == PA_CONTEXT_READY; }
    bool is_lost() const { return !PA_CONTEXT_IS_GOOD(pa_context_get_state(get())); }

    void wait(std::chrono::nanoseconds most) {
        // A negative timeout would make the main loop wait without end, so a time that has already
        // passed becomes 0, which only handles what is there.
        const auto time = std::chrono::duration_cast<std::chrono::microseconds>(std::max(most, 0ns));
        if (pa_mainloop_prepare(loop.get(), int(time.count())) >= 0 && pa_mainloop_poll(loop.get()) >= 0)
            pa_mainloop_dispatch(loop.get());
    }
    // Whether it comes to that in time.
    bool wait_until(std::chrono::milliseconds patience, auto&& happens) {
        // The condition is tested before each wait and once more after the last, so something that
        // is already true costs no time. The waits are short because the callbacks that make it
        // true run inside them.
        for (const auto end = steady_now() + patience; !happens(); wait(10ms))
            if (is_lost() || steady_now() > end) return false;
        return true;
    }

private:
    std::unique_ptr<pa_mainloop, FreedBy<pa_mainloop_free>> loop;
    std::unique_ptr<pa_context, FreedBy<pa_context_unref>> context;
};

}

// Records each of the game's sounds where it enters the server, before others are added to it.
class GameSound::Listener {
public:
    explicit Listener(const ProgramId& game) : game(game) {}

    bool begin(std::chrono::milliseconds patience);
    // Takes in what has arrived without blocking first, since a lost connection shows only after
    // that.
    bool is_alive() { return server.wait(0ns), !server.is_lost(); }
    void play_into(files::File pipe, std::stop_token stop);

    // Set on the thread of `play_into` and read from others.
    std::atomic<bool> has_ended = false;

private:
    using Stream = std::unique_ptr<pa_stream, FreedBy<pa_stream_unref>>;
    static void on_change(pa_context* context, pa_subscription_event_type_t event, std::uint32_t source, void* self);
    static void on_source(pa_context*, const pa_sink_input_info* source, int end, void* self);
    static void on_state(pa_stream* stream, void* self);
    static void on_sound(pa_stream* stream, std::size_t, void* self);
    void record(std::uint32_t source);
    // Hides the free function of the same name, which is why that one is called as
    // `platform::forget` in the members.
    void forget(std::uint32_t source);

    const ProgramId game;
    // Set when the first list of sounds is complete; `begin` waits for it.
    bool has_looked = false;
    // Empty until `play_into` runs. What is recorded before that is thrown away.
    std::optional<SteadySound> sound;
    std::map<std::uint32_t, Stream> streams;                  // by the server's number for what they record
    Server server;                                            // tells the others when it ends
};

bool GameSound::Listener::begin(std::chrono::milliseconds patience) {
    if (!server.wait_until(patience, [&] { return server.is_connected(); })) return false;
    // The order closes a gap: with the subscription ahead of the list, a sound that starts in
    // between is reported at least once. If it comes twice, `record` ignores the second.
    pa_context_set_subscribe_callback(server.get(), on_change, this);
    platform::forget(pa_context_subscribe(server.get(), PA_SUBSCRIPTION_MASK_SINK_INPUT, nullptr, nullptr));
    platform::forget(pa_context_get_sink_input_info_list(server.get(), on_source, this));
    return server.wait_until(patience, [&] { return has_looked; });
}

void GameSound::Listener::play_into(files::File pipe, std::stop_token stop) {
    sound.emplace(std::move(pipe));
    while (!stop.stop_requested() && !server.is_lost()) {
        // Gives the time of the next write, or nothing when there is no more to do. The wait until
        // then also runs the callbacks that bring new samples.
        const auto next = sound->write_due(steady_now());
        if (!next) break;
        server.wait(*next - steady_now());
    }
    // The sound is gone before the flag is set, so whoever sees `has_ended` finds the writing
    // finished.
    sound.reset();
    has_ended = true;
}

// A sound that moves to another device loses its recording, and is found again by the change that follows.
void GameSound::Listener::on_change(pa_context* context, pa_subscription_event_type_t event, std::uint32_t source,
                                    void* self) {
    // The event holds both what changed and how, so it is masked first: 0x22, a removed sink
    // input, gives 0x20. New and changed sounds both lead to a fresh look at their details.
    if ((event & PA_SUBSCRIPTION_EVENT_TYPE_MASK) == PA_SUBSCRIPTION_EVENT_REMOVE)
        static_cast<Listener*>(self)->forget(source);
    else platform::forget(pa_context_get_sink_input_info(context, source, on_source, self));
}

void GameSound::Listener::on_source(pa_context*, const pa_sink_input_info* source, int end, void* self) {
    auto& listener = *static_cast<Listener*>(self);
    // The last call for a request carries no source, whether the list is complete or the request
    // failed, so nothing of `source` may be read here.
    if (end) {
        listener.has_looked = true;
        return;
    }
    // The process id is text that the playing program supplies; without it the number is 0.
    const char* number = pa_proplist_gets(source->proplist, PA_PROP_APPLICATION_PROCESS_ID);
    const auto pid = std::uint32_t(number ? std::strtoul(number, nullptr, 10) : 0);
    // Either test is enough, so that sounds from the game's helper processes are recorded too.
    if (is_in_session(pid, listener.game) || descends_from(pid, listener.game)) listener.record(source->index);
}

void GameSound::Listener::record(std::uint32_t source) {
    // A source is reported again at each change, such as of its volume, and must not be recorded
    // twice.
    if (streams.contains(source)) return;
    constexpr pa_sample_spec format{PA_SAMPLE_S16LE, 48'000, 2};
    // 48,000 frames a second of 2 channels with 2 bytes each are 192,000 bytes, so 1,920 last 10
    // ms. The four values of -1 leave the choice to the server.
    constexpr pa_buffer_attr blocks{-1u, -1u, -1u, -1u, 1'920};                 // of 10 ms
    Stream stream(pa_stream_new(server.get(), "Game", &format, nullptr));
    pa_stream_set_state_callback(stream.get(), on_state, this);
    pa_stream_set_read_callback(stream.get(), on_sound, this);
    // Must come before the connection. It narrows the recording to this one sound instead of all
    // that the device plays.
    pa_stream_set_monitor_stream(stream.get(), source);
    if (pa_stream_connect_record(stream.get(), nullptr, &blocks, PA_STREAM_ADJUST_LATENCY) == 0)
        streams.emplace(source, std::move(stream));
}

// Can be called twice for one source, by its removal and by the end of its stream; erasing a
// number that is not there does nothing.
void GameSound::Listener::forget(std::uint32_t source) {
    streams.erase(source);
    if (sound) sound->end(source);
}

void GameSound::Listener::on_state(pa_stream* stream, void* self) {
    if (!PA_STREAM_IS_GOOD(pa_stream_get_state(stream)))
        static_cast<Listener*>(self)->forget(pa_stream_get_monitor_stream(stream));
}

void GameSound::Listener::on_sound(pa_stream* stream, std::size_t, void* self) {
    auto& sound = static_cast<Listener*>(self)->sound;
    const void* samples = nullptr;
    std::size_t size = 0;
    // Several blocks may be waiting, so this goes on until the size is 0. A size without samples
    // is a gap in the recording: it is not heard, but must be dropped like any block, or the next
    // would not come up.
    while (pa_stream_peek(stream, &samples, &size) == 0 && size > 0) {
        // The size is in bytes, the span counts 16-bit values: 1,920 bytes are 960 values, or 480
        // for each channel.
        if (samples && sound)
            sound->hear(pa_stream_get_monitor_stream(stream), {static_cast<const std::int16_t*>(samples), size / 2});
        pa_stream_drop(stream);
    }
}

// Tries a connection of its own and gives it up again, which takes half a second at most if no
// server answers.
bool GameSound::is_supported() {
    Server server;
    return server.wait_until(500ms, [&] { return server.is_connected(); });
}

Result<GameSound> GameSound::start(const ProgramId& game) {
    if (!is_supported())
        return fail("Game audio needs Windows build 20348 or newer. Choose video only on this system.");
    auto listener = std::make_shared<Listener>(game);
    // A game that is no longer running is refused before any waiting. `begin` waits twice, so it
    // can take about six seconds in all.
    if (!is_running(game) || !listener->begin(3s))
        return fail("Game audio is unavailable on this computer. Nothing was captured. "
                    "Choose video only or check Windows audio.");
    return GameSound(std::move(listener));
}

bool GameSound::feed(files::File pipe) {
    // This uses the server on the caller's thread, so it has to come before the new thread starts,
    // and `feed` must not be called again while that one runs.
    if (!listener->is_alive()) return false;
    // The thread shares the listener, which therefore lives until the thread is done with it, even
    // when the `GameSound` is moved.
    thread = std::jthread([listener = listener, pipe = std::move(pipe)](std::stop_token stop) mutable {
        listener->play_into(std::move(pipe), std::move(stop));
    });
    return true;
}

// Also true after an ordinary stop, not only when the server was lost.
bool GameSound::has_ended() const { return listener->has_ended; }

}
