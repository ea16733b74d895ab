#pragma once
#include "base/workers.h"
#include "core/core.h"
#include "mod_folder/records.h"
#include "net/client.h"

// How a pack's archive comes from the store of private packages: by a link that the service signs for a minute.
namespace workshop {

// What the service tells of a version, in its answers on listings and on downloads. Only the format and the game that
// the Workshop installs are accepted.
struct Manifest {
    std::string listing_id, format, project_id;
    std::string publication_id, version, archive_sha256;
    std::uint64_t archive_bytes = 0;
    static const json::Record table;
};
Result<mod_folder::Pack> accept_manifest(Manifest manifest, std::string_view listing_id);
std::unexpected<Error> publication_changed();

struct PackRequest {
    Store& store;
    net::Client& client;
    std::stop_token stop;
    std::string listing_id;
    mod_folder::Pack pack;
    bool restores = false;                                    // an earlier version, which has a permission of its own
};

// The archive's bytes, at the player's speed limit. When the connection breaks, it goes on once with a fresh link.
class PackDownload {
public:
    // From `offset` on, or from the start when the store sends the whole archive again.
    static Result<PackDownload> open(const PackRequest& request, std::uint64_t offset);

    std::uint64_t start() const { return begin; }
    // 0 is the end. Refuses once the player's settings pause downloads.
    Result<std::size_t> read(std::span<std::byte> into);
    // What the service wants to be told when the archive is complete, if anything.
    const std::optional<std::string>& receipt() const { return report; }

private:
    PackDownload(const PackRequest& request, net::Stream body, std::uint64_t begin, std::optional<std::string> report)
        : request(request), body(std::move(body)), begin(begin), position(begin), report(std::move(report)) {}
    Result<> go_on();
    PackRequest request;
    net::Stream body;
    std::uint64_t begin, position;
    std::optional<std::string> report;
    bool has_recovered = false;
    std::uint64_t turn = 0;                                   // below the speed limit
};

// Tells the service of complete downloads. That may take two seconds each, and nobody waits for it.
class Reports {
public:
    void send(const PackRequest& request, const std::string& receipt);

private:
    Workers sending{1};
};

}
