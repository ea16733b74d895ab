/*
 * Works out which settings file OpenTTD reads with the entry's launch options, and lists or
 * changes the language in it. `find_context` gathers the file's path and text, the unchanged
 * language packs and the program's hash; `list` turns that into the answer. The answer carries a
 * revision which a change has to hand back, so that it applies to the state the player saw. The
 * settings file is written in one place, at the end of `change_language`, after its checks.
 */
#include "engines/openttd/language.h"
#include "base/digest.h"
#include "base/text.h"
#include "engines/openttd/installation.h"
#include "engines/openttd/settings_file.h"
#include "files/guards.h"
#include "json/table.h"
#include "platform/folders.h"
#include "platform/runner.h"
#include <algorithm>
#include <fmt/format.h>

namespace engines::openttd {

using files::Kind;

constinit const json::Record LanguagePack::table = {"GameLanguage", json::strict, {
    json::required("file", &LanguagePack::file),
    json::required("name", &LanguagePack::name),
    json::required("localName", &LanguagePack::local_name)}};

constinit const json::Record Languages::table = {"OpenTtdLanguages", json::strict, {
    json::required("languages", &Languages::languages),
    json::required("current", &Languages::current),
    json::required("revision", &Languages::revision),
    json::required("shared", &Languages::shared)}};

namespace {

constexpr std::string_view settings_name = "openttd.cfg";

// ---- the settings file that the game will read

struct LaunchOptions {
    bool is_local = false;                                    // -X: nothing of the player's documents
    std::optional<std::string> settings;                      // -c
};

// Reads them as the game does: "-Xc FILE" is -X and -c with its value.
Result<LaunchOptions> read_options(std::span<const std::string> arguments) {
    // One unknown option refuses the whole command line: whether the next argument is its value
    // would be a guess, and a wrong one could hide a `-c`.
    const auto refused = fail("OpenTTD has unrecognized or incomplete launch arguments. Review Launch options before "
                              "changing the language.");
    // The letters of `with_optional_value` are in `with_value` too: they can take a value but may
    // also stand alone.
    constexpr std::string_view flags = "QehxX", with_value = "GIMSbcmnpqrstvDdg", with_optional_value = "Ddg";
    LaunchOptions options;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const std::string_view argument = arguments[i];
        if (argument.size() < 2 || !argument.starts_with('-')) return refused;
        // Skips the flags at the front. In `-Xc FILE` it stops at `c`, position 2: the `X` before
        // it sets `is_local`, and as nothing follows `c`, the next argument is its value. In
        // `-Xcmy.cfg` the value is `my.cfg`.
        const std::size_t at = argument.find_first_not_of(flags, 1);
        options.is_local |= argument.substr(1, at - 1).contains('X');
        if (at == argument.npos) continue;
        const char option = argument[at];
        if (!with_value.contains(option)) return refused;
        std::string_view value = argument.substr(at + 1);
        const bool has_next = i + 1 < arguments.size();
        // `-d -X` leaves `d` without a value and reads `-X` as the next option, while `-d 1` takes
        // the 1.
        if (value.empty() && with_optional_value.contains(option) && (!has_next || arguments[i + 1].starts_with('-')))
            continue;
        if (value.empty()) {
            if (!has_next || arguments[i + 1].empty()) return refused;
            value = arguments[++i];
        }
        // A later `-c` replaces an earlier one. Other values are read just to find where the next
        // option starts.
        if (option == 'c') options.settings = value;
    }
    return options;
}

// A relative name counts from the working folder, while an absolute one replaces it, as `/` does
// for paths. The file itself may be missing, but its folder must exist.
Result<Path> custom_settings(const Path& working_folder, const std::string& named) {
    const Path path = working_folder / platform::native_path(named);
    if (ascii_lower(path.extension().native()) != ".cfg")
        return fail("OpenTTD uses a custom configuration with a different extension. Change its language in the game.");
    if (files::kind_of(path.parent_path()) == Kind::missing)
        return fail("The OpenTTD configuration folder is unavailable.");
    return TRY(files::validate_local_folder(path.parent_path())) / path.filename();
}

// Where the game looks by itself, in its order.
Result<Path> usual_settings(const Path& working_folder, const Path& program_folder, bool is_local,
                            const Documents& documents) {
    const auto below = [](const std::optional<Path>& folder) {
        return folder ? std::optional(*folder / "OpenTTD") : std::nullopt;
    };
    const auto personal = below(documents.own), shared = below(documents.shared);
    std::vector<Path> folders;
    // The working folder is left out when it is the documents folder itself, which shows by its
    // `OpenTTD` subfolder being the personal one.
    if (!personal || !same_ignoring_ascii_case(personal->native(), (working_folder / "OpenTTD").native()))
        folders.push_back(working_folder);
    if (!is_local) for (auto& folder : {personal, shared}) if (folder) folders.push_back(*folder);
    folders.push_back(program_folder);
    if (!is_local && personal) folders.push_back(*personal / "content_download");
    for (const Path& folder : folders) {
        const Kind kind = files::kind_of(folder / settings_name);
        // An unreadable candidate ends the search, since going on could pick a file that the game
        // does not use.
        if (kind == Kind::unreadable) return fail("The active OpenTTD configuration could not be checked.");
        if (kind != Kind::missing) return folder / settings_name;
    }
    // No candidate exists, so this names where a new file belongs: beside the program with `-X` or
    // without a documents folder, otherwise in the personal folder.
    return (is_local ? program_folder : personal.value_or(program_folder)) / settings_name;
}

Result<Path> active_settings(const library::Entry& entry, const Documents& documents) {
    const LaunchOptions options = TRY(read_options(entry.now.arguments));
    const Path program_folder = TRY(files::validate_local_folder(entry.now.executable.parent_path()));
    const Path working_folder =
        entry.now.working_directory ? TRY(files::validate_local_folder(*entry.now.working_directory)) : program_folder;
    const Path path =
        TRY(options.settings ? custom_settings(working_folder, *options.settings)
                             : usual_settings(working_folder, program_folder, options.is_local, documents));
    if (files::is_on_network(path.parent_path()))
        return fail("OpenTTD uses a network settings folder. Change its language in the game.");
    return path;
}

// True where the settings lie in the shared documents folder or below it. Both paths are made
// canonical first, so that links and other spellings compare equal. A folder that cannot be
// resolved counts as not shared.
bool is_shared(const Path& settings, const Documents& documents) {
    files::Failure failure;
    const Path folder = std::filesystem::canonical(settings.parent_path(), failure);
    const Path shared = failure || !documents.shared ? Path() : std::filesystem::canonical(*documents.shared, failure);
    return !shared.empty() && files::path_inside(shared, folder);
}

// ---- language packs

// "LANG", a version, then two names of 32 bytes and a code.
std::optional<LanguagePack> read_pack(const Path& path) {
    std::array<std::byte, 88> head;
    auto file = files::open(path);
    if (!file || file->read(head) != head.size() || !text_of(head).starts_with("LANG")) return std::nullopt;
    // A name ends at its first NUL; without one `find` gives `npos` and all 32 bytes count. The
    // first field covers bytes 8 to 39, the second 40 to 71.
    const auto name_at = [&](std::size_t offset) {
        const std::string_view field = text_of(head).substr(offset, 32);
        return std::string(trim(field.substr(0, field.find('\0'))));
    };
    LanguagePack pack{path.filename(), name_at(8), name_at(40)};
    const auto is_name = [](const std::string& name) { return is_valid_utf8(name) && text_within(name, 1, 32); };
    return is_name(pack.name) && is_name(pack.local_name) ? std::optional(pack) : std::nullopt;
}

// `english_US.lng` passes; `.lng` alone, or a name with a space, a dash or a second dot, does not.
bool is_pack_name(std::string_view name) {
    constexpr std::string_view extension = ".lng";
    return name.size() > extension.size() && name.ends_with(extension) &&
           std::ranges::all_of(name.substr(0, name.size() - extension.size()),
                               [](char c) { return is_letter(c) || is_digit(c) || c == '_'; });
}

Result<std::vector<LanguagePack>> installed_packs(const library::Entry& entry) {
    const library::InstalledVersion& version = *TRY(reviewed_package(entry));
    const Path folder = entry.now.executable.parent_path() / "lang";
    if (files::is_link(folder)) return fail("OpenTTD’s language folder is redirected.");
    const auto inside = files::path_inside(TRY(files::validate_local_folder(version.root)), folder);
    if (!inside) return fail("OpenTTD’s language folder is outside the verified package.");

    std::vector<LanguagePack> packs;
    // Goes through the package's record and not the folder, so packs that were added by hand do
    // not show. Changed or malformed ones are left out without an error; just an empty list is a
    // failure.
    for (const files::OwnedFile& file : version.files) {
        const Path place = file.path;
        if (place.parent_path() != *inside || !is_pack_name(place.filename().native()) ||
            !is_as_installed(version.root, file))
            continue;
        if (auto pack = read_pack(folder / place.filename())) packs.push_back(std::move(*pack));
    }
    // Packs with equal names keep the order of the record.
    std::ranges::stable_sort(packs, {}, &LanguagePack::name);
    if (packs.empty()) return fail("No verified OpenTTD language packs are installed. Repair the game and try again.");
    return packs;
}

// ---- all of it together

struct Context {
    Path path;
    // Has no value where the file does not exist, which `revision_of` tells apart from a file
    // without text.
    Settings settings;
    std::vector<LanguagePack> packs;
    bool shared;
    std::string program_sha256;
};

Result<Context> find_context(const library::Entry& entry, const Documents& documents) {
    TRY(reviewed_package(entry));
    const Path path = TRY(active_settings(entry, documents));
    Settings settings = TRY(read_settings(path));
    std::vector<LanguagePack> packs = TRY(installed_packs(entry));
    return Context{path, std::move(settings), std::move(packs), is_shared(path, documents), entry.now.sha256};
}

// Hashes what a change rests on: path, program and text. The zero byte ends the path, so that path
// and program hash cannot run into each other; its length is given because a view made from the
// bare literal would be empty. The byte 1 or 0 tells an empty file from a missing one, as neither
// adds any text.
std::string revision_of(const Context& context) {
    Sha256 digest;
    digest.add(context.path.native());
    digest.add(std::string_view("\0", 1));
    digest.add(context.program_sha256);
    digest.add(std::string_view(context.settings ? "\1" : "\0", 1));
    digest.add(context.settings.value_or(""));
    return hex(digest.finish());
}

Result<Languages> list(Context context) {
    const std::string text = context.settings.value_or("");
    // The text has to pass before `language_in` searches it, so settings that cannot be handled
    // give an error instead of a language.
    TRY(check_settings(text));
    return Languages{std::move(context.packs), language_in(text), revision_of(context), context.shared};
}

// Repairing the game would undo a change to a file that its package brought.
Result<> ensure_not_of_package(const library::InstalledVersion& version, const Path& path) {
    const auto inside = files::path_inside(TRY(files::validate_local_folder(version.root)), path);
    // Dereferences `inside`, which is allowed because `any_of` below runs only after `inside` was
    // tested. Case is ignored, as Windows treats both spellings as one file.
    const auto is_it = [&](const files::OwnedFile& file) {
        return same_ignoring_ascii_case(file.path, inside->generic_string());
    };
    if (inside && std::ranges::any_of(version.files, is_it))
        return fail("This OpenTTD settings file is owned by the installed package. Change the language in the game.");
    return {};
}

}

// Prefers the `Documents` folder of the Windows profile, if it can be resolved, and falls back to
// the desktop's. Where the desktop names the home folder itself, `Documents` below it is taken.
// This last one is returned even if it does not exist.
Documents find_documents() {
    files::Failure missing;
    const Path of_wine = platform::windows_folder(platform::WindowsFolder::profile) / "Documents";
    if (Path folder = std::filesystem::canonical(of_wine, missing); !missing) return {folder, {}};
    Path folder = platform::folder(platform::Folder::documents);
    const Path home = platform::folder(platform::Folder::home);
    if (files::same_folder(folder, home)) folder = home / "Documents";
    const Path real = std::filesystem::canonical(folder, missing);
    return {missing ? folder : real, {}};
}

Result<Languages> read_languages(const library::Entry& entry, const Documents& documents) {
    return list(TRY(find_context(entry, documents)));
}

Result<Languages> change_language(Store& store, const library::Entry& entry, std::string_view language,
                                  std::string_view expected, const Documents& documents) {
    Context context = TRY(find_context(entry, documents));
    // The context was read anew just above. If path, program or text differ from those behind the
    // player's list, the revision differs too and nothing is written.
    if (revision_of(context) != expected) return fail(settings_changed);
    if (context.shared) return fail("OpenTTD uses a shared configuration. Change its language in the game.");
    // An empty language names no pack, so it skips the search and goes to `with_language` as it
    // is.
    if (!language.empty() && std::ranges::find(context.packs, language, &LanguagePack::file) == context.packs.end())
        return fail("Choose an installed OpenTTD language pack.");
    const std::string text = context.settings.value_or("");
    TRY(check_settings(text));
    std::string changed = with_language(text, language);
    // When the text comes out the same, nothing is written, and a missing file stays missing.
    if (changed != text) {
        TRY(check_settings(changed));                         // a last line that gets an end may be too long by it
        TRY(ensure_not_of_package(*TRY(reviewed_package(entry)), context.path));
        TRY(replace_settings(store, context.path, context.settings, changed));
        // The answer is made from this context, so its revision fits the new text and the player's
        // next change can hand it back.
        context.settings = std::move(changed);
    }
    return list(std::move(context));
}

}
