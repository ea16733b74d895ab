#pragma once
#include "base/result.h"
#include "preferences/records.h"

// The places in the main window that other windows, the tray, shortcuts and web pages can send the player to.
namespace community {

// Each as its text alone.
struct PersonPage { std::string handle; static const json::Record table; };             // empty: the player's own list
struct GamePage { std::string id; static const json::Record table; };
struct GameEnhancerPage { std::string id; static const json::Record table; };
struct GameGuidesPage { std::string id; static const json::Record table; };
struct CreatorPage { std::string handle; static const json::Record table; };
struct CatalogueCreatorPage { std::string number; static const json::Record table; };
struct PrivatePreview { std::string publication_id; static const json::Record table; };

enum class LibrarySection : std::uint8_t {
    library, mods, downloads, settings, profile, play_next, favorites, group_chats, add_game, web_browser, web_neural_arena
};
enum class InboxSource : std::uint8_t {
    creators, discussions, calendar, wishlist, workshop, workshop_replies, groups, friends, guide_reviews,
    play_invitations, playtests, testlab_replies, testlab_decisions, testlab_builds
};
enum class CommunitySection : std::uint8_t { overview, posts, events };

struct PlaytestInvitationTarget { std::string game_id, invitation_id; static const json::Record table; };
struct PlaytestRoundTarget { std::string game_id, campaign_id; static const json::Record table; };
struct WorkshopPackTarget { std::string space_id, listing_id; static const json::Record table; };
struct WorkshopCollectionTarget { std::string id; std::uint8_t revision = 0; static const json::Record table; };
using preferences::CollectionHandoff;
struct CommunityGroupTarget {
    std::string group_id;
    CommunitySection section = CommunitySection::overview;
    std::string item_id;                                      // of a post or an event; empty: the whole section
    static const json::Record table;
};
struct GuideEditionTarget { std::string id; std::optional<std::uint32_t> edition; static const json::Record table; };
struct DiscussionTarget { std::string thread_id; std::optional<std::string> post_id; static const json::Record table; };
struct MarketplaceSearch { std::map<std::string, std::string> filters; static const json::Record table; };

struct LibraryTarget
    : std::variant<PersonPage, GamePage, GameEnhancerPage, GameGuidesPage, CreatorPage, CatalogueCreatorPage,
                   LibrarySection, PlaytestInvitationTarget, PlaytestRoundTarget, PrivatePreview, WorkshopPackTarget,
                   MarketplaceSearch, WorkshopCollectionTarget, CollectionHandoff, CommunityGroupTarget,
                   GuideEditionTarget, DiscussionTarget, InboxSource> {
    using variant::variant;
    static const json::Choice table;
};

// "Choose a current library game or community page." when a value of the target cannot be.
Result<> validate_library_target(const LibraryTarget& target);

// What a link of the program's own scheme asks for; nothing when it is none.
std::optional<LibraryTarget> parse_deep_link(std::string_view link);

bool is_handle(std::string_view text, std::size_t least = 4, std::size_t most = 32);
bool is_catalogue_slug(std::string_view text);
bool is_catalogue_creator(std::string_view text);             // a number of 1 to 20 digits
bool is_community_id(std::string_view text);                  // a canonical UUID as the web service makes them

}

template <> inline constexpr json::Spelling json::names<community::LibrarySection>[] = {
    "library", "mods", "downloads", "settings", "profile", "play-next", "favorites", "group-chats", "add-game",
    "web-browser", "web-neural-arena"};
template <> inline constexpr json::Spelling json::names<community::InboxSource>[] = {
    "creators", "discussions", "calendar", "wishlist", "workshop", "workshop-replies", "groups", "friends",
    "guide-reviews", "play-invitations", "playtests", "testlab-replies", "testlab-decisions", "testlab-builds"};
template <> inline constexpr json::Spelling json::names<community::CommunitySection>[] = {"overview", "posts", "events"};
