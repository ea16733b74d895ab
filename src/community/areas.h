#pragma once
#include "community/errors.h"
#include "json/value.h"
#include <initializer_list>

// What the community service can be asked: the areas of its interface, and the actions of each.
namespace community {

struct Method {
    const char* name;
    const char* fields = "";                                  // only for data with one of these; all else is a GET
};

inline constexpr std::size_t usual_answer = 524'288;
enum class Trait : std::uint8_t {
    none,
    picture,                                                  // a GET is answered with a WebP picture
    for_everybody,                                            // never sent with the player's session
};

// Actions that are sent in the same way. (Text views in an initializer list are no constants to g++ 12.)
struct Route {
    Method method;
    std::size_t largest_request;                              // bytes of the data
    const char* actions;                                      // with blanks between them
    std::size_t largest_answer = usual_answer;
    Trait trait = Trait::none;
    std::uint8_t seconds = 30;                                // from the start to the last byte of the answer

    const char* method_for(const json::Value& data) const;
};

// How a service words what goes wrong.
struct Wording {
    const char *invalid_request, *too_large_request, *unopened, *unconfirmed;
    const char *unreadable, *too_large, *unexpected, *refused;                // its answer
};
extern const Wording community_wording, collection_wording;

struct Area {
    std::string_view name;
    const char* unknown_action;                               // what is said to an action without a route
    std::string_view codes;                                   // of the refusals that pages act on; "*" is any
    std::initializer_list<Route> routes;
    Error (*account_changed)() = account_changed_view_error;
    const Wording& wording = community_wording;

    const Route* route(std::string_view action) const;
};

extern const Area hub, forums, guides, friends, messages, support, playtests, community_groups, overlay_notes,
    release_calendar, creators, curators, project_media, marketplace, cloud_saves, collectibles;
// What the launcher asks by itself, and pages cannot.
extern const Area automatic_cloud_saves, marketplace_packages;

// The words of a text that has blanks between them.
std::vector<std::string_view> words(std::string_view text);
bool has_word(std::string_view text, std::string_view word);

}
