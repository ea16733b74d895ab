/*
 * Turns the name the player was started with into a Target, and judges by that target where its
 * page may go. The gaming browser and pinned games take address and title from the environment
 * that the launcher filled, browser editions take theirs from the catalogue. The rule chosen here
 * is what may_visit later goes by for each page.
 */
#include "web_gaming/player_target.h"
#include "base/public_address.h"
#include "base/text.h"
#include "catalogue/browser_editions.h"
#include "catalogue/games.h"
#include "web_gaming/addresses.h"
#include "web_gaming/settings.h"
#include "web_gaming/site_data.h"
#include "web_gaming/variables.h"
#include <algorithm>
#include <fmt/format.h>

namespace web_gaming {
namespace {

Result<Target> gaming_browser(std::string_view playground) {
    // The playground stands in only for a missing address. One that is there but does not pass the
    // check is a failure.
    Target target{.start = TRY(check_web_address(variables::told(variables::url).value_or(std::string(playground)))),
                  .storage = std::string(browser_session), .rule = Target::Rule::public_web, .has_home = true};
    target.title = check_text(variables::told(variables::title).value_or(""), longest_title).value_or("");
    if (target.title.empty()) target.title = "Web Gaming Browser";
    return target;
}

Result<Target> pinned_game(std::string_view id) {
    const auto url = variables::told(variables::url);
    if (!url) return fail("Pinned web game URL unavailable.");
    Target target{.start = TRY(check_web_address(*url)), .storage = std::string(id)};
    // Stricter than for the gaming browser: a title that does not pass is a failure here, and only
    // a missing or empty one gives way to the host.
    target.title = TRY(check_text(variables::told(variables::title).value_or(""), longest_title));
    if (target.title.empty()) target.title = target.start.host;
    // Anything but "1", or nothing at all, leaves the rule at own_site.
    if (variables::told(variables::leads_anywhere) == "1") target.rule = Target::Rule::public_web;
    return target;
}

Result<Target> browser_edition(std::string_view game) {
    auto edition = TRY(catalogue::browser_edition(game));
    const auto start = Address::parse(edition.url);
    if (!start) return fail("Invalid player URL.");
    const catalogue::Game* project = TRY(catalogue::catalogue_game(game));
    // By position, so the order must be that of the fields in Target. The last one, has_home,
    // stays false.
    return Target{*start, project->title, project->id, Target::Rule::listed_paths, std::move(edition.navigation_paths),
                  std::move(edition.core)};
}

}

Result<Target> choose_target(std::string_view name, std::string_view playground) {
    if (name == browser_id) return gaming_browser(playground);
    return is_pinned_id(name) ? pinned_game(name) : browser_edition(name);
}

// The first test holds under all rules: https, and no user or password in the address. Below
// public_web the origin must also be that of the start. For listed paths, a start at "/play/" lets
// "/play/two" through; a start at "/play" lets through itself and the listed paths, but not
// "/playground".
bool may_visit(const Target& target, const Address& page) {
    if (page.scheme != "https" || !page.user.empty() || !page.password.empty()) return false;
    if (target.rule == Target::Rule::public_web) return is_public_host(page.host);
    if (page.origin() != target.start.origin()) return false;
    const std::string& start = target.start.path;
    return target.rule == Target::Rule::own_site || page.path == start ||
           (start.ends_with('/') && page.path.starts_with(start)) || std::ranges::count(target.paths, page.path) > 0;
}

std::string window_title(const Address& page, std::string_view title, bool is_private) {
    return fmt::format("{} · {}{} · Tolvu", page.origin(), title, is_private ? " · Private session" : "");
}

}
