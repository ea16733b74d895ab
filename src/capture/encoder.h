#pragma once
#include "capture/target.h"

// The recorder at work on one window.
namespace capture {

// One run of it. Who starts it asks how it is until it has ended, and on the same thread: it ends with that thread.
class Encoder {
public:
    // Limited in its memory. `folder` is where it works.
    static Result<Encoder> spawn(State& state, const files::Path& program, const files::Path& folder,
                                 const CaptureTarget& target, std::vector<std::string> arguments);
    Encoder(Encoder&&) = default;
    ~Encoder() { stop(); }

    std::optional<int> exit_code();                           // nothing while it runs
    void stop();                                              // lets it finish its file, for two seconds
    const std::string& errors() const { return said; }        // the first 8 KiB of what went wrong, in its words

private:
    Encoder() = default;
    void hear();
    bool has_ended_within(std::chrono::seconds patience);

    platform::Process process;
    files::File input, output;                                // its errors, for us to read
    std::string said;
    std::shared_ptr<void> whole_window;
};

// The words by which it films the window. What it makes of the film follows behind them.
std::vector<std::string> capture_input_arguments(const CaptureTarget& target);

// How the window can be filmed: not every attached one can by the system's graphics.
Result<CaptureTarget> probe_window_capture(State& state, const files::Path& program, CaptureTarget target);

}
