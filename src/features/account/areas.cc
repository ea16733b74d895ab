/*
 * Holds the constant tables that say how each action is asked of the service, and the functions
 * that look things up in them. An action leads through Area::route to the first row that names it.
 * That row gives the size limits, the time and whatever else is special, and Route::method_for
 * then chooses between GET and the row's own method by the fields in the data. For a GET, the
 * questions say which fields go into the address. Nothing here changes while the program runs, but
 * the order of the rows matters.
 */
#include "account/areas.h"
#include "base/text.h"
#include <algorithm>

namespace account {
namespace {

constexpr Method get{"GET"}, post{"POST"};
// Lets one row serve both reading and writing: data with at least one of these fields goes out as
// a POST, all other data as a GET. It has to stay constexpr, because the constinit tables below
// call it.
constexpr Method post_with(const char* fields) { return {"POST", fields}; }
// In hub, `profile` with a `revision` is a PUT, and without one a GET.
constexpr Method put_with(const char* fields) { return {"PUT", fields}; }

constexpr Header friend_activity{"X-Tolvu-Friend-Activity", "gallery-v1", true};
// Unlike friend_activity this does not need a session, so it also goes with actions for everybody:
// `workshop-download` in marketplace_packages is sent without the session but with this header.
constexpr Header archive_delivery{"X-Tolvu-Archive-Delivery", "vps-v1"};

// The fields of several questions.
constexpr const char
    *of_most_areas = "id project q after before tail kind filter status key post listing",
    *of_catalogue = "q type platform project version sort after personal titleCursor originalData release",
    *of_listings = "id spaceId listingId publicationId handle after before key revision ownershipRevision "
                   "listingRevision q type platform";

// Both replace the community wording's `unconfirmed` text in project_media. A request without a
// clear answer may still have been carried out, so they send the player to check or recover before
// trying again.
constexpr const char
    *media_request_in_doubt = "The media service could not confirm this request. "
                              "Keep your current work and use its recovery controls before submitting again.",
    *media_transfer_in_doubt = "The media service could not confirm this transfer. "
                               "Use the original upload record to retry or check the result.";

}

// An Area that sets no wording refers to this object, so a change here shows in nearly all of
// them. Every member needs a text, since one left out would be a null pointer and not an error.
constinit const Wording community_wording = {
    .invalid_request = "The community request is too large or invalid.",
    .too_large_request = "The community request is too large or invalid.",
    .unopened = "Could not open the community connection.",
    .unconfirmed = "The community service could not confirm this request. Your unsaved work is kept in this window.",
    .unreadable = "Could not read the community response.",
    .too_large = "The community response was too large.",
    .unexpected = "The community service returned an unexpected response.",
    .refused = "The community request failed."};

// Only collectibles uses this. To replace just the `unconfirmed` text for some actions, set it in
// their route, as project_media does.
constinit const Wording collection_wording = {
    .invalid_request = "Invalid collection request.",
    .too_large_request = "Collection request is too large.",
    .unopened = "Could not open the collection connection.",
    .unconfirmed = "Could not reach your cloud collection. Your local achievements are kept.",
    .unreadable = "Could not read the collection response.",
    .too_large = "The collection response was too large.",
    .unexpected = "The collection service returned an unexpected response.",
    .refused = "The collection request failed."};

// Many actions here are read and written under one name, so the data decides the method: `avatar`
// with `image` or `remove` is a POST, with only a `handle` a GET. A second row for the same action
// would have no effect, since route stops at the first. `library-preferences` may send 4,000,000
// bytes and receive 4,300,000, far over the default answer of 524,288. `community-game-tags` goes
// without the session only as a GET of the view `discovery-index`.
constinit const Area hub = {
    .name = "hub",
    .unknown_action = "Unknown community action.",
    .codes = "*",
    .numbers = "year",
    .routes = {
        {get, 1'600'000, "moderation profile-appeals snapshot"},
        {get, 1'600'000, "gallery-image", {.largest_answer = 2'097'152, .is_picture = true}},
        {put_with("revision"), 1'600'000, "profile showcase"},
        {post_with("image remove"), 1'600'000, "avatar", {.largest_answer = 65'536, .is_picture = true}},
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
        {post_with("action"), 4'000'000, "library-preferences", {.largest_answer = 4'300'000}},
        {post_with("action"), 2'048, "community-game-tags", {.public_view = "discovery-index"}},
        {post_with("following"), 4'096, "steam-credit-follows"},
        {post_with("operation"), 98'304, "gallery-video-captions"},
        {post_with("tags"), 3'072, "private-library-game-tags"}},
    .questions = {
        {"profile-gallery", "galleryKind galleryProfile asVisitor"},
        {"gallery-video-captions", "id asVisitor"},
        {"gallery-image", "id variant asVisitor"},
        {"media-engagement", "id kind before asVisitor"},
        {"guestbook", "kind profile before asVisitor"},
        {"game-privacy", "gameId q view accountKey"},
        {"progress-comparison", "gameId"},
        {"library-preferences", "accountKey shares share"},
        {"private-library-game-tags", "accountKey gameId list q after"},
        {"year-recap", "accountKey year"},
        {"reading-controls library-continue-playing", "accountKey"},
        {"profile-workshop profile-games shared-wishlist", "handle accountKey view asVisitor"},
        {"profile-guides", "handle accountKey view asVisitor after q"},
        {"edition-recommendations", "gameId view accountKey"},
        {"project-follows", "accountKey view kind system after revision", {.long_cursor = {"", 1'600}}},
        {"library-wishlist", "accountKey gameId q"},
        {"library-play-next library-favourites", "accountKey gameId"},
        {"steam-credit-follows", "accountKey role credit view after"},
        {"community-game-tags", "accountKey gameId view label status after"},
        {"", "handle q after asVisitor"}}};

// The codes are spelled out instead of `*`, so another refusal that pages should act on has to be
// added to the list. The one question row serves every GET, and as no numbers are named, even
// `after` and `before` must be texts.
constinit const Area forums = {
    .name = "forums",
    .unknown_action = "Unknown discussion action.",
    .codes =
        "account_changed answer_contact_unavailable forum_helpful_changed forum_helpful_ineligible "
        "listing_support_changed listing_support_unavailable quoted_contact_unavailable quoted_reply_changed "
        "reply_contact_unavailable reply_unavailable resolution_contact_unavailable revision_conflict "
        "seller_response_unavailable thread_locked thread_unavailable",
    .routes = {
        {get, 65'000, "lookup moderation notifications snapshot thread watch"},
        {post, 65'000,
            "create delete-post delete-thread edit-post edit-thread lock moderate read reply reply-helpful report "
            "resolve save-reply subscribe"}},
    .questions = {
        {"", of_most_areas}}};

// `illustration` uses its own question row only while `view` is `submission`; that row has the
// field `submission`, which the last row lacks. With any other view it takes the last row, where
// `edition` is available instead.
constinit const Area guides = {
    .name = "guides",
    .unknown_action = "Unknown Guides action.",
    .codes = "*",
    .numbers = "after edition revision",
    .routes = {
        {get, 375'000,
            "case detail draft draft-history illustration peer-alerts peer-illustration peer-review peer-reviews "
            "snapshot submission"},
        {post, 375'000,
            "bookmark-set delete-draft image peer-alert-set peer-feedback peer-invite peer-revoke publish report "
            "restore review review-submission save submit unpublish vote withdraw-submission"}},
    .questions = {
        {"illustration", "id image view submission", {.when = {"view", "submission"}}},
        {"submission", "id"},
        {"peer-alerts", "accountKey view after id image"},
        {"draft-history", "id accountKey revision"},
        {"", "id edition image report view after state sort project category q"}}};

// Names that begin alike are separate actions: `activity` and `activity-muted` are GETs,
// `activity-mute` is a POST. The header stands in both routes because a Special belongs to one
// row; a route added without it would not send the header.
constinit const Area friends = {
    .name = "friends",
    .unknown_action = "Unknown Friends action.",
    .codes = "*",
    .routes = {
        {get, 16'000,
            "activity activity-muted challenges completion-posts invite-link looking-to-play lookup play-plan-calendar "
            "play-plans play-shortlist presence request snapshot social-alert-preferences",
            {.header = friend_activity}},
        {post, 16'000,
            "accept activity-mute activity-sharing block cancel challenge-action completion-action decline "
            "favorite-order friend-category invite-link-action looking-to-play-action organize-friend play-plan-action "
            "play-shortlist-action presence-game presence-heartbeat presence-mode presence-peers remove report send "
            "social-alert-preferences-save unblock",
            {.header = friend_activity}}},
    .questions = {
        {"activity", "after gallery completions"},
        {"completion-posts", "accountKey"},
        {"play-plan-calendar", "accountKey id revision"},
        {"play-shortlist", "accountKey relationshipId"},
        {"play-plans looking-to-play challenges", "accountKey gameSearch"},
        {"", "view q after handle key group"}}};

// `after` and `before` may be numbers here, unlike in forums. `watch` sends nothing but `id` and
// `clip`, while the other GETs share the last row.
constinit const Area messages = {
    .name = "messages",
    .unknown_action = "Unknown Messages action.",
    .codes = "*",
    .numbers = "after before",
    .routes = {
        {get, 20'000,
            "clip-options group-detail group-index group-reports group-thread lookup moderation notifications request "
            "snapshot thread watch"},
        {post, 20'000, "ack block group-write moderate remove-clip report send unblock"}},
    .questions = {
        {"watch", "id clip"},
        {"", "id groupId channelId before after focus filter q handle recipientId key"}}};

// One question row serves all five GETs, so each can carry the same six fields, of which `after`,
// `before` and `seq` may be numbers.
constinit const Area support = {
    .name = "support",
    .unknown_action = "Unknown Help centre action.",
    .codes = "*",
    .numbers = "after before seq",
    .routes = {
        {get, 375'000, "attachment listing notifications snapshot thread"},
        {post, 375'000, "create mark-read reply status"}},
    .questions = {
        {"", "id publication before seq after view"}}};

// `directory` has its own route for the larger limit, 24,500 bytes instead of 10,000, but shares a
// question row with `owned`. Actions without a question row, such as `game` and `plan`, take the
// last one, which has no `page` or `after`; a paged action therefore needs a row that names it.
constinit const Area playtests = {
    .name = "playtests",
    .unknown_action = "Unknown Playtests action.",
    .codes = "*",
    .routes = {
        {get, 10'000,
            "applicants applications decisions game invitations invites my-plan-result my-plan-results my-plans owned "
            "plan plan-results shortlist"},
        {get, 24'500, "directory"},
        {post, 10'000, "decision-read shortlist-set write"}},
    .questions = {
        {"directory owned", "after"},
        {"applicants", "gameId campaignId page"},
        {"invitations", "gameId campaignId"},
        {"applications", "page"},
        {"shortlist", "accountKey"},
        {"my-plans my-plan-results", "accountKey after"},
        {"my-plan-result", "accountKey id"},
        {"plan-results", "gameId campaignId edition page"},
        {"", "gameId invitationId campaignId"}}};

// No codes are given, so no refusal code counts as one that pages act on. `page` may be a number,
// but `memberPage` is a different field and must be a text. `event-reminders` sends only
// `summary`, without the `groupId` of the last row.
constinit const Area community_groups = {
    .name = "community-groups",
    .unknown_action = "Unknown Community Groups action.",
    .numbers = "page",
    .routes = {
        {get, 24'500,
            "announcement-inbox detail event event-reminders events game-lookup polls post post-reports posts "
            "public-event snapshot"},
        {post, 24'500, "write"}},
    .questions = {
        {"detail", "id memberPage"},
        {"snapshot", "view q page game"},
        {"game-lookup", "q"},
        {"post", "groupId postId page"},
        {"posts", "groupId kind page"},
        {"events", "groupId view page"},
        {"public-event event", "groupId eventId"},
        {"event-reminders", "summary"},
        {"", "groupId page"}}};

// Both actions go to the path `notebook`, so the method alone tells them apart: `get` is a GET and
// `put`, in spite of its name, a POST.
constinit const Area overlay_notes = {
    .name = "overlay-notes",
    .unknown_action = "Unknown notebook action.",
    .routes = {
        {get, 450'000, "get", {.path = "notebook"}},
        {post, 450'000, "put", {.path = "notebook"}}},
    .questions = {
        {"", "gameId accountKey view"}}};

// No `path` is given, so unlike in overlay_notes the names `read` and `write` are themselves used.
// The 4,000 bytes bound the data sent, not the answer.
constinit const Area release_calendar = {
    .name = "release-calendar",
    .unknown_action = "Unknown release calendar action.",
    .routes = {
        {get, 4'000, "read"},
        {post, 4'000, "write"}},
    .questions = {
        {"", "projectId view"}}};

// A row has one set of limits for all its actions, which is why the comment reads are split:
// `update-comments` may be answered with 1,048,576 bytes, `update-comment-reports` with 2,097,152
// and `update-comment-own` with the default 524,288. `media` may bring a picture of 262,144 bytes,
// while `media-upload` may send 1,600,000. Put a new action in the row whose limits fit it, and
// give it a question row if the last one does not suit.
constinit const Area creators = {
    .name = "creators",
    .unknown_action = "Unknown Creator workspace action.",
    .codes = "*",
    .account_changed = account_changed_creator_error,
    .numbers = "after head page",
    .routes = {
        {get, 64'000,
            "catalogue-editor catalogue-follow catalogue-posts catalogue-profile catalogue-profiles claims "
            "creator-alerts creator-inbox creator-notice-post creator-notification-settings invitations lookup "
            "media-list members moderation projects request snapshot space storefront-listing storefront-listings "
            "team-pending transfers updates"},
        {get, 64'000, "media", {.largest_answer = 262'144, .is_picture = true}},
        {get, 24'000, "update-comment-inbox update-comments", {.largest_answer = 1'048'576}},
        {get, 24'000,
            "update-comment-appeal update-comment-appeals update-comment-history update-comment-notice "
            "update-comment-notices update-comment-own"},
        {get, 24'000, "update-comment-reports", {.largest_answer = 2'097'152}},
        {post, 64'000,
            "ack-update catalogue-editor-save catalogue-follow-save catalogue-post-remove catalogue-post-save "
            "claim-submit claim-withdraw creator-inbox-read-all creator-notice-read creator-notification-save credit "
            "event-rsvp follow invite invite-respond invite-revoke media-remove member-leave member-remove "
            "moderate-space moderate-update page-submit page-withdraw report resolve-report review-claim review-page "
            "space-archive space-create space-republish space-restore space-save space-unpublish transfer-cancel "
            "transfer-create transfer-respond unfollow update-cancel-schedule update-delete update-publish update-save "
            "update-schedule update-unpublish"},
        {post, 1'600'000, "media-upload"},
        {post, 24'000,
            "update-comment-appeal-decide update-comment-appeal-submit update-comment-follow update-comment-moderate "
            "update-comment-notices-read update-comment-read update-comment-remove update-comment-report "
            "update-comment-save update-comments-setting"}},
    .questions = {
        {"catalogue-profiles", "query page"},
        {"catalogue-profile", "id owner"},
        {"catalogue-editor", "id"},
        {"catalogue-posts catalogue-follow", "id preview"},
        {"creator-notification-settings", "id kind"},
        {"",
            "id spaceId listingId slug view q after head unread handle recipientId key kind status state reviewId "
            "catalogue"}}};

// `media` stands apart from the other reads because its answer is a picture of at most 262,144
// bytes. No numbers are named, so `after` must be a text, where creators also takes a number.
constinit const Area curators = {
    .name = "curators",
    .unknown_action = "Unknown Curator action.",
    .codes = "*",
    .routes = {
        {get, 64'000, "feed-dismissals moderation projects recommendations request snapshot space"},
        {get, 64'000, "media", {.largest_answer = 262'144, .is_picture = true}},
        {post, 64'000,
            "ack credit enable feed-dismissal follow moderate-page moderate-recommendation page-archive page-restore "
            "page-save page-submit page-unpublish page-withdraw recommendation-save recommendation-submit "
            "recommendation-withdraw report resolve-report review-page review-recommendation unfollow"}},
    .questions = {
        {"", "id spaceId slug view q after unread language key reviewId verdict"}}};

// Each route sets `unconfirmed`, since a route without it would fall back to the community
// wording. The upload actions differ from the other POSTs in that text alone; the method and the
// limit are the same.
constinit const Area project_media = {
    .name = "project-media",
    .unknown_action = "Choose an available project media action.",
    .codes = "*",
    .account_changed = account_changed_media_error,
    .routes = {
        {get, 64'000, "account assets manage moderation report-context request workspaces",
            {.unconfirmed = media_request_in_doubt}},
        {post, 64'000,
            "asset-delete gallery-save gallery-submit gallery-unpublish gallery-withdraw moderate report "
            "resolve-report review",
            {.unconfirmed = media_request_in_doubt}},
        {post, 64'000, "upload-complete upload-reserve upload-token", {.unconfirmed = media_transfer_in_doubt}}},
    .questions = {
        {"", "spaceId projectId after view key id galleryId"}}};

// This area is strict: a field that the questions do not have is refused, so a new field must be
// added there before it can be sent. `preview-inbox-summary` has an empty list and takes none. The
// `catalogue` row for `sort` equal to `title` has to stand before the plain one, which would
// otherwise serve that sort too, without the long cursor in `after`. The actions of the first
// route go without the session: `workshop-reviews` is among them, `workshop-reviews-viewer` is
// not. `build-submit` has 80 seconds instead of the usual 30.
constinit const Area marketplace = {
    .name = "marketplace",
    .unknown_action = "Choose an available marketplace listing action.",
    .codes = "*",
    .account_changed = account_changed_listing_error,
    .is_strict = true,
    .numbers = "before listingRevision ownershipRevision revision",
    .routes = {
        {get, 40'000,
            "workshop-collection workshop-collection-directory workshop-collection-packs workshop-feedback "
            "workshop-requirements workshop-reviews workshop-rollback-release workshop-subscription workshop-versions",
            {.for_everybody = true}},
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
            "workshop-review-response-status workshop-reviews-viewer workshop-rollback-reviews "
            "workshop-saved-collections workshop-subscriber-alerts workspace"},
        {get, 40'000, "preview-report-history preview-report-inbox", {.largest_answer = 1'048'576}},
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
        {post, 40'000, "build-submit", {.seconds = 80}},
        {post, 483'000, "preview-report-screenshot-edit"}},
    .questions = {
        {"catalogue", of_catalogue, {.when = {"sort", "title"}, .long_cursor = {"T1_", 1'024}}},
        {"catalogue", of_catalogue},
        {"catalogue-listing", "spaceId listingId personal"},
        {"catalogue-cards", "ids"},
        {"listing-reviews", "listingId publicationId sort stars after"},
        {"support-analytics", "listingId days"},
        {"workshop-subscription workshop-publication-status", "listingId"},
        {"workshop-reviews workshop-reviews-viewer", "storefrontPublicationId after sort"},
        {"workshop-versions", "storefrontPublicationId after"},
        {"workshop-collection", "id revision"},
        {"workshop-collection-directory", "q after available"},
        {"workshop-collection-packs", "q after"},
        {"workshop-collection-drafts", "accountKey draftId"},
        {"workshop-collections", "id"},
        {"workshop-saved-collections", "id after view"},
        {"listing-report-queue workshop-review-moderation", "state after"},
        {"workshop-rollback-release listing-report-status workshop-requirements", "publicationId"},
        {"workshop-reply-inbox workshop-feedback-history", "accountKey after"},
        {"workshop-rollback-reviews listing-report-history listing-review-history", "after"},
        {"wishlist", "listingId after order release offset q"},
        {"wishlist-alerts", "summary after"},
        {"workshop-subscriber-alerts", "summary unread after"},
        {"workshop-feedback-status workshop-feedback", "storefrontPublicationId"},
        {"builds", "listingId after format"},
        {"release-review-history release-review-queue build-queue", "after format"},
        {"preview-report-inbox preview-report-history",
            "listingId publicationId ownershipRevision after followups mode status category"},
        {"release-review release-status build-review", "id listingRevision ownershipRevision format"},
        {"preview-report-screenshot", "accountKey reportId listingId ownershipRevision"},
        {"preview-inbox-summary", ""},
        {"preview-inbox", "accountKey page unread"},
        {"preview-report-replies", "unread after"},
        {"saved-searches", of_listings, {.always = "originalDataFilter=1&releaseFilter=1"}},
        {"", of_listings}}};

// Downloads and exports have their own row because their answers may be as large as an upload,
// 701,000 bytes. Under the default of 524,288, data of 600,000 bytes could be sent but not fetched
// back. They are POSTs, so the questions concern `status` alone.
constinit const Area cloud_saves = {
    .name = "cloud-saves",
    .unknown_action = "Unknown cloud save action.",
    .routes = {
        {get, 701'000, "status"},
        {post, 701'000,
            "configure copy-slot delete delete-history move-to-recovery promote-history purge-recovery "
            "restore-from-recovery upload"},
        {post, 701'000, "download export export-recovery", {.largest_answer = 701'000}}},
    .questions = {
        {"", of_most_areas}}};

// Both routes repeat the 25 seconds, since the time belongs to a row and not to the area.
// `identity` and `snapshot` carry no fields, because the only question row lists none.
constinit const Area collectibles = {
    .name = "collectibles",
    .unknown_action = "Unknown collection action.",
    .codes = "account_changed session_expired trade_resolved trade_unavailable",
    .wording = collection_wording,
    .routes = {
        {get, 12'000, "identity snapshot", {.seconds = 25}},
        {post, 12'000,
            "accept cancel claim-reward connect counteroffer craft decline disconnect drop equip-reward offer "
            "progress-sync session-claims trading",
            {.seconds = 25}}},
    .questions = {
        {"", ""}}};

// Has the same name as cloud_saves but only three of its actions; for `delete` or `configure`,
// route returns null here. The limits of the three are the same in both tables, so change them
// together.
constinit const Area automatic_cloud_saves = {
    .name = "cloud-saves",
    .unknown_action = "Unknown automatic cloud save action.",
    .routes = {
        {get, 701'000, "status"},
        {post, 701'000, "upload"},
        {post, 701'000, "download", {.largest_answer = 701'000}}},
    .questions = {
        {"", of_most_areas}}};

// Answers are held to 16,384 bytes and 10 seconds, well below the defaults of 524,288 and 30.
// `poll` puts no fields into its address.
constinit const Area remote_install = {
    .name = "remote-install",
    .unknown_action = "Unknown remote install action.",
    .routes = {
        {get, 2'048, "poll", {.largest_answer = 16'384, .seconds = 10}},
        {post, 2'048, "admit configure progress queued", {.largest_answer = 16'384, .seconds = 10}}},
    .questions = {
        {"", ""}}};

// Has the same name as marketplace, but none of these actions has a route there. This area is
// strict too, so its two GETs take `publicationId` and nothing else. `workshop-download-complete`
// must be answered in full within 2 seconds. Members of a Special have to be named in the order of
// their declaration: `seconds`, then `for_everybody`, then `header`.
constinit const Area marketplace_packages = {
    .name = "marketplace",
    .unknown_action = "Choose an available marketplace listing action.",
    .codes = "*",
    .account_changed = account_changed_listing_error,
    .is_strict = true,
    .routes = {
        {get, 2'048, "preview-installation"},
        {get, 32'768, "preview-save-sources"},
        {post, 2'048, "build-upload-token preview-download", {.header = archive_delivery}},
        {post, 2'048, "workshop-feedback-access"},
        {post, 2'048, "workshop-download workshop-rollback-download",
            {.for_everybody = true, .header = archive_delivery}},
        {post, 2'048, "workshop-download-complete", {.seconds = 2, .for_everybody = true}}},
    .questions = {
        {"", "publicationId"}}};

// Compares whole words: `activity` is not found in "activity-mute activity-sharing", though a
// search of the plain text would find it.
bool has_word(std::string_view text, std::string_view word) {
    // Kept in a variable because the found position and the end it is compared with must come from
    // the same list.
    const auto all = words(text);
    return std::ranges::find(all, word) != all.end();
}

// Asks the data for the method's fields, of which one is enough. For the `avatar` row, {"remove":
// true} gives POST, while {"handle": "ada"} has neither `image` nor `remove` and gives GET.
const char* Route::method_for(const json::Value& data) const {
    const auto needed = words(method.fields);
    // The test for empty is needed because any_of over no fields is false, which would turn every
    // plain POST into a GET.
    const bool fits = needed.empty() || std::ranges::any_of(needed, [&](auto field) { return data.find(field); });
    // The fallback is GET for a PUT row too. The data then travels in the address, by way of the
    // questions.
    return fits ? method.name : get.name;
}

// Returns null if no row names the action, so callers have to test for it; unknown_action is the
// text for that case.
const Route* Area::route(std::string_view action) const {
    auto found = std::ranges::find_if(routes, [&](const Route& route) { return has_word(route.actions, action); });
    // An iterator of an initializer_list is a plain pointer, so it can be returned as it is. It
    // points into the area's own table, which for the constants above lasts as long as the
    // program.
    return found == routes.end() ? nullptr : found;
}

}
