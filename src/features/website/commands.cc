/*
 * Opens pages of the web site, and checked links to other sites, in the player's own browser.
 * Fixed pages come from a table of paths and messages; pages for one person, project or event
 * check the identifier first and then add it to a path. `Website::open` puts the site's origin
 * before the path, while the two source commands go straight to the shell with a full address.
 * Each handler is listed in `rows`, which leaves this code as `website_commands`.
 */
#include "base/public_address.h"
#include "base/text.h"
#include "catalogue/project_links.h"
#include "commands/command.h"
#include "community/library_target.h"
#include "website/website.h"
#include <fmt/format.h>

using namespace commands;
using website::Website;

// Joins origin and path as they are, without escaping, so callers check whatever they put into the
// path. The shell's failure is replaced by the caller's sentence.
Result<> Website::open(std::string_view path, std::string_view problem) const {
    if (!shell.open(fmt::format("{}{}", origin, path))) return fail(std::string(problem));
    return {};
}

namespace {

// The pages below are constants with static storage, which lets `open` take them by reference as
// template arguments.
struct Page { std::string_view path, problem; };
constexpr Page creators{"/creators", "Could not open your Creator workspace account."};
constexpr Page curators{"/curators", "Could not open your Curator account."};
constexpr Page forum{"/discussions", "Could not open your discussion account."};
constexpr Page friends{"/friends", "Could not open your Friends account."};
constexpr Page guides{"/guides", "Could not open Tolvu Guides."};
constexpr Page messages{"/messages", "Could not open your Messages account."};
constexpr Page people{"/people", "Could not open your profile account."};
constexpr Page privacy{"/desktop-privacy", "Could not open the desktop privacy notice."};
constexpr Page support{"/support", "Could not open Tolvu Help."};

// Makes a separate function for each page, because `command` takes its handler as a template
// argument and could not be given a page at run time.
template <const Page& page> Result<> open(Website& site) { return site.open(page.path, page.problem); }

Result<> open_collection(Website& site, std::optional<bool> manage_connections) {
    // A missing choice counts as no and opens the plain collection.
    return site.open(manage_connections.value_or(false) ? "/collectibles?manage=launchers" : "/collectibles",
                     "Could not open your collection account.");
}

Result<> open_person(Website& site, std::string handle) {
    // The check comes before the handle joins the query, where a character such as "&" would start
    // another parameter.
    if (!community::is_handle(handle)) return fail("Choose a valid community profile.");
    return site.open("/people?profile=" + handle, "Could not open this community profile.");
}

Result<> open_project(Website& site, std::string game) {
    // Takes 1 to 120 characters, so an empty name cannot lead to the bare "/game/" path.
    if (!is_name(game, 1, 120)) return fail("Choose a catalogue project.");
    return site.open("/game/" + game, "Could not open this catalogue project.");
}

Result<> open_catalogue_creator(Website& site, std::string number) {
    // The number is text and is placed in the middle of the path, before the fragment that leads
    // to the claim section.
    if (!community::is_catalogue_creator(number)) return fail("Choose a catalogue creator profile.");
    return site.open(fmt::format("/creators/github/{}#claim-profile", number), "Could not open the creator profile on Tolvu.");
}

Result<> open_event_calendar(Website& site, std::string event) {
    // Only the canonical form of a UUID goes into the query.
    if (!is_canonical_uuid(event)) return fail("Choose a current creator event.");
    return site.open("/api/creators/event-calendar?id=" + event, "Could not open the event calendar download.");
}

Result<> open_creator_source(shell::Shell& shell, std::string source) {
    // Parsed once, at the first call, and then kept. It is used without a test below, so the
    // constant must be an address that parses.
    static const auto github = Address::parse(catalogue::github);
    // The length is tested before parsing; more than 700 bytes ends as no link and gets the same
    // refusal as a malformed one.
    const auto link = source.size() <= 700 ? Address::parse(source) : std::nullopt;
    // Whole origins are compared, so a host that merely begins with the same letters does not fit.
    // A user name or password in the address is refused, and the path needs more than slashes: "/"
    // and "//" fail, "/name" passes.
    const bool fits = link && link->origin() == github->origin() && link->user.empty() && link->password.empty() &&
                      link->path.find_first_not_of('/') != std::string::npos;
    if (!fits) return fail("Choose a public GitHub creator source.");
    // Opens the address as parsed, so that what was checked is what the browser gets.
    if (!shell.open(link->text())) return fail("Could not open the GitHub source.");
    return {};
}

Result<> open_media_source(shell::Shell& shell, std::string url) {
    // Unlike the creator source, this is not bound to one site; the check of the URL decides
    // alone.
    if (!is_media_source_url(url)) return fail("Choose a valid HTTPS media source.");
    if (!shell.open(url)) return fail("Could not open this media source.");
    return {};
}

// The first string is the command's name, and those after `Run` name the handler's arguments in
// order. Both are what the pages send, so renaming a handler must not change them.
constexpr Command rows[] = {
    command<open<creators>>("open_creators_portal", Run::task).in_chat(),
    command<open<curators>>("open_curators_portal", Run::task).in_chat(),
    command<open<forum>>("open_forum_portal", Run::task).in_chat(),
    command<open<friends>>("open_friends_portal", Run::task).in_chat(),
    command<open<guides>>("open_guides_portal", Run::task).in_chat(),
    command<open<messages>>("open_messages_portal", Run::task).in_chat(),
    command<open<people>>("open_people_portal", Run::task).in_chat(),
    command<open<privacy>>("open_privacy", Run::task).in_chat().in_overlay().with(Needs::nothing),
    command<open<support>>("open_support_portal", Run::task).in_chat(),
    command<open_collection>("open_collection_portal", Run::task, "manageConnections").in_chat(),
    command<open_person>("open_people_profile", Run::task, "handle").in_chat(),
    command<open_project>("open_catalogue_project", Run::task, "gameId").in_chat(),
    command<open_catalogue_creator>("open_catalogue_creator_profile", Run::task, "profileId").in_chat(),
    command<open_event_calendar>("open_creator_event_calendar", Run::task, "eventId").in_chat(),
    command<open_creator_source>("open_catalogue_creator_source", Run::task, "source").in_chat(),
    command<open_media_source>("open_media_source", Run::task, "url").in_chat(),
};

}

// A constant at namespace scope is otherwise private to its source file; this declaration makes it
// visible to the linker.
extern const std::span<const Command> website_commands;
constinit const std::span<const Command> website_commands = rows;
