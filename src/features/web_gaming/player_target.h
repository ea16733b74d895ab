#pragma once
#include "base/address.h"
#include "base/result.h"
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What a browser player shows, and where in the web its page may lead.
namespace web_gaming {

struct Target {
    enum class Rule : std::uint8_t {
        public_web,                                           // everywhere that is public
        own_site,
        listed_paths,                                         // of its site; below its own, when that ends with "/"
    };

    Address start;
    std::string title;
    std::string storage;                                      // names its site data
    Rule rule = Rule::own_site;
    std::vector<std::string> paths = {};
    std::optional<std::string> core = {};                     // what a web player of emulators starts with
    bool has_home = false;                                    // the playground is one key away
};

// The gaming browser, a pinned web game or a catalogue game's browser edition. The environment tells of the first two;
// a gaming browser without an address shows the playground.
Result<Target> choose_target(std::string_view name, std::string_view playground);

bool may_visit(const Target& target, const Address& page);

// With the page's site in front, which no page can write.
std::string window_title(const Address& page, std::string_view title, bool is_private);

}
