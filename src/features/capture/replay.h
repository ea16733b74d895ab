#pragma once
#include "capture/records.h"
#include "capture/target.h"
#include <map>

// The last moments of play, in a folder of their own: pieces of two seconds, which the recorder numbers as it writes
// them. The folder goes with the replay buffer, or at the next start.
namespace capture {

using files::Path;

inline constexpr std::uint32_t piece_seconds = 2;
inline constexpr std::uint64_t room_for_buffer = 33'554'432;  // that the disk must have left for it to go on

Result<Path> make_replay_folder(const Path& root, const std::string& id);
std::string replay_pieces(const Path& folder);                // their name, as the recorder wants it

// The oldest first. While the recorder runs, the last one is still being written.
Result<std::vector<Path>> list_replay_pieces(const Path& folder);
std::uint64_t number_after(const std::vector<Path>& pieces);  // of the next one
// When each recorder began, by the number of its first piece. Between two of them nothing was filmed.
using Beginnings = std::map<std::uint64_t, std::filesystem::file_time_type>;
std::uint64_t seconds_of(const std::vector<Path>& pieces, const Beginnings& begun);      // that they play
Result<> clear_replay_pieces(const Path& folder, std::uint64_t from = 0);       // those from this number on
// Keeps as many as play for so long, and three to spare: those are the answer.
Result<std::vector<Path>> rotate_replay_pieces(const Path& folder, std::uint32_t seconds,
                                               const Beginnings& begun);

// Makes a capture of the last moments. It takes no longer than ten seconds, and changes nothing in the buffer.
struct ReplaySource {
    const CaptureTarget& target;
    const Path &program, &folder;
    const Options& options;
    const Beginnings& begun;
    bool is_filmed;                                           // the recorder runs
};
Result<> save_replay(State& state, const ReplaySource& replay);

// Leaves the folder alone when it holds anything that the launcher did not put there.
void remove_replay_folder(const Path& folder);
void remove_replay_leftovers(const Path& root);               // of a launcher that was killed

}
