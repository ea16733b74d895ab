#pragma once
#include "library/document.h"
#include "library/profile_change.h"

// Other ways to start a game than its own: each with its arguments and its folder, for exactly one program. The one
// that the player selected is how Play starts the game. They stand in `launch-profiles-v1.json`, which is read anew
// each time.
namespace library {

using files::Path;

struct LaunchProfile {
    std::string name;
    std::vector<std::string> arguments;
    std::optional<Path> working_directory;
    ExecutableBinding binding;
    static const json::Record table;
};

struct GameLaunchProfiles {
    std::optional<Uuid> selected;                             // none: the game's own start
    std::map<Uuid, LaunchProfile> profiles;
    static const json::Record table;
};
using LaunchProfiles = std::map<std::string, GameLaunchProfiles, std::less<>>;    // by game

// As the pages show them: arguments are one line, and paths follow a game that was moved.
struct ProfileView {
    Uuid id;
    std::string name, arguments;
    std::optional<Path> working_directory;
    bool needs_review = false;                                // the game has another program now
    static const json::Record table;
};
struct ProfilesView {
    ExecutableBinding binding;                                // of the game's program
    std::optional<Uuid> selected;
    std::string default_arguments;
    std::optional<Path> default_working_directory;
    std::vector<ProfileView> profiles;
    static const json::Record table;
};

Result<LaunchProfiles> read_launch_profiles(const Path& data_folder);
Result<ProfilesView> view_launch_profiles(const LaunchProfiles& profiles, const Entry& entry);
// `expected` is the program that the player saw when deciding.
Result<ProfilesView> change_launch_profiles(const Path& data_folder, const Entry& entry,
                                            const ExecutableBinding& expected, const ProfileChange& change);

// The entry as it is started: with what the selected profile says.
Result<Entry> apply_launch_profile(const Path& data_folder, Entry entry);

// Whether a profile of any game but `leaving` has its working folder there, or names something there in its arguments.
Result<bool> is_named_in_profiles(const Path& data_folder, const State& library, const Path& folder,
                                  std::string_view leaving = {});

// The words in one line, for `parse_launch_arguments` to take apart again.
Result<std::string> quote_arguments(const std::vector<std::string>& words);

}
