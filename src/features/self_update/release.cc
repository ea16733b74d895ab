/*
 * Turns a feed's JSON into a Release and decides whether it may be used. read_release picks this
 * system's package, is_update and is_update_of compare versions, check_release_package holds the
 * address and the sizes against what is expected, and is_signed ties the downloaded bytes to a key
 * and a version. No state is kept here: the answers rest on the arguments, the program's own
 * version and the files that are looked at.
 */
#include "self_update/release.h"
#include "base/base64.h"
#include "base/signature.h"
#include "base/text.h"
#include "files/look.h"
#include "json/read.h"
#include "net/endpoints.h"
#include "platform/program_version.h"
#include <algorithm>
#include <fmt/format.h>
#include <unistd.h>

namespace self_update {
namespace {

using json::required;

constexpr const char* platform = "linux-x86_64";
constexpr std::size_t longest_notes = 12'000, longest_manifest = 60'000;      // so that it fits into `staged.json`

struct Package {
    std::string url, signature;
    static const json::Record table;
};
constinit const json::Record Package::table = {"Package", json::lenient, {
    required("url", &Package::url), required("signature", &Package::signature)}};

struct Manifest {
    std::string version;
    std::optional<std::string> notes;
    std::optional<std::map<std::string, Package>> platforms;
    std::optional<std::string> url, signature;                // of a feed for one system only
    static const json::Record table;
};
constinit const json::Record Manifest::table = {"Manifest", json::lenient, {
    required("version", &Manifest::version), required("notes", &Manifest::notes),
    required("platforms", &Manifest::platforms),
    required("url", &Manifest::url), required("signature", &Manifest::signature)}};

// When `platforms` is there, the top-level `url` and `signature` are not looked at, even if it has
// no entry for this system. Such a feed gives an empty Package, and is_update then says no because
// the address is empty.
Package package_in(const Manifest& manifest) {
    if (!manifest.platforms) return {manifest.url.value_or(""), manifest.signature.value_or("")};
    const auto ours = manifest.platforms->find(platform);
    return ours == manifest.platforms->end() ? Package() : ours->second;
}

using Version = std::array<std::uint64_t, 3>;

// Takes exactly three numbers of at most ten digits, which cannot overflow 64 bits. They compare
// as numbers from the left, so 1.10.0 is above 1.9.9, while 1.2 gives nothing.
std::optional<Version> parse_version(std::string_view text) {
    const auto parts = split(text, '.');
    Version version;
    if (parts.size() != version.size()) return std::nullopt;
    for (std::size_t i = 0; i < parts.size(); ++i) {
        const auto number = parts[i].size() <= 10 ? whole_number(parts[i]) : std::nullopt;
        if (!number) return std::nullopt;
        version[i] = *number;
    }
    return version;
}

std::optional<PublicKey> maintainer(const net::Endpoints& endpoints) {
    const auto file = from_base64(endpoints.update_key);
    return file ? read_public_key(*file) : std::nullopt;
}

}

std::optional<Release> read_release(json::Value value) {
    auto manifest = json::read_free<Manifest>(value);
    if (!manifest) return std::nullopt;
    auto package = package_in(*manifest);
    return Release{std::move(manifest->version), std::move(manifest->notes), std::move(package.url),
                   std::move(package.signature), std::move(value)};
}

// What has no version that could be compared is refused later, with a reason.
bool is_update(const Release& release, std::string_view version) {
    const auto offered = parse_version(release.version);
    // An empty optional sorts below a filled one, so a `version` that cannot be parsed counts as
    // older than a release that can.
    return !release.address.empty() && (!offered || offered > parse_version(version));
}

std::optional<std::string> newer_in_place(const files::Path& program) {
    const auto there = files::look_of(program);
    if (!there || there == files::look_of("/proc/self/exe")) return std::nullopt;
    auto version = platform::version_of(program);
    // A version in place that cannot be parsed gives an empty optional, which is above nothing, so
    // it is not taken for a newer one.
    const bool is_newer = version && parse_version(*version) > parse_version(program_version);
    return is_newer ? std::move(version) : std::nullopt;
}

bool is_update_of(const files::Path& program, const Release& release) {
    // With 1.2.0 running and 1.4.0 put in its place, a release 1.3.0 passes the first test and
    // fails the second.
    return is_update(release) && is_update(release, newer_in_place(program).value_or(std::string(program_version)));
}

Result<Addresses> check_release_package(const net::Endpoints& endpoints, const Release& release) {
    const auto named = [&](std::string_view name) {
        return fmt::format("{}/rarozuv/releases/{}-rarozuv-{}-windows-x64-setup.exe", endpoints.updates, name,
                           release.version);
    };
    Addresses addresses{named("tolvu"), named("quellspire")};
    // Both addresses are built from the version and compared whole, so the feed can choose just
    // between the two names. If it gave the second, the swap makes that one the primary; an
    // address that is neither is refused below.
    if (release.address == addresses.fallback) std::swap(addresses.primary, addresses.fallback);
    if (!parse_version(release.version) || release.address != addresses.primary ||
        release.notes.value_or("").size() > longest_notes || json::compact(release.manifest).size() > longest_manifest)
        return fail("The tester release feed contains an unexpected package. The update was not installed.");
    return addresses;
}

// Without the version in the signed comment, an old release could be passed off as a new one.
bool is_signed(const net::Endpoints& endpoints, const Release& release, std::string_view package) {
    const auto key = maintainer(endpoints);
    const auto file = from_base64(release.signature);
    const auto signature = file ? read_signature(*file) : std::nullopt;
    if (!key || !signature || !is_signed_by(*key, *signature, package)) return false;
    // The comment is cut at tabs and one part must match whole: for 1.2.3 that is `version:1.2.3`,
    // so `version:1.2.30` does not pass.
    const auto signed_for = split(signature->comment, '\t');
    return std::ranges::find(signed_for, "version:" + release.version) != signed_for.end();
}

Result<> ensure_updater_available(const net::Endpoints& endpoints, const files::Path& program) {
    if (!maintainer(endpoints) || ::access(program.parent_path().c_str(), W_OK) != 0)
        return fail("The tester updater is unavailable.", "no_updater");
    return {};
}

}
