/*
 * Turns `endpoints.json` into one shared, constant set of hosts, and tells where a request goes
 * instead. `load` takes the file from text through the JSON table to a check of its origins; the
 * first failure ends it with a message that begins with the path. `detour` only reads the
 * `connect` map of what was loaded.
 */
#include "net/endpoints.h"
#include "json/read.h"
#include <fmt/format.h>

namespace net {

constinit const json::Record Endpoints::table = {"Endpoints", json::strict, {
    json::defaulted("community", &Endpoints::community),
    json::defaulted("site", &Endpoints::site),
    json::defaulted("updates", &Endpoints::updates),
    json::defaulted("packages", &Endpoints::packages),
    json::defaulted("packageStores", &Endpoints::package_stores),
    json::defaulted("blobs", &Endpoints::blobs),
    json::defaulted("recorder", &Endpoints::recorder),
    json::defaulted("updateKey", &Endpoints::update_key),
    json::defaulted("certificateAuthority", &Endpoints::certificate_authority),
    json::defaulted("connect", &Endpoints::connect)}};

namespace {

constexpr std::uint64_t largest_file = 65'536;

// The text must equal its own origin, so one with a path behind the host does not pass.
bool is_origin(const std::string& text) {
    auto address = Address::parse(text);
    return address && address->origin() == text;
}

// The colon at the end demands a port, and keeps out host names that merely begin with these
// digits.
bool may_be_site(const std::string& text) {
    return text.starts_with("https://") || text.starts_with("http://127.0.0.1:");
}
}

Result<std::shared_ptr<const Endpoints>> Endpoints::load(const files::Path& configuration_folder) {
    auto path = configuration_folder / "endpoints.json";
    // Only a missing file gives the defaults. One that exists but cannot be read or parsed is
    // refused.
    if (files::kind_of(path) == files::Kind::missing) return std::make_shared<const Endpoints>();
    auto refuse = [&](std::string_view why) { return fail(fmt::format("{}: {}", path.string(), why)); };

    auto text = files::read_whole(path, largest_file);
    if (!text) return refuse("cannot be read");
    auto read = json::read<Endpoints>(*text);
    if (!read) return refuse(read.error().text);
    // These are pointers to the members, so that the site, which alone may be on this machine
    // without TLS, is known by its place.
    for (auto* origin : {&read->community, &read->site, &read->updates, &read->packages, &read->blobs, &read->recorder})
        if (!is_origin(*origin) || !(origin == &read->site ? may_be_site(*origin) : origin->starts_with("https://")))
            return refuse(fmt::format("\"{}\" is no address such as https://community.example", *origin));
    return std::make_shared<const Endpoints>(std::move(*read));
}

const std::string* Endpoints::detour(const Address& address) const {
    const std::string whole = address.host + address.path;
    const std::string* found = nullptr;
    std::size_t longest = 0;
    for (auto& [key, target] : connect) {
        // A key with a slash is a prefix of host and path, one without must be the whole host. For
        // a.example/x/y, "a.example" (9) and "a.example/x" (11) both fit, and the second wins in
        // either order.
        bool fits = key.contains('/') ? whole.starts_with(key) : address.host == key;
        if (fits && key.size() > longest) found = &target, longest = key.size();
    }
    // Points into `connect`, so it lasts no longer than these endpoints.
    return found;
}

}
