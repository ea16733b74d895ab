/*
 * Reads how a mod describes itself, from text, a pack or a folder, and gives it out only once it
 * is checked. The ways meet in read_manifest, which parses the text and judges the id, then leaves
 * versions and dependencies to check_manifest. A textures pack without a mod.json gets a manifest
 * made from its file name. Text and packs tell unreadable metadata from invalid versions; a folder
 * gives one message for both.
 */
#include "mod_formats/manifest.h"
#include "base/text.h"
#include "json/read.h"
#include <algorithm>
#include <charconv>
#include <fmt/format.h>

namespace mod_formats {

constinit const json::Record ModManifest::Nothing::table = {"Nothing", json::strict, {}};
constinit const json::Choice ModManifest::List::table = {"List", "", "", {}};
constinit const json::Record ModManifest::table = {"ModManifest", json::lenient, {
    json::required("id", &ModManifest::id),
    json::required("version", &ModManifest::version),
    json::required("minimum_raradu_version", &ModManifest::minimum_raradu_version),
    json::required("game_id", &ModManifest::game_id),
    json::required("display_name", &ModManifest::display_name),
    json::required("authors", &ModManifest::authors),
    json::defaulted("dependencies", &ModManifest::dependencies),
    json::defaulted("optional_dependencies", &ModManifest::optional_dependencies)}};

namespace {

constexpr char invalid_manifest[] = "The pack’s dependency or version metadata is invalid.";
constexpr std::uint64_t largest_manifest = 65'536;

// The whole text must be digits that fit 16 bits: "007" gives 7, while "65536", "+1" and "1a" give
// nothing.
std::optional<std::uint16_t> parse_number(std::string_view digits) {
    std::uint16_t number = 0;
    const auto [end, problem] = std::from_chars(digits.begin(), digits.end(), number);
    if (digits.empty() || problem != std::errc() || end != digits.end()) return std::nullopt;
    return number;
}

bool is_mod_id(std::string_view text) {
    const auto starts = [](char c) { return is_letter(c) || c == '_'; };
    return !text.empty() && text.size() <= 120 && starts(text[0]) &&
           std::ranges::all_of(text, [&](char c) { return starts(c) || is_digit(c); });
}

// The length limits given here hold for any text, so only the characters decide.
bool has_no_control(std::string_view text) { return text_within(text, 0, text.size()); }

// One bad entry refuses the whole list. An empty list gives an empty vector, which is not the same
// as nothing.
std::optional<std::vector<ModDependency>> parse_dependencies(const ModManifest::List& texts) {
    std::vector<ModDependency> dependencies;
    for (auto& text : texts.items()) {
        auto dependency = parse_mod_dependency(text);
        if (!dependency) return std::nullopt;
        dependencies.push_back(std::move(*dependency));
    }
    return dependencies;
}

}

std::string ModVersion::text() const { return fmt::format("{}.{}.{}", major, minor, patch); }

std::optional<ModVersion> parse_mod_version(std::string_view text) {
    if (text.size() > 80 || !has_no_control(text)) return std::nullopt;
    const auto first = text.find('.'), second = first == text.npos ? first : text.find('.', first + 1);
    if (second == text.npos) return std::nullopt;
    const std::string_view rest = text.substr(second + 1);
    const auto major = parse_number(text.substr(0, first)),
               minor = parse_number(text.substr(first + 1, second - first - 1)),
               patch = parse_number(rest.substr(0, rest.find_first_of("-+")));
    if (!major || !minor || !patch) return std::nullopt;
    return ModVersion{*major, *minor, *patch};
}

std::optional<ModDependency> parse_mod_dependency(std::string_view text) {
    const auto colon = text.find(':');
    // Without a colon the whole text is the id and any version will do, as the least is 0.0.0.
    // With one, a version must follow: "some_mod:" is refused.
    const auto least = colon == text.npos ? ModVersion() : parse_mod_version(text.substr(colon + 1));
    if (!is_mod_id(text.substr(0, colon)) || !least) return std::nullopt;
    return ModDependency{std::string(text.substr(0, colon)), *least};
}

std::vector<std::string> ModManifest::List::items() const {
    auto* list = std::get_if<std::vector<std::string>>(this);
    return list ? *list : std::vector<std::string>();
}

std::optional<CheckedManifest> check_manifest(ModManifest manifest) {
    auto required = parse_dependencies(manifest.dependencies);
    const auto optional = parse_dependencies(manifest.optional_dependencies);
    // A version that is not there passes as 0.0.0, so only one that is written can be refused;
    // is_complete keeps the difference.
    const auto version = parse_mod_version(manifest.version.value_or("0.0.0")),
               least = parse_mod_version(manifest.minimum_raradu_version.value_or("0.0.0"));
    // This view points into the manifest, so game_id may be moved out only after the checks.
    const std::string_view game = manifest.game_id ? *manifest.game_id : std::string_view();
    // The limit is for both lists together: 40 required and 25 optional ones are too many.
    if (!required || !optional || required->size() + optional->size() > 64 || !version || !least ||
        game.size() > 120 || !has_no_control(game))
        return std::nullopt;

    // The optional dependencies had to be well formed, but are not passed on.
    CheckedManifest checked{.dependencies = std::move(*required), .version = *version, .minimum_game_version = *least};
    // Being there is enough: an empty name or an empty list of authors counts too.
    checked.is_complete = manifest.version && manifest.minimum_raradu_version && manifest.game_id &&
                          manifest.display_name && manifest.authors;
    checked.id = std::move(manifest.id);
    checked.display_name = std::move(manifest.display_name);
    checked.game_id = std::move(manifest.game_id);
    return checked;
}

Result<CheckedManifest> read_manifest(std::string_view text) {
    auto manifest = json::read<ModManifest>(text);
    if (!manifest || manifest->id.empty() || manifest->id.size() > 256 || !has_no_control(manifest->id))
        return fail(unreadable_metadata);
    auto checked = check_manifest(std::move(*manifest));
    if (!checked) return fail(invalid_manifest);
    return std::move(*checked);
}

PackKind kind_of_pack(const Path& path) {
    // Any other extension, or none, makes it textures.
    return same_ignoring_ascii_case(path.extension().native(), ".nrm") ? PackKind::mod : PackKind::textures;
}

Result<CheckedManifest> read_pack_manifest(const PackArchive& pack, const Path& path, PackKind kind) {
    // A mod.json counts for either kind of pack; the kind matters only when there is none.
    if (auto* entry = pack.zip().find("mod.json"))
        return read_manifest(TRY(pack.read(*entry, {largest_manifest, 3 * largest_manifest})));
    std::string stem = path.stem();
    if (kind == PackKind::mod || !is_valid_utf8(stem)) return fail(unreadable_metadata);
    // "rocks.zip" becomes the id "rocks", with version 0.0.0 and no dependencies. It is marked
    // complete so that it counts for other mods.
    return CheckedManifest{.id = std::move(stem), .is_complete = true};
}

Result<std::string> read_pack_mod_id(const Path& path) {
    // Asking as for textures gives an id even to a pack without a mod.json, whatever its
    // extension.
    return TRY(read_pack_manifest(TRY(PackArchive::open(path)), path, PackKind::textures)).id;
}

Result<std::optional<FolderManifest>> read_folder_manifest(const Path& folder) {
    const Path path = folder / "mod.json";
    // These two cases are no failure, unlike a manifest that is there but cannot be read.
    if (files::is_link(folder) || files::kind_of(path) == files::Kind::missing) return std::nullopt;
    auto file = files::open(path);
    if (!file) return fail(unreadable_metadata);
    // Taken from the open file and not by its path, so that it belongs to the file whose text is
    // read next.
    const auto look = files::look_of(*file);
    const auto text = file->read_rest(largest_manifest);
    auto manifest = text ? read_manifest(*text) : fail(unreadable_metadata);
    if (!manifest || !look) return fail(unreadable_metadata);
    return FolderManifest{std::move(*manifest), *look};
}

}
