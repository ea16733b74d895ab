#pragma once
#include "core/core.h"
#include "media/fetch_error.h"
#include "media/records.h"
#include <functional>
#include <stop_token>

namespace net { class Client; }

namespace media {

class Service;

// The service, which is opened when it is first asked for.
class State {
public:
    State(Store& store, net::Client& client);
    ~State();
    // What every command and every scheme begins with. Answers why the service could not be opened, each time anew.
    Result<Service*> service();

private:
    struct Opened;
    const std::unique_ptr<Opened> opened;
};

// How a file was last reached. A copy stands in for a service in trouble ("cached-fallback").
enum class Mode : std::uint8_t { network, cached, cached_fallback, unavailable, idle };

inline constexpr std::uint64_t section_size = 1'048'576;      // files come and are kept in such pieces

// Public media, from the community service or from the copies on this computer. Every call blocks: for the disk, many
// for the network too. Files are named by the digests that the galleries loaded so far tell.
class Service {
public:
    ~Service();

    // A page of the project's galleries, with `transport`: {mode, capturedAt, warning}.
    Result<json::Value> load_gallery_page(const std::string& project, const std::optional<std::string>& after);

    // The file of that digest; a thumbnail is a picture of its own.
    Result<Asset> find_reviewed_asset(std::string_view sha256);
    // Where the file's sections may come from now. They may be fetched only after `network`.
    Fetched<Mode> confirm_media_transport(const Asset& asset);
    Fetched<std::string> media_section(const Asset& asset, std::uint64_t number, bool may_fetch,
                                       std::stop_token stop = {});
    void record_transport(const std::string& sha256, Mode mode, std::optional<std::string> warning = {});
    void withdraw_media(const std::string& sha256);           // it is public no more
    bool complete_copy_verified(const Asset& asset);

    // Copies to keep. Their status is {hash, sizeBytes, cachedBytes, complete, kept, capturedAt, downloading,
    // transport: {mode, warning}}; `progress` gets it after each section.
    using Progress = std::function<void(const json::Value& status)>;
    Result<json::Value> save_media_copy(const std::string& sha256, const Progress& progress, std::stop_token stop = {});
    Result<json::Value> media_copy_status(const std::string& sha256);
    Result<> cancel_media_download(const std::string& sha256);
    Result<> remove_media_copy(const std::string& sha256);
    Result<> release_media_copy(const std::string& sha256);   // it stays until its room is wanted
    Result<> clear_media_cache();
    // {bytes, reservedBytes, byteLimit, chunks, chunkLimit, documents, kept: [digest]}
    Result<json::Value> media_cache_summary();

private:
    friend class State;
    struct Parts;
    explicit Service(std::unique_ptr<Parts> parts);
    const std::unique_ptr<Parts> parts;
};

}

template <> inline constexpr json::Spelling json::names<media::Mode>[] = {"network", "cached", "cached-fallback", "unavailable", "idle"};
