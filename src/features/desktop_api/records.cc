/*
 * Ties the fields of a request and of a panel to their JSON names.
 */
#include "desktop_api/records.h"

namespace desktop_api {

using json::defaulted, json::required, json::strict;

// The two flags are `defaulted`, unlike the rest; `list_library` takes an empty one as false.
constinit const json::Record Request::table = {"Request", strict, {
    required("token", &Request::token),
    required("method", &Request::method),
    required("title", &Request::title),
    required("body", &Request::body),
    required("after", &Request::after),
    required("conversationHandle", &Request::conversation_handle),
    defaulted("includeBuild", &Request::include_build),
    defaulted("includeSetupPackage", &Request::include_setup_package)}};

// Only the handle can be left out, since `set_panel` lets no blank title or body through.
constinit const json::Record Panel::table = {"Panel", strict, {
    required("body", &Panel::body),
    required("conversationHandle", &Panel::conversation_handle).unless_empty(),
    required("title", &Panel::title)}};

}
