/*
 * Cuts a short range out of a recording and answers the finished MP4 as bytes. The range and the
 * player are checked first, then an encoder process writes into a private folder while this thread
 * waits, and the result is read back into memory. Encoding can take minutes, so the question
 * whether the player may still have the clip is asked before, during and after it. A process-wide
 * flag keeps a second encoding from starting meanwhile.
 */
#include "capture/clip.h"
#include "base/clock.h"
#include "base/turn.h"
#include "capture/film_length.h"
#include "capture/library.h"
#include "capture/recorder.h"
#include "capture/target.h"
#include "platform/private_folder.h"
#include <thread>

namespace capture {
namespace {

using namespace std::chrono_literals;
using platform::PrivateFolder;

// Sizes in bytes; the larger is 24 MiB. At the highest video rate and with sound, 120 seconds come
// to about 1546 kbit/s × 120 s / 8 = 23.2 million bytes, which leaves some room for the container.
constexpr std::uint64_t smallest_clip = 48, largest_clip = 25'165'824;

std::atomic<bool> is_preparing = false;

std::vector<std::string> words_for(const files::Path& capture, std::uint32_t start, std::uint32_t length,
                                   const files::Path& clip) {
    // `-ss` stands before `-i` and so seeks in the recording, while `-t` after it limits what is
    // written. The question mark in `0:a:0?` lets a recording without sound through. The scale
    // only shrinks and keeps the shape: 1920 × 1200 becomes 1152 × 720, and a smaller picture
    // stays as it is. Both sides are made even because `yuv420p` halves them for colour.
    return {"-nostdin", "-hide_banner", "-loglevel", "error", "-n", "-threads", "2",
            "-protocol_whitelist", "file,pipe", "-f", "mp4", "-ss", std::to_string(start), "-i", capture,
            "-t", std::to_string(length),
            "-map", "0:v:0", "-map", "0:a:0?", "-map_metadata", "-1", "-map_chapters", "-1",
            "-vf", "scale=w='min(1280,iw)':h='min(720,ih)':force_original_aspect_ratio=decrease:force_divisible_by=2",
            "-filter_threads", "2", "-r", "30",
            "-c:v", "libx264", "-preset", "veryfast", "-pix_fmt", "yuv420p",
            "-b:v", "1300k", "-maxrate", "1450k", "-bufsize", "1450k", "-threads", "2",
            "-c:a", "aac", "-b:a", "96k", "-movflags", "+faststart", "-fs", std::to_string(largest_clip), clip};
}

// Ends with the value: it must not write any more when its folder is removed.
struct Encoding {
    platform::Process process;
    // Waits up to two seconds for the process to end, looking every 5 ms, so a stubborn encoder
    // cannot hold the caller for longer.
    ~Encoding() {
        process.stop();
        for (const auto patience = steady_now() + 2s; !process.has_ended() && steady_now() < patience;)
            std::this_thread::sleep_for(5ms);
    }
};

// The pause is the loop's last step, so the first look comes at once and later ones every 150 ms.
// On a refusal or after three minutes this only returns; the process is stopped when its
// `Encoding` goes out of scope.
Result<> wait_for(platform::Process& encoder, const MayGoOn& may_go_on) {
    for (const auto patience = steady_now() + 180s;; std::this_thread::sleep_for(150ms)) {
        TRY(may_go_on());
        if (steady_now() >= patience) return fail("This video took too long to prepare. Try selecting a shorter clip.");
        if (const auto code = encoder.exit_code())
            return *code == 0 ? Result<>() : fail("The video could not be prepared. Try another range.");
    }
}

Result<std::string> read_clip(const files::Path& path) {
    auto file = files::open(path);
    const auto nothing = fail("No video was produced for this range.");
    // An encoder can end with code 0 without having written a frame, so a film without length
    // counts as no video.
    if (!file || film_length(*file) == 0ms) return nothing;
    auto clip = file->read_rest(largest_clip);
    if (!clip) return fail(clip.error() == std::errc::file_too_large
                               ? "The prepared video is too large. Select a shorter clip."
                               : "The prepared video could not be read.");
    if (clip->size() < smallest_clip) return nothing;
    return std::move(*clip);
}

}

Result<std::string> encode_clip_range(const files::Path& encoder, const files::Path& capture, std::uint32_t start,
                                      std::uint32_t length, const MayGoOn& may_go_on) {
    const auto folder = PrivateFolder::make(PrivateFolder::Of::clip);
    if (!folder) return fail("Could not open temporary space for the video.");
    const auto clip = folder->path / "clip.mp4";
    TRY(may_go_on());
    // `exchange` answers the old value, so only the caller who finds false goes on. The `Turn` is
    // made after this test, or a refused caller would end the turn of the one at work.
    if (is_preparing.exchange(true)) return fail("A clip is already being prepared.");
    const Turn turn{is_preparing};
    const platform::Command command{.program = encoder, .arguments = words_for(capture, start, length, clip),
                                    .folder = folder->path, .descriptors = {folder->descriptor()}};
    // Declared after the folder and the turn, and therefore destroyed before them: the process is
    // stopped first, then the next clip may start and the folder goes.
    Encoding encoding{TRY(start_recorder(command, "The recorder could not prepare your video."))};
    TRY(wait_for(encoding.process, may_go_on));
    return read_clip(clip);
}

Result<std::uint32_t> check_clip_range(const ClipRange& range, std::uint64_t seconds) {
    constexpr std::uint32_t longest = 120;
    const auto [start, end] = range;
    // The order is tested first, because the unsigned difference would wrap if the start lay
    // behind the end. In a film of 200 seconds, 30 to 150 gives 120 and passes, while 30 to 151 is
    // refused.
    if (start >= end || end - start > longest || end > seconds)
        return fail("Select up to two minutes within this recording.");
    return end - start;
}

Result<std::string> prepare_clip(State& state, const Asset& asset, const files::Path& file, const ClipRange& range,
                                 const files::GoOn& go_on) {
    const auto length = TRY(check_clip_range(range, asset.seconds));
    const auto may_go_on = [&]() -> Result<> {
        TRY(go_on(0));
        return check_capture_owner(state, asset.owner);
    };
    TRY(may_go_on());
    if (leads_elsewhere(state.root)) return fail("That capture is unavailable.");
    auto clip = TRY(encode_clip_range(TRY(recorder_ready(state.root)), file, range.start, length, may_go_on));
    // The player may have signed out between the last look at the encoder and here; then the
    // finished clip is dropped.
    TRY(may_go_on());
    return clip;
}

}
