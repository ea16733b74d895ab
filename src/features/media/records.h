#pragma once
#include "json/table.h"

// What creators published of a project: pages of galleries, whose items show files that are named by their SHA-256.
namespace media {

struct Thumbnail {                                            // of a picture; a file of its own
    std::string sha256;
    std::uint64_t size_bytes = 0;
    std::string mime;
    std::uint32_t width = 0, height = 0;
    static const json::Record table;
    bool operator==(const Thumbnail&) const = default;
};

struct Metadata {
    std::string mime;
    std::optional<std::uint32_t> width, height;
    std::optional<double> duration;                           // seconds
    std::optional<bool> has_audio;
    std::optional<std::string> codec;
    std::optional<bool> fast_start;                           // plays before all of it is there
    std::optional<std::uint32_t> cue_count;                   // of captions
    std::optional<double> last_cue_end;
    std::optional<Thumbnail> thumbnail;
    static const json::Record table;
    bool operator==(const Metadata&) const = default;
};

inline constexpr std::string_view file_kinds[] = {"image", "video", "captions"};
inline constexpr std::span item_kinds = std::span(file_kinds).first<2>();
inline constexpr std::string_view audiences[] = {"general", "unrated", "mature"};
inline constexpr std::string_view all_warnings[] = {"gore", "sexual", "violence", "flashing"};

struct Asset {
    std::string id, kind, sha256;
    std::uint64_t size_bytes = 0;
    Metadata metadata;
    static const json::Record table;
    bool operator==(const Asset&) const = default;
};

struct Track {                                                // captions of a video in one language
    std::string asset_id, language, label;
    static const json::Record table;
};

struct Item {
    std::string asset_id, kind;
    std::string caption, context, platform, build, language, source_url, credit;
    bool spoiler = false;
    std::string audience;
    std::vector<std::string> warnings;
    std::optional<std::string> category, poster_id;           // of videos
    std::vector<Track> captions;
    static const json::Record table;
};

struct Selection { std::vector<Item> items; static const json::Record table; };

struct Creator {
    std::string id;
    std::optional<std::string> slug;
    std::string title;
    static const json::Record table;
};

struct Gallery {
    std::string id, space_id, project_id;
    std::uint64_t number = 0;
    std::string published_at;
    Creator creator;
    Selection document;
    std::vector<Asset> assets;
    std::string content_version;
    static const json::Record table;
};

// One page. Its compact text is always the same for the same page: saved copies are known by the text's digest.
struct Document {
    std::uint32_t schema_version = 0;
    std::string project_id, captured_at;
    std::vector<Gallery> galleries;
    std::optional<std::string> next_cursor;                   // by which the page after it is asked for
    static const json::Record table;
};

}
