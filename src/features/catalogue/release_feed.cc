/*
 * Asks GitHub about a project's releases and turns the answers into ReleaseInfo records that say
 * which files may be offered and which installed. The recipe's channel decides the question,
 * get_github_json asks it within the caller's deadline, read_answer parses the body, and
 * release_info_from_github passes the files through select_release_asset one after another.
 * Failures travel upwards as Result, and the code in an error tells callers whether a release is
 * missing or the host refuses more questions. Nothing is kept between calls.
 */
#include "catalogue/release_feed.h"
#include "base/clock.h"
#include "base/public_address.h"
#include "base/text.h"
#include "catalogue/official.h"
#include "catalogue/project_links.h"
#include "catalogue/recipes.h"
#include "catalogue/review.h"
#include "json/read.h"
#include "net/endpoints.h"
#include <algorithm>
#include <fmt/format.h>

namespace catalogue {

using json::required, json::defaulted;

constinit const json::Record GitHubAsset::table = {"GitHubAsset", json::lenient, {
    required("id", &GitHubAsset::id),
    required("name", &GitHubAsset::name),
    required("size", &GitHubAsset::size),
    required("browser_download_url", &GitHubAsset::browser_download_url),
    required("digest", &GitHubAsset::digest)}};

constinit const json::Record GitHubRelease::table = {"GitHubRelease", json::lenient, {
    required("id", &GitHubRelease::id),
    required("tag_name", &GitHubRelease::tag_name),
    required("name", &GitHubRelease::name),
    required("body", &GitHubRelease::body),
    required("html_url", &GitHubRelease::html_url),
    required("published_at", &GitHubRelease::published_at),
    required("assets", &GitHubRelease::assets),
    defaulted("prerelease", &GitHubRelease::prerelease),
    defaulted("draft", &GitHubRelease::draft)}};

namespace {

// look_up_release goes on to the reviewed release only after an error with this code; any other
// failure ends the look-up.
constexpr const char* missing_release = "missing_release";
// Counts the files that were accepted, not those that the release lists: 40 unfit files before a
// good one do not keep it out.
constexpr std::size_t most_assets = 30;
// With ten releases to a page, one search sees 100 releases at most and spends up to ten of those
// questions.
constexpr int most_pages = 10;                                // the host answers 60 questions an hour

bool is_api_host(const Address& next) { return is_plain_https(next) && next.host == "api.github.com"; }

bool is_download_host(const Address& next) {
    return is_plain_https(next) && (next.host == "github.com" || next.host == "objects.githubusercontent.com" ||
                                    next.host == "release-assets.githubusercontent.com");
}

// Made for short JSON answers: the limit on the whole request covers its parts, and zero stands
// for no limit of its own. github_download_profile starts from this and turns the limits round.
net::Profile github_profile(std::string_view site) {
    return {.connect = net::Seconds(15),
            .head = net::Seconds::zero(),
            .read = net::Seconds::zero(),
            .whole = net::Seconds(35),
            .largest_answer = 2'097'152,
            .agent = agent(fmt::format(" (+{})", site)),
            .most_redirects = 5,
            .follows = is_api_host};
}

// Whether the answer's links name a next page: `<https://…>; rel="next"`.
bool announces_next_page(const net::Head& head) {
    const std::string_view links = head.header("link").value_or("");
    // A header with control or non-ASCII characters counts as naming no next page, so the search
    // ends with the page at hand.
    if (std::ranges::any_of(links, [](unsigned char c) { return (c < ' ' && c != '\t') || c > '~'; })) return false;
    for (auto link : split(links, ',')) {
        auto parts = split(link, ';');
        // The first part is the address itself and is skipped, so only a parameter can match. Of
        // `<…page=2>; rel="next", <…page=5>; rel="last"` the first link answers true.
        if (std::any_of(parts.begin() + 1, parts.end(), [](auto part) { return trim(part) == R"(rel="next")"; }))
            return true;
    }
    return false;
}

struct GitHubAnswer { std::string body; bool has_next_page; };

Result<GitHubAnswer> get_github_json(net::Client& client, std::string address, Deadline end) {
    net::Profile profile = github_profile(client.endpoints().site);
    // Each question gets what is left of the deadline: 10 s left give 10 s, two minutes give the
    // profile's 35 s. A deadline that has passed gives 1 ms, because zero or less must not reach a
    // profile in which zero means no limit. Several pages thus share one deadline.
    profile.whole = std::clamp<net::Seconds>(end - steady_now(), std::chrono::milliseconds(1), profile.whole);
    auto stream = client.open(profile, {.address = std::move(address), .headers = {
        {"Accept", "application/vnd.github+json"}, {"X-GitHub-Api-Version", "2022-11-28"}}});
    if (!stream) return fail("Could not reach GitHub. Check the connection and try again.");
    const net::Head& head = stream->head();
    // GitHub uses either status when it limits requests, so both get the code that callers can
    // recognise.
    if (head.status == 403 || head.status == 429)
        return fail("GitHub's public request limit was reached. Cached release information is still available.",
                    asked_too_often);
    // For "latest" and for a tag, 404 is the ordinary answer when there is no such release, hence
    // a code of its own and not the general HTTP error below.
    if (head.status == 404)
        return fail("The developer has not published a release on this project's selected channel yet.",
                    missing_release);
    if (!head.good()) return fail(fmt::format("GitHub returned HTTP {}.", head.status));
    auto body = stream->rest();
    if (!body && body.error() == net::Failure::too_large) return fail("Release metadata exceeds its size limit.");
    if (!body) return fail("Could not read release information.");
    return GitHubAnswer{std::move(*body), announces_next_page(head)};
}

template <class T> Result<T> read_answer(const GitHubAnswer& answer) {
    if (auto read = json::read<T>(answer.body)) return std::move(*read);
    return fail("GitHub returned invalid release information.");
}

std::string releases_address(std::string_view repository) {
    return fmt::format("https://api.github.com/repos/{}/releases", repository);
}

// The one release that lies there, below the project's releases.
Result<ReleaseInfo> fetch_release(net::Client& client, std::string_view game, std::string_view place, Deadline end) {
    // `place` is "latest" or "tags/" and a tag. A game without a repository fails here, before
    // anything is asked.
    const std::string address = fmt::format("{}/{}", releases_address(TRY(github_repository(game))), place);
    return release_info_from_github(game, TRY(read_answer<GitHubRelease>(TRY(get_github_json(client, address, end)))));
}

// Cuts off the seven characters of "sha256:" and lowers the rest, so that digests compare as text.
// Another algorithm or a malformed value gives nothing, just like a missing digest.
std::optional<std::string> github_digest(const std::optional<std::string>& digest) {
    if (!digest || !digest->starts_with("sha256:")) return std::nullopt;
    std::string sha256 = ascii_lower(std::string_view(*digest).substr(7));
    return is_sha256_text(sha256) ? std::optional(sha256) : std::nullopt;
}

bool has_any(const std::string& text, std::initializer_list<std::string_view> pieces) {
    return std::ranges::any_of(pieces, [&](auto piece) { return text.find(piece) != text.npos; });
}

}

net::Profile github_download_profile(std::string_view site) {
    net::Profile profile = github_profile(site);
    // Limits on the head and on reading replace the one on the whole, so a stalled transfer can
    // end while a slow one goes on.
    profile.head = profile.read = net::Seconds(45);
    profile.whole = net::Seconds::zero();                     // a large file may take as long as it needs
    profile.largest_answer = net::no_limit;
    profile.follows = is_download_host;
    return profile;
}

bool is_repository_release_url(std::string_view text, std::string_view repository, std::string_view kind) {
    auto address = Address::parse(text);
    if (!address || !is_plain_https(*address) || address->host != "github.com" || address->query || address->fragment)
        return false;
    const std::string_view path = address->path;
    // The path begins with a slash, so it must be longer than the repository's name for both
    // substr calls below to stay in range. A "/../" could lead out of the repository although the
    // beginning matches.
    if (path.size() <= repository.size() || path.find("/../") != path.npos) return false;
    // For "owner/name", characters 1 to 10 of "/Owner/Name/releases/download/v1/a.zip" are
    // compared, and the rest must start with "/releases/download/". Case is ignored in the
    // repository only, as GitHub does.
    return same_ignoring_ascii_case(path.substr(1, repository.size()), repository) &&
           path.substr(1 + repository.size()).starts_with(fmt::format("/releases/{}", kind));
}

// Takes the first fit in the page's own order. The pointer leads into `page`, which must outlive
// it. On the prerelease channel ordinary releases fit as well.
const GitHubRelease* pick_feed_release(const std::vector<GitHubRelease>& page, const Recipe& recipe) {
    const auto is_approved = [&](const GitHubAsset& asset) { return recipe_approves_file(recipe, asset.name); };
    const auto fits = [&](const GitHubRelease& release) {
        return !release.draft && (!release.prerelease || recipe.channel == Channel::prerelease) &&
               std::ranges::any_of(release.assets, is_approved);
    };
    const auto found = std::ranges::find_if(page, fits);
    return found == page.end() ? nullptr : &*found;
}

// There are three outcomes: nothing for a file that is unfit, a file that is only shown (`managed`
// stays false), or one that the launcher may install. The last needs a recipe and a digest from
// GitHub or a pin.
std::optional<ReleaseAsset> select_release_asset(const ReleaseContext& release, const GitHubAsset& asset) {
    if (asset.name.size() > 200 || asset.size == 0 || asset.size > largest_package ||
        !is_repository_release_url(asset.browser_download_url, release.repository, "download/"))
        return std::nullopt;

    const Recipe* recipe = release.recipe;
    ReleaseAsset offered{.id = asset.id, .name = asset.name, .size = asset.size, .url = asset.browser_download_url,
                         .sha256 = github_digest(asset.digest), .integrity_source = "github"};
    const Pin* pin = recipe ? find_pin(*recipe, release.release_id, release.tag, offered) : nullptr;
    const std::string lower = lower_case(asset.name);
    // A pin with its own executable or the recipe's approval is enough; otherwise the name must
    // speak of Windows. A bare "win" would not do as a piece, since "darwin" contains it.
    const bool is_candidate = (pin && pin->executable) || (recipe && recipe_approves_file(*recipe, asset.name)) ||
                              has_any(lower, {"windows", "win64", "win32"});
    if (!is_candidate || !(lower.ends_with(".zip") || lower.ends_with(".exe") || lower.ends_with(".7z")))
        return std::nullopt;

    // A pin only fills the gap when GitHub gives no usable digest. Unlike the review below, it
    // leaves the way to `managed` open.
    if (!offered.sha256 && pin) {
        offered.sha256 = pin->sha256;
        offered.integrity_source = "reviewed-pinned";
    }
    // The review is consulted only if GitHub sent no digest at all. One that was sent but could
    // not be used leaves the file without a checksum.
    if (!offered.sha256) {                                    // what only the review vouches for is not installed
        const std::string* reviewed =
            asset.digest ? nullptr : reviewed_asset_sha256(release.game, release.tag, offered);
        if (!reviewed) return offered;
        offered.sha256 = *reviewed;
        offered.integrity_source = "distribution-review";
        return offered;
    }

    const Dependency* dependency = recipe ? recipe_dependency_for_tag(*recipe, release.tag) : nullptr;
    // A dependency must belong to this very release. "doukutsu-rs" without one is not installed,
    // the same rule that withdraw_old_promises applies to stored releases.
    offered.managed = recipe && recipe_accepts_package(*recipe, asset.name, pin, offered.sha256) &&
                      (dependency ? dependency_tag_matches(dependency->required_tag, release.game, release.tag)
                                  : release.game != "doukutsu-rs");
    if (offered.managed && dependency) offered.dependency = *dependency;
    return offered;
}

Result<ReleaseInfo> release_info_from_github(std::string_view game, const GitHubRelease& release) {
    if (release.draft) return fail("Draft releases cannot be installed.");
    const std::string repository = TRY(github_repository(game));
    if (!is_repository_release_url(release.html_url, repository, "tag/") || release.tag_name.size() > 160)
        return fail("The release does not match its bundled repository.");
    ReleaseInfo info{.game_id = std::string(game),
                     .release_id = release.id,
                     .tag = release.tag_name,
                     .name = std::string(first_characters(release.name.value_or(""), 240)),
                     .body = std::string(first_characters(release.body.value_or(""), 30'000)),
                     .url = release.html_url,
                     .published_at = release.published_at.value_or(""),
                     .checked_at = now_unix_ms(),
                     .prerelease = release.prerelease};
    // Holds views of `game`, `repository` and the release's tag, so it must not outlive this call;
    // the chosen assets are copies.
    const ReleaseContext context{game, repository, installer_recipe(game), release.id, release.tag_name};
    for (const GitHubAsset& asset : release.assets) {
        if (info.assets.size() == most_assets) break;
        if (auto offered = select_release_asset(context, asset)) info.assets.push_back(std::move(*offered));
    }
    return info;
}

Result<ReleaseInfo> fetch_latest_release(net::Client& client, std::string_view game, Deadline end) {
    // Games with an official distribution are answered from the reviewed pins, without a question
    // to GitHub.
    if (is_official_distribution(game)) return reviewed_official_release(game);
    const Recipe* recipe = installer_recipe(game);
    const Channel channel = recipe ? recipe->channel : Channel::stable;
    // Without a recipe the channel is stable and the function returns here, so `recipe` is not
    // null from the loop on. GitHub's "latest" leaves out drafts and prereleases.
    if (channel == Channel::stable) return fetch_release(client, game, "latest", end);
    if (channel == Channel::nightly) return fetch_release(client, game, "tags/nightly", end);

    const std::string releases = releases_address(TRY(github_repository(game)));
    for (int number = 1; number <= most_pages; ++number) {
        auto answer = TRY(get_github_json(client, fmt::format("{}?per_page=10&page={}", releases, number), end));
        auto page = TRY(read_answer<std::vector<GitHubRelease>>(answer));
        if (auto* found = pick_feed_release(page, *recipe)) return release_info_from_github(game, *found);
        // The prerelease channel stops after its first ten releases; the other goes on while
        // GitHub names a next page. If a project has 25 releases and none fits, that costs three
        // questions. A page that fails ends the whole search.
        if (channel == Channel::prerelease || !answer.has_next_page) break;
    }
    return fail("No downloadable build on this channel.", missing_release);
}

bool is_missing_release(const Error& refusal) { return refusal.code == missing_release; }

Result<ReleaseInfo> fetch_tagged_release(net::Client& client, std::string_view game, std::string_view tag,
                                         Deadline end) {
    // A tag may contain a slash or other characters with a meaning in addresses; encoded, it
    // remains one piece of the path.
    return fetch_release(client, game, "tags/" + encode_component(tag), end);
}

}
