/*
 * Checks what download_mod_archive accepts from a scripted local service: the exact size, a
 * complete body and a redirect within the mod host. The second case checks when it declines
 * because of the settings or the download queue, both of which it reaches through the store. A
 * fetch gives either the archive's bytes or the error's text, so one comparison covers both
 * outcomes.
 */
#include "mods/download.h"
#include "base/version.h"
#include "downloads/queue.h"
#include "preferences/document.h"
#include "support/local_service.h"
#include "support/profile.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using support::Reply;
using namespace mods;

namespace {

const std::string url = "https://mods.tolvu.example/package/download/Robin/Sky/1.0.0/",
                  paused = "Mod downloads are paused by your launcher settings.";

struct Player : Profile {
    support::LocalService service{
        {.folder = folder.path, .hosts = {"mods.tolvu.example", "one.mods.tolvu.example", "other.example"}}};
    net::Client client{service.endpoints()};
    Hosts hosts = Reviewed().hosts;

    Player() { set([](auto&) {}); }
    // Goes online first and then applies the change, so nothing carries over from an earlier
    // offline setting. An empty change therefore simply means online, which the constructor relies
    // on.
    void set(auto change) {
        CHECK((*store.lock())->preferences->change([&](auto& next) {
            next.settings.offline = false;
            change(next.settings);
        }));
    }
    void answer(const std::string& address, Reply reply) { service.script("GET " + address, std::move(reply)); }
    std::string fetch(std::uint64_t size) {
        const auto archive = download_mod_archive({store, client, hosts, {}}, url, size);
        return archive ? *archive : archive.error().text;
    }
    // Replaces the reply at url with a redirect; the size of 3 fits the "sky" that the targets
    // serve.
    std::string fetch_by(std::string_view location) {
        answer(url, {302, "", {{"Location", std::string(location)}}});
        return fetch(3);
    }
};

}

TEST_CASE("an archive of the mod host comes whole, at its reviewed size and from its own hosts") {
    Player player;
    const std::string changed = "The mod download changed. Refresh its release before retrying.",
                      unstarted = "The mod download could not start.";
    player.answer(url, {200, "sky"});
    CHECK(player.fetch(3) == "sky");
    CHECK(player.service.asked().back().header("user-agent") == agent(" source-mod install", "Tolvu/"));
    // The body has three bytes, and both 2 and 4 are refused: the size must match exactly and is
    // not just an upper limit.
    CHECK(player.fetch(2) == changed);
    CHECK(player.fetch(4) == changed);
    // Zero and one byte over 16 MiB are refused for the stated size itself, with another message
    // than a body that does not match.
    for (std::uint64_t size : {0, (16 << 20) + 1})
        CHECK(player.fetch(size) == "The mod archive exceeds its reviewed download budget.");
    player.answer(url, {404});
    CHECK(player.fetch(3) == changed);
    player.answer(url, {200, "sky", {}, Reply::Fault::cut_off});
    CHECK(player.fetch(3) == "The mod download was interrupted.");

    player.answer("https://one.mods.tolvu.example/sky", {200, "sky"});
    // This host does answer, so its refusal below comes from the check of the address and not from
    // a missing reply.
    player.answer("https://other.example/sky", {200, "sky"});
    CHECK(player.fetch_by("https://one.mods.tolvu.example/sky") == "sky");
    // Each address differs from the accepted one in a single respect: host, scheme, port or user
    // name.
    for (const char* elsewhere : {"https://other.example/sky", "http://one.mods.tolvu.example/sky",
                                  "https://one.mods.tolvu.example:8443/sky", "https://me@one.mods.tolvu.example/sky"})
        CHECK_MESSAGE(player.fetch_by(elsewhere) == unstarted, elsewhere);
    CHECK(player.fetch_by(url) == unstarted);                 // in a circle
}

TEST_CASE("mods wait while the player's settings or a game's download come first") {
    Player player;
    player.answer(url, {200, "sky"});
    player.set([](auto& settings) { settings.offline = true; });
    CHECK(player.fetch(3) == paused);
    // Back online, or the fetches below would be paused whatever the state of the queue.
    player.set([](auto&) {});
    using downloads::Status;
    // Only a job that is waiting its turn or at work holds mods back; one that is paused or failed
    // does not, or it could block them indefinitely.
    for (auto [status, expected] : {std::pair(Status::scheduled, paused), {Status::extracting, paused},
                                    {Status::paused, std::string("sky")}, {Status::failed, std::string("sky")}}) {
        auto& queue = (*player.store.lock())->downloads->stored;
        // Replaces the whole list, so each status is judged on its own.
        queue.touch([&](auto& next) { next.jobs = {{.id = "a", .status = status}}; });
        CHECK(player.fetch(3) == expected);
    }
}
