#pragma once
#include "capture/target.h"
#include "platform/game_sound.h"

// The recorder at work on one window.
namespace capture {

// One run of it. Who starts it asks how it is until it has ended: nobody else hears what it complains of.
class Encoder {
public:
    // Limited in its memory. `folder` is where it works. With sound it hears the game on its standard input.
    static Result<Encoder> spawn(State& state, const files::Path& program, const files::Path& folder,
                                 const CaptureTarget& target, std::vector<std::string> arguments,
                                 bool with_sound = false);
    Encoder(Encoder&&) = default;
    ~Encoder() { stop(); }

    std::optional<int> exit_code();                           // nothing while it runs
    bool has_lost_sound() const { return sound && sound->has_ended(); }
    void stop();                                              // lets it finish its file, for two seconds
    void kill();                                              // what it has not written yet is lost
    std::string complaint() const;                            // what went wrong, in its own words

private:
    Encoder() = default;
    void hear();
    bool has_ended_within(std::chrono::seconds patience);

    platform::Process process;
    files::File input, output;                                // its errors, for us to read
    std::string said;
    std::optional<platform::GameSound> sound;
    std::shared_ptr<void> whole_window;
};

// The words by which it films the window. What it makes of the film follows behind them.
std::vector<std::string> capture_input_arguments(const CaptureTarget& target);

// How the window can be filmed: not every attached one can by the system's graphics.
Result<CaptureTarget> probe_window_capture(State& state, const files::Path& program, CaptureTarget target);

}
