/*
 * Describes the library targets for JSON, checks their values and reads them from deep links. A
 * target arrives either as JSON, shaped by the tables and then checked by validate_library_target,
 * or as a link, which parse_deep_link turns into one. Both ways end in the same set of fits
 * overloads, so a rule about values belongs there and holds for both. The functions that follow a
 * link only cut up its path and refuse what fits could not notice.
 */
#include "community/library_target.h"
#include "base/text.h"
#include "base/uuid.h"
#include "catalogue/games.h"
#include "shell/configuration.h"
#include <algorithm>
#include <charconv>
#include <fmt/format.h>

using json::lenient, json::required, json::strict;

namespace community {

constinit const json::Record PersonPage::table = {"PersonPage", lenient, {required("", &PersonPage::handle)}, true};
constinit const json::Record GamePage::table = {"GamePage", lenient, {required("", &GamePage::id)}, true};
constinit const json::Record GameEnhancerPage::table = {"GameEnhancerPage", lenient, {required("", &GameEnhancerPage::id)}, true};
constinit const json::Record GameGuidesPage::table = {"GameGuidesPage", lenient, {required("", &GameGuidesPage::id)}, true};
constinit const json::Record CreatorPage::table = {"CreatorPage", lenient, {required("", &CreatorPage::handle)}, true};
constinit const json::Record CatalogueCreatorPage::table = {
    "CatalogueCreatorPage", lenient, {required("", &CatalogueCreatorPage::number)}, true};
constinit const json::Record PrivatePreview::table = {
    "PrivatePreview", lenient, {required("", &PrivatePreview::publication_id)}, true};
constinit const json::Record MarketplaceSearch::table = {
    "MarketplaceSearch", lenient, {required("", &MarketplaceSearch::filters)}, true};

constinit const json::Record PlaytestInvitationTarget::table = {"PlaytestInvitationTarget", strict, {
    required("gameId", &PlaytestInvitationTarget::game_id), required("invitationId", &PlaytestInvitationTarget::invitation_id)}};
constinit const json::Record PlaytestRoundTarget::table = {"PlaytestRoundTarget", strict, {
    required("gameId", &PlaytestRoundTarget::game_id), required("campaignId", &PlaytestRoundTarget::campaign_id)}};
constinit const json::Record WorkshopPackTarget::table = {"WorkshopPackTarget", strict, {
    required("spaceId", &WorkshopPackTarget::space_id), required("listingId", &WorkshopPackTarget::listing_id)}};
constinit const json::Record WorkshopCollectionTarget::table = {"WorkshopCollectionTarget", strict, {
    required("id", &WorkshopCollectionTarget::id), required("revision", &WorkshopCollectionTarget::revision)}};
constinit const json::Record CommunityGroupTarget::table = {"CommunityGroupTarget", strict, {
    required("groupId", &CommunityGroupTarget::group_id), required("section", &CommunityGroupTarget::section),
    required("itemId", &CommunityGroupTarget::item_id)}};
constinit const json::Record GuideEditionTarget::table = {"GuideEditionTarget", strict, {
    required("id", &GuideEditionTarget::id), required("edition", &GuideEditionTarget::edition)}};
constinit const json::Record DiscussionTarget::table = {"DiscussionTarget", strict, {
    required("threadId", &DiscussionTarget::thread_id), required("postId", &DiscussionTarget::post_id)}};

// The words stand in the order of the variant's alternatives: "people" for PersonPage first,
// "inbox" for InboxSource last. A new alternative needs its word at the same position.
constinit const json::Choice LibraryTarget::table = {"LibraryTarget", "screen", "value", {
    "people", "game", "game-rtx", "guides", "creator", "catalogue-creator", "section", "playtest-invitation",
    "playtest-round", "private-preview", "workshop-pack", "marketplace-search", "workshop-collection",
    "library-collection", "community-group", "guide-edition", "discussion", "inbox"}};

// The length is checked first, so front and back are not read from an empty text. This holds as
// long as least is 1 or more.
bool is_handle(std::string_view text, std::size_t least, std::size_t most) {
    return is_name(text, least, most) && is_small_letter(text.front()) && text.back() != '-';
}
// Unlike a handle, a slug need not begin with a small letter; at its ends only a hyphen is barred.
bool is_catalogue_slug(std::string_view text) {
    return is_name(text, 1, 96) && text.front() != '-' && text.back() != '-';
}
// Refusing a leading zero leaves each number one spelling, and rules out "0" itself. The number
// stays text because 20 digits can exceed 64 bits.
bool is_catalogue_creator(std::string_view text) {
    return !text.empty() && text.size() <= 20 && text[0] != '0' && std::ranges::all_of(text, is_digit);
}
bool is_community_id(std::string_view text) {
    if (!is_canonical_uuid(text)) return false;
    // Parsing cannot come back empty here, since the canonical form was checked above.
    const Uuid id = *Uuid::parse(text);
    // The top two bits of byte 8 hold the UUID variant and must be 10: 0xA3 >> 6 is 2 and passes,
    // 0xC0 >> 6 is 3 and does not. The all-zero UUID fails already by its version, 0.
    return id.version() >= 1 && id.version() <= 5 && id.bytes[8] >> 6 == 2;
}

namespace {

// An empty handle is valid from JSON, while a link without one is turned away earlier, in person.
bool fits(const PersonPage& page) { return page.handle.empty() || is_handle(page.handle); }
// Only the form of the id is checked for these pages. Links to a game also need it in the
// catalogue, which known_game sees to.
bool fits(const GamePage& page) { return is_catalogue_slug(page.id); }
bool fits(const GameEnhancerPage& page) { return is_catalogue_slug(page.id); }
bool fits(const GameGuidesPage& page) { return is_catalogue_slug(page.id); }
bool fits(const CreatorPage& page) { return is_handle(page.handle, 3, 40); }
bool fits(const CatalogueCreatorPage& page) { return is_catalogue_creator(page.number); }
bool fits(LibrarySection) { return true; }
bool fits(InboxSource) { return true; }
bool fits(const PrivatePreview& preview) { return is_community_id(preview.publication_id); }
// A playtest target must name a game of the catalogue however it arrives, by JSON or by link.
bool fits(const PlaytestInvitationTarget& target) {
    return is_catalogue_slug(target.game_id) && is_community_id(target.invitation_id) && catalogue::find_game(target.game_id);
}
bool fits(const PlaytestRoundTarget& target) {
    return is_catalogue_slug(target.game_id) && is_community_id(target.campaign_id) && catalogue::find_game(target.game_id);
}
bool fits(const WorkshopPackTarget& target) { return is_community_id(target.space_id) && is_community_id(target.listing_id); }
bool fits(const WorkshopCollectionTarget& target) {
    return is_community_id(target.id) && target.revision >= 1 && target.revision <= 40;
}
bool fits(const CollectionHandoff& target) { return is_name(target.id, 1, 100) && is_sha256_text(target.owner_tag); }
// An item belongs to posts or events, so an overview that names one is refused. An empty item
// stands for the whole section and is fine with each of the three.
bool fits(const CommunityGroupTarget& target) {
    if (!is_community_id(target.group_id)) return false;
    return target.item_id.empty() || (target.section != CommunitySection::overview && is_community_id(target.item_id));
}
bool fits(const GuideEditionTarget& target) {
    return is_community_id(target.id) && (!target.edition || (*target.edition >= 1 && *target.edition <= 999'999'999));
}
bool fits(const DiscussionTarget& target) {
    return is_community_id(target.thread_id) && (!target.post_id || is_community_id(*target.post_id));
}

// One bad filter spoils the search, and so does having none. An unknown key falls through to the
// final false. A version means something only beside a project: {"version": "1.2"} alone is
// refused, but passes once a valid "project" is in the map as well.
bool fits(const MarketplaceSearch& search) {
    for (auto& [key, value] : search.filters) {
        if (!text_within(value, 1, 96) || trim(value) != value) return false;
        const bool allowed =
            key == "q" ? count_characters(value) <= 80
            : key == "version" ? count_characters(value) <= 80 && search.filters.contains("project")
            : key == "project" ? is_catalogue_slug(value)
            : key == "type" ? is_one_of(value, {"mod", "game", "tool", "soundtrack"})
            : key == "sort" ? is_one_of(value, {"title", "oldest", "rating"})
            : key == "release" ? is_one_of(value, {"released", "development", "unconfirmed"})
            : key == "platform" ? is_one_of(value, {"Linux", "macOS", "Windows"})
            : key == "originalData" ? is_one_of(value, {"required", "optional"})
            : false;
        if (!allowed) return false;
    }
    return !search.filters.empty();
}

// Every alternative needs its own overload above. One without it would convert back to a
// LibraryTarget, and this function would call itself without end.
bool fits(const LibraryTarget& target) { return std::visit([](const auto& page) { return fits(page); }, target); }

}

Result<> validate_library_target(const LibraryTarget& target) {
    if (!fits(target)) return fail("Choose a current library game or community page.");
    return {};
}

namespace {

struct Halves { std::string first; std::optional<std::string> rest; };
// Cuts at the first slash only: "a/b/c" gives "a" and "b/c". A missing rest differs from an empty
// one: "a" has none, "a/" has "".
Halves halves(std::string_view text) {
    const auto slash = text.find('/');
    if (slash == text.npos) return {std::string(text), {}};
    return {std::string(text.substr(0, slash)), std::string(text.substr(slash + 1))};
}

// Without a sign or leading zeros.
template <class N> std::optional<N> number(std::string_view text) {
    // Writing the value back and comparing it catches every misfit without looking at the error
    // code. "007" comes back as "7", "12x" as "12", and an empty text leaves 0, which is "0". For
    // an 8-bit number "300" is out of range, leaves 0 and is refused too.
    N value = 0;
    std::from_chars(text.data(), text.data() + text.size(), value);
    return fmt::to_string(value) == text ? std::optional(value) : std::nullopt;
}

std::optional<InboxSource> parse_inbox_source(std::string_view word) {
    auto found = std::ranges::find(json::names<InboxSource>, word, &json::Spelling::text);
    if (found == std::end(json::names<InboxSource>)) return {};
    // The position in the list of names becomes the enum value, so both must keep the same order.
    return InboxSource(found - json::names<InboxSource>);
}

// Compared with the whole path, so a trailing slash is accepted only where it has a row of its
// own. Spellings here are those of links and can differ from the JSON names: "library/favourites"
// leads to the section that JSON calls "favorites". Sections without a row, such as settings,
// cannot be reached by link.
constexpr std::pair<std::string_view, LibrarySection> sections[] = {
    {"library", LibrarySection::library},
    {"library/", LibrarySection::library},
    {"downloads", LibrarySection::downloads},
    {"downloads/", LibrarySection::downloads},
    {"profile/me", LibrarySection::profile},
    {"library/play-next", LibrarySection::play_next},
    {"library/favourites", LibrarySection::favorites},
    {"library/add-game", LibrarySection::add_game},
    {"library/add-game/", LibrarySection::add_game},
    {"web-browser", LibrarySection::web_browser},
    {"web-browser/", LibrarySection::web_browser},
    {"web-browser/neural-arena", LibrarySection::web_neural_arena},
    {"web-browser/neural-arena/", LibrarySection::web_neural_arena},
};

using Found = std::optional<LibraryTarget>;

template <class Page> Found known_game(std::string_view id) {
    if (!catalogue::find_game(id)) return {};
    return Page{std::string(id)};
}
// Fills the two members in the order of their declaration, so the path has to name them in that
// order. Further slashes stay in the second part, for fits to judge.
template <class Pair> Found pair(std::string_view rest) {
    auto [first, second] = halves(rest);
    if (!second) return {};
    return Pair{first, *second};
}

// Reads "id", "id/posts" or "id/events", and either of the latter with an item after it.
// "id/posts/" is refused: its empty third part would otherwise pass as the whole section.
Found group(std::string_view rest) {
    const auto parts = split(rest, '/');
    CommunityGroupTarget target{.group_id = std::string(parts[0])};
    if (parts.size() > 3 || (parts.size() == 3 && parts[2].empty())) return {};
    if (parts.size() > 1) {
        if (parts[1] != "posts" && parts[1] != "events") return {};
        target.section = parts[1] == "posts" ? CommunitySection::posts : CommunitySection::events;
    }
    if (parts.size() > 2) target.item_id = parts[2];
    return target;
}

Found guide(std::string_view rest) {
    auto [id, edition] = halves(rest);
    GuideEditionTarget target{id};
    // Assigns and tests in one go: an edition that is present but no number refuses the link,
    // while an absent one leaves the choice open.
    if (edition && !(target.edition = number<std::uint32_t>(*edition))) return {};
    return target;
}

// The revision is required here: a missing one is read as an empty text, which is no number.
// Values from 41 to 255 get through this step and are refused by fits.
Found workshop_collection(std::string_view rest) {
    auto [id, revision] = halves(rest);
    auto counted = number<std::uint8_t>(revision.value_or(""));
    if (!counted) return {};
    return WorkshopCollectionTarget{id, *counted};
}

Found person(std::string_view handle) {
    // Refused here because fits would take the empty handle for the player's own list.
    if (handle.empty()) return {};
    return PersonPage{std::string(handle)};
}
Found catalogue_creator(std::string_view digits) { return CatalogueCreatorPage{std::string(digits)}; }
Found inbox(std::string_view word) {
    auto source = parse_inbox_source(word);
    if (!source) return {};
    return *source;
}
// A trailing slash leaves an empty post id, which fits refuses, so "thread/" is not read as the
// bare thread.
Found discussion(std::string_view rest) {
    auto [thread, post] = halves(rest);
    return DiscussionTarget{thread, post};
}
Found preview(std::string_view id) { return PrivatePreview{std::string(id)}; }

// A prefix of the path, and the function that makes a target from what comes after it.
struct Road { std::string_view start; Found (*follow)(std::string_view rest); };
// Each start ends in a slash and none begins another, so the order of the rows does not matter:
// "game/" cannot catch "game-rtx/".
constexpr Road roads[] = {
    {"library/collection/", pair<CollectionHandoff>},
    {"people/", person},
    {"catalogue-creator/", catalogue_creator},
    {"inbox/", inbox},
    {"discussion/", discussion},
    {"guides/", guide},
    {"groups/", group},
    {"playtest/", pair<PlaytestInvitationTarget>},
    {"playtest-round/", pair<PlaytestRoundTarget>},
    {"preview/", preview},
    {"workshop-pack/", pair<WorkshopPackTarget>},
    {"workshop-collection/", workshop_collection},
    {"game-rtx/", known_game<GameEnhancerPage>},
    {"game/", known_game<GamePage>},
};

}

// The scheme, "://" and the path are matched exactly, capitals included. Whole paths are tried
// before prefixes.
std::optional<LibraryTarget> parse_deep_link(std::string_view link) {
    constexpr std::string_view scheme = shell::deep_link_scheme, after = "://";
    if (!link.starts_with(scheme) || !link.substr(scheme.size()).starts_with(after)) return {};
    const auto path = link.substr(scheme.size() + after.size());
    for (auto& [whole, section] : sections) if (path == whole) return section;
    for (auto& [start, follow] : roads) {
        if (!path.starts_with(start)) continue;
        auto target = follow(path.substr(start.size()));
        // The first road whose start matches decides. If it yields nothing, or values that do not
        // fit, the link is refused without trying another.
        return target && fits(*target) ? target : std::nullopt;
    }
    return {};
}

}
