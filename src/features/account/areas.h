#pragma once
#include "account/errors.h"
#include "json/value.h"
#include <initializer_list>

// What the community service can be asked: the areas of its interface, and the actions of each.
namespace account {

struct Method {
    const char* name;
    const char* fields = "";                                  // only for data with one of these; all else is a GET
};

struct Header {
    const char *name = nullptr, *value = nullptr;
    bool needs_session = false;                               // goes along with one only
};

// What is special about some actions.
struct Special {
    std::size_t largest_answer = 524'288;                     // bytes of an answer of 200 to 299
    std::uint8_t seconds = 30;                                // from the start to the last byte of the answer
    bool is_picture = false;                                  // a GET is answered with a WebP picture
    bool for_everybody = false;                               // never sent with the player's session,
    const char* public_view = nullptr;                        // nor is a GET of this `view`
    const char* path = nullptr;                               // in place of the action's name
    Header header = {};
    const char* unconfirmed = nullptr;                        // in place of the area's wording
};

// Actions that are sent in the same way. (Text views in an initializer list are no constants to g++ 12.)
struct Route {
    Method method;
    std::size_t largest_request;                              // bytes of the data
    const char* actions;                                      // with blanks between them
    Special special = {};

    const char* method_for(const json::Value& data) const;
};

// A GET has no body: these fields of its data, in this order, go into its address.
struct Question {
    const char* actions;                                      // "" for all that no earlier row names
    const char* fields;
    struct {
        struct { const char *field = nullptr, *value = nullptr; } when = {};    // only for data with this value
        struct { const char* beginning = nullptr; std::size_t size = 0; } long_cursor = {};     // in `after`
        const char* always = "";                              // goes along in any case
    } special = {};
};

// How a service words what goes wrong.
struct Wording {
    const char *invalid_request, *too_large_request, *unopened, *unconfirmed;
    const char *unreadable, *too_large, *unexpected, *refused;                // its answer
};
extern const Wording community_wording, collection_wording;

struct Area {
    const char* name;
    const char* unknown_action;                               // what is said to an action without a route
    const char* codes = "";                                   // of the refusals that pages act on; "*" is any
    Error (*account_changed)() = account_changed_view_error;
    const Wording& wording = community_wording;
    bool is_strict = false;                                   // refuses fields that its questions do not have
    const char* numbers = "";                                 // fields of questions that need not be texts
    std::initializer_list<Route> routes;
    std::initializer_list<Question> questions;

    const Route* route(std::string_view action) const;
};

extern const Area hub, forums, guides, friends, messages, support, playtests, community_groups, overlay_notes,
    release_calendar, creators, curators, project_media, marketplace, cloud_saves, collectibles;
// What the launcher asks by itself, and pages cannot.
extern const Area automatic_cloud_saves, marketplace_packages, remote_install;

// Whether it is one of the words of a text that has blanks between them.
bool has_word(std::string_view text, std::string_view word);

}
