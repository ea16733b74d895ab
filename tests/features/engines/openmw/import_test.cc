/*
 * Exercises the import of mod archives against a real temporary storage folder. An archive takes
 * one of two ways: a prepared ZIP becomes a package at once, while a ZIP or 7z with choices first
 * becomes a waiting plan under imports, whose chosen components are later finished into a package.
 * Both ways end in folders under packages that are named by a digest and can be verified again.
 * The last tests kill these operations at one step after another and check that what is left on
 * disk can still be used or repaired.
 */
#include "base/clock.h"
#include "base/digest.h"
#include "engines/openmw/component_import.h"
#include "engines/openmw/packages.h"
#include "engines/openmw/pending_imports.h"
#include "engines/openmw/registry.h"
#include "engines/openmw/zip_import.h"
#include "support/folder.h"
#include "support/killed.h"
#include "support/plugins.h"
#include "support/seven_zip.h"
#include "support/zip.h"
#include <algorithm>
#include <doctest/doctest.h>
#include <fmt/format.h>
#include <set>

using namespace engines::openmw;

namespace {

constexpr char unsafe[] = "The archive contains an unsafe filename.";
constexpr char duplicates[] = "The ZIP contains duplicate, linked or encrypted files.";
constexpr char native[] = "This package contains an installer, native code or MWSE files. Choose its prepared "
                          "OpenMW-only data files.";
constexpr char choices[] = "This archive has multiple install choices or no OpenMW data folder. Prepare one Data Files "
                           "folder and ZIP it before importing.";

std::string sentence(const auto& result) { return result ? "" : result.error().text; }

// A folder that does not exist gives an empty set instead of an exception, so the checks for
// leftovers also hold before anything was stored. Only direct entries are named, and the set makes
// the order of the directory irrelevant.
std::set<std::string> names_in(const Path& folder) {
    std::set<std::string> names;
    std::error_code missing;
    for (auto& entry : std::filesystem::directory_iterator(folder, missing)) names.insert(entry.path().filename());
    return names;
}

// The members are initialized in the order they are declared: the folder must exist before the
// storage path is derived from it, and that before packages and imports.
struct Mods {
    TemporaryFolder folder;
    const Path storage = mod_storage_folder(folder.path).value(), packages = storage / "packages",
               imports = storage / "imports";
    // The target a plan is prepared for. Finishing must name the same values again, or the plan
    // counts as stale.
    const ImportTarget target = {"evening", {}, 7};

    Path archive(std::string_view name, std::string_view content) const {
        write_text(folder / name, content);
        return folder / name;
    }
    // What is said of an archive with these members. Nothing may stay of one that is refused.
    std::string zip_problem(const std::vector<ZipMember>& members) const {
        const auto package = import_mod_zip(storage, archive("mod.zip", make_zip(members)));
        // Counts whatever lies in the folder, so a staging folder left behind by a refusal would
        // fail here too.
        CHECK(names_in(packages).size() == (package ? 1 : 0));
        // The next call counts from zero again, which is what lets one storage serve a long row of
        // archives.
        std::filesystem::remove_all(packages);
        return sentence(package);
    }
    Result<Plan> prepare(std::string_view name, std::string_view content) const {
        return prepare_pending_import(storage, archive(name, content), target);
    }
    std::string plan_problem(std::string_view name, std::string_view content) const {
        const auto plan = prepare(name, content);
        CHECK(names_in(imports).size() == (plan ? 1 : 0));
        // Clearing the plans also keeps the many calls in a test below the limit of four waiting
        // imports.
        std::filesystem::remove_all(imports);
        return sentence(plan);
    }
};

// Seven members, of which the first is only a folder, so six files are stored. Textures and
// textures differ in case on purpose: both spellings must survive in the stored paths. The readme
// lies outside the data folder and still belongs to the package.
const std::vector<ZipMember> lanterns = {
    {"Data Files/", ""}, {"Data Files/Lanterns.esp", make_plugin({"Morrowind.esm"})},
    {"Data Files/Textures/lantern.dds", std::string(300'000, 'a'), true}, {"Data Files/textures/glow.dds", "glow"},
    {"Data Files/Lanterns.BSA", "archive"}, {"Data Files/night.omwscripts", "PLAYER: night.lua"}, {"readme.txt", ""}};

}

TEST_CASE("prepared data becomes a package that is named by its archive") {
    const Mods mods;
    const std::string archive = make_zip(lanterns);
    const Package package = import_mod_zip(mods.storage, mods.archive("Lanterns.final.zip", archive)).value();
    // The digest covers the archive's bytes, not its name or members. The whole of it names the
    // folder, its first 24 digits go into the id and its first 16 into the version.
    const std::string digest = sha256_hex(archive);
    CHECK(package.id == "local-" + digest.substr(0, 24));
    CHECK(package.version == "sha256-" + digest.substr(0, 16));
    // Only the last extension is cut off, so a dot within the name stays.
    CHECK(package.title == "Lanterns.final");
    CHECK(package.data_root == "Data Files");
    // A plugin's masters are read from its own data; a script list counts as a plugin without
    // masters.
    CHECK(package.plugins == std::map<std::string, std::vector<std::string>>{{"Lanterns.esp", {"Morrowind.esm"}},
                                                                            {"night.omwscripts", {}}});
    CHECK(package.archives == std::vector<std::string>{"Lanterns.BSA"});
    REQUIRE(package.files.size() == 6);
    // Files keep the order of the archive. The folder entry is not counted, so the texture comes
    // second, at index 1.
    CHECK(package.files[1].path == "Data Files/Textures/lantern.dds");
    CHECK(package.files[1].sha256 == sha256_hex(std::string(300'000, 'a')));
    CHECK(text_in(mods.packages / digest / "Data Files/textures/glow.dds") == "glow");
    CHECK(names_in(mods.packages) == std::set{digest});
    CHECK(verify_imported_package(mods.storage, package));
    // Importing the same bytes again gives an equal package and adds no folder, neither a second
    // copy nor a preserved one.
    CHECK(import_mod_zip(mods.storage, mods.archive("Lanterns.final.zip", archive)).value() == package);
    CHECK(names_in(mods.packages) == std::set{digest});
}

TEST_CASE("what was changed in a package is noticed, and kept when the package is imported again") {
    const Mods mods;
    const Path archive = mods.archive("Lanterns.zip", make_zip(lanterns));
    const Package package = import_mod_zip(mods.storage, archive).value();
    const Path root = mods.packages / package.archive_sha256, data = root / "Data Files";
    // Verification has to come before the second import, because that import repairs the damage.
    // The archive itself is never touched, so the package is whole again when the next case
    // starts.
    const auto after = [&](auto&& damage) {
        damage();
        const std::string problem = sentence(verify_imported_package(mods.storage, package));
        CHECK(import_mod_zip(mods.storage, archive));
        CHECK(verify_imported_package(mods.storage, package));
        return problem;
    };
    constexpr char unexpected[] =
        "The imported package contains unexpected files. Reimport its original ZIP to repair it.";
    // The changed text is as long as the old one, seven letters, so a comparison of sizes would
    // not notice it.
    CHECK(after([&] { write_text(data / "Lanterns.BSA", "archivf"); }) ==
          "Lanterns has changed or is damaged. Reimport its original ZIP; your current files are preserved.");
    // Looked at right after the first damage, while exactly one replaced package can be lying
    // beside the repaired one.
    auto kept = names_in(mods.packages);
    kept.erase(package.archive_sha256);
    REQUIRE(kept.size() == 1);
    CHECK(kept.begin()->starts_with("preserved-"));
    CHECK(text_in(mods.packages / *kept.begin() / "Data Files/Lanterns.BSA") == "archivf");

    CHECK(after([&] { write_text(data / "thumbs.db", ""); }) == unexpected);
    // An empty folder holds no file that could fail a digest, but it is still noticed as something
    // the archive did not bring.
    CHECK(after([&] { std::filesystem::create_directory(root / "empty"); }) == unexpected);
    // Nothing but the case of a folder name changes. That is reported as an unexpected name and
    // not as a missing file.
    CHECK(after([&] { std::filesystem::rename(data / "Textures", data / "TEXTURES"); }) == unexpected);
    CHECK(after([&] { std::filesystem::remove(data / "Lanterns.BSA"); }) == "The selected file is unavailable.");
    CHECK(after([&] { std::filesystem::remove_all(root); }) == "The selected file is unavailable.");
    // The files behind the link are the right ones. The link alone is refused, since its target
    // lies outside the package and can change there.
    CHECK(after([&] {
              std::filesystem::rename(data / "textures", mods.folder / "elsewhere");
              std::filesystem::create_symlink(mods.folder / "elsewhere", data / "textures");
          }) == "An imported package entry is a link. Reimport its original ZIP to repair it.");
}

TEST_CASE("archives that are not plain data are refused, and nothing of them stays") {
    const Mods mods;
    // A valid plugin goes along in most archives, so that a refusal can only come from the member
    // added to it.
    const ZipMember plugin = {"a.esp", make_plugin()};
    CHECK(mods.zip_problem({plugin}) == "");
    // A path out of the folder, an absolute one, a backslash, and a device name that Windows
    // reserves even with an extension.
    for (auto name : {"../a.dds", "/a.dds", "a\\b.dds", "a/aux.dds"})
        CHECK(mods.zip_problem({plugin, {name, ""}}) == unsafe);
    // Names are compared without case, and a file and a folder of one name collide as well,
    // although their entries differ by the slash.
    CHECK(mods.zip_problem({plugin, {"textures/A.dds", ""}, {"Textures/a.dds", ""}}) == duplicates);
    CHECK(mods.zip_problem({plugin, {"textures", ""}, {"textures/", ""}}) == duplicates);
    // Archivers on Unix keep the file mode in the upper 16 bits of the attributes, hence the
    // shift. A mode without type bits, such as 0600, passes as an ordinary file.
    const auto with_mode = [&](std::uint32_t mode) {
        return mods.zip_problem({plugin, {.name = "b", .content = "/etc", .attributes = mode << 16}});
    };
    CHECK(with_mode(0600) == "");
    CHECK(with_mode(0120777) == duplicates);                  // a link
    CHECK(with_mode(0010600) == duplicates);                  // a pipe
    CHECK(mods.zip_problem({plugin, {.name = "b", .content = "b", .flags = 1}}) == duplicates);
    for (auto name : {"MWSE/lib.lua", "Setup.EXE", "fomod/info.xml"})
        CHECK(mods.zip_problem({plugin, {name, ""}}) == native);
    // Data at the top and data in a folder make two possible roots. This import does not choose
    // between them, and an archive with no root gets the same answer.
    CHECK(mods.zip_problem({{"textures/a", ""}, {"b/meshes/c", ""}}) == choices);
    CHECK(mods.zip_problem({}) == choices);
    CHECK(mods.zip_problem({{"BuiltIn.omwscripts", ""}}) ==
          "Built-in engine script replacements need manual setup; choose ordinary OpenMW mod data.");
    CHECK(mods.zip_problem({{"a.esp", "TES3"}}) == "A content plugin is truncated.");

    // These two names are not duplicates, so the clash only shows on disk, and the order decides
    // the message: either the folder cannot be made where a file is, or the file cannot be written
    // where a folder is. Both times the files staged so far must go.
    CHECK(mods.zip_problem({plugin, {"a", ""}, {"a/b.txt", ""}}) == "The mod storage folder could not be created.");
    CHECK(mods.zip_problem({plugin, {"a/b.txt", ""}, {"a", ""}}) == "A mod file could not be staged.");
    CHECK(mods.zip_problem({plugin, {.name = "b", .content = "b", .crc = 1}}) == "The ZIP data is corrupt.");
    // The same million bytes are declared once as 10 and once as one byte more than there are, to
    // miss the size from both sides.
    const std::string zeros(1'000'000, '\0');
    CHECK(mods.zip_problem({plugin, {.name = "b", .content = zeros, .deflated = true, .size = 10}}) ==
          "A ZIP member exceeded its declared size.");
    CHECK(mods.zip_problem({plugin, {.name = "b", .content = zeros, .deflated = true, .size = 1'000'001}}) ==
          "A ZIP member is incomplete.");
    constexpr char too_large[] = "The expanded mod exceeds the 8 GiB import limit.";
    // One byte above 2 GiB is refused by the declared size alone: the member holds no data, and
    // unpacking it would have led to another message.
    CHECK(mods.zip_problem({plugin, {.name = "b", .deflated = true, .size = 2'147'483'649}}) == too_large);
    std::vector<ZipMember> vast = {plugin};
    // Four members of exactly 2 GiB are each allowed and add up to exactly 8 GiB. The few bytes of
    // the plugin take the sum over the limit.
    for (auto name : {"b", "c", "d", "e"}) vast.push_back({.name = name, .deflated = true, .size = 2'147'483'648});
    CHECK(mods.zip_problem(vast) == too_large);
}

TEST_CASE("an archive with choices becomes a plan, in either format") {
    const Mods mods;
    const std::string plugin = make_plugin();
    // Both archives hold the same files, but the 7z has them in a slightly different order and
    // marks its folder with a flag instead of a slash. Unlike the direct import, a plan leaves out
    // the executable and goes on.
    const Plan zip = mods.prepare("My Mod.v2.ZIP", make_zip({
        {"meshes/a.nif", "1"}, {"Optional/", ""}, {"Optional/textures/b.dds", "2"}, {"Optional/More.esp", plugin},
        {"Optional/readme.txt", "3"}, {"Setup.exe", "MZ"}, {"FOMOD/info.xml", ""}})).value();
    const Plan seven = mods.prepare("My Mod.v2.7z", make_7z({
        {"meshes/a.nif", "1"}, {.name = "Optional", .is_folder = true}, {"Optional/textures/b.dds", "2"},
        {"Optional/More.esp", plugin}, {"Setup.exe", "MZ"}, {"Optional/readme.txt", "3"},
        {"FOMOD/info.xml", ""}})).value();
    for (auto& plan : {zip, seven}) {
        CHECK(plan.title == "My Mod.v2");
        CHECK(plan.skipped_files == 1);
        REQUIRE(plan.components.size() == 2);
        CHECK(plan.components[0].label == "Main data files");
        // Files at the top form the main component. Those under Optional form a second one, and
        // their paths are given relative to that folder.
        CHECK(plan.components[0].files == std::vector<std::string>{"meshes/a.nif", "FOMOD/info.xml"});
        CHECK(plan.components[1] ==
              Component{"component-1", "Optional", {"textures/b.dds", "More.esp", "readme.txt"}, {"More.esp"}});
        REQUIRE(plan.warnings.size() == 3);
        CHECK(plan.warnings[1].starts_with("1 executable or MWSE files were excluded."));
    }
    CHECK(zip.format == "zip");
    CHECK(seven.format == "7z");
    // Collected in a set, so the test does not depend on the order in which waiting imports are
    // listed.
    std::set<std::string> listed;
    for (auto& pending : list_pending_imports(mods.storage)) listed.insert(pending.plan.value().token);
    CHECK(listed == std::set{zip.token, seven.token});
    for (auto& plan : {zip, seven})
        CHECK(text_in(mods.imports / plan.token / "files/Optional/textures/b.dds") == "2");
}

TEST_CASE("archives that could do harm become no plan") {
    const Mods mods;
    constexpr char linked[] = "Linked or encrypted archives need manual preparation.";
    constexpr char repeated[] = "The archive contains too many or duplicate filenames.";
    constexpr char unsafe_7z[] = "The 7z archive contains unsafe, duplicate, encrypted or oversized entries.";
    constexpr char limits_7z[] = "This 7z archive is encrypted, damaged or exceeds the import limits. Try a smaller "
                                 "component archive or a prepared ZIP.";
    constexpr char no_choice[] = "No supported OpenMW data component was found, or there are more than 64 choices.";
    const auto zip = [&](std::vector<ZipMember> members) {
        // Keeps the archive from being refused for want of a component. The single letter is no
        // valid plugin, and a plan is made all the same: the content of plugins is not judged at
        // this point.
        members.insert(members.begin(), {"a.esp", "a"});
        return mods.plan_problem("mod.zip", make_zip(members));
    };
    CHECK(zip({}) == "");
    // The bytes are those of a ZIP, so it is the extension that decides here.
    CHECK(mods.plan_problem("mod.rar", make_zip({{"a.esp", ""}})) == "Choose a ZIP or 7z mod archive.");
    CHECK(mods.plan_problem("mod.zip", make_zip({{"readme.txt", ""}})) == no_choice);
    CHECK(zip({{"../a", ""}}) == unsafe);
    CHECK(zip({{.name = "b", .content = "/etc", .attributes = 0120777u << 16}}) == linked);
    CHECK(zip({{.name = "b", .attributes = 0010600u << 16}}) == linked);
    CHECK(zip({{.name = "b", .flags = 1}}) == linked);
    CHECK(zip({{"Textures/A.dds", ""}, {"textures/a.dds", ""}}) == repeated);
    CHECK(zip({{.name = "b", .content = "b", .crc = 1}}) == "The archive data is damaged.");
    CHECK(zip({{.name = "b", .content = std::string(1'000'000, '\0'), .deflated = true, .size = 10}}) ==
          "An archive member exceeded its declared size.");
    CHECK(zip({{.name = "b", .content = "b", .deflated = true, .size = 2}}) == "An archive member is incomplete.");
    CHECK(zip({{.name = "b", .content = "b", .deflated = true, .size = 2'147'483'649}}) ==
          "The archive exceeds the 2 GiB file or 8 GiB expanded limit.");
    // The count includes the main component that a.esp at the top gives, so the loop starts at 1:
    // roots(64) adds the 63 folders 1 to 63. One folder more is refused with the same sentence as
    // no component at all.
    const auto roots = [&](int count) {
        std::vector<ZipMember> members;
        for (int i = 1; i < count; ++i) members.push_back({fmt::format("{}/a.esp", i), ""});
        return zip(members);
    };
    CHECK(roots(64) == "");
    CHECK(roots(65) == no_choice);

    const auto seven = [&](std::vector<SevenZipMember> members) {
        members.insert(members.begin(), {"a.esp", "a"});
        return mods.plan_problem("mod.7z", make_7z(members));
    };
    CHECK(seven({}) == "");
    CHECK(seven({{"../a", "a"}}) == unsafe);
    CHECK(seven({{"Textures/A.dds", "a"}, {"textures/a.dds", "a"}}) == unsafe_7z);
    // An anti item is an entry of the 7z format that asks for a file to be deleted, so it has no
    // place in an import.
    CHECK(seven({{.name = "b", .is_anti = true}}) == unsafe_7z);
    CHECK(seven({{.name = "b", .content = "/etc", .attributes = 0120777u << 16}}) == unsafe_7z);
    CHECK(seven({{.name = "b", .content = "b", .attributes = 0x400}}) == unsafe_7z);
    CHECK(seven({{.name = "b", .content = "b", .crc = 1}}) == "The archive data is damaged.");
    CHECK(mods.plan_problem("mod.7z", "7z") == limits_7z);
    // The last byte of the coder description tells how large a dictionary the decoder must
    // provide, whatever the size of the data. Here one byte of content would need 48 MiB with form
    // 27, and that demand is what gets refused.
    const auto with_dictionary = [&](char form) {
        return mods.plan_problem("mod.7z", make_7z({{"a.esp", "a"}}, [&](const std::string& contents) {
            return SevenZipPacking{std::string("\1\x21\x21\1", 4) + form, lzma2(contents)};
        }));
    };
    CHECK(with_dictionary(26) == "");                         // 32 MiB, as 7-Zip has it for large archives
    CHECK(with_dictionary(27) == "The 7z data is damaged or exceeds its decoder budget.");
}

TEST_CASE("an archive must stay as it is while it is read, and be read in time") {
    const Mods mods;
    const std::string content = make_zip({{"a.esp", "a"}});
    const auto problem_after = [&](files::Step step, std::function<void()> act) {
        // Runs the given act in the middle of the preparation, when it reaches that step under the
        // imports folder. The hook lasts as long as this object, so the object must outlive the
        // call below.
        const At at(step, 1, mods.imports, [&] { return act(), files::Failure(); });
        return mods.plan_problem("mod.zip", content);
    };
    CHECK(problem_after(files::Step::flush, [&] { write_text(mods.folder / "mod.zip", "else"); }) ==
          "The archive changed during preparation.");
    // Declared outside the act, so that the clocks stay ahead after it returns and the preparation
    // still sees them. They remain so until the test ends, so this case has to come last.
    std::optional<ClocksAhead> later;
    CHECK(problem_after(files::Step::create, [&] { later.emplace(std::chrono::minutes(16)); }) ==
          "Archive preparation reached its time limit.");
}

TEST_CASE("the chosen components become a package, the later ones on top") {
    const Mods mods;
    const std::string archive = make_zip({
        {"Core/Lanterns.esp", make_plugin({"Morrowind.esm"})}, {"Core/textures/a.dds", "core"},
        {"Core/Lanterns.bsa", ""}, {"Core/optional/x.txt", ""}, {"Dim/Textures/A.dds", "dim"}});
    const Plan plan = mods.prepare("Lanterns.zip", archive).value();
    // Finishing leaves the plan where it is, so the same token serves for the many attempts below.
    const auto finish = [&](const std::vector<std::string>& components, const ImportTarget& target) {
        return finish_pending_import(mods.storage, plan.token, components, target);
    };
    const Package package = finish({"component-0", "component-1"}, mods.target).value();
    // The digest joins a fixed prefix, the archive's digest and the chosen ids in their order,
    // parted by zero bytes. The lengths 27 and 24 are given because a string made from the bare
    // literal would end at its first zero byte.
    const std::string digest = sha256_hex(std::string("tolvu-openmw-components-v1\0", 27) + sha256_hex(archive) +
                                          std::string("\0component-0\0component-1", 24));
    CHECK(package.archive_sha256 == digest);
    CHECK(package.id == "local-" + digest.substr(0, 24));
    CHECK(package.plugins == std::map<std::string, std::vector<std::string>>{{"Lanterns.esp", {"Morrowind.esm"}}});
    CHECK(package.archives == std::vector<std::string>{"Lanterns.bsa"});
    std::vector<std::string> paths;
    for (auto& file : package.files) paths.push_back(file.path);
    // Sorted without regard to case. Both components bring the same texture in different spelling;
    // the later one wins and its spelling is the one that stays.
    CHECK(paths == std::vector<std::string>{"Lanterns.bsa", "Lanterns.esp", "optional/x.txt", "Textures/A.dds"});
    CHECK(text_in(mods.packages / digest / "Textures/A.dds") == "dim");
    // The package and the prepared import share one file on disk through a hard link, so nothing
    // is copied. Writing into one of them in place would change the other too.
    CHECK(std::filesystem::hard_link_count(mods.packages / digest / "Textures/A.dds") == 2);
    CHECK(verify_imported_package(mods.storage, package));

    CHECK(finish({"component-1", "component-0"}, mods.target)->archive_sha256 != digest);
    // The target now carries the digest of an existing package, and the new plan tells which of
    // its components went into that package. Another archive with the same folder names must not
    // match. Each call leaves a plan waiting, three in total with the first, which stays below the
    // limit of four.
    const auto taken_before = [&](std::string_view content) {
        return prepare_pending_import(mods.storage, mods.archive("Lanterns.zip", content), {"evening", "a", 7, digest})
            .value().taken;
    };
    CHECK(taken_before(archive) == std::vector<std::string>{"component-0", "component-1"});
    CHECK(taken_before(make_zip({{"Core/a.esp", ""}, {"Dim/a.esp", ""}})).empty());
    constexpr char stale[] = "The profile changed during import. Cancel this plan and choose the archive again.";
    // Each of these differs from the prepared target in a single value, and any one of them is
    // enough.
    for (const ImportTarget& other : {ImportTarget{"morning", {}, 7}, {"evening", "lanterns", 7}, {"evening", {}, 8}})
        CHECK(sentence(finish({"component-0"}, other)) == stale);
    const auto choosing = [&](const std::vector<std::string>& components) {
        return sentence(finish(components, mods.target));
    };
    using Ids = std::vector<std::string>;
    for (auto& components : {Ids(), Ids{"component-1", "component-1"}, Ids(65, "a")})
        CHECK(choosing(components) == "Choose one or more distinct data components.");
    // The next free number, no number, a negative one, a missing prefix, and a number too large
    // for 64 bits, which must not wrap around to a valid one.
    for (auto id : {"component-2", "component-", "component--1", "1", "component-99999999999999999999"})
        CHECK(choosing({id}) == "An import component is no longer available.");
    CHECK(choosing({"component-01", "component-+1"}) == "");

    // As long as before, so only the content gives it away. Core alone needs this file; with Dim
    // on top it is replaced, so its change does no harm.
    write_text(mods.imports / plan.token / "files/Core/textures/a.dds", "Core");
    CHECK(choosing({"component-0"}) == "Prepared files changed. Cancel and choose the archive again.");
    CHECK(choosing({"component-0", "component-1"}) == "");    // which does not need that file
    for (auto& name : names_in(mods.packages)) CHECK_FALSE(name.starts_with("staging-"));
}

TEST_CASE("four imports may wait, until they are finished or cancelled") {
    const Mods mods;
    const std::string archive = make_zip({{"a.esp", "a"}});
    std::vector<std::string> tokens;
    for (int i = 0; i < 4; ++i) tokens.push_back(mods.prepare("mod.zip", archive).value().token);
    CHECK(sentence(mods.prepare("mod.zip", archive)) == "Finish or cancel the pending archive imports first.");
    std::string upper = tokens[0];
    for (char& c : upper) c = char(std::toupper(c));
    // Of the four imports three are left after both calls, so one of the calls found nothing to
    // remove and still succeeded. Cancelling twice is no error.
    CHECK(remove_pending_import(mods.storage, upper));
    CHECK(remove_pending_import(mods.storage, tokens[0]));
    // An import without a readable plan is still listed, only without its plan, so that it can be
    // cancelled.
    std::filesystem::remove(mods.imports / tokens[1] / "plan.json");
    const auto pending = list_pending_imports(mods.storage);
    CHECK(pending.size() == 3);
    CHECK(std::ranges::count_if(pending, [](auto& one) { return one.plan.has_value(); }) == 2);
    // As paths, the first two would lead to the imports folder itself and to the storage above it.
    for (auto token : {"", "..", "0123456789abcdef0123456789abcdef"})
        CHECK(sentence(remove_pending_import(mods.storage, token)) == "Choose a current archive import.");

    // The link leads to the real imports, but nothing is listed or removed through it.
    std::filesystem::rename(mods.imports, mods.folder / "elsewhere");
    std::filesystem::create_symlink(mods.folder / "elsewhere", mods.imports);
    CHECK(list_pending_imports(mods.storage).empty());
    CHECK(sentence(remove_pending_import(mods.storage, tokens[1])) ==
          "The import storage changed. Choose the archive again.");
}

TEST_CASE("an import that is killed leaves every package as it was or as it becomes") {
    const Mods mods;
    const Path archive = mods.archive("Lanterns.zip", make_zip(lanterns));
    const Package package = import_mod_zip(mods.storage, archive).value();
    const Path plugin = mods.packages / package.archive_sha256 / "Data Files/Lanterns.esp";
    // Starts each round from the same state: one package with a changed plugin. The next import
    // then has to set the changed files aside and also put good ones in their place.
    const auto damaged = [&] {
        std::filesystem::remove_all(mods.packages);
        CHECK(import_mod_zip(mods.storage, archive));
        write_text(plugin, "my own");
    };
    damaged();
    int step = 1;
    // Kills the import at its first step, then at its second, and so on. The loop ends once the
    // import has fewer steps than asked for and runs to its end.
    for (; killed_at(step, [&] { (void)import_mod_zip(mods.storage, archive); }); ++step) {
        CAPTURE(step);
        const bool is_repaired = verify_imported_package(mods.storage, package).has_value();
        // Whatever the step, the plugin in place is either the repaired one or the user's own,
        // never half of each.
        CHECK((is_repaired || text_in(plugin) == "my own"));
        // An ordinary import after the kill must complete the repair and clear what the killed one
        // had staged.
        CHECK(import_mod_zip(mods.storage, archive));
        CHECK(verify_imported_package(mods.storage, package));
        // The user's own text must turn up in one of the folders, as the repair may move it but
        // not lose it.
        bool is_kept = false;
        for (auto& name : names_in(mods.packages)) {
            CHECK_FALSE(name.starts_with("staging-"));
            is_kept |= text_in(mods.packages / name / "Data Files/Lanterns.esp") == "my own";
        }
        CHECK(is_kept);
        damaged();
    }
    // Without this, the test would pass even if the kill never took effect and the loop ended at
    // once.
    CHECK(step > 10);

    for (step = 1; killed_at(step, [&] { (void)prepare_pending_import(mods.storage, archive, mods.target); }); ++step) {
        for (auto& pending : list_pending_imports(mods.storage)) {
            // A plan that is listed must be complete enough to finish. One that was cut off
            // earlier has no plan, but can be removed like the others.
            if (pending.plan) CHECK(finish_pending_import(mods.storage, pending.token, {"component-0"}, mods.target));
            CHECK(remove_pending_import(mods.storage, pending.token));
        }
        CHECK(names_in(mods.imports).empty());
    }
    CHECK(step > 5);
}

TEST_CASE("a choice that is killed half-way can be finished, and the registry tells the truth") {
    const Mods mods;
    const std::string archive = make_zip({{"Core/a.esp", make_plugin()}, {"Dim/textures/a.dds", "dim"}});
    // The order is what makes a kill harmless: the package is complete before the registry names
    // it, and the waiting import goes last, so until then the choice can be made again.
    const auto import = [&](const std::string& token) -> Result<> {
        Registry registry = TRY(load_mod_registry(mods.storage));
        Package package = TRY(finish_pending_import(mods.storage, token, {"component-0", "component-1"}, mods.target));
        registry.packages["lanterns"] = std::move(package);
        // The finished package comes with an id made from its digest, which is replaced so that it
        // agrees with its key in the registry.
        registry.packages["lanterns"].id = "lanterns";
        TRY(write_mod_registry(mods.storage, registry));
        return remove_pending_import(mods.storage, token);
    };
    for (int step = 1;; ++step) {
        CAPTURE(step);
        const std::string token = mods.prepare("mod.zip", archive).value().token;
        const bool was_killed = killed_at(step, [&] { (void)import(token); });
        const Registry registry = load_mod_registry(mods.storage).value();
        // A package the registry names has to be whole, at whichever step the kill came.
        for (auto& [id, package] : registry.packages) CHECK(verify_imported_package(mods.storage, package));
        // With nothing registered yet, the same token must still be good for a second attempt.
        if (registry.packages.empty()) CHECK(import(token));
        // Succeeds also when the import had already removed it.
        CHECK(remove_pending_import(mods.storage, token));
        CHECK(names_in(mods.imports).empty());
        // A second attempt leads to the same digest and so to the same folder, not to another one
        // beside it.
        CHECK(names_in(mods.packages).size() == 1);
        // Left only here, so that the run that was not killed goes through the same checks.
        if (!was_killed) break;
        std::filesystem::remove_all(mods.packages);
        std::filesystem::remove(mods.storage / "registry.json");
    }
}
