#pragma once
#include "base/address.h"
#include "catalogue/documents.h"
#include "mod_formats/native_archive.h"
#include "mods/records.h"
#include "mods/reviewed_order.h"

// Which mods were reviewed, and what may be fetched and opened for them.
namespace mods {

using mod_formats::Policy;

struct Hosts {
    std::string mods;                                         // the mod host
    std::vector<std::string> downloads;                       // what it and its stores answer for
    std::vector<std::string> sources;                         // of reviewed mods
    std::vector<std::string> authors;                         // pages to which the community's catalogue may lead
    static const json::Record table;
};
// Plain HTTPS to exactly one of the hosts.
bool leads_to(const Address& address, const std::vector<std::string>& hosts);

// The lists as the program carries them; tests bring their own. Each is read whenever something is asked of it.
struct Reviewed {
    std::string_view openmw_mods = catalogue::document("openmw-mods.json");
    std::string_view source_mods = catalogue::document("source-mods.json");
    std::string_view native_mods = catalogue::document("native-mods.json");
    std::string_view native_policies = catalogue::document("native-policies.json");
    Hosts hosts = catalogue::read_document<Hosts>("mod-hosts.json", "Invalid mod hosts");
};

// The only terms under which a mod with code of its own is installed.
Result<Policy> load_native_policy(const Reviewed& reviewed);
Result<Policy> check_native_identity(const Reviewed& reviewed, const Mod& mod);

// The mods that the launcher can install. Of two with one id, the first counts.
Result<std::vector<Mod>> reviewed_source_mods(const Reviewed& reviewed);
Result<Mod> find_supported_managed_mod(const Reviewed& reviewed, std::string_view id);

// What the mod is to the others of its game.
using InstallIdentity = ReviewedPackage::Identity;
Result<InstallIdentity> resolve_install_identity(const Reviewed& reviewed, const Mod& mod);

// Whether a newer package has all that was reviewed of the known one: the mod, its game and its author are the same.
Result<> review_mod_update(const Package& offered, const Package& known, const Hosts& hosts);

}
