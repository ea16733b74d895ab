/*
 * Keeps a list of computers and a list of installs in memory and writes both to one file after a
 * change. A computer first has to be added with "configure"; then a click adds an install as
 * "asked", "poll" hands its request to that computer, and "queued" and "progress" move its status
 * on. The page shows that status as words beside each game's button.
 */
#include "support/remote_installs.h"
#include "base/clock.h"
#include "files/files.h"
#include "json/read.h"
#include "support/folder.h"
#include "support/site.h"
#include <algorithm>
#include <fmt/format.h>

namespace support {

using json::required, json::strict;

constinit const json::Record RemoteInstalls::Computer::table = {"Computer", strict, {
    required("id", &Computer::id), required("label", &Computer::label)}};

constinit const json::Record RemoteInstalls::Install::table = {"Install", strict, {
    required("id", &Install::id), required("computer", &Install::computer), required("game", &Install::game),
    required("status", &Install::status), required("request", &Install::request)}};

// This is the whole file: the constructor reads it with this table and each save writes it with
// the same one, so a renamed key loses what was kept under the old name.
constinit const json::Record RemoteInstalls::Known::table = {"Known", strict, {
    required("computers", &Known::computers), required("installs", &Known::installs)}};

namespace {

// In milliseconds, as the clock counts: 24 * hour is 86,400,000.
constexpr std::int64_t hour = 3'600'000;
std::int64_t now() { return static_cast<std::int64_t>(now_unix_ms()); }

// Looked up by status, so the order is free. A status without an entry shows as empty text on the
// page.
struct Word { std::string_view status, said; };
constexpr Word words[] = {
    {"asked", "Waiting for the computer"}, {"queued", "In its downloads"}, {"downloading", "Downloading"},
    {"paused", "Paused"}, {"installing", "Installing"}, {"installed", "Installed"}, {"failed", "Failed"},
    {"cancelled-local", "Cancelled there"}};

// "failed" is not over: poll goes on listing such an install as tracked, until another click
// replaces it.
bool is_over(std::string_view status) { return status == "installed" || status == "cancelled-local"; }

// While the computer is at it, another click asks for nothing new.
bool is_going(std::string_view status) { return !is_over(status) && status != "asked" && status != "failed"; }

}

RemoteInstalls::RemoteInstalls(std::filesystem::path path) : file(std::move(path)) {
    // If the file gives no valid record, both lists start empty.
    if (auto kept = json::read<Known>(text_in(file))) known = std::move(*kept);
}

Result<json::Value> RemoteInstalls::answer(std::string_view action, const json::Value& data,
                                           const std::string& computer) {
    // These are references into known, so changes made through them are what save writes.
    auto& [computers, installs] = known;
    const auto save = [&] { files::replace(file, json::indented(known), file.string() + ".tmp"); };
    if (action == "configure") {
        // Removing first keeps one entry for each computer, and a repeated "configure" just renews
        // the label. Installs are left alone, so they show again when the computer is turned back
        // on.
        std::erase_if(computers, [&](auto& one) { return one.id == computer; });
        const bool enabled = *data.find<bool>("enabled");
        if (enabled) computers.push_back({computer, *data.find<std::string>("label")});
        save();
        if (!enabled) return json::Object{{"enabled", false}};
        // The end of the two hours is only told to the launcher; it is not stored or checked here.
        return json::Object{{"enabled", true}, {"label", computers.back().label}, {"until", now() + 2 * hour}};
    }
    if (action == "poll") {
        json::Array requests, tracked;
        for (auto& one : installs) {
            if (one.computer != computer || is_over(one.status)) continue;
            // The full request is sent on each poll for as long as the status is "asked"; polling
            // itself changes nothing. After "queued" only id and status are sent.
            if (one.status == "asked") requests.push_back(one.request);
            else tracked.emplace_back(json::Object{{"id", one.id}, {"status", one.status}});
        }
        return json::Object{{"enabled", std::ranges::find(computers, computer, &Computer::id) != computers.end()},
                            {"requests", std::move(requests)}, {"tracked", std::move(tracked)}};
    }
    const auto* id = data.find<std::string>("id");
    // A request of another computer is answered like one that does not exist, and so is a missing
    // id.
    const auto install = std::ranges::find_if(
        installs, [&](auto& one) { return id && one.id == *id && one.computer == computer; });
    if (install == installs.end()) return fail("There is no such request.", "not_found");
    if (action == "queued") install->status = "queued";
    if (action == "progress") install->status = *data.find<std::string>("status");
    save();
    return json::Object{{"request", install->request}};
}

// False for a computer that is not on the list. True without a change while an install of this
// game is under way there.
bool RemoteInstalls::request(const std::string& computer, const Game& game) {
    if (std::ranges::find(known.computers, computer, &Computer::id) == known.computers.end()) return false;
    const auto earlier = [&](auto& one) { return one.computer == computer && one.game == game.id; };
    if (std::ranges::any_of(known.installs, [&](auto& one) { return earlier(one) && is_going(one.status); }))
        return true;
    // What is left here is asked, failed or over. It gives way to a request with a new id, so a
    // computer and a game have at most one install, and the old id is answered with "not_found".
    std::erase_if(known.installs, earlier);
    const auto id = Uuid::random().text();
    // The same id names the install and its request, which is how later answers about the request
    // find their way back.
    known.installs.push_back({id, computer, game.id, "asked", json::Object{
        {"id", id}, {"deviceId", computer}, {"gameId", game.id}, {"releaseTag", game.tag}, {"assetId", game.asset_id},
        {"archiveSha256", game.sha256}, {"dependencySha256", nullptr}, {"expiresAt", now() + 24 * hour}}});
    return !files::replace(file, json::indented(known), file.string() + ".tmp");
}

std::string RemoteInstalls::page(const std::vector<Game>& games) const {
    std::string content = R"(<meta http-equiv="refresh" content="3">)";
    if (known.computers.empty())
        content += "<p>No computer takes installs from here yet. Turn them on in Tolvu’s settings, under “Downloads and "
                   "installs from the website”.</p>";
    for (auto& computer : known.computers) {
        content += fmt::format("<h2>{}</h2>", escape_html(computer.label));
        for (auto& game : games) {
            const auto install = std::ranges::find_if(known.installs, [&](auto& one) {
                return one.computer == computer.id && one.game == game.id;
            });
            // The end of the words stands both for no install and for an unknown status.
            const auto word = install == known.installs.end() ? std::end(words)
                                                              : std::ranges::find(words, install->status, &Word::status);
            content += fmt::format(
                R"(<form class="row" method="post" action="/installs"><span>{}</span>)"
                R"(<button>Install</button><input type="hidden" name="computer" value="{}">)"
                R"(<input type="hidden" name="game" value="{}"><small>{}</small></form>)",
                escape_html(game.title), escape_html(computer.id), escape_html(game.id),
                word == std::end(words) ? "" : word->said);
        }
    }
    return html_page("Install on your computers", content);
}

}
