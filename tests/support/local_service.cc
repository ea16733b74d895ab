#include "support/local_service.h"
#include "base/base64.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/embedded.h"
#include "base/text.h"
#include "base/uuid.h"
#include "json/read.h"
#include "support/cloud_saves.h"
#include "support/community.h"
#include "support/folder.h"
#include "support/galleries.h"
#include "support/marketplace.h"
#include "support/own_profile.h"
#include "support/own_release.h"
#include "support/project_media.h"
#include "support/public_answers.h"
#include "support/remote_installs.h"
#include "support/replies.h"
#include "support/site.h"
#include "support/synced_layouts.h"
#include "support/workshop.h"
#include <algorithm>
#include <fmt/format.h>
#include <system_error>

extern "C" const Embedded made_up_community[];

namespace support {

namespace fs = std::filesystem;

// A launcher that is signed in. Of its tokens only the digests are kept.
struct SignIn {
    // A random UUID made when a code is exchanged. It stays the same through renewals, and a
    // client must name it to renew or revoke.
    std::string authorization_id;
    std::string player;
    std::string access, refresh;                              // without a refresh token the sign-in is not remembered
    // In milliseconds since 1970. At exactly this moment the session already counts as over.
    std::uint64_t access_until = 0;
    // The refresh token that was renewed last. It counts until the new tokens are used: who asked for them may have
    // ended before they came.
    std::string renewed = {};
    // `token` is the digest of what the client sent, not the token itself. A sign-in that is not
    // remembered holds "" in both fields, which no digest equals, so it can't be renewed.
    bool has_refresh(const std::string& token) const { return token == refresh || token == renewed; }
    static const json::Record table;
};

constinit const json::Record SignIn::table = {"SignIn", json::strict, {
    json::required("authorizationId", &SignIn::authorization_id), json::required("player", &SignIn::player),
    json::required("access", &SignIn::access), json::required("refresh", &SignIn::refresh),
    json::required("accessUntil", &SignIn::access_until), json::defaulted("renewed", &SignIn::renewed)}};

namespace {

// What a later start in the same folder needs to pass for the same service. Port 0 and an empty
// key mean that nothing is kept yet: the system then chooses a port, and a new authority is made.
struct Memory {
    std::uint16_t port = 0;
    std::string certificate, key;
    std::vector<SignIn> sign_ins;
    std::string signing_key = {};                             // of the launcher's releases, as Base64
    static const json::Record table;
};

constinit const json::Record Memory::table = {"Memory", json::strict, {
    json::required("port", &Memory::port), json::required("certificate", &Memory::certificate),
    json::required("key", &Memory::key), json::required("signIns", &Memory::sign_ins),
    json::defaulted("signingKey", &Memory::signing_key)}};

constexpr std::string_view player = "Robin Vale";
// `approve` compares this as one text, so the order of the words counts. The token answer repeats
// it.
constexpr std::string_view scope =
    "collectibles profiles forums friends messages creators curators project-media marketplace support guides";
// 28,800 seconds are eight hours.
constexpr std::uint64_t session_seconds = 28'800, offline_days = 30;

// What the sign-in page shows below its title.
constexpr const char* sign_in_form = R"(<p>This service runs on your own computer and needs no password.</p>
<form method="post" action="/desktop-sign-in"><input type="hidden" name="link" value="{}">
<button autofocus>Continue as {}</button></form>)";

Reply page_reply(std::string page) { return {200, std::move(page), {{"Content-Type", "text/html; charset=utf-8"}}}; }

}

struct LocalService::State {
    // What the sign-in page was asked for, held until the code is exchanged. Codes are not part of
    // `Memory`, so a restart forgets them.
    struct Code { std::string challenge, redirect; bool remember; };

    const Options options;
    mutable std::mutex mutex;                                 // guards what follows
    Memory memory;
    std::map<std::string, Code> codes;
    std::map<std::string, WebServer::Handler> scripts;
    std::vector<Asked> log;
    OwnProfile profile;
    Community community;
    SyncedLayouts layouts;
    CloudSaves saves;
    RemoteInstalls installs;
    ProjectMedia media;
    const PackageStore packages;
    Workshop workshop;
    Marketplace marketplace;
    std::optional<OwnRelease> own_release;
    mutable std::map<std::pair<fs::path, fs::file_time_type>, std::string> digests;          // of published files

    // Members are made in the order of their declaration, not of this list. `options` has to come
    // first because the others take their paths from it, `profile` before `community`, which gets
    // its address, and `packages` before `workshop` and `marketplace`.
    explicit State(Options given) : options(std::move(given)), profile(options.folder / "profile"),
                                    community(options.folder, &profile),
                                    layouts(options.folder / "layouts.json"),
                                    saves(options.folder / "saves.json"),
                                    installs(options.folder / "installs.json"),
                                    media(options.folder / "media"),
                                    packages(options.folder / "packages",
                                             options.releases / Address::parse(options.endpoints.packages)->host,
                                             options.endpoints.packages),
                                    workshop(options.releases / "community.tolvu.example/workshop.json", packages),
                                    marketplace(options.folder / "marketplace",
                                                options.releases / "community.tolvu.example/marketplace.json",
                                                packages) {
        // If the file can't be read as a `Memory`, the defaults stand and the service begins
        // afresh.
        if (auto kept = json::read<Memory>(text_in(file()))) memory = std::move(*kept);
    }
    fs::path file() const { return options.folder / "service.json"; }
    // Writes the whole memory by way of a temporary file, open to its owner only, since private
    // keys are in it. To be called with the mutex held. A failure throws rather than letting a
    // client rely on something that a restart would lose.
    void save() {
        if (files::replace(file(), json::indented(memory), options.folder / "service.json.tmp", 0600))
            throw std::runtime_error("cannot write " + file().string());
    }

    std::string issuer;
    Reply token(const Asked& asked);
    Reply issue(SignIn& sign_in, bool remember);
    Reply revoke(const Asked& asked);
    Reply ask_community(const Asked& asked);
    Reply release_feed(std::string_view path) const;
    const std::string& digest_of(const fs::path& published) const;
    std::optional<json::Object> release(const fs::path& folder) const;
    fs::path offered_file(const Asked& asked) const;
    std::vector<RemoteInstalls::Game> games() const;
    Reply installs_page(const Asked& asked);
};

// --- Signing in

namespace {

// The first 32 hexadecimal digits of the digest of the player's name. It depends on nothing else,
// so all sign-ins of one player share an account, though each has its own `authorization_id`.
std::string account_key_of(const SignIn& sign_in) { return sha256_hex(sign_in.player).substr(0, 32); }

// The members of a JSON object that are texts.
std::map<std::string, std::string> texts_of(std::string_view body) {
    // A body that can't be read gives an empty map. Looking up a missing member with [] then
    // yields "", which the callers' comparisons refuse.
    return json::read<std::map<std::string, std::string>>(body).value_or(std::map<std::string, std::string>());
}

}

std::string LocalService::approve(std::string_view link) {
    auto address = Address::parse(link);
    std::map<std::string, std::string> asked;
    if (address) for (auto& [name, value] : decode_form(address->query.value_or(""))) asked[name] = value;
    // A link that is no address leaves `asked` empty and fails here too. The empty result becomes
    // a 400 in `answer`.
    if (!asked["redirect_uri"].starts_with("http://127.0.0.1:") || asked["client_id"] != "tolvu-desktop" ||
        asked["scope"] != scope || asked["response_type"] != "code" || asked["code_challenge_method"] != "S256")
        return {};
    auto code = random_hex_token();
    // Taken here, so a caller must not hold the mutex already.
    std::lock_guard lock(state->mutex);
    state->codes[code] = {asked["code_challenge"], asked["redirect_uri"], asked["remember"] == "true"};
    return asked["redirect_uri"] + "?" +
           encode_form({{"code", code}, {"state", asked["state"]}, {"iss", state->issuer}});
}

// Gives a sign-in new tokens and puts their digests in place of the old ones; the tokens
// themselves appear in this answer and nowhere else. Without `remember` there is no refresh token,
// and the answer leaves out `refresh_token` and `offline_until`. `renewed` is left alone, as
// `token` sets it beforehand.
Reply LocalService::State::issue(SignIn& sign_in, bool remember) {
    auto access = random_hex_token(), refresh = remember ? random_hex_token() : "";
    sign_in.access = sha256_hex(access);
    sign_in.access_until = now_unix_ms() + session_seconds * 1000;
    sign_in.refresh = remember ? sha256_hex(refresh) : "";
    json::Object answer{{"access_token", access},
                        {"authorization_id", sign_in.authorization_id},
                        {"account_key", account_key_of(sign_in)},
                        {"display_name", sign_in.player},
                        {"expires_in", session_seconds},
                        {"token_type", "Bearer"},
                        {"issuer", issuer},
                        {"scope", std::string(scope)}};
    // 30 days are 2,592,000,000 milliseconds, more than a 32-bit int holds; the constant's 64-bit
    // type keeps the product whole.
    if (remember)
        answer["refresh_token"] = refresh, answer["offline_until"] = now_unix_ms() + offline_days * 86'400'000;
    // Saved before the answer goes out, so that the tokens still count after a restart.
    save();
    return json_reply(std::move(answer));
}

Reply LocalService::State::token(const Asked& asked) {
    auto given = texts_of(asked.body);
    if (given["client_id"] != "tolvu-desktop") return refusal(400, "invalid_client", "Unknown client.");
    if (given["grant_type"] == "authorization_code") {
        // Extracting takes the code out of the map, so it serves for one attempt, even when the
        // checks below refuse it.
        auto code = codes.extract(given["code"]);
        // The challenge is the URL form of Base64 over the digest's raw bytes, not over its
        // hexadecimal text, as PKCE's S256 method has it.
        if (code.empty() || code.mapped().redirect != given["redirect_uri"] ||
            code.mapped().challenge != base64_url(text_of(sha256(given["code_verifier"]))))
            return refusal(400, "invalid_grant", "The code is not valid.");
        return issue(memory.sign_ins.emplace_back(
                         SignIn{.authorization_id = Uuid::random().text(), .player = std::string(player)}),
                     code.mapped().remember);
    }
    // The comparison is between digests. Any other grant type matches nothing in the loop and ends
    // in the refusal below it.
    const auto token = sha256_hex(given["refresh_token"]);
    for (auto& sign_in : memory.sign_ins)
        if (given["grant_type"] == "refresh_token" && sign_in.authorization_id == given["authorization_id"] &&
            sign_in.has_refresh(token)) {
            // Must come before `issue`, which overwrites `refresh`. Say A is renewed and B is
            // issued: `renewed` is A and `refresh` is B. If B never arrives, A can be sent again;
            // it stays in `renewed`, and C takes the place of B.
            sign_in.renewed = token;
            return issue(sign_in, true);
        }
    return refusal(400, "invalid_grant", "The sign-in is not known.");
}

Reply LocalService::State::revoke(const Asked& asked) {
    auto given = texts_of(asked.body);
    auto token = sha256_hex(given["token"]);
    // Either token of a sign-in ends it, if its `authorization_id` is given as well. When nothing
    // matches, the answer is the same empty object.
    std::erase_if(memory.sign_ins, [&](auto& one) {
        return one.authorization_id == given["authorization_id"] && (one.access == token || one.has_refresh(token));
    });
    save();
    return json_reply(json::Object());
}

// --- The community

Reply LocalService::State::ask_community(const Asked& asked) {
    // Down to the workshop, requests are answered without a session; the order matters, since
    // whatever is moved below the session check begins to need a sign-in.
    if (auto open = public_answer(asked)) return *open;
    if (auto media = gallery_answer(asked)) return *media;
    // `offered_file` gives an empty path when it has nothing, and that is no regular file.
    if (const auto file = offered_file(asked); fs::is_regular_file(file))
        return {200, text_in(file), {{"Content-Type", "application/json"}}};

    json::Object fields;
    for (auto& [name, value] : decode_form(asked.query)) fields[name] = value;
    json::Value data = std::move(fields);
    // A GET carries its arguments in the query, so all of them are texts. Other methods send JSON,
    // and a body that can't be read becomes null.
    if (asked.method != "GET") data = json::read<json::Value>(asked.body).value_or(nullptr);
    // The path begins with a slash, so the first part is empty: "/api/messages/clip" gives "",
    // "api", "messages" and "clip". The area is therefore `parts[2]`.
    const auto parts = split(asked.path, '/');                // "/api/AREA/ACTION"
    if (parts[2] == "marketplace" && Workshop::answers(parts.back()))
        return reply_to(workshop.answer(parts.back(), data));

    const auto session = sha256_hex(asked.header("x-quellspire-session"));
    const auto sign_in = std::ranges::find(memory.sign_ins, session, &SignIn::access);
    // An unknown session and one that has run out get the same 401.
    if (sign_in == memory.sign_ins.end() || sign_in->access_until <= now_unix_ms())
        return refusal(401, "session_expired", "Sign in again.");
    // Using the access token shows that the answer with the new tokens arrived, so the refresh
    // token before them no longer counts.
    sign_in->renewed.clear();

    const auto account_key = account_key_of(*sign_in);
    if (auto own = profile.answer(asked, account_key)) return *own;
    if (auto sent = media.answer(asked, account_key)) return *sent;
    if (asked.path == "/api/cloud-saves/export-all")
        return {200, saves.archive(account_key),
                {{"Content-Type", "application/zip"}, {"X-Tolvu-Account-Key", account_key}}};

    // This one marketplace action goes on to `community` at the end instead.
    if (parts[2] == "marketplace" && parts.back() != "workshop-feedback-access")
        return reply_to(marketplace.answer(parts.back(), data, account_key));
    // Kept by sign-in rather than by account: two computers of the same player share `account_key`
    // but differ in `authorization_id`.
    if (parts[2] == "remote-install") return reply_to(installs.answer(parts.back(), data, sign_in->authorization_id));
    if (parts[2] == "cloud-saves") return reply_to(saves.answer(parts.back(), data, account_key));
    if (parts.back() == "library-preferences") return reply_to(layouts.answer(data, account_key));
    if (asked.path == "/api/messages/clip") return community.clip(asked);
    if (auto picture = community.picture(parts[2], parts.back(), data)) return *picture;
    return reply_to(community.answer(parts[2], parts.back(), data, account_key));
}

// --- Releases

// Each is read once: some are large, and everybody else waits meanwhile.
const std::string& LocalService::State::digest_of(const fs::path& published) const {
    // The time of the last write is part of the key, so a file that is written anew gets an entry
    // of its own. A map does not move its elements, so the returned reference stays good while
    // others are added.
    auto& digest = digests[{published, fs::last_write_time(published)}];
    if (digest.empty()) digest = sha256_hex(text_in(published));
    return digest;
}

std::optional<json::Object> LocalService::State::release(const fs::path& folder) const {
    if (!fs::is_directory(folder)) return std::nullopt;
    // For "releases/team/game/v2" the tag is "v2" and the project "team/game".
    const std::string tag = folder.filename(), project = fs::relative(folder.parent_path(), options.releases);
    const std::string page = "https://github.com/" + project + "/releases/";
    // The id is the CRC-32 of a text such as "team/game/v2/game.zip", so it is the same after
    // every start without being stored. The release itself uses the empty name, "team/game/v2/".
    auto number = [&](std::string_view name) {
        return std::int64_t{crc32(bytes_of(fmt::format("{}/{}/{}", project, tag, name)))};
    };

    json::Array assets;
    for (auto& file : fs::directory_iterator(folder)) {
        const std::string name = file.path().filename();
        if (name != "release.json")
            assets.push_back(json::Object{{"id", number(name)},
                                          {"name", name},
                                          {"size", std::uint64_t{file.file_size()}},
                                          {"browser_download_url", page + "download/" + tag + "/" + name},
                                          {"digest", "sha256:" + digest_of(file.path())}});
    }
    json::Object release{{"id", number("")},
                         {"tag_name", tag},
                         {"name", tag},
                         {"body", nullptr},
                         {"html_url", page + "tag/" + tag},
                         {"published_at", "2025-01-01T00:00:00Z"},
                         {"draft", false},
                         {"prerelease", false},
                         {"assets", std::move(assets)}};
    // Comes last so that the file's members replace the defaults above. Members without a default,
    // such as `gameId`, are added.
    if (auto said = json::read<std::map<std::string, json::Value>>(text_in(folder / "release.json")))
        for (auto& [name, value] : *said) release[name] = value;
    return release;
}

// "/repos/OWNER/PROJECT/releases", with "/latest" or "/tags/TAG" after it.
Reply LocalService::State::release_feed(std::string_view path) const {
    // Without the leading slash, "/repos/team/game/releases/tags/v2" has six parts, with the owner
    // at 1, the project at 2 and the tag at 5.
    auto parts = split(path.substr(1), '/');
    if (parts.size() < 4 || parts[3] != "releases") return refusal(404, "not_found", "Not Found");
    const fs::path project = options.releases / parts[1] / parts[2];
    if (parts.size() == 6 && parts[4] == "tags") {
        auto found = release(project / parts[5]);
        return found ? json_reply(std::move(*found)) : refusal(404, "not_found", "Not Found");
    }
    std::vector<fs::path> tags;
    if (fs::is_directory(project)) for (auto& tag : fs::directory_iterator(project)) tags.push_back(tag.path());
    // Compares names as text, so "v2" comes before "v1", but "v9" also before "v10".
    std::ranges::sort(tags, std::greater());
    json::Array all;
    for (auto& tag : tags) if (auto found = release(tag)) all.push_back(std::move(*found));
    // An unknown project gets an empty list here, not a 404.
    if (parts.size() == 4)
        return {200, json::compact(json::Value(std::move(all))), {{"Content-Type", "application/json"}}};
    // The list is sorted newest first, so the first that is no prerelease is the latest. With v2 a
    // prerelease, v1 is given; with nothing but prereleases the answer is 404.
    auto latest = std::ranges::find_if(
        all, [](auto& one) { return std::get<json::Object>(one).at("prerelease") == json::Value(false); });
    return latest == all.end() ? refusal(404, "not_found", "Not Found") : json_reply(std::get<json::Object>(*latest));
}

// Finds where below `releases` the asked file would lie, without looking whether it is there;
// callers test that with `is_regular_file`. Other hosts have a folder under their own name, while
// GitHub's owners lie directly in `releases`.
fs::path LocalService::State::offered_file(const Asked& asked) const {
    if (options.releases.empty() || asked.path.contains("..")) return {};
    if (asked.host != "github.com") {
        // Subtracted below as 0 or 1: "/old/" on mirror.test leads to "mirror.test/old".
        const bool is_folder = asked.path.ends_with('/');     // what such an address gives is named as its last part
        return options.releases / (asked.host + asked.path.substr(0, asked.path.size() - is_folder));
    }
    const auto parts = split(asked.path, '/');                // "", OWNER, PROJECT, "releases", "download", TAG, FILE
    // "/team/game/releases/download/v2/game.zip" has seven parts and leads to
    // "team/game/v2/game.zip".
    if (parts.size() != 7 || parts[3] != "releases" || parts[4] != "download") return {};
    return options.releases / parts[1] / parts[2] / parts[5] / percent_decode(parts[6]);
}

// --- Installs that are asked for on the website

// The newest release of each game of the catalogue.
std::vector<RemoteInstalls::Game> LocalService::State::games() const {
    if (options.releases.empty()) return {};
    std::map<fs::path, fs::path> newest;                      // by project
    for (auto& file : fs::recursive_directory_iterator(options.releases))
        if (file.path().filename() == "release.json") {
            const fs::path tag = file.path().parent_path();
            fs::path& known = newest[tag.parent_path()];
            // `known` starts as an empty path, which is less than any other, so the first tag wins
            // at once. Tags without a `release.json` don't take part, whereas prereleases do.
            known = std::max(known, tag);
        }
    std::vector<RemoteInstalls::Game> games;
    for (auto& [project, folder] : newest) {
        const json::Value latest = release(folder).value();
        // The newest of these releases decides alone: a `gameId` in an older one does not bring
        // the game into the catalogue.
        if (!latest.find("gameId")) continue;
        const auto text = [&](const char* member) { return *latest.find<std::string>(member); };
        // A release with a `gameId` needs at least one file beside its `release.json`, or `at`
        // throws. The first asset listed is the one to install.
        const json::Value& asset = latest.find<json::Array>("assets")->at(0);
        games.push_back({text("gameId"), text("name"), text("tag_name"),
                         static_cast<std::int64_t>(*asset.find("id")->whole()),
                         asset.find<std::string>("digest")->substr(std::strlen("sha256:"))});
    }
    return games;
}

Reply LocalService::State::installs_page(const Asked& asked) {
    const auto all = games();
    if (asked.method == "GET") return page_reply(installs.page(all));
    const auto game = std::ranges::find(all, asked.field("game"), &RemoteInstalls::Game::id);
    if (game == all.end() || !installs.request(asked.field("computer"), *game))
        return refusal(404, "not_found", "There is no such game or computer.");
    // A 303 makes the browser fetch the page with GET, so reloading it doesn't send the form
    // again.
    return {303, "", {{"Location", "/installs"}}};
}

// --- The service

LocalService::LocalService(Options options)
    : state(std::make_unique<State>(std::move(options))),
      own_endpoints(std::make_shared<net::Endpoints>(state->options.endpoints)) {
    auto& memory = state->memory;
    Authority authority = memory.key.empty() ? Authority() : Authority(memory.certificate, memory.key);
    auto handler = [this](const Asked& asked) { return answer(asked); };
    std::lock_guard lock(state->mutex);                       // who knows the port from before may ask at once
    // The kept port is tried first, so that addresses given out by an earlier start still lead
    // here. If it can't be had, the system chooses another; if the system was choosing already,
    // the error goes to the caller.
    try {
        server = std::make_unique<WebServer>(authority, memory.port, handler);
    } catch (const std::system_error&) {
        if (!memory.port) throw;
        server = std::make_unique<WebServer>(authority, 0, handler);
    }
    memory.port = server->port();
    memory.certificate = authority.certificate();
    memory.key = authority.key();

    auto& endpoints = *own_endpoints;
    if (!state->options.launcher.empty()) {
        const auto kept = from_base64(memory.signing_key);
        // The kept key is used again, so a launcher that was given `update_key` by an earlier
        // start can still check what this one signs.
        const Signer signer = kept && !kept->empty() ? Signer(*kept) : Signer();
        memory.signing_key = base64(signer.secret());
        endpoints.update_key = base64(signer.public_key());
        state->own_release.emplace(state->options.launcher, signer, endpoints.updates);
    }
    // Waits until port, authority and signing key are settled, so that the file holds what is
    // really in use.
    state->save();
    const std::string place = "127.0.0.1:" + std::to_string(memory.port);
    endpoints.site = "http://" + place;
    endpoints.certificate_authority = state->options.folder / "authority.pem";
    files::replace(endpoints.certificate_authority, memory.certificate, state->options.folder / "authority.pem.tmp");
    state->issuer = endpoints.community + "/api/native";
    // Clients keep using the hosts' own names, while the entries in `connect` send the connections
    // to this server. `answer` can therefore still tell the hosts apart.
    for (auto* origin : {&endpoints.community, &endpoints.updates, &endpoints.packages, &endpoints.blobs})
        endpoints.connect[Address::parse(*origin)->host] = place;
    for (auto& host : state->options.hosts) endpoints.connect[host] = place;
    if (!state->options.releases.empty())
        for (auto& folder : fs::directory_iterator(state->options.releases)) {
            // A name with a dot is a host. Any other is an owner, so "team" enters
            // "github.com/team/" and "api.github.com/repos/team/", and no other owner is led here
            // by it. The folders are looked through once, so one that is added later has no entry.
            const std::string name = folder.path().filename();
            if (name.contains('.')) endpoints.connect[name] = place;          // no owner's name has a dot
            else for (const char* start : {"github.com/", "api.github.com/repos/"})
                endpoints.connect[start + name + "/"] = place;
        }
}

// Defaulted here because `State` is incomplete in the header. The members go in reverse order, the
// server first, while the state that its handler uses is still there.
LocalService::~LocalService() = default;

const PackageStore& LocalService::packages() const { return state->packages; }

// `what` must be written as `name_of` writes it, without the query. A second script for the same
// name replaces the first.
void LocalService::script(std::string what, WebServer::Handler answer) {
    std::lock_guard lock(state->mutex);
    state->scripts[std::move(what)] = std::move(answer);
}
void LocalService::script(std::string what, Reply answer) {
    script(std::move(what), [answer = std::move(answer)](const Asked&) { return answer; });
}
void LocalService::unscript(const std::string& what) {
    std::lock_guard lock(state->mutex);
    state->scripts.erase(what);
}

namespace {

// As scripts and tests name a request.
std::string name_of(const Asked& asked, const net::Endpoints& endpoints) {
    bool own = endpoints.community == "https://" + asked.host || endpoints.site == "http://" + asked.host;
    return asked.method + " " + (own ? "" : "https://" + asked.host) + asked.path;
}

}

std::vector<Asked> LocalService::asked(std::string_view what) const {
    std::lock_guard lock(state->mutex);
    std::vector<Asked> found;
    std::ranges::copy_if(state->log, std::back_inserter(found),
                         [&](auto& one) { return what.empty() || name_of(one, *own_endpoints) == what; });
    return found;
}

Reply LocalService::answer(const Asked& asked) {
    // Makes an upload take its time: 500,000 bytes at a pace of 1,000,000 wait 500 milliseconds.
    // This happens before locking, so that others are not held up, and a pace of 0 skips the
    // division.
    if (const auto pace = state->options.pace)
        std::this_thread::sleep_for(std::chrono::milliseconds(asked.body.size() * 1'000 / pace));
    std::unique_lock lock(state->mutex);
    const auto name = name_of(asked, *own_endpoints);
    if (state->options.keeps_log) state->log.push_back(asked);
    if (auto script = state->scripts.find(name); script != state->scripts.end()) {
        // Copied because `unscript` may erase the entry once the lock is released. The handler
        // runs without the lock, so it may take its time or call `script` and `asked` itself.
        auto handler = script->second;
        lock.unlock();
        return handler(asked);
    }
    const auto paced = [&](Reply reply) {
        reply.pace = state->options.pace;
        return reply;
    };
    // These two must precede the general " /api/" case, which would match them as well and demand
    // a session.
    if (name == "POST /api/native/token") return state->token(asked);
    if (name == "POST /api/native/revoke") return state->revoke(asked);
    if (name.ends_with(" /installs")) return state->installs_page(asked);
    // The space before the slash limits this to the service's own paths, as another host's name
    // has its address in between.
    if (name.contains(" /api/")) return state->ask_community(asked);
    if (asked.host == Address::parse(own_endpoints->packages)->host)
        return paced(state->packages.answer(asked));
    if (asked.host == Address::parse(own_endpoints->blobs)->host) {
        // The profile is offered the upload first; what it doesn't take goes to the project media.
        auto film = state->profile.store_blob(asked);
        return film ? *film : state->media.store_blob(asked);
    }
    if (asked.host == "api.github.com") return state->release_feed(asked.path);
    if (const auto file = state->offered_file(asked); fs::is_regular_file(file))
        return paced(file_reply(asked, text_in(file)));
    // Nothing below needs the lock, and `approve` takes it itself, which would block for good if
    // it were still held here.
    lock.unlock();
    if (state->own_release && asked.host == Address::parse(own_endpoints->updates)->host)
        return paced(state->own_release->answer(asked));
    if (name == "GET /web-games/neural-arena")
        return {200, std::string(find_embedded(made_up_community, "neural-arena.html")->text()),
                {{"Content-Type", "text/html; charset=utf-8"}}};
    if (name == "GET /creators" || name == "GET /desktop-privacy")
        return page_reply(html_page("Tolvu", "<p>This page is the website’s, for which the local service stands in.</p>"));
    if (name == "GET /desktop-sign-in")
        return page_reply(html_page(
            "Sign in to Tolvu",
            fmt::format(sign_in_form, escape_html(own_endpoints->site + asked.path + "?" + asked.query), player)));
    if (name == "POST /desktop-sign-in") {
        auto back = approve(asked.field("link"));
        return back.empty() ? refusal(400, "invalid_request", "This is no sign-in link.")
                            : Reply{303, "", {{"Location", back}}};
    }
    return reply_to(unknown_request());
}

}
