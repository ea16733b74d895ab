/*
 * Keeps the launch profiles of all games in one file of the data folder, each bound to the program
 * for which it was saved. A change reads the file, alters the copy in memory, builds the view from
 * it and writes last, so a refused change leaves the file as it was. Playing only reads: it
 * answers an entry in which the selected profile's arguments and folder have replaced the game's
 * own. Paths of a moved game are translated whenever a profile is used, and stay as they were
 * saved until it is saved again.
 */
#include "library/launch_profiles.h"
#include "base/text.h"
#include "library/launch_target.h"
#include "library/relocation.h"
#include "store/state_files.h"
#include <algorithm>
#include <fmt/format.h>

namespace library {

using json::required, json::strict;

constinit const json::Record LaunchProfile::table = {"Profile", strict, {
    required("name", &LaunchProfile::name),
    required("arguments", &LaunchProfile::arguments),
    required("workingDirectory", &LaunchProfile::working_directory),
    required("binding", &LaunchProfile::binding)}};

constinit const json::Record GameLaunchProfiles::table = {"GameProfiles", strict, {
    required("selected", &GameLaunchProfiles::selected),
    required("profiles", &GameLaunchProfiles::profiles)}};

constinit const json::Record ProfileView::table = {"LaunchProfileView", strict, {
    required("id", &ProfileView::id),
    required("name", &ProfileView::name),
    required("arguments", &ProfileView::arguments),
    required("workingDirectory", &ProfileView::working_directory),
    required("needsReview", &ProfileView::needs_review)}};

constinit const json::Record ProfilesView::table = {"LaunchProfilesView", strict, {
    required("binding", &ProfilesView::binding),
    required("selected", &ProfilesView::selected),
    required("defaultArguments", &ProfilesView::default_arguments),
    required("defaultWorkingDirectory", &ProfilesView::default_working_directory),
    required("profiles", &ProfilesView::profiles)}};

namespace {

constexpr std::size_t most_profiles = 12, longest_name = 60;
constexpr std::string_view file_name = "local launch profiles file";
// Selecting and playing refuse with the same error. Playing gives its code also when the selected
// profile is gone.
const auto other_program = fail(
    "This launch profile belongs to a different executable. Review it for the current installation or select Default.",
    "other_profile");

// The asset id stays empty for a program that the launcher does not manage.
ExecutableBinding binding_of(const Entry& entry) {
    ExecutableBinding binding{entry.now.executable, entry.now.sha256, {}};
    if (entry.now.managed) binding.asset_id = entry.now.managed->current.asset_id;
    return binding;
}

// Only the path is translated before comparing. A game that was merely moved keeps its profiles,
// while a program with another hash needs them reviewed.
bool is_bound(const LaunchProfile& profile, const Entry& entry) {
    ExecutableBinding binding = profile.binding;
    binding.executable = files::rebase_relocated_path(entry.relocated_roots, binding.executable);
    return binding == binding_of(entry);
}

// What a profile names follows a game that was moved.
std::optional<Path> rebase(const std::optional<Path>& folder, const Entry& entry) {
    return folder ? std::optional(files::rebase_relocated_path(entry.relocated_roots, *folder)) : std::nullopt;
}
std::vector<std::string> rebase(const std::vector<std::string>& arguments, const Entry& entry) {
    return rebase_path_arguments(arguments, entry.relocated_roots);
}

// An empty folder does not come along into the game's next copy.
void make_present_folder(const LaunchProfile& profile, const Entry& entry) {
    const auto folder = rebase(profile.working_directory, entry);
    // The two differ only if a folder is set and was moved, so `*folder` is never empty here. A
    // failure is ignored: whoever needs the folder finds out.
    if (folder != profile.working_directory) (void)files::make_folders(*folder);
}

// Which ways of writing a character remain inside a word.
enum Form : unsigned { plain = 1, single_quoted = 2, double_quoted = 4 };
unsigned forms_of(char c) {
    unsigned forms = 0;
    if (is_letter(c) || is_digit(c) || std::string_view("+-./:@]_").contains(c)) forms |= plain;
    if (!std::string_view("'\\").contains(c)) forms |= single_quoted;
    if (!std::string_view("!$`").contains(c)) forms |= double_quoted;
    return forms;
}

std::string write_piece(std::string_view piece, unsigned forms) {
    if (forms & plain) return std::string(piece);
    if (forms & single_quoted) return fmt::format("'{}'", piece);
    std::string text = "\"";
    for (char c : piece) {
        if (c == '"' || c == '\\') text += '\\';
        text += c;
    }
    return text + '"';
}

// Cuts the word into the longest pieces that one form can hold, and writes them without a gap, so
// that a shell joins them again. For it's $5 the ' leaves only double quotes, which $ does not
// allow: the result is "it's "'$5'. An empty word needs its quotes, or it would vanish from the
// line.
std::string quote(std::string_view word) {
    if (word.empty()) return "''";
    std::string text;
    while (!word.empty()) {
        unsigned forms = word[0] == '^' ? single_quoted : forms_of(word[0]);      // shells differ about ^
        std::size_t end = 1;
        // A ^ ends the piece before it and starts one in single quotes: a^b becomes a'^b'.
        for (; end < word.size() && word[end] != '^' && forms & forms_of(word[end]); ++end)
            forms &= forms_of(word[end]);
        text += write_piece(word.substr(0, end), forms);
        word.remove_prefix(end);
    }
    return text;
}

// ---- changes

Result<> apply(GameLaunchProfiles& game, const Entry& entry, const SaveProfile& save) {
    // The name Default is kept for playing without a profile.
    std::string name = TRY(check_text(save.name, longest_name));
    if (!text_within(name, 1, longest_name) || ascii_lower(name) == "default")
        return fail("Choose a name other than Default for this launch profile.");
    // The profile being saved may keep its own name. A new one has no id and is compared with all
    // of them.
    for (auto& [id, profile] : game.profiles)
        if (id != save.id && lower_case(profile.name) == lower_case(name))
            return fail("A profile with that name already exists.");
    if (save.id && !game.profiles.contains(*save.id)) return fail("This launch profile was removed. Create a new one.");
    // Only a new profile counts against the limit, so a full list can still be edited.
    if (!save.id && game.profiles.size() >= most_profiles)
        return fail(fmt::format("Save up to {} launch profiles per game.", most_profiles));

    std::vector<std::string> arguments = TRY(files::parse_launch_arguments(save.arguments));
    // The binding is taken anew, which is how a reviewed profile comes to belong to the current
    // program.
    LaunchProfile profile{std::move(name), std::move(arguments), {}, binding_of(entry)};
    // The view shows the folder at its new place, where it may not exist yet. It is made before
    // the check that follows, since the player may hand it back unchanged.
    if (save.id) make_present_folder(game.profiles[*save.id], entry);
    if (save.working_directory) profile.working_directory = TRY(files::validate_local_folder(*save.working_directory));
    // The binding holds the hash from the library. If the file on disk has another one, the
    // profile would be bound to a program that is no longer there.
    if (TRY(files::validate_windows_executable(entry.now.executable)).sha256 != entry.now.sha256)
        return fail("The executable changed on disk. Review it in Manage files before saving this launch profile.");
    game.profiles[save.id.value_or(Uuid::random())] = std::move(profile);
    return {};
}

// No id means Default, which is always allowed.
Result<> apply(GameLaunchProfiles& game, const Entry& entry, const SelectProfile& select) {
    if (select.id) {
        auto profile = game.profiles.find(*select.id);
        if (profile == game.profiles.end()) return fail("The selected launch profile was removed.");
        if (!is_bound(profile->second, entry)) return other_program;
    }
    game.selected = select.id;
    return {};
}

// Removing the selected profile falls back to Default. An unknown id changes nothing.
Result<> apply(GameLaunchProfiles& game, const Entry&, const RemoveProfile& remove) {
    game.profiles.erase(remove.id);
    if (game.selected == remove.id) game.selected.reset();
    return {};
}

Result<> save_launch_profiles(const Path& data_folder, const LaunchProfiles& profiles) {
    const auto& [name, limit] = store::launch_profiles_file;
    // Encoded here to measure it, so that a full file gets a message that tells the player what to
    // do.
    const auto text = json::write(profiles, json::Layout::indented);
    if (!text) return fail("Could not encode local launch profiles.");
    if (text->size() > limit)
        return fail("The local launch profiles file is full. Remove unused profiles to save another.");
    return store::write_unlinked_file(data_folder / name, profiles, limit, file_name);
}

}

// Writes the words as one line that can be edited and parsed again: -a, an empty word and b c give
// -a '' 'b c'. A quoted word is never empty, so the line is empty only before the first one. No
// quotes can carry a null character into an argument, hence the refusal.
Result<std::string> quote_arguments(const std::vector<std::string>& words) {
    std::string line;
    for (auto& word : words) {
        if (word.contains('\0')) return fail("The saved launch arguments are invalid.");
        line += (line.empty() ? "" : " ") + quote(word);
    }
    return line;
}

Result<LaunchProfiles> read_launch_profiles(const Path& data_folder) {
    const auto& [name, limit] = store::launch_profiles_file;
    return store::load_unlinked_file<LaunchProfiles>(data_folder / name, limit, file_name);
}

// A game without profiles still gets its defaults and binding. Profiles of another program are
// listed too, marked for review, and not dropped.
Result<ProfilesView> view_launch_profiles(const LaunchProfiles& profiles, const Entry& entry) {
    ProfilesView view{.binding = binding_of(entry), .default_working_directory = entry.now.working_directory};
    view.default_arguments = TRY(quote_arguments(entry.now.arguments));
    const auto game = profiles.find(entry.game_id);
    if (game == profiles.end()) return view;
    view.selected = game->second.selected;
    for (auto& [id, profile] : game->second.profiles) {
        std::string arguments = TRY(quote_arguments(rebase(profile.arguments, entry)));
        view.profiles.push_back({id, profile.name, std::move(arguments), rebase(profile.working_directory, entry),
                                 !is_bound(profile, entry)});
    }
    std::ranges::stable_sort(view.profiles, {}, [](const ProfileView& profile) { return lower_case(profile.name); });
    return view;
}

Result<ProfilesView> change_launch_profiles(const Path& data_folder, const Entry& entry,
                                            const ExecutableBinding& expected, const ProfileChange& change) {
    LaunchProfiles profiles = TRY(read_launch_profiles(data_folder));
    // The caller passes the binding it was shown. If the game was updated or moved since, the
    // change was meant for another program.
    if (expected != binding_of(entry))
        return fail("The selected executable changed. Reopen Launch profiles to review it.");
    GameLaunchProfiles& game = profiles[entry.game_id];
    TRY(std::visit([&](auto& wanted) { return apply(game, entry, wanted); }, change));
    // The lookup above adds a record even for a game that had none, so an empty one is dropped
    // again. `game` must not be used after this.
    if (game.profiles.empty()) profiles.erase(entry.game_id);
    // Built before writing, so arguments that cannot be shown are not saved either.
    auto view = TRY(view_launch_profiles(profiles, entry));
    TRY(save_launch_profiles(data_folder, profiles));
    return view;
}

Result<Entry> apply_launch_profile(const Path& data_folder, Entry entry) {
    const LaunchProfiles profiles = TRY(read_launch_profiles(data_folder));
    const auto game = profiles.find(entry.game_id);
    if (game == profiles.end() || !game->second.selected) return entry;
    const auto selected = game->second.profiles.find(*game->second.selected);
    if (selected == game->second.profiles.end())
        return fail("The selected launch profile is unavailable. Select Default to play.", "other_profile");
    const LaunchProfile& profile = selected->second;
    if (!is_bound(profile, entry)) return other_program;

    auto arguments = rebase(profile.arguments, entry);
    if (arguments != entry.now.arguments) set_arguments(entry, std::move(arguments));
    make_present_folder(profile, entry);
    // The profile replaces the folder even when it names none: the game's own is not used instead.
    entry.now.working_directory = rebase(profile.working_directory, entry);
    return entry;
}

// Tells whether a profile of another game works in the folder or names it in its arguments, at the
// places where things are now. The game that is leaving does not count, nor do games that are not
// in the library. An unreadable file is an error and not a no, so the caller cannot take it for an
// unused folder.
Result<bool> is_named_in_profiles(const Path& data_folder, const State& library, const Path& folder,
                                  std::string_view leaving) {
    const LaunchProfiles profiles = TRY(read_launch_profiles(data_folder));
    return std::ranges::any_of(profiles, [&](auto& game) {
        const Entry* entry = library.find(game.first);
        return entry && game.first != leaving && std::ranges::any_of(game.second.profiles, [&](auto& stored) {
            const LaunchProfile& profile = stored.second;
            const auto works_in = rebase(profile.working_directory, *entry);
            return (works_in && files::path_inside(folder, *works_in)) ||
                   is_named(rebase(profile.arguments, *entry), folder);
        });
    });
}

}
