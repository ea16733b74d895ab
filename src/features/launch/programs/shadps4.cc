/*
 * Brings the three files in the profile's launcher folder in line with the installed emulator: the
 * list of emulators, the settings that name the chosen one, and a journal of the paths entered
 * here before. The emulator's program is first checked against its installation record. Then the
 * files are read and their new texts worked out in memory, and writing begins once these are known
 * to fit the size limit. The journal tells a choice made here from one made by the player, so it
 * is written before the other two.
 */
#include "launch/programs/shadps4.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "files/guards.h"
#include "json/read.h"
#include <algorithm>
#include <fmt/format.h>

namespace launch {
namespace {

constexpr std::uint64_t largest_file = 524'288;
constexpr std::size_t most_versions = 200, most_paths = 8;
constexpr const char* reserved_name = "Tolvu managed shadPS4";
constexpr const char* unusable_file =
    "A shadPS4 profile file is linked, occupied or exceeds its limit. Keep a copy before repairing it.";

// Tells our choices from the player's: the emulators that we chose, the last one at the end.
struct SelectionJournal {
    std::uint32_t version = 1;
    // Oldest first. A list with something in it also serves as proof that the reserved entry in
    // the launcher's list was made here.
    std::vector<std::string> paths;
    static const json::Record table;
};
constinit const json::Record SelectionJournal::table = {"SelectionJournal", json::lenient, {
    json::required("version", &SelectionJournal::version),
    json::required("paths", &SelectionJournal::paths)}};

bool is_reserved(const json::Value& version) {
    const auto* name = version.find<std::string>("name");
    return name && *name == reserved_name;
}

// ---- files

Result<> check_file(const Path& path) {
    const auto kind = files::kind_of(path);
    if (kind == files::Kind::missing) return {};
    files::Failure failure;
    // When the size cannot be read, file_size answers the largest possible number, so that case
    // lands in this branch too and failure picks the message.
    if (kind != files::Kind::file || std::filesystem::file_size(path, failure) > largest_file)
        return fail(failure ? "Profile unavailable." : unusable_file);
    return {};
}

Result<std::string> read_file(const Path& path) {             // "" when there is none
    TRY(check_file(path));
    if (files::kind_of(path) == files::Kind::missing) return "";
    auto text = files::read_whole(path, largest_file);
    if (!text || !is_valid_utf8(*text)) return fail("The shadPS4 profile is not valid UTF-8.");
    return std::move(*text);
}

struct Change { Path path; std::string before, after; };

Result<> write_file(const Change& change) {
    if (change.after == change.before) return {};
    const Path pending = Path(change.path).replace_extension("tolvu-pending");
    TRY(check_file(change.path));
    TRY(check_file(pending));
    // An interrupted run may have left this file. It went through check_file first, so a folder or
    // an oversized file of that name ends in an error and is not removed.
    if (files::remove(pending)) return fail("Could not recover the pending profile write.");
    const auto failed = files::replace(change.path, change.after, pending);
    if (!failed) return {};
    if (failed == files::Step::create) return fail("Could not stage the shadPS4 profile.");
    if (failed == files::Step::rename) return fail("Could not activate the shadPS4 profile.");
    return fail("Could not flush the shadPS4 profile.");
}

// ---- the emulator, as the launcher's files name it

std::string engine_path(std::string_view text) {
    while (text.starts_with('"')) text.remove_prefix(1);
    while (text.ends_with('"')) text.remove_suffix(1);
    std::string path(text);
    // Turns doubled backslashes into single ones. Stepping on after a removal keeps the remaining
    // backslash from pairing with the next: \\\\?\\C:\\x becomes \\?\C:\x, then //?/C:/x, and at
    // last C:/x.
    for (std::size_t at = 0; (at = path.find("\\\\", at)) != path.npos; ++at) path.erase(at, 1);
    std::ranges::replace(path, '\\', '/');
    while (path.starts_with("//?/")) path.erase(0, 4);
    return path;
}

Result<std::string> installed_engine(const library::InstalledVersion& installed, const platform::Runner& runner) {
    const Path core = TRY(files::join_archive_entry(installed.root, catalogue::shadps4_core));
    const auto record = std::ranges::find(installed.files, catalogue::shadps4_core, &files::OwnedFile::path);
    if (record == installed.files.end())
        return fail("Managed shadPS4 core is absent from the installation record.");
    if (files::is_link(core) || TRY(files::sha256_of_program(core)) != record->sha256)
        return fail("The managed shadPS4 core has changed. Verify and repair it before Play.");
    TRY(files::validate_windows_executable(core));
    if (!is_valid_utf8(core.native())) return fail("The shadPS4 engine path needs Unicode support.");
    std::string path = engine_path(runner.spell(files::strip_verbatim_prefix(core)));
    // The length is given because the set contains a zero character, at which a plain literal
    // would end and lose the quote. A line break or a quote in the path would break the settings
    // line that choose_engine writes.
    if (path.find_first_of(std::string_view("\n\r\0\"", 4)) != path.npos) return fail("Invalid shadPS4 engine path.");
    return path;
}

// ---- the launcher's settings: lines, of which one in a certain section names the chosen emulator

struct Settings {
    // Views into the text given to read_settings, which must outlive them.
    std::vector<std::string_view> lines;
    std::optional<std::size_t> choice, section_end;           // where it stands, or would have its place
    std::string engine;                                       // that is chosen, if any
};
constexpr std::string_view section = "[version_manager]", key = "versionSelected";

Result<Settings> read_settings(std::string_view text) {
    Settings settings{split(text, '\n')};
    auto& lines = settings.lines;
    // The last piece has no line feed behind it, so a carriage return there is left alone.
    for (auto& line : std::span(lines).first(lines.size() - 1)) if (line.ends_with('\r')) line.remove_suffix(1);
    if (lines.back().empty()) lines.pop_back();               // behind the last line's end

    bool is_inside = false;
    for (std::size_t i = 0; i < lines.size(); ++i) {
        const std::string_view line = trim(lines[i]);
        if (line.starts_with('[')) is_inside = line == section;
        else if (const std::size_t equals = line.find('=');
                 is_inside && equals != line.npos && trim(line.substr(0, equals)) == key) {
            if (settings.choice) return fail("Duplicate shadPS4 engine selections require manual review.");
            settings.choice = i;
            settings.engine = engine_path(trim(line.substr(equals + 1)));
        }
        // Moves on while the section runs and then stays. With the header at index 3 and two lines
        // after it, the value goes 4, 5, 6, and a new choice lands at 6, before the next header. A
        // later section of the same name does not move it.
        if (is_inside && settings.section_end.value_or(i) == i) settings.section_end = i + 1;
    }
    return settings;
}

std::string choose_engine(Settings settings, std::string_view path) {
    // Has to live until the lines are joined, as one of them becomes a view of it.
    const std::string choice = fmt::format("{}=\"{}\"", key, path);
    auto& lines = settings.lines;
    if (settings.choice) lines[*settings.choice] = choice;
    else if (settings.section_end) lines.insert(lines.begin() + std::ptrdiff_t(*settings.section_end), choice);
    else lines.insert(lines.end(), {section, choice});
    return fmt::format("{}\n", fmt::join(lines, "\n"));
}

// ---- its list of emulators, and our journal

Result<json::Array> read_versions(std::string_view text) {
    auto versions = text.empty() ? json::Array() : json::read<json::Array>(text);
    if (!versions) return fail("Keep a copy of the invalid shadPS4 version list before repairing it.");
    const std::size_t ours = std::ranges::count_if(*versions, is_reserved);
    // With one reserved entry 201 are allowed, without one 200. Several reserved entries still add
    // just one, and enter_version refuses them later.
    if (versions->size() > most_versions + std::min<std::size_t>(ours, 1) ||
        !std::ranges::all_of(*versions, [](auto& one) { return std::holds_alternative<json::Object>(one); }))
        return fail("Unexpected shadPS4 version list.");
    return versions;
}

Result<SelectionJournal> read_journal(std::string_view text) {
    auto journal = text.empty() ? SelectionJournal() : json::read<SelectionJournal>(text);
    if (!journal) return fail("Invalid managed shadPS4 selection journal.");
    if (journal->version != 1 || journal->paths.size() > most_paths)
        return fail("Unexpected managed shadPS4 selection journal.");
    return journal;
}

// Puts the installed emulator in the place of its earlier entry, if the launcher made that one.
Result<> enter_version(json::Array& versions, bool is_known, const std::string& version, const std::string& path) {
    const auto ours = std::ranges::count_if(versions, is_reserved);
    // A reserved entry without a journal was not made here, so it is not overwritten.
    if (ours > 1 || (ours == 1 && !is_known))
        return fail(
            "The reserved Tolvu engine entry is occupied. Rename it in shadPS4 before using the managed entry.");
    const auto earlier = std::ranges::find_if(versions, is_reserved);
    json::Value& entry = earlier == versions.end() ? versions.emplace_back() : *earlier;
    entry = json::Object{{"codename", version}, {"date", "Tolvu managed"}, {"name", reserved_name}, {"path", path},
                         {"type", std::uint64_t(2)}};
    return {};
}

// The newest stays the last, so that the one that is chosen now is still known when this is broken off half-way.
void remember(SelectionJournal& journal, const std::string& path) {
    // Removing the path first avoids repeats and makes one removal at the front enough: with eight
    // paths kept, a ninth drops the oldest, while a known one just moves to the end.
    std::erase(journal.paths, path);
    journal.paths.push_back(path);
    if (journal.paths.size() > most_paths) journal.paths.erase(journal.paths.begin());
}

Result<> ensure_folder(const Path& folder) {
    const auto kind = files::kind_of(folder);
    if (kind != files::Kind::missing && kind != files::Kind::folder)
        return fail("A shadPS4 profile directory is linked or occupied.");
    if (kind == files::Kind::missing && files::make_folders(folder))
        return fail("Could not create the shadPS4 profile.");
    return {};
}

}

Result<> prepare_shadps4_profile(const Path& profile, const library::InstalledVersion& installed,
                                 const platform::Runner& runner) {
    if (!profile.is_absolute() || files::kind_of(profile) != files::Kind::folder)
        return fail("Invalid shadPS4 application profile.");
    const std::string path = TRY(installed_engine(installed, runner));
    const Path folder = profile / "launcher";
    TRY(ensure_folder(profile / "user"));
    TRY(ensure_folder(folder));

    Change list{folder / "versions.json"}, settings{folder / "qt_ui.ini"},
           journal{folder / "tolvu-managed-engine.json"};
    for (Change* file : {&list, &settings, &journal}) file->before = file->after = TRY(read_file(file->path));

    json::Array versions = TRY(read_versions(list.before));
    SelectionJournal chosen = TRY(read_journal(journal.before));
    TRY(enter_version(versions, !chosen.paths.empty(), installed.version, path));
    list.after = json::indented(versions);
    Settings known = TRY(read_settings(settings.before));
    const auto is_known = [&](const std::string& one) { return engine_path(one) == known.engine; };
    // Chooses when nothing is chosen yet or when the chosen path is in the journal. If the journal
    // holds A and the settings name A, an update to B switches to B; if they name an unknown C,
    // the settings stay as they are.
    if (known.engine.empty() || std::ranges::any_of(chosen.paths, is_known))
        settings.after = choose_engine(std::move(known), path);
    // Comes after the comparison above: with a full journal, adding the new path could push out
    // the very one that is chosen now.
    remember(chosen, path);
    journal.after = json::indented(chosen);

    // If the run stops after the journal, the next one still recognizes the reserved entry. The
    // list written first could leave an entry with no journal behind it, which enter_version
    // refuses. The settings come last, so that they name an emulator that is already listed.
    const std::initializer_list<const Change*> in_order = {&journal, &list, &settings};
    // Tested for the three files before the first write, since read_file would refuse a larger one
    // at the next start.
    for (const Change* file : in_order) if (file->after.size() > largest_file) return fail(unusable_file);
    for (const Change* file : in_order) TRY(write_file(*file));
    return {};
}

}
