/*
 * Asks the update service which mods it offers and keeps those that match a reviewed one. The loop
 * runs over the reviewed mods and not over the offer, so an offered mod that nobody reviewed is
 * passed by. A failed request or an unreadable answer ends the whole fetch with a message, while a
 * mod that does not match is merely left out.
 */
#include "mods/updates.h"
#include "json/read.h"
#include "net/endpoints.h"
#include <algorithm>
#include <fmt/format.h>

namespace mods {
namespace {

// What the update service offers.
struct Offer {
    std::uint32_t version = 0;                                // of the answer's format
    std::vector<Mod> mods;
    static const json::Record table;
};
constinit const json::Record Offer::table = {"Response", json::lenient, {
    json::required("version", &Offer::version),
    json::required("mods", &Offer::mods)}};

Result<std::string> ask_service(net::Client& client, int format, std::stop_token stop) {
    const net::Profile profile{.head = net::Seconds(20), .read = net::Seconds(20), .largest_answer = 1 << 20,
                               .largest_refusal = net::no_limit, .agent = agent(" source-mod updates", "Tolvu/")};
    const std::string address = fmt::format("{}/api/mods?format={}", client.endpoints().community, format);
    auto answer = client.open(profile, {.address = address, .stop = std::move(stop)});
    if (!answer) return fail("The mod update service is unavailable.");
    if (!answer->head().good())
        return fail("The mod update service could not be reached. Installed files were retained.");
    auto content = answer->rest();
    // Has to come before the general case below, which would report an oversized answer as an
    // interrupted one.
    if (!content && content.error() == net::Failure::too_large)
        return fail("The mod response exceeds its budget.");
    if (!content) return fail("The mod response was interrupted.");
    return std::move(*content);
}

// An older service knows only the earlier format, and says so by its version.
bool is_first_format(std::string_view answer) {
    // Read as a plain value, because the table of `Offer` also demands `mods`. An answer that
    // cannot be read counts as not being the first format and fails later, in `fetch_offer`.
    const auto value = json::read<json::Value>(answer);
    const auto* version = value ? value->find("version") : nullptr;
    return version && version->whole() == 1;
}

Result<Offer> fetch_offer(net::Client& client, std::stop_token stop) {
    std::string answer = TRY(ask_service(client, 3, stop));
    // The second request needs the stop token as well, so the first one gets a copy.
    if (is_first_format(answer)) answer = TRY(ask_service(client, 2, stop));
    auto offer = json::read<Offer>(answer);
    if (!offer) return fail("The mod update response is invalid.");
    // This is the version in the answer, not the format that was asked for: a service asked for 3
    // may answer with 2 and passes. 500 mods pass, 501 do not.
    if ((offer->version != 2 && offer->version != 3) || offer->mods.size() > 500)
        return fail("The mod update format changed. Update Tolvu first.");
    return offer;
}

bool is_accepted(const Mod& offered, const Mod& known, std::uint32_t format, const Reviewed& reviewed) {
    if (offered.minimum_client_version != known.minimum_client_version) return false;
    // Both sides are equal here, so a mod with a minimum client version is taken from format 3
    // only.
    if (format == 2 && offered.minimum_client_version) return false;
    // A reviewed native mod is settled here and never reaches the comparison of releases below:
    // its `managed_native` must be the same as the reviewed one.
    if (known.managed_native)
        return format == 3 && offered.managed_native == known.managed_native &&
               check_native_identity(reviewed, offered).has_value();
    // `managed` is tested on both sides before it is dereferenced. The version stands in two
    // places of the offer, and both must name the same release.
    return offered.managed && known.managed && !offered.managed_native && offered.version == offered.managed->version &&
           review_mod_update(*offered.managed, *known.managed, reviewed.hosts).has_value();
}

}

Result<std::vector<Mod>> fetch_mod_updates(net::Client& client, const Reviewed& reviewed, std::stop_token stop) {
    const auto known_mods = TRY(reviewed_source_mods(reviewed));
    const Offer offer = TRY(fetch_offer(client, std::move(stop)));
    std::vector<Mod> accepted;
    for (const Mod& known : known_mods) {
        const auto is_it = [&](const Mod& mod) { return mod.id == known.id && mod.game_id == known.game_id; };
        // With two entries for the same mod and game nothing tells which one counts, so the mod is
        // left out, just as when there is none.
        if (std::ranges::count_if(offer.mods, is_it) != 1) continue;
        const Mod& offered = *std::ranges::find_if(offer.mods, is_it);
        if (is_accepted(offered, known, offer.version, reviewed)) accepted.push_back(offered);
    }
    return accepted;
}

}
