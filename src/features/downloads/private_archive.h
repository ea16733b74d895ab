#pragma once
#include "base/result.h"
#include "json/table.h"
#include "net/client.h"

// Archives in the store of private packages: reviewed builds, each with its listing's and its own id in its address.
namespace downloads {

// Leads to one for a minute. A member of the community service's answer to whoever may have it.
struct ArchiveTicket {
    std::string download_url, download_expires_at;
    static const json::Record table;
};

struct PrivateArchive {
    std::string listing_id;
    std::optional<std::string> build_id;                      // none: any build of the listing
    std::uint64_t bytes = 0;
    std::string sha256;
};

// Whether an answer is the archive from `start` to its end, and nothing else.
bool is_range_answer(int status, std::optional<std::string_view> content_range, std::uint64_t start,
                     std::uint64_t total);

// What the player reads when something is wrong.
struct ArchiveWording { const char *invalid_link, *unopened, *no_answer, *unexpected; };

// From `offset` on, or from the start when the store sends it whole again and that is allowed.
struct OpenArchive { net::Stream body; std::uint64_t start = 0; };
enum class Restart : bool { refused, allowed };
Result<OpenArchive> open_private_archive(net::Client& client, const PrivateArchive& archive,
                                         const ArchiveTicket& ticket, const ArchiveWording& wording,
                                         std::stop_token stop, std::uint64_t offset = 0,
                                         Restart restart = Restart::allowed);

}
