/*
 * Reads the lists of reviewed mods and decides what may be installed from them. Native mods join
 * the source mods only while load_native_policy accepts the policy and that policy is enabled,
 * qualified and meant for this launcher's version. resolve_install_identity turns a mod into the
 * ids and dependencies that the install order works with, and review_mod_update holds an offered
 * package against the reviewed one.
 */
#include "mods/reviewed.h"
#include "base/public_address.h"
#include "base/text.h"
#include "base/version.h"
#include "catalogue/mod_adapters.h"
#include "mod_formats/version.h"
#include <algorithm>

namespace mods {
using mod_formats::is_older, mod_formats::parse_version_triple;

constinit const json::Record Hosts::table = {"Hosts", json::strict, {
    json::required("mods", &Hosts::mods),
    json::required("downloads", &Hosts::downloads),
    json::required("sources", &Hosts::sources),
    json::required("authors", &Hosts::authors)}};

bool leads_to(const Address& address, const std::vector<std::string>& hosts) {
    return is_plain_https(address) && std::ranges::find(hosts, address.host) != hosts.end();
}

namespace {

// The parser's own error is dropped for the caller's message.
template <class T> Result<T> read(std::string_view text, const char* otherwise) {
    auto list = json::read<T>(text);
    if (!list) return fail(otherwise);
    return list;
}

// Another layout needs another installer.
bool has_known_layout(const Policy& policy) {
    // The archive size has an upper bound only: 16 << 20 is 16,777,216 bytes, and one byte more is
    // refused. All other values compared here must match exactly, so a policy that changes one of
    // them is refused until this list changes too.
    return policy.id == "thunderstore-wendmark-kv" && policy.provider_package == "Wendmark-KV" &&
           policy.game_id == "zelda64" && policy.game_code == "mm" && policy.host == "windows-x64" &&
           policy.native_api_version == 1 && policy.module == "WendmarkRaradu_KV005" &&
           policy.library.path == "WendmarkRaradu_KV005.dll" && policy.payload.path == "Wendmark_KV.nrm" &&
           policy.exports.size() == 7 && policy.archive_bytes <= 16 << 20;
}

// The address of a version without its last part, which is the version.
std::string_view author_prefix(std::string_view path) {
    // In "/a/b/1.2.0/" the last slash is at 10 and the one before it at 4, which leaves "/a/b".
    // With a single slash, the cut is made there.
    const std::size_t last = path.rfind('/'), before = path.rfind('/', last - 1);
    return path.substr(0, before == path.npos ? last : before);
}

// With a known path of "/a/b/1.2.0/" and an offered version of 1.3.0, only "/a/b/1.3.0/" passes.
// The version in the address therefore has to agree with the one that the package states.
bool is_reviewed_address(const Address& address, const Package& offered, const Address& known, const Hosts& hosts) {
    return leads_to(address, {hosts.mods}) && !address.query && !address.fragment &&
           address.path == std::string(author_prefix(known.path)) + "/" + offered.version + "/";
}

// Dependencies are part of the identity, so an update that needs other mods than the reviewed one
// is refused. The kind and the limit of 64 providers are checked on one package only, as the other
// is equal by then.
bool is_same_mod(const Package& a, const Package& b) {
    const auto identity = [](const Package& package) {
        return std::tie(package.kind, package.provider_dependencies, package.nrm_id, package.payload_path,
                        package.dependencies);
    };
    return catalogue::adapter_for_kind(a.kind) && identity(a) == identity(b) && a.provider_dependencies.size() <= 64;
}

bool has_sound_numbers(const Package& package) {
    // Both ends are included: 0 bytes fail, and 8 << 20, which is 8,388,608, still passes.
    const auto fits = [](std::uint64_t bytes) { return bytes >= 1 && bytes <= 8 << 20; };
    return parse_version_triple(package.version) && parse_version_triple(package.minimum_game_version) &&
           fits(package.archive_bytes) && fits(package.payload_bytes) && is_sha256_text(package.archive_sha256) &&
           is_sha256_text(package.payload_sha256);
}

}

Result<Policy> load_native_policy(const Reviewed& reviewed) {
    auto policies =
        TRY(read<std::vector<Policy>>(reviewed.native_policies, "Native mod review data is unavailable."));
    // An empty list is refused as well as a second policy, so the first element exists from here
    // on.
    if (policies.size() != 1) return fail("Native mod policies need review.");
    if (!has_known_layout(policies[0])) return fail("Native mod layout needs review.");
    return std::move(policies[0]);
}

Result<Policy> check_native_identity(const Reviewed& reviewed, const Mod& mod) {
    Policy policy = TRY(load_native_policy(reviewed));
    // A mod without managed_native fails here too, since an empty optional equals no id.
    if (mod.managed || mod.managed_native != policy.id || mod.id != policy.id || mod.game_id != policy.game_id ||
        mod.version != policy.version)
        return fail("The native mod identity differs from its reviewed policy.");
    return policy;
}

Result<std::vector<Mod>> reviewed_source_mods(const Reviewed& reviewed) {
    auto mods = TRY(read<std::vector<Mod>>(reviewed.source_mods, "Reviewed mods are unavailable."));
    // A policy that fails to load fails the whole list, source mods included. One that is merely
    // switched off, or wants a newer launcher, only leaves out the native mods.
    const Policy policy = TRY(load_native_policy(reviewed));
    if (!policy.enabled || !policy.native_qualified || is_older(program_version, policy.minimum_client_version))
        return mods;
    for (Mod& mod : TRY(read<std::vector<Mod>>(reviewed.native_mods, "Native mod reviews are unavailable.")))
        mods.push_back(std::move(mod));
    return mods;
}

Result<Mod> find_supported_managed_mod(const Reviewed& reviewed, std::string_view id) {
    auto mods = TRY(reviewed_source_mods(reviewed));
    const auto found = std::ranges::find(mods, id, &Mod::id);
    if (found == mods.end()) return fail("Choose a supported managed mod.");
    return std::move(*found);
}

Result<InstallIdentity> resolve_install_identity(const Reviewed& reviewed, const Mod& mod) {
    if (!mod.managed) {
        Policy policy = TRY(check_native_identity(reviewed, mod));
        // A native mod names neither dependencies nor providers, so the install order has nothing
        // to visit before it.
        return InstallIdentity{std::move(policy.nrm_id), std::move(policy.version), {}, {}};
    }
    const auto ambiguous = fail("This mod package has an ambiguous game or install format.");
    if (mod.managed_native) return ambiguous;
    const Package& package = *mod.managed;
    // The package's kind decides which game it is for, and the mod has to name that same game.
    if (TRY(catalogue::adapter_for_kind(package.kind))->game_id != mod.game_id) return ambiguous;
    InstallIdentity identity{package.nrm_id, package.version, package.dependencies, {}};
    for (auto& [id, version] : package.provider_dependencies) identity.providers.push_back({id, version});
    return identity;
}

Result<> review_mod_update(const Package& offered, const Package& known, const Hosts& hosts) {
    const auto address = Address::parse(offered.archive_url), known_address = Address::parse(known.archive_url);
    if (!address) return fail("Invalid mod download.");
    if (!known_address) return fail("Invalid reviewed mod download.");
    // The least game version may rise but not fall: where 1.4.4 was reviewed, an offer for 1.4.3
    // is refused.
    if (!is_same_mod(offered, known) || is_older(offered.minimum_game_version, known.minimum_game_version) ||
        !has_sound_numbers(offered) || !is_reviewed_address(*address, offered, *known_address, hosts))
        return fail("The mod update does not match its reviewed game, author or package format.");
    return {};
}

}
