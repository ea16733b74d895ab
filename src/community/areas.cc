/*
 * Holds, as constant tables, which actions each area of the service knows and how each is sent.
 * Area::route looks up an action's name and gives the first row that holds it, or null;
 * Route::method_for then settles the HTTP method from that row and the fields present in the data.
 * The actions of a row and the fields of a method are words in one text, parted by single spaces,
 * which words and has_word take apart. Two pairs of tables share the name in their first place but
 * know different actions, so it matters which table is asked.
 */
#include "community/areas.h"
#include "base/text.h"
#include <algorithm>

namespace community {
namespace {

using enum Trait;

// These two name no fields, so method_for gives their method whatever the data holds. It also
// falls back on get for a method whose fields are all absent.
constexpr Method get{"GET"}, post{"POST"};
// Lets one action both read and write: the request is a POST only if the data has one of these
// fields. With "operation", data that holds an operation goes as POST, and data without it as GET.
// Several fields are parted by spaces, and any one of them is enough.
constexpr Method post_with(const char* fields) { return {"POST", fields}; }
// The same rule with PUT: without a named field the request becomes a GET.
constexpr Method put_with(const char* fields) { return {"PUT", fields}; }

}

// The first two texts are the same, so a page cannot tell an invalid request from one that is too
// large. The entries must keep the order in which Wording declares its members, as the language
// asks of designated initializers.
constinit const Wording community_wording = {
    .invalid_request = "The community request is too large or invalid.",
    .too_large_request = "The community request is too large or invalid.",
    .unopened = "Could not open the community connection.",
    .unconfirmed = "The community service could not confirm this request. Your unsaved work is kept in this window.",
    .unreadable = "Could not read the community response.",
    .too_large = "The community response was too large.",
    .unexpected = "The community service returned an unexpected response.",
    .refused = "The community request failed."};

// Unlike the community texts, these tell an invalid request from one that is too large, and they
// speak of local achievements where the others speak of unsaved work. Of the tables here, only
// collectibles names this wording.
constinit const Wording collection_wording = {
    .invalid_request = "Invalid collection request.",
    .too_large_request = "Collection request is too large.",
    .unopened = "Could not open the collection connection.",
    .unconfirmed = "Could not reach your cloud collection. Your local achievements are kept.",
    .unreadable = "Could not read the collection response.",
    .too_large = "The collection response was too large.",
    .unexpected = "The collection service returned an unexpected response.",
    .refused = "The collection request failed."};

// Most rows here choose their method by the data. "profile" goes as PUT when a revision is given
// and as GET otherwise; "avatar" becomes a POST with either image or remove. "moderate", "report"
// and "review-profile-appeal" are plain posts even with empty data. Actions share a row only if
// all its other values suit them, so one that needs another number gets a row of its own.
constinit const Area hub = {"hub", "Unknown community action.", "*", {
    {get, 1'600'000, "moderation profile-appeals snapshot"},
    {get, 1'600'000, "gallery-image", 2'097'152, picture},
    {put_with("revision"), 1'600'000, "profile showcase"},
    {post_with("image remove"), 1'600'000, "avatar", 65'536, picture},
    {post, 1'600'000, "moderate report review-profile-appeal"},
    {post_with("operation"), 1'600'000,
        "card-inventory featured-media guestbook media-engagement profile-videos wishlist-sharing"},
    {post_with("operation"), 10'240, "year-recap"},
    {post_with("isPrivate"), 1'600'000, "game-privacy"},
    {post_with("operation"), 6'144, "library-continue-playing library-play-next profile-games"},
    {post_with("operation"), 2'048,
        "edition-recommendations library-game-progress profile-guides profile-workshop reading-controls"},
    {post_with("requestKey"), 1'600'000, "profile-appeal"},
    {post_with("operation"), 20'480, "shared-wishlist"},
    {post_with("operation"), 2'805'000, "profile-gallery"},
    {post_with("operation"), 24'000, "project-follows"},
    {post_with("operation"), 12'288, "library-favourites library-wishlist"},
    {post_with("audience"), 1'600'000, "progress-comparison"},
    {post_with("action"), 4'000'000, "library-preferences", 4'300'000},
    {post_with("action"), 2'048, "community-game-tags"},
    {post_with("following"), 4'096, "steam-credit-follows"},
    {post_with("operation"), 98'304, "gallery-video-captions"},
    {post_with("tags"), 3'072, "private-library-game-tags"}}};

// The third value spells out single words here, as it does for collectibles, where the other
// tables have a star or nothing. Like the lists of actions it is written in pieces that the
// language joins without a gap, so each piece but the last must end in a space: without it, two
// words would become one that matches neither.
constinit const Area forums = {"forums", "Unknown discussion action.",
    "account_changed answer_contact_unavailable forum_helpful_changed forum_helpful_ineligible listing_support_changed "
    "listing_support_unavailable quoted_contact_unavailable quoted_reply_changed reply_contact_unavailable "
    "reply_unavailable resolution_contact_unavailable revision_conflict seller_response_unavailable thread_locked "
    "thread_unavailable", {
    {get, 65'000, "lookup moderation notifications snapshot thread watch"},
    {post, 65'000,
        "create delete-post delete-thread edit-post edit-thread lock moderate read reply reply-helpful report resolve "
        "save-reply subscribe"}}};

// Reading and writing have separate names, such as "draft" and "save", so each row can use a plain
// method and the data has no say in it.
constinit const Area guides = {"guides", "Unknown Guides action.", "*", {
    {get, 375'000,
        "case detail draft draft-history illustration peer-alerts peer-illustration peer-review peer-reviews snapshot "
        "submission"},
    {post, 375'000,
        "bookmark-set delete-draft image peer-alert-set peer-feedback peer-invite peer-revoke publish report restore "
        "review review-submission save submit unpublish vote withdraw-submission"}}};

// Names that begin alike stay apart because whole words are compared: "activity" is a GET and
// "activity-mute" a POST, and neither is found by asking for the other.
constinit const Area friends = {"friends", "Unknown Friends action.", "*", {
    {get, 16'000,
        "activity activity-muted challenges completion-posts invite-link looking-to-play lookup play-plan-calendar "
        "play-plans play-shortlist presence request snapshot social-alert-preferences"},
    {post, 16'000,
        "accept activity-mute activity-sharing block cancel challenge-action completion-action decline favorite-order "
        "friend-category invite-link-action looking-to-play-action organize-friend play-plan-action "
        "play-shortlist-action presence-game presence-heartbeat presence-mode presence-peers remove report send "
        "social-alert-preferences-save unblock"}}};

constinit const Area messages = {"messages", "Unknown Messages action.", "*", {
    {get, 20'000,
        "clip-options group-detail group-index group-reports group-thread lookup moderation notifications request "
        "snapshot thread watch"},
    {post, 20'000, "ack block group-write moderate remove-clip report send unblock"}}};

constinit const Area support = {"support", "Unknown Help centre action.", "*", {
    {get, 375'000, "attachment listing notifications snapshot thread"},
    {post, 375'000, "create mark-read reply status"}}};

// "directory" is read like the actions above it, but has its own row because its number is 24'500
// and not 10'000. Moved into the first row, it would take on the smaller one.
constinit const Area playtests = {"playtests", "Unknown Playtests action.", "*", {
    {get, 10'000,
        "applicants applications decisions game invitations invites my-plan-result my-plan-results my-plans owned "
        "plan plan-results shortlist"},
    {get, 24'500, "directory"},
    {post, 10'000, "decision-read shortlist-set write"}}};

constinit const Area community_groups = {"community-groups", "Unknown Community Groups action.", "", {
    {get, 24'500,
        "announcement-inbox detail event event-reminders events game-lookup polls post post-reports posts "
        "public-event snapshot"},
    {post, 24'500, "write"}}};

// The action's name does not decide the method: "put" is sent as POST. PUT is used only by the
// hub's "profile" and "showcase".
constinit const Area overlay_notes = {"overlay-notes", "Unknown notebook action.", "", {
    {get, 450'000, "get"},
    {post, 450'000, "put"}}};

constinit const Area release_calendar = {"release-calendar", "Unknown release calendar action.", "", {
    {get, 4'000, "read"},
    {post, 4'000, "write"}}};

// The reads are spread over several rows because their values differ: "media" has the trait
// picture, and "update-comment-reports" a larger fourth value than "update-comments". A new action
// has to go to the row whose values all fit it, not to the one with the most similar names. Close
// names can differ in method too: "update-comments" is a GET, "update-comments-setting" a POST.
constinit const Area creators = {"creators", "Unknown Creator workspace action.", "*", {
    {get, 64'000,
        "catalogue-editor catalogue-follow catalogue-posts catalogue-profile catalogue-profiles claims creator-alerts "
        "creator-inbox creator-notice-post creator-notification-settings invitations lookup media-list members "
        "moderation projects request snapshot space storefront-listing storefront-listings team-pending transfers "
        "updates"},
    {get, 64'000, "media", 262'144, picture},
    {get, 24'000, "update-comment-inbox update-comments", 1'048'576},
    {get, 24'000,
        "update-comment-appeal update-comment-appeals update-comment-history update-comment-notice "
        "update-comment-notices update-comment-own"},
    {get, 24'000, "update-comment-reports", 2'097'152},
    {post, 64'000,
        "ack-update catalogue-editor-save catalogue-follow-save catalogue-post-remove catalogue-post-save "
        "claim-submit claim-withdraw creator-inbox-read-all creator-notice-read creator-notification-save credit "
        "event-rsvp follow invite invite-respond invite-revoke media-remove member-leave member-remove moderate-space "
        "moderate-update page-submit page-withdraw report resolve-report review-claim review-page space-archive "
        "space-create space-republish space-restore space-save space-unpublish transfer-cancel transfer-create "
        "transfer-respond unfollow update-cancel-schedule update-delete update-publish update-save update-schedule "
        "update-unpublish"},
    {post, 1'600'000, "media-upload"},
    {post, 24'000,
        "update-comment-appeal-decide update-comment-appeal-submit update-comment-follow update-comment-moderate "
        "update-comment-notices-read update-comment-read update-comment-remove update-comment-report "
        "update-comment-save update-comments-setting"}}, account_changed_creator_error};

// Has a "media" row with the same values as the one in creators. The tables know nothing of each
// other, so a change to one of them leaves the other as it was.
constinit const Area curators = {"curators", "Unknown Curator action.", "*", {
    {get, 64'000, "feed-dismissals moderation projects recommendations request snapshot space"},
    {get, 64'000, "media", 262'144, picture},
    {post, 64'000,
        "ack credit enable feed-dismissal follow moderate-page moderate-recommendation page-archive page-restore "
        "page-save page-submit page-unpublish page-withdraw recommendation-save recommendation-submit "
        "recommendation-withdraw report resolve-report review-page review-recommendation unfollow"}}};

constinit const Area project_media = {"project-media", "Choose an available project media action.", "*", {
    {get, 64'000, "account assets manage moderation report-context request workspaces"},
    {post, 64'000,
        "asset-delete gallery-save gallery-submit gallery-unpublish gallery-withdraw moderate report resolve-report "
        "review upload-complete upload-reserve upload-token"}}, account_changed_media_error};

// The trait for_everybody belongs to the row, so a name added to the first row takes it on.
// "workshop-reviews" has it, while "workshop-reviews-viewer" stands in the next row without it.
// The values are given by position: to reach the 80 of "build-submit", the two before it must be
// written out as usual_answer and none. Package downloads are not known here but in
// marketplace_packages.
constinit const Area marketplace = {"marketplace", "Choose an available marketplace listing action.", "*", {
    {get, 40'000,
        "workshop-collection workshop-collection-directory workshop-collection-packs workshop-feedback "
        "workshop-requirements workshop-reviews workshop-rollback-release workshop-subscription workshop-versions",
        usual_answer, for_everybody},
    {get, 40'000,
        "account build-access build-queue build-review builds catalogue catalogue-cards catalogue-listing "
        "discovery-preferences history listing listing-report-history listing-report-queue listing-report-status "
        "listing-review-history listing-reviews listings moderation preview-inbox preview-inbox-summary "
        "preview-library preview-owner preview-report-replies preview-report-screenshot preview-test-lab "
        "preview-tester-lookup release-review release-review-history release-review-queue release-status request "
        "review saved-searches seller-application seller-queue seller-review spaces storefront-screenshots "
        "storefront-status storefront-trailer support-analytics wishlist wishlist-alerts "
        "workshop-account-subscriptions workshop-collection-drafts workshop-collections workshop-feedback-history "
        "workshop-feedback-status workshop-publication-status workshop-reply-inbox workshop-review-moderation "
        "workshop-review-response-status workshop-reviews-viewer workshop-rollback-reviews workshop-saved-collections "
        "workshop-subscriber-alerts workspace"},
    {get, 40'000, "preview-report-history preview-report-inbox", 1'048'576},
    {post, 40'000,
        "build-access-grant build-access-revoke build-reserve build-review-decision build-withdraw "
        "discovery-listing-visibility editor-grant editor-revoke listing-archive listing-report-moderate "
        "listing-report-send listing-review listing-review-delete listing-review-helpful listing-review-report "
        "listing-review-save listing-review-visibility listing-save listing-submit listing-withdraw preview-grant "
        "preview-inbox-read preview-publish preview-report-followup preview-report-reply preview-report-reply-open "
        "preview-report-send preview-report-triage preview-revoke preview-unpublish release-review-decision "
        "release-revoke saved-search-remove saved-search-save seller-apply seller-review-decision seller-withdraw "
        "storefront-publish storefront-screenshots-save storefront-trailer-save storefront-unpublish wishlist-add "
        "wishlist-alert-preference wishlist-alert-read wishlist-move wishlist-remove wishlist-restore "
        "workshop-account-subscription-alert-set workshop-account-subscription-set workshop-collection-draft-edit "
        "workshop-collection-draft-publish workshop-collection-publish workshop-collection-retire "
        "workshop-feedback-save workshop-publish workshop-reply-inbox-read workshop-review-moderate "
        "workshop-review-report workshop-review-response-moderate workshop-review-response-report "
        "workshop-review-response-save workshop-review-vote workshop-rollback-review workshop-saved-collection-set "
        "workshop-subscriber-alert-open workshop-unpublish"},
    {post, 40'000, "build-submit", usual_answer, none, 80},
    {post, 483'000, "preview-report-screenshot-edit"}}, account_changed_listing_error};

// "download" and "export" are posts like the row above, but carry a fourth value of their own and
// so stand apart.
constinit const Area cloud_saves = {"cloud-saves", "Unknown cloud save action.", "", {
    {get, 701'000, "status"},
    {post, 701'000,
        "configure copy-slot delete delete-history export-recovery move-to-recovery promote-history purge-recovery "
        "restore-from-recovery upload"},
    {post, 701'000, "download export", 701'000}}};

// Both rows write out usual_answer and none only to reach the last value, 25. This table also
// fills both places after the rows: the wording comes second there, so the error entry before it
// cannot be left out.
constinit const Area collectibles = {"collectibles", "Unknown collection action.",
    "account_changed session_expired trade_resolved trade_unavailable", {
    {get, 12'000, "identity snapshot", usual_answer, none, 25},
    {post, 12'000,
        "accept cancel claim-reward connect counteroffer craft decline disconnect drop equip-reward offer "
        "progress-sync session-claims trading",
        usual_answer, none, 25}}, account_changed_view_error, collection_wording};

// Shares the name "cloud-saves" with the table above but knows just three actions. Asked for
// "delete" or "configure", route gives null here, although cloud_saves knows both. An action added
// there does not become available here by itself.
constinit const Area automatic_cloud_saves = {"cloud-saves", "Unknown automatic cloud save action.", "", {
    {get, 701'000, "status"},
    {post, 701'000, "upload"},
    {post, 701'000, "download", 701'000}}};

// The counterpart to marketplace under the same name: no action stands in both, so
// "workshop-download" is found only here and "workshop-versions" only there.
// "workshop-download-complete" has its own row for the 2 at its end.
constinit const Area marketplace_packages = {"marketplace", "Choose an available marketplace listing action.", "*", {
    {post, 2'048, "build-upload-token preview-download"},
    {post, 2'048, "workshop-download workshop-rollback-download", usual_answer, for_everybody},
    {post, 2'048, "workshop-download-complete", usual_answer, for_everybody, 2}}, account_changed_listing_error};

std::vector<std::string_view> words(std::string_view text) {
    // Empty text must give no words at all: method_for takes an empty list to mean that the method
    // needs no fields.
    return text.empty() ? std::vector<std::string_view>() : split(text, ' ');
}

// Compares whole words, not parts of the text: "media" is not found in "media-list media-remove",
// which a plain search in the text would get wrong.
bool has_word(std::string_view text, std::string_view word) {
    const auto all = words(text);
    return std::ranges::find(all, word) != all.end();
}

const char* Route::method_for(const json::Value& data) const {
    const auto needed = words(method.fields);
    // One field that is present is enough; they need not all be there. For "avatar", with "image
    // remove", data that holds only remove still gives POST. A method without fields fits any
    // data.
    const bool fits = needed.empty() || std::ranges::any_of(needed, [&](auto field) { return data.find(field); });
    // Data without a needed field is no error: the request is taken for a read and goes as GET.
    return fits ? method.name : get.name;
}

const Route* Area::route(std::string_view action) const {
    // Rows are tried from the top, and the first that holds the action wins. If a name stood in
    // two rows, the lower one would have no effect, so each action should be listed once in a
    // table.
    auto found = std::ranges::find_if(routes, [&](const Route& route) { return has_word(route.actions, action); });
    // Null means that this area does not know the action, so a caller must test for it before
    // using the route. Otherwise the pointer leads into the area's own table and is not the
    // caller's to free.
    return found == routes.end() ? nullptr : found;
}

}
