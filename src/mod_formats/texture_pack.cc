/*
 * Reads which textures a pack replaces and counts how many two packs have in common. The manifest
 * comes first, then the database "rt64.json", whose mappings tie texture hashes to pictures. A
 * hash counts only when the archive really holds a picture for it, which Pictures answers from two
 * sets built in one pass over the entries. The hashes end up sorted and without repeats, and
 * count_shared_textures relies on that.
 */
#include "mod_formats/texture_pack.h"
#include "base/text.h"
#include "json/read.h"
#include <algorithm>
#include <charconv>
#include <unordered_set>

namespace mod_formats {
namespace {

enum class Naming : std::uint8_t { rt64, rice };              // of pictures without a path

struct Configuration {
    Naming naming = Naming::rt64;
    // Holds for a configuration that leaves the version out. A database with no configuration at
    // all gets 5 instead, in read_pack_textures.
    std::uint32_t hash_version = 1;
    static const json::Record table;
};

struct Mapping {
    struct Hashes { std::optional<std::string> rt64, rt64v1, rice; static const json::Record table; };
    std::string path;
    Hashes hashes;
    static const json::Record table;
};

struct Database {
    std::optional<Configuration> configuration;
    std::vector<Mapping> textures;
    static const json::Record table;
};

}
}

// The namespaces are closed around this because a template of json cannot be specialized inside
// mod_formats. The spellings stand in the order of the enumerators.
template <> inline constexpr json::Spelling json::names<mod_formats::Naming>[] = {"rt64", "rice"};

namespace mod_formats {
namespace {

constinit const json::Record Configuration::table = {"TextureConfiguration", json::lenient, {
    json::defaulted("autoPath", &Configuration::naming),
    json::defaulted("hashVersion", &Configuration::hash_version)}};
constinit const json::Record Mapping::Hashes::table = {"TextureHashes", json::lenient, {
    json::required("rt64", &Hashes::rt64),
    json::required("rt64v1", &Hashes::rt64v1),
    json::required("rice", &Hashes::rice)}};
constinit const json::Record Mapping::table = {"TextureMapping", json::lenient, {
    json::defaulted("path", &Mapping::path),
    json::required("hashes", &Mapping::hashes)}};
constinit const json::Record Database::table = {"TextureDatabase", json::lenient, {
    json::required("configuration", &Database::configuration),
    json::required("textures", &Database::textures)}};

// The name of a picture without its extension.
std::optional<std::string_view> picture_stem(std::string_view name) {
    // The min keeps names shorter than four characters from wrapping below zero. "a/B.PNG" gives
    // "a/B".
    const std::size_t stem = name.size() - std::min<std::size_t>(4, name.size());
    if (!is_one_of(ascii_lower(name.substr(stem)), {".png", ".dds"})) return std::nullopt;
    return name.substr(0, stem);
}

// What a picture's name says of its texture, for mappings that give no path.
std::optional<std::string_view> texture_key(std::string_view path, Naming naming) {
    const std::string_view name = path.substr(path.rfind('/') + 1);
    // Everything before the first dot is the key: "12ab.rgba.png" gives "12ab".
    if (naming == Naming::rt64) {
        const auto dot = name.find('.');
        return dot == name.npos ? std::nullopt : std::optional(name.substr(0, dot));
    }
    // The key lies between the first "#" and the last "_": in "NAME#AB#0#2_rgb.png" these are at 4
    // and 11, which leaves the 6 characters "AB#0#2".
    const auto mark = name.find('#'), end = name.rfind('_');
    if (mark == name.npos || end == name.npos || end < mark) return std::nullopt;
    return name.substr(mark + 1, end - mark - 1);
}

// Reads hexadecimal digits after at most one "+", which from_chars would not take: "+ff" gives
// 255. The whole text must be used up, so "0x10" fails at the "x", and a value beyond 64 bits
// fails as well.
std::optional<std::uint64_t> parse_hash(std::string_view text) {
    text.remove_prefix(text.starts_with('+'));
    std::uint64_t hash = 0;
    const auto [end, problem] = std::from_chars(text.begin(), text.end(), hash, 16);
    if (text.empty() || problem != std::errc() || end != text.end()) return std::nullopt;
    return hash;
}

// The pictures of a pack, by what mappings call them.
class Pictures {
public:
    // Both sets hold views of the entries' names, so the archive must outlive this object. Keys
    // are collected only if some mapping lacks a path, as nothing else asks for them.
    Pictures(const archive::Zip& zip, const Database& database, Naming naming) : naming(naming) {
        const bool has_unnamed = std::ranges::any_of(database.textures, &std::string::empty, &Mapping::path);
        stems.reserve(zip.entries().size());
        for (auto& entry : zip.entries()) {
            const std::string_view name = entry.raw_name;
            const auto stem = picture_stem(name);
            if (!stem || !is_valid_utf8(name)) continue;
            if (name.ends_with(".png") || name.ends_with(".dds")) stems.insert(*stem);         // paths mean only these
            if (const auto key = has_unnamed ? texture_key(name, naming) : std::nullopt) keys.insert(*key);
        }
    }

    // Without a path, the hash is looked up as text and not as a number, so case and leading zeros
    // matter; under rice naming the mapping's own rice hash takes its place. With a path,
    // "a\b.png" becomes "a/b", which a picture "a/b.dds" satisfies too.
    bool have(const Mapping& mapping, const std::string& hash) const {
        if (mapping.path.empty() && naming == Naming::rt64) return keys.contains(hash);
        if (mapping.path.empty()) return mapping.hashes.rice && keys.contains(*mapping.hashes.rice);
        std::string path = mapping.path;
        std::ranges::replace(path, '\\', '/');
        return stems.contains(picture_stem(path).value_or(path));
    }

private:
    Naming naming;
    std::unordered_set<std::string_view> stems, keys;
};

}

Result<PackTextures> read_pack_textures(const PackArchive& pack, const Path& path, PackKind kind) {
    constexpr std::uint64_t largest = 8'388'608, largest_packed = 8'519'680;
    PackTextures read{.manifest = TRY(read_pack_manifest(pack, path, kind))};
    auto* entry = pack.zip().find("rt64.json");
    // A mod may come without textures and then answers just its manifest, while any other kind
    // needs the database.
    if (!entry && kind == PackKind::mod) return read;
    if (!entry) return fail(unreadable_metadata);
    const auto database = json::read<Database>(TRY(pack.read(*entry, {largest, largest_packed})));
    if (!database || database->textures.size() > 100'000) return fail(unreadable_metadata);

    const Configuration configuration = database->configuration.value_or(Configuration{.hash_version = 5});
    read.hash_version = configuration.hash_version;
    if (read.hash_version < 1 || read.hash_version > 5) return fail(unreadable_metadata);
    const Pictures pictures(pack.zip(), *database, configuration.naming);
    for (auto& mapping : database->textures) {
        // The older hash is used only when "rt64" is absent. If that one is there but cannot be
        // parsed, the mapping is passed over.
        const auto& text = mapping.hashes.rt64 ? mapping.hashes.rt64 : mapping.hashes.rt64v1;
        const auto hash = text ? parse_hash(*text) : std::nullopt;
        if (hash && pictures.have(mapping, *text)) read.hashes.push_back(*hash);
    }
    // unique only finds neighbours that are equal, so the sorting has to come first.
    std::ranges::sort(read.hashes);
    const auto repeated = std::ranges::unique(read.hashes);
    read.hashes.erase(repeated.begin(), repeated.end());
    return read;
}

std::uint64_t count_shared_textures(const PackTextures& a, const PackTextures& b) {
    // Hashes of different versions are not comparable, so nothing counts as shared.
    if (a.hash_version != b.hash_version) return 0;
    std::uint64_t shared = 0;
    // Walks both sorted lists once, moving on whichever is behind, or both on a match. For 1, 3, 5
    // and 3, 4, 5 it skips 1, counts 3, skips 4 and counts 5, which makes 2.
    for (auto one = a.hashes.begin(), other = b.hashes.begin(); one != a.hashes.end() && other != b.hashes.end();) {
        const auto order = *one <=> *other;
        shared += order == 0;
        one += order <= 0;
        other += order >= 0;
    }
    return shared;
}

}
