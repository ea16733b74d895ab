#pragma once
#include "json/table.h"
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

// What the player decides about games and about the launcher, as `preferences-v1.json` holds it. Times are milliseconds
// since 1970. Reading checks only types and ranges; what the values may be is told in validation.cc.
namespace preferences {

template <class T> using ByGame = std::map<std::string, T, std::less<>>;         // by the catalogue's game id

// The words of texts that the pages give a meaning.
inline constexpr std::string_view backlog_states[] = {"", "playing", "on-hold", "unplayed", "completed"};
inline constexpr std::string_view collection_colors[] = {"violet", "amber", "mint", "blue", "rose"};
inline constexpr std::string_view library_views[] = {"grid", "list"}, densities[] = {"comfortable", "compact"};
inline constexpr std::string_view library_orders[] = {"title", "recent", "added", "playtime"};

enum class ArtworkKind : std::uint8_t { card, hero, background, logo };

// Names of pictures in the covers folder, and the title that the player gave.
struct GameArtwork {
    std::optional<std::string> hero, background, logo, title;
    bool operator==(const GameArtwork&) const = default;
    static const json::Record table;
};

struct GamePreferences {
    std::map<std::string, std::uint64_t> achievements;        // ticked off by hand in earlier versions: when
    bool favorite = false;
    bool wishlist = false;
    bool library_saved = false;
    std::uint64_t wishlist_added_at = 0;                      // may outlast the wish, so that it can be restored
    bool hidden = false;
    bool ignored = false;                                     // by discovery
    bool followed = false;                                    // for its releases
    std::vector<std::string> collections;                     // the hand-picked ones that hold the game
    std::string notes;
    std::string backlog;                                      // how far the player is
    std::optional<std::string> cover;                         // the card picture's name in the covers folder
    std::optional<GameArtwork> artwork;
    bool pinned = false;
    std::vector<std::string> tags;
    std::string seen_release;
    bool operator==(const GamePreferences&) const = default;
    static const json::Record table;
};

struct PlaySession {
    std::uint64_t started_at = 0, ended_at = 0;
    std::uint64_t seconds = 0;
    std::optional<std::int32_t> exit_code;                    // none: the launcher ended the game
    std::optional<Uuid> play_session_id;
    bool operator==(const PlaySession&) const = default;
    static const json::Record table;
};

struct Activity {
    std::uint64_t total_seconds = 0;
    std::uint64_t launches = 0;
    std::uint64_t last_played = 0;
    std::uint64_t last_session_seconds = 0;
    std::vector<PlaySession> sessions;                        // newest first
    bool operator==(const Activity&) const = default;
    static const json::Record table;
};

// What the games of a smart collection have in common; empty texts ask for nothing.
struct CollectionRules {
    bool installed = false, favorite = false, unplayed = false;
    std::string platform, kind, backlog, tag;
    bool operator==(const CollectionRules&) const = default;
    static const json::Record table;
};

struct Collection {
    std::string id, name, color;
    std::optional<CollectionRules> rules;                     // none: the games are picked by hand
    static const json::Record table;
};

// A collection together with its hand-picked games, for a layout that leaves this computer.
struct PortableCollection {
    std::string id, name, color;
    std::optional<CollectionRules> rules;
    std::vector<std::string> games;
    bool operator==(const PortableCollection&) const = default;
    static const json::Record table;
};

struct Layout {
    std::string view, sort, density;
    std::vector<std::string> home_shelves;
    std::vector<PortableCollection> collections;
    bool operator==(const Layout&) const = default;
    static const json::Record table;
};

// Names a collection of a signed-in account's synced library.
struct CollectionHandoff {
    std::string id;
    std::string owner_tag;                                    // 64 hexadecimal digits that tie it to the account
    static const json::Record table;
};

struct Settings {
    std::vector<std::string> home_shelves = {"recent", "pinned", "featured"};    // built-in ones and collections
    bool offline = true;
    std::string view = "grid", sort = "title", density = "comfortable";
    bool pause_downloads_while_playing = true;
    bool check_updates_on_start = false;
    bool close_to_tray = true;
    std::uint32_t download_limit_kib = 0;                     // a second; 0 is no limit
    bool download_schedule = false;                           // downloads run only from start to end
    std::uint16_t download_start = 0, download_end = 360;     // minutes after local midnight; the end is outside
    static const json::Record table;
};

// Which of the player's interests a suggested game met.
struct DiscoveryMatch {
    bool genre = false, system = false;
    static const json::Record table;
};

// What discovery remembers for one account: filters, and the queue of games to look at.
struct Discovery {
    bool include_development = true;
    bool use_library_interests = true;
    ByGame<DiscoveryMatch> matches;                           // of games in the queue
    bool managed_only = false;
    std::string platform;                                     // counts while `systems` is empty
    std::vector<std::string> systems, genres, excluded_genres, excluded_tags;
    std::set<std::string> tag_excluded_projects;              // the games that carry an excluded tag
    std::vector<std::string> queue;
    std::uint64_t cursor = 0;                                 // the queue's length once it is finished
    std::vector<std::string> visited;
    std::uint32_t batch = 0;                                  // queues started so far
    std::uint64_t started_at = 0;
    static const json::Record table;
};

struct PreferencesDocument {
    std::uint32_t version = 1;
    ByGame<GamePreferences> games;
    std::vector<Collection> collections;
    ByGame<Activity> activity;
    Settings settings;
    std::vector<std::string> wishlist_order;
    Discovery discovery;                                      // counts while no account has one of its own
    static const json::Record table;
};

// The file: the document's members with one more beside them.
struct StoredPreferences {
    PreferencesDocument document;
    std::map<std::string, Discovery, std::less<>> discovery_accounts;            // by account key
    static const json::Record table;
};

}

template <>
inline constexpr json::Spelling json::names<preferences::ArtworkKind>[] = {"card", "hero", "background", "logo"};
