/*
 * Makes the first configuration of a managed Sunshine profile and answers the path of its
 * `sunshine.conf`. A configuration that exists is checked for its kind and size and handed back,
 * so the later steps run just for a profile without one. Both texts are then made in memory before
 * anything is written, so a bad path or missing application list leaves the profile untouched. The
 * credentials folder, `apps.json` and `sunshine.conf` follow in that order. As the last of them is
 * what ends the next call early, a run that broke off before it is repeated.
 */
#include "launch/programs/sunshine.h"
#include "base/text.h"
#include "files/guards.h"
#include "json/read.h"
#include <algorithm>
#include <fmt/format.h>

namespace launch {
namespace {

// Both size checks below refuse what is larger, so a file of exactly 1,048,576 bytes passes them.
constexpr std::uint64_t largest_file = 1'048'576;

constexpr std::string_view first_settings =
    "# Managed initial profile. User changes are retained.\n"
    "origin_web_ui_allowed = pc\n"
    "upnp = disabled\n";

struct Place { std::string_view setting, file; };
// Files are relative to the profile. Two settings share `sunshine_state.json`, so the six lines
// lead to five files.
constexpr Place places[] = {
    {"file_apps", "apps.json"},
    {"file_state", "sunshine_state.json"},
    {"credentials_file", "sunshine_state.json"},
    {"log_path", "sunshine.log"},
    {"pkey", "credentials/cakey.pem"},
    {"cert", "credentials/cacert.pem"},
};

// Whether there is an ordinary file. Nothing at all is fine too.
Result<bool> has_file(const Path& path) {
    // Whatever else stands at the path is an error and not a plain "no". That lets a caller use
    // this as a guard and drop the answer.
    const auto kind = files::kind_of(path);
    if (kind != files::Kind::missing && kind != files::Kind::file)
        return fail("A Sunshine profile file is linked or occupied. Import that setup separately.");
    return kind == files::Kind::file;
}

Result<std::string> first_configuration(const Path& profile, const platform::Runner& runner) {
    std::string text(first_settings);
    for (auto& [setting, file] : places) {
        TRY(has_file(profile / file));
        if (!is_valid_utf8((profile / file).native())) return fail("Sunshine needs Unicode profile paths.");
        std::string path = files::strip_verbatim_prefix(profile / file);
        // A network path begins with `\\`, or with `UNC\` once its verbatim prefix is gone. A line
        // break would end the setting early and `#` begins a comment, as in the first line of the
        // settings. The length 5 is needed because the list starts with a zero byte, at which a
        // plain literal would end.
        if (path.starts_with("UNC\\") || path.starts_with("\\\\") ||
            path.find_first_of(std::string_view("\0\t\n\r#", 5)) != path.npos)
            return fail("Sunshine needs a local profile path without # or control characters.");
        path = runner.spell(path);
        // After `spell`, so that its backslashes are turned too: `C:\p\apps.json`, if spelled the
        // same, is written as `file_apps = C:/p/apps.json`.
        std::ranges::replace(path, '\\', '/');
        text += fmt::format("{} = {}\n", setting, path);
    }
    return text;
}

Result<std::string> bundled_applications(const Path& program_folder) {
    const Path assets = program_folder / "assets", list = assets / "apps.json";
    if (!program_folder.is_absolute() || files::kind_of(assets) != files::Kind::folder)
        return fail("Sunshine's bundled application definitions are unavailable. Repair the installation.");
    if (!TRY(has_file(list))) return fail("Sunshine's bundled application definitions are unavailable.");
    files::Failure failure;
    // On an error `file_size` answers the largest number of its type, so this one test also
    // refuses a file whose size cannot be read.
    if (std::filesystem::file_size(list, failure) > largest_file)
        return fail("Sunshine's bundled application definitions exceed1MiB.");
    auto text = files::read_whole(list, largest_file);
    if (!text) return fail("Could not read Sunshine's bundled application definitions.");
    // Parsed as a check alone: the text goes into the profile byte for byte as the program brought
    // it.
    const auto content = json::read<json::Value>(*text);
    if (!content) return fail("Invalid bundled Sunshine application definitions.");
    if (!content->find<json::Array>("apps")) return fail("Invalid bundled Sunshine application list.");
    return std::move(*text);
}

// Leaves a file that exists as it is, also one that appears in the meantime.
Result<> add_file(const Path& path, std::string_view content) {
    if (TRY(has_file(path))) return {};
    // In the target's own folder, so that the final rename stays on one volume.
    const Path temporary = path.parent_path() / ".tolvu-sunshine.pending";
    (void)files::remove(temporary);                           // left by a kill
    const auto failed = files::place(path, content, temporary);
    // A rename that failed while an ordinary file now stands at the path counts as success:
    // somebody else made the file, and theirs stays.
    if (!failed || (failed == files::Step::rename && TRY(has_file(path)))) return {};
    if (failed == files::Step::create) return fail("Could not stage Sunshine's initial profile.");
    if (failed == files::Step::rename) return fail("Could not activate Sunshine's initial profile.");
    return fail("Could not flush Sunshine's initial profile.");
}

}

Result<Path> prepare_sunshine_profile(const Path& profile, const Path& program_folder,
                                      const platform::Runner& runner) {
    if (!profile.is_absolute() || files::kind_of(profile) != files::Kind::folder)
        return fail("Invalid managed Sunshine profile.");
    const Path configuration = profile / "sunshine.conf", credentials = profile / "credentials";
    if (TRY(has_file(configuration))) {
        files::Failure failure;
        const auto size = std::filesystem::file_size(configuration, failure);
        if (failure) return fail("Sunshine configuration is unavailable.");
        if (size > largest_file) return fail("Sunshine's configuration exceeds1MiB; review it manually.");
        return configuration;
    }
    const auto kind = files::kind_of(credentials);
    if (kind != files::Kind::missing && kind != files::Kind::folder)
        return fail("The Sunshine certificate directory is linked or occupied.");
    const std::string text = TRY(first_configuration(profile, runner)),
                      applications = TRY(bundled_applications(program_folder));
    // Just the folder is made here; the key and certificate named in the settings are not.
    if (files::make_folders(credentials)) return fail("Could not prepare the Sunshine certificate folder.");
    TRY(add_file(profile / "apps.json", applications));
    TRY(add_file(configuration, text));                       // last: from now on the profile is whole
    return configuration;
}

}
