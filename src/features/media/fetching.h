#pragma once
#include "media/fetch_error.h"
#include "media/records.h"
#include "net/client.h"

// What is asked of the community service about public media. An answer counts only when all of it is as the gallery
// told. Blocks for up to 20 seconds.
namespace media {

inline constexpr std::uint64_t section_size = 1'048'576;      // files come, and are kept, in pieces of this size

inline std::uint64_t section_count(std::uint64_t size) { return size / section_size + (size % section_size != 0); }
std::uint64_t section_length(std::uint64_t size, std::uint64_t number);

inline constexpr const char* in_trouble = "The public media service is temporarily unavailable.";

// `patience` is for the first word of the answer; none at all means no limit.
Fetched<Document> fetch_gallery_page(net::Client& client, const std::string& project,
                                     const std::optional<std::string>& after, std::chrono::seconds patience = {});
// Whether the service still has exactly this file.
Fetched<> confirm_media_file(net::Client& client, const Asset& asset, std::chrono::seconds patience = {});
// The section's bytes. Whether they are the file's own, its digest tells once all of them are there.
Fetched<std::string> fetch_media_section(net::Client& client, const Asset& asset, std::uint64_t number,
                                         std::stop_token stop);

}
