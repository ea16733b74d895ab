/*
 * Lets the player ask for installs on this computer from the website. A worker polls the website,
 * reports how earlier requests are getting on, renews the stored offer and puts admissible
 * requests into the download queue. `configure` makes or ends that offer. The library is never
 * locked while the website is asked; after each answer that matters it is locked again, and the
 * sign-in, and where needed the offer, must still be what they were. A changed offer thus stops
 * work that was begun under the old one.
 */
#include "downloads/remote_installs.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/recipes.h"
#include "catalogue/releases.h"
#include "downloads/install_request.h"
#include "downloads/queue.h"
#include "downloads/update_policy.h"
#include "library/document.h"
#include "service/requests.h"
#include "storage/busy.h"
#include <algorithm>
#include <climits>
#include <ranges>
#include <unistd.h>

namespace downloads {

using json::defaulted, json::lenient, json::required;

constinit const json::Record RemoteInstallView::table = {"SettingsView", lenient, {
    required("enabled", &RemoteInstallView::enabled),
    required("label", &RemoteInstallView::label),
    required("until", &RemoteInstallView::until),
    defaulted("default_label", &RemoteInstallView::default_label).unless_empty()}};

namespace {

// One click on the website.
struct InstallRequest {
    Uuid id, device_id;
    std::string game_id, release_tag;
    std::int64_t asset_id = 0;
    std::string archive_sha256;
    std::optional<std::string> dependency_sha256;
    std::int64_t expires_at = 0;
    // Compares every field, which `take_up` relies on to see that the website admitted the very
    // request it had listed.
    bool operator==(const InstallRequest&) const = default;
    static const json::Record table;
};

constinit const json::Record InstallRequest::table = {"InstallRequest", lenient, {
    required("id", &InstallRequest::id),
    required("deviceId", &InstallRequest::device_id),
    required("gameId", &InstallRequest::game_id),
    required("releaseTag", &InstallRequest::release_tag),
    required("assetId", &InstallRequest::asset_id),
    required("archiveSha256", &InstallRequest::archive_sha256),
    required("dependencySha256", &InstallRequest::dependency_sha256),
    required("expiresAt", &InstallRequest::expires_at)}};

struct TrackedInstall {
    Uuid id;
    std::string status;                                       // as the website knows it
    static const json::Record table;
};

constinit const json::Record TrackedInstall::table = {"TrackedInstall", lenient, {
    required("id", &TrackedInstall::id),
    required("status", &TrackedInstall::status)}};

struct Poll {
    bool enabled = false;
    std::vector<InstallRequest> requests;
    std::vector<TrackedInstall> tracked;
    static const json::Record table;
};

constinit const json::Record Poll::table = {"Poll", lenient, {
    required("enabled", &Poll::enabled),
    required("requests", &Poll::requests),
    defaulted("tracked", &Poll::tracked)}};

// The answer to "progress", "admit" and "queued". Only that to "admit" is looked into.
struct Admission {
    InstallRequest request;
    static const json::Record table;
};

constinit const json::Record Admission::table = {"Admission", lenient, {required("request", &Admission::request)}};

// Two hours. Each look that succeeds moves the offer's end this far ahead, so the offer runs out
// only when looks fail or stay away that long.
constexpr std::int64_t lease = 7'200'000;                     // ms from one look to the next

// Signed, like the `until` and `expires_at` it is compared with.
std::int64_t now() { return static_cast<std::int64_t>(now_unix_ms()); }

// A sign-in that this computer remembers; others do not last until the player comes home.
struct SignIn {
    account::Caller caller;
    Uuid authorization_id;
    bool operator==(const SignIn&) const = default;
};

// Empty without a live caller, without a refresh token, or when the authorization id cannot be
// parsed. The caller is checked first, before the account is dereferenced.
std::optional<SignIn> remembered_sign_in(const Core& core) {
    auto caller = account::live_caller(core);
    if (!caller || !core.sessions->account->refresh_token) return std::nullopt;
    const auto id = Uuid::parse_any(core.sessions->account->authorization_id);
    return id ? std::optional(SignIn{std::move(*caller), *id}) : std::nullopt;
}

// What is asked of the website for one sign-in. The library is not held meanwhile.
struct Conversation {
    Store& store;
    net::Client& client;
    SignIn sign_in;

    // Asks once more at most, and only if the sign-in was renewed after the first error. `data` is
    // copied into the request rather than moved, because the second try needs it again.
    template <class T> Result<T> ask(std::string action, json::Object data = {}) {
        const auto send = [&] {
            return service::send_community_request(
                client, account::remote_install, {action, data, sign_in.caller.token});
        };
        auto answer = send();
        if (!answer && account::is_renewed_after(answer.error(), store, *sign_in.caller.token)) {
            // Called for its effect on `sign_in`, whose token the second `send` reads. The lock
            // itself is dropped at once, and a different sign-in ends the call here.
            TRY(lock());
            answer = send();
        }
        return json::read_free<T>(TRY(std::move(answer)));
    }
    // The library, while the same sign-in holds.
    Result<Store::Locked> lock() {
        auto core = TRY(store.lock());
        auto latest = remembered_sign_in(*core);
        if (latest != sign_in) return fail("The Windows sign-in changed. Reopen remote install settings.");
        // Takes over the caller as read just now, so that later questions carry its token.
        sign_in = std::move(*latest);
        return core;
    }
    // The same while the computer is still offered as it was.
    Result<Store::Locked> lock(const RemoteOffer& offer) {
        auto core = TRY(lock());
        // The whole offer is compared, `until` included. After a renewal the callers must
        // therefore pass the renewed offer, not the one they began with.
        if (*core->downloads->offer != offer || now() >= offer.until) return fail("The offer has ended.");
        return core;
    }
};

// What the website calls a job's status.
constexpr std::string_view reported_status(Status status) {
    switch (status) {
    case Status::queued:
    case Status::scheduled: return "queued";
    case Status::downloading: return "downloading";
    case Status::verifying:
    case Status::extracting:
    case Status::activating: return "installing";
    case Status::paused: return "paused";
    case Status::complete: return "installed";
    case Status::cancelled: return "cancelled-local";
    case Status::failed: return "failed";
    }
    return "";
}

// Tells the website only what it does not know yet. If it has "queued" and the job is extracting,
// "installing" is sent; the step from verifying to extracting sends nothing, as both have that
// name.
Result<> report_progress(Conversation& website, const std::vector<TrackedInstall>& tracked) {
    std::vector<json::Object> news;
    {
        const auto core = TRY(website.lock());
        for (auto& [id, known] : tracked) {
            const auto status = remote_request_status(*core->downloads, id);
            if (status && reported_status(*status) != known)
                news.push_back({{"id", id.text()}, {"status", std::string(reported_status(*status))}});
        }
    }
    // Sent after the lock is gone. A failure is let go, since the next poll brings the website's
    // view again and the difference shows up anew.
    for (auto& one : news) (void)website.ask<Admission>("progress", std::move(one));
    return {};
}

// Whether the request names exactly a package that was reviewed, and nothing is in its way.
bool is_request_admissible(const Core& core, const InstallRequest& request, const Uuid& device) {
    const auto release = core.releases->find(request.game_id);
    // The release must already be in the cache under the same tag, which is why `look` tries to
    // look it up first.
    if (now() >= request.expires_at || request.id.version() != 4 || request.device_id != device || !release ||
        release->prerelease || release->tag != request.release_tag)
        return false;
    // `cmp_equal` compares by value across signed and unsigned types, so a negative id from the
    // website matches no large unsigned one.
    const auto asset = std::ranges::find_if(
        release->assets, [&](auto& one) { return std::cmp_equal(one.id, request.asset_id); });
    if (asset == release->assets.end() || !asset->managed || asset->sha256 != request.archive_sha256) return false;
    // Both sides have to agree on having no dependency, too: a checksum on one side only refuses
    // the request.
    const auto dependency = asset->dependency ? std::optional(asset->dependency->sha256) : std::nullopt;
    if (dependency != request.dependency_sha256) return false;
    // A request that was taken before skips the checks for obstacles, as its own job may be what
    // keeps the game busy. It can so be confirmed to the website again.
    return knows_remote_request(*core.downloads, request.id) ||
           (storage::ensure_game_not_busy(core, request.game_id) &&
            !why_held(core.library->find(request.game_id), *release, asset->id) &&
            game_install_folder(core, request.game_id));
}

// Also true for a request that is already known, without queuing it a second time.
bool enqueue_remote_request(Core& core, const InstallRequest& request, const Uuid& device) {
    if (!is_request_admissible(core, request, device)) return false;
    return knows_remote_request(*core.downloads, request.id) ||
           queue_game_install(core, request.game_id, static_cast<std::uint64_t>(request.asset_id), {}, request.id);
}

// Checks the request, has the website admit it, then checks and queues it under a new lock,
// because the library may have changed during the question. A request that is turned down still
// answers success, so the next one gets its turn; only a lost lock, sign-in or offer is an error.
// If the last message fails, the job stays queued.
Result<> take_up(Conversation& website, const RemoteOffer& offer, const InstallRequest& request) {
    if (!is_request_admissible(*TRY(website.lock(offer)), request, offer.authorization_id)) return {};
    const auto admitted = website.ask<Admission>("admit", {{"id", request.id.text()}});
    if (!admitted || admitted->request != request) return {};
    if (!enqueue_remote_request(*TRY(website.lock(offer)), request, offer.authorization_id)) return {};
    (void)website.ask<Admission>("queued", {{"id", request.id.text()}});
    return {};
}

// What holds from now on in place of the offer, unless the player has changed it meanwhile.
Result<> replace(Conversation& website, const RemoteOffer& offer, std::optional<RemoteOffer> next) {
    // The lock is kept until the new offer is stored, so nothing can change between comparing and
    // replacing.
    const auto core = TRY(website.lock(offer));
    return core->downloads->offer.replace(std::move(next));
}

std::optional<std::string> computer_name() {
    // Filled with zeros and offered one byte short, so the name ends in a zero even if
    // `gethostname` cuts it off.
    char host[HOST_NAME_MAX + 1] = "";
    // The environment variable goes first; the host name is asked for only without it.
    const char* given = std::getenv("COMPUTERNAME");
    if (!given && !::gethostname(host, sizeof host - 1)) given = host;
    std::string_view rest = given ? given : "";
    // Has to come before the loop, which cuts the text into whole characters.
    if (!is_valid_utf8(rest)) return std::nullopt;
    std::string name;                                         // without control characters
    while (!rest.empty()) {
        const auto character = first_characters(rest, 1);
        if (text_within(character, 1, 1)) name += character;
        rest.remove_prefix(character.size());
    }
    // Cut to the 48 characters that `configure` accepts, and trimmed after that because the cut
    // may leave a space at the end.
    name = trim(first_characters(name, 48));
    return name.empty() ? std::nullopt : std::optional(name);
}

}

// Looks once right away, then after each pause until the wait answers false. The pause is worked
// out anew each time, as a look may have queued a job or ended the offer.
void RemoteInstalls::work(std::stop_token stop) {
    do (void)look();                                          // what fails is tried again with the next look
    while (bell.wait(stop, pause()));
}

// Ten seconds while a remote job is active, even if the offer has ended; 18 while an offer holds;
// otherwise five minutes, also when the store cannot be read.
std::chrono::seconds RemoteInstalls::pause() const {
    constexpr std::chrono::seconds busy{10}, offered{18}, idle{300};
    return store.read([&](const Core& core) {
        const auto& offer = *core.downloads->offer;
        return has_active_remote_job(*core.downloads) ? busy : offer && now() < offer->until ? offered : idle;
    }).value_or(idle);
}

Result<> RemoteInstalls::look() {
    auto core = TRY(store.lock());
    const auto sign_in = remembered_sign_in(*core);
    if (!sign_in) return {};
    auto offer = *core->downloads->offer;
    // Drops only the local copy; the stored offer stays. An offer made for another sign-in counts
    // as none.
    if (offer && (offer->authorization_id != sign_in->authorization_id || now() >= offer->until)) offer.reset();
    // Without an offer there is still a reason to ask while requests were active lately: their
    // progress has to reach the website.
    if (!offer && !has_recent_remote_activity(*core->downloads)) return {};
    core.release();

    Conversation website{store, client, *sign_in};
    const auto poll = TRY(website.ask<Poll>("poll"));
    TRY(report_progress(website, poll.tracked));
    if (!offer) return {};
    // It was switched off on the website, so the offer ends here as well.
    if (!poll.enabled) return replace(website, *offer, std::nullopt);
    const RemoteOffer renewed{offer->authorization_id, offer->label, now() + lease};
    // Renewed before any request is taken up, since `take_up` locks against `renewed`. If the
    // player changed the offer meanwhile, this fails and no request is handled.
    TRY(replace(website, *offer, renewed));
    // At most four requests a look. A failed look-up is ignored: the request is then judged by the
    // release in the cache, if there is one.
    for (const InstallRequest& request : poll.requests | std::views::take(4)) {
        (void)look_up_release(request.game_id, request.release_tag);
        TRY(take_up(website, renewed, request));
    }
    return {};
}

Result<> RemoteInstalls::look_up_release(const std::string& game, const std::string& tag) {
    // The store is locked for this line only, not during the look-up below.
    auto& releases = *TRY(store.lock())->releases;
    const auto known = releases.find(game);
    if (!catalogue::installer_recipe(game) || (known && known->tag == tag)) return {};
    // Counted by game, not by tag: requests for two tags of one game within five minutes lead to
    // one look-up. The time is set before asking, so a failed try counts too.
    const auto [last, is_first] = looked_up.try_emplace(game, steady_now());
    if (!is_first && steady_now() - last->second < std::chrono::minutes(5)) return {};
    last->second = steady_now();
    TRY(releases.record(TRY(catalogue::look_up_release(releases, client, game))));
    return {};
}

Result<RemoteInstallView> RemoteInstalls::configure(bool enabled, const std::string& given) {
    // Held to the end, so that two changes of the setting cannot mix their questions and answers.
    const auto turn = TRY(configuring.lock());
    const std::string label(trim(given));
    if (enabled && !text_within(label, 1, 48)) return fail("Enter a PC name of up to 48 characters.");
    auto core = TRY(store.lock());
    const auto sign_in = remembered_sign_in(*core);
    // Switching off removes the offer first, before the sign-in is tested or the website asked.
    // Requests so stop on this computer even if either of those fails.
    if (!enabled) TRY(core->downloads->offer.replace(std::nullopt));
    core.release();
    if (!sign_in) return fail("Connect Tolvu and sign in with Remember this PC to change remote installs.");

    Conversation website{store, client, *sign_in};
    auto view = website.ask<RemoteInstallView>("configure", {{"enabled", enabled}, {"label", label}});
    if (!view)
        return fail(enabled ? "The PC could not be enabled. Try again when Tolvu is online."
                            : "Requests have stopped on this PC. The website could not be updated.");
    // Checks the sign-in but not the offer, which this call is about to replace.
    const auto again = TRY(website.lock());
    // Switched on, the answer needs a label and an end in the future; switched off, it may have
    // neither. Nothing is stored from an answer that does not fit.
    const bool is_complete = view->label && view->until && now() < *view->until;
    if (view->enabled != enabled || (enabled ? !is_complete : view->label || view->until))
        return fail("Tolvu received an invalid device setting.");
    if (enabled) {
        // Keeps the label and end that the website answered, not the text that was typed.
        TRY(again->downloads->offer.replace(RemoteOffer{sign_in->authorization_id, *view->label, *view->until}));
        // Wakes the worker, which might otherwise sleep on for up to five minutes.
        bell.ring();
    }
    return view;
}

// After an offer has run out, its label is still shown, but as not enabled and without an end.
// With no offer for this sign-in, only the suggested name is filled in.
RemoteInstallView remote_install_settings(const Core& core) {
    RemoteInstallView view{.default_label = computer_name()};
    const auto sign_in = remembered_sign_in(core);
    const auto& offer = *core.downloads->offer;
    if (!sign_in || !offer || offer->authorization_id != sign_in->authorization_id) return view;
    view.label = offer->label;
    view.enabled = now() < offer->until;
    if (view.enabled) view.until = offer->until;
    return view;
}

}
