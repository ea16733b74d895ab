#pragma once
#include "core/core.h"
#include "media/cache.h"
#include "media/fetching.h"
#include "media/reach.h"
#include <deque>
#include <functional>

namespace media {

class RunningCopies;

// How a file or a page was last reached. A copy stands in for a service in trouble ("cached-fallback").
enum class Mode : std::uint8_t { network, cached, cached_fallback, unavailable, idle };

struct Transport { Mode mode = Mode::idle; std::optional<std::string> warning; static const json::Record table; };

struct LoadedPage {                                           // its keys beside a `transport` that has `capturedAt` too
    Document page;
    struct Transport { Mode mode; std::string captured_at; std::optional<std::string> warning; static const json::Record table; };
    Transport transport;
    static const json::Record table;
};

struct CopyStatus {
    CopyState copy;
    Transport transport;
    bool downloading = false;
    static const json::Record table;
};

// Public media, from the community service or from the copies on this computer. Every call blocks: for the disk, many
// for the network too. Files are named by the digests that the galleries loaded so far tell.
class Service {
public:
    Service(Store& store, net::Client& client, Cache cache, RunningCopies& copies);

    // A saved page waits but a moment for the service, and not at all for a minute after that, or until it answers.
    Result<LoadedPage> load_gallery_page(const std::string& project, const std::optional<std::string>& after);

    // The file of that digest; a thumbnail is a picture of its own.
    Result<Asset> find_reviewed_asset(std::string_view sha256);
    // Where the file's sections may come from now. They may be fetched only after `network`. A service in trouble is not
    // asked again for a minute about what is here, and a silent one not by all at once about the rest.
    enum class Ask : std::uint8_t { sparingly, always };
    Fetched<Mode> confirm_media_transport(const Asset& asset, Ask how = Ask::sparingly);
    Fetched<std::string> media_section(const Asset& asset, std::uint64_t number, bool may_fetch,
                                       std::stop_token stop = {});
    void record_transport(const std::string& sha256, Mode mode, std::optional<std::string> warning = {});
    void withdraw_media(const std::string& sha256);           // it is public no more
    bool complete_copy_verified(const Asset& asset);

    // Copies to keep. `progress` hears of each section.
    using Progress = std::function<void(const CopyStatus& status)>;
    Result<CopyStatus> save_media_copy(const std::string& sha256, const Progress& progress);
    Result<CopyStatus> media_copy_status(const std::string& sha256);
    Result<> cancel_media_download(const std::string& sha256);
    Result<> remove_media_copy(const std::string& sha256);
    Result<> release_media_copy(const std::string& sha256);   // it stays until its room is wanted
    Result<> clear_media_cache();
    Result<CacheSummary> media_cache_summary();

private:
    using Turn = Guarded<std::monostate>;                     // of those who want sections of the same file
    struct LivePage { SharedPage page; std::optional<std::string> after; };

    bool is_offline();
    Result<SharedPage> saved_gallery_page(const std::string& project, const std::optional<std::string>& after);
    void remember(SharedPage page, const std::optional<std::string>& after);
    Result<std::shared_ptr<Turn>> turn_for(const std::string& sha256);
    Fetched<> keep_section(const Asset& asset, std::uint64_t number, std::string_view bytes);
    Result<CopyStatus> fetch_copy(const Asset& asset, const Progress& progress, const std::stop_token& stop);

    Store& store;
    net::Client& client;
    RunningCopies& copies;
    Reach reach;
    Guarded<std::map<std::string, std::weak_ptr<Turn>>> turns{Rank::leaf, "Media download busy."};
    Guarded<Cache> cache;
    Guarded<std::deque<LivePage>> live{Rank::leaf, "Media cache busy."};      // loaded since the start, the last first
    Guarded<std::map<std::string, Transport>> transports{Rank::leaf, "Media cache busy."};
};

// What commands and schemes begin with: the service is opened when it is first asked for.
class State {
public:
    State(Store& store, net::Client& client) : store(store), client(client) {}
    Result<Service*> service();                               // or why it could not be opened

private:
    Result<std::unique_ptr<Service>> open();
    Store& store;
    net::Client& client;
    std::once_flag asked;
    Result<std::unique_ptr<Service>> opened = fail("Public media is unavailable.");
};

}

template <> inline constexpr json::Spelling json::names<media::Mode>[] = {"network", "cached", "cached-fallback", "unavailable", "idle"};
