/*
 * Turns the data of an action into the query at the end of its address, letting through only the
 * fields that a table names for that area and action. append_allowed_query finds the row with
 * allowed_for, has marketplace data checked more strictly, then walks the row's fields, turns each
 * value into text with text_of and holds it against longest_value. Outside the marketplace,
 * unknown fields and values of an unfit form are dropped without a word, while a value that is too
 * long fails the request. The address is changed only at the very end, so a failure leaves it as
 * it was.
 */
#include "community/query.h"
#include "base/address.h"
#include "base/text.h"
#include "json/read.h"
#include <algorithm>

namespace community {
namespace {

// The fields of some actions' questions, in the order in which they are sent.
struct Allowed {
    // Holds words with blanks between them, compared whole by has_word, so one row can serve
    // several actions.
    std::string_view area, actions;                           // none: all that no earlier row names
    std::string_view fields;
};

// Guides show the picture of a submission by other fields than those of a guide.
constexpr Allowed submitted_illustration = {"guides", "illustration", "id image view submission"};

// The first row that fits wins, so an area's row without actions must stand after its other rows:
// placed before "draft-history", the general guides row would hide it and its accountKey would be
// dropped. A row without fields lets nothing through. A new field has to be added to the row that
// its action really reaches, since rows are not merged.
constexpr Allowed allowed[] = {
    {"hub", "profile-gallery", "galleryKind galleryProfile asVisitor"},
    {"hub", "gallery-video-captions", "id asVisitor"},
    {"hub", "gallery-image", "id variant asVisitor"},
    {"hub", "media-engagement", "id kind before asVisitor"},
    {"hub", "guestbook", "kind profile before asVisitor"},
    {"hub", "game-privacy", "gameId q view accountKey"},
    {"hub", "progress-comparison", "gameId"},
    {"hub", "library-preferences", "accountKey shares share"},
    {"hub", "private-library-game-tags", "accountKey gameId list q after"},
    {"hub", "year-recap", "accountKey year"},
    {"hub", "reading-controls library-continue-playing", "accountKey"},
    {"hub", "profile-workshop profile-games shared-wishlist", "handle accountKey view asVisitor"},
    {"hub", "profile-guides", "handle accountKey view asVisitor after q"},
    {"hub", "edition-recommendations", "gameId view accountKey"},
    {"hub", "project-follows", "accountKey view kind system after revision"},
    {"hub", "library-wishlist", "accountKey gameId q"},
    {"hub", "library-play-next library-favourites", "accountKey gameId"},
    {"hub", "steam-credit-follows", "accountKey role credit view after"},
    {"hub", "community-game-tags", "accountKey gameId view label status after"},
    {"hub", "", "handle q after asVisitor"},
    {"guides", "submission", "id"},
    {"guides", "peer-alerts", "accountKey view after id image"},
    {"guides", "draft-history", "id accountKey revision"},
    {"guides", "", "id edition image report view after state sort project category q"},
    {"friends", "activity", "after gallery completions"},
    {"friends", "completion-posts", "accountKey"},
    {"friends", "play-plan-calendar", "accountKey id revision"},
    {"friends", "play-shortlist", "accountKey relationshipId"},
    {"friends", "play-plans looking-to-play challenges", "accountKey gameSearch"},
    {"friends", "", "view q after handle key group"},
    {"support", "", "id publication before seq after view"},
    {"messages", "watch", "id clip"},
    {"messages", "", "id groupId channelId before after focus filter q handle recipientId key"},
    {"curators", "", "id spaceId slug view q after unread language key reviewId verdict"},
    {"creators", "catalogue-profiles", "query page"},
    {"creators", "catalogue-profile", "id owner"},
    {"creators", "catalogue-editor", "id"},
    {"creators", "catalogue-posts catalogue-follow", "id preview"},
    {"creators", "creator-notification-settings", "id kind"},
    {"creators", "",
     "id spaceId listingId slug view q after head unread handle recipientId key kind status state reviewId "
     "catalogue"},
    {"playtests", "directory owned", "after"},
    {"playtests", "applicants", "gameId campaignId page"},
    {"playtests", "invitations", "gameId campaignId"},
    {"playtests", "applications", "page"},
    {"playtests", "shortlist", "accountKey"},
    {"playtests", "my-plans my-plan-results", "accountKey after"},
    {"playtests", "my-plan-result", "accountKey id"},
    {"playtests", "plan-results", "gameId campaignId edition page"},
    {"playtests", "", "gameId invitationId campaignId"},
    {"community-groups", "detail", "id memberPage"},
    {"community-groups", "snapshot", "view q page game"},
    {"community-groups", "game-lookup", "q"},
    {"community-groups", "post", "groupId postId page"},
    {"community-groups", "posts", "groupId kind page"},
    {"community-groups", "events", "groupId view page"},
    {"community-groups", "public-event event", "groupId eventId"},
    {"community-groups", "event-reminders", "summary"},
    {"community-groups", "", "groupId page"},
    {"release-calendar", "", "projectId view"},
    {"overlay-notes", "", "gameId accountKey view"},
    {"project-media", "", "spaceId projectId after view key id galleryId"},
    {"marketplace", "catalogue",
     "q type platform project version sort after personal titleCursor originalData release"},
    {"marketplace", "catalogue-listing", "spaceId listingId personal"},
    {"marketplace", "catalogue-cards", "ids"},
    {"marketplace", "listing-reviews", "listingId publicationId sort stars after"},
    {"marketplace", "support-analytics", "listingId days"},
    {"marketplace", "workshop-subscription workshop-publication-status", "listingId"},
    {"marketplace", "workshop-reviews workshop-reviews-viewer", "storefrontPublicationId after sort"},
    {"marketplace", "workshop-versions", "storefrontPublicationId after"},
    {"marketplace", "workshop-collection", "id revision"},
    {"marketplace", "workshop-collection-directory", "q after available"},
    {"marketplace", "workshop-collection-packs", "q after"},
    {"marketplace", "workshop-collection-drafts", "accountKey draftId"},
    {"marketplace", "workshop-collections", "id"},
    {"marketplace", "workshop-saved-collections", "id after view"},
    {"marketplace", "listing-report-queue workshop-review-moderation", "state after"},
    {"marketplace", "workshop-rollback-release listing-report-status workshop-requirements", "publicationId"},
    {"marketplace", "workshop-reply-inbox workshop-feedback-history", "accountKey after"},
    {"marketplace", "workshop-rollback-reviews listing-report-history listing-review-history", "after"},
    {"marketplace", "wishlist", "listingId after order release offset q"},
    {"marketplace", "wishlist-alerts", "summary after"},
    {"marketplace", "workshop-subscriber-alerts", "summary unread after"},
    {"marketplace", "workshop-feedback-status workshop-feedback", "storefrontPublicationId"},
    {"marketplace", "builds", "listingId after format"},
    {"marketplace", "release-review-history release-review-queue build-queue", "after format"},
    {"marketplace", "preview-report-inbox preview-report-history",
     "listingId publicationId ownershipRevision after followups mode status category"},
    {"marketplace", "release-review release-status build-review", "id listingRevision ownershipRevision format"},
    {"marketplace", "preview-report-screenshot", "accountKey reportId listingId ownershipRevision"},
    {"marketplace", "preview-inbox-summary", ""},
    {"marketplace", "preview-inbox", "accountKey page unread"},
    {"marketplace", "preview-report-replies", "unread after"},
    {"marketplace", "",
     "id spaceId listingId publicationId handle after before key revision ownershipRevision listingRevision q type "
     "platform"},
    {"collectibles", "", ""},
    {"", "", "id project q after before tail kind filter status key post listing"},
};

// The row can depend on the data as well as the action: guides' "illustration" with the view
// "submission" may send id, image, view and submission, while with another view it falls to the
// general guides row. The result refers to a constant table, so it stays valid after the call.
const Allowed& allowed_for(const Area& area, std::string_view action, const json::Value& data) {
    auto* view = data.find<std::string>("view");
    if (&area == &guides && action == "illustration" && view && *view == "submission") return submitted_illustration;
    // The search is not checked for failure because the last row has neither area nor actions and
    // so fits whatever is asked. Removing that row, or putting others after it, would break this.
    return *std::ranges::find_if(allowed, [&](const Allowed& row) {
        return (row.area.empty() || row.area == area.name) && (row.actions.empty() || has_word(row.actions, action));
    });
}

// The marketplace takes no field that it does not know, and none of another form.
Result<> check_marketplace_query(std::string_view fields, const json::Object& data) {
    // Names are gone through first, so an unknown field is reported even when an earlier field has
    // a bad value. Its value does not matter: a null under an unknown name fails too.
    for (auto& [name, value] : data)
        if (!has_word(fields, name)) return fail("Choose a supported marketplace query field.");
    for (auto& [name, value] : data) {
        // What is not a whole number becomes 0 and so falls outside the range. A revision of 1 or
        // 1,000,000,000 passes; 0, 1.5 and the text "7" do not.
        const auto number = value.whole().value_or(0);
        const bool is_current = number >= 1 && number <= 1'000'000'000;
        if (name == "before") {
            if (!is_current) return fail("Choose a current listing-history cursor.");
        } else if (has_word("revision listingRevision ownershipRevision", name)) {
            // All other marketplace fields must be text, even those that look like numbers. An
            // `after` of 12 is refused here, although text_of would have sent it.
            if (!is_current) return fail("Choose a current listing revision.");
        } else if (!std::holds_alternative<std::string>(value)) return fail("Choose a valid marketplace query value.");
    }
    return {};
}

// Fractions count as well, which is enough for a cursor; the counts in text_of ask for whole()
// alone.
bool is_number(const json::Value& value) {
    return value.whole() || std::holds_alternative<std::int64_t>(value) || std::holds_alternative<double>(value);
}

// The value as it is sent. What has another form than the field's is left out.
std::optional<std::string> text_of(const Area& area, std::string_view name, const json::Value& value) {
    // Text is taken for any field, before the rules for numbers are looked at, so a page given as
    // "2" passes in every area.
    if (auto* text = std::get_if<std::string>(&value)) return *text;
    // Numbers are sent only for these fields in these areas: an `after` of 12 becomes "12" for
    // guides but is left out for hub.
    const bool is_cursor = has_word("guides support messages creators marketplace", area.name) &&
                           has_word("seq head after before edition revision listingRevision ownershipRevision", name);
    // A year may be a number in any area, a page only in these two. True and false fit neither
    // rule, so a flag such as asVisitor is sent only if it comes as text.
    const bool is_count = name == "year" || (name == "page" && has_word("creators community-groups", area.name));
    if ((is_cursor && is_number(value)) || (is_count && value.whole())) return json::compact(value);
    return std::nullopt;
}

// Gives the limit in bytes of the text before it is encoded for the address. The order of the
// tests matters: `q` and `version` have their limit in every area, and only `after` gets past the
// test for 160 to the limits that depend on area and action.
std::size_t longest_value(const Area& area, std::string_view action, std::string_view name, const json::Value& data) {
    if (name == "q" || name == "version") return 320;
    if (name == "credit") return 2'048;
    if (name == "ids") return 443;
    if (name != "after") return 160;
    if (&area == &hub && action == "project-follows") return 1'600;
    if (&area != &marketplace || action != "catalogue") return 256;
    // In the order of titles, a page of the catalogue begins after a whole title.
    auto *sort = data.find<std::string>("sort"), *after = data.find<std::string>("after");
    // All three signs are needed for the longer limit. A cursor of 900 bytes that starts with
    // "T1_" passes when sort is "title", but fails with another sort or none, where 256 holds.
    return sort && *sort == "title" && after && after->starts_with("T1_") ? 1'024 : 256;
}

}

// Expects an address without a query, since it adds the question mark itself. Marketplace data
// must be an object, because std::get throws on any other kind of value.
Result<> append_allowed_query(std::string& address, const Area& area, std::string_view action,
                              const json::Value& data) {
    const std::string_view fields = allowed_for(area, action, data).fields;
    // Compares names, as the table does, so another Area object with the marketplace's name is
    // checked in the same way. This has to come before the loop below, which would pass over
    // unknown fields in silence.
    if (area.name == marketplace.name) TRY(check_marketplace_query(fields, std::get<json::Object>(data)));

    std::vector<std::pair<std::string, std::string>> pairs;
    // Going through the row and not the data fixes the order of the query. For hub's "year-recap",
    // a year of 2024 and an accountKey of "k" give "?accountKey=k&year=2024", whichever came first
    // in the data.
    for (auto name : words(fields)) {
        auto* value = data.find(name);
        auto text = value ? text_of(area, name, *value) : std::nullopt;
        if (!text) continue;
        // A value that is too long is refused, not cut, since a shortened cursor or key would mean
        // something else.
        if (text->size() > longest_value(area, action, name, data)) return fail("That search is too long.");
        pairs.emplace_back(name, std::move(*text));
    }
    // These two are added after the check because they are not among the fields of the row: a page
    // that sent them itself would be refused. They go out even when the data is empty.
    if (&area == &marketplace && action == "saved-searches")
        pairs.insert(pairs.end(), {{"originalDataFilter", "1"}, {"releaseFilter", "1"}});
    // With nothing to send, the address stays without a question mark.
    if (!pairs.empty()) address += "?" + encode_form(pairs);
    return {};
}

}
