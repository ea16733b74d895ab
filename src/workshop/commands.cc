/*
 * Lists the Workshop's local queries as commands; the functions themselves come from the included
 * headers.
 */
#include "commands/command.h"
#include "workshop/load_order.h"
#include "workshop/playtime.h"
#include "workshop/reviewed_requirements.h"

namespace workshop {
namespace {

using commands::command, commands::Command, commands::Run;

// The strings are the argument names by which a page passes its values. The two queries run as
// tasks also carry a message for being interrupted.
constexpr Command rows[] = {
    command<check_workshop_requirements>("check_workshop_requirements", Run::task, "listingId", "publicationId",
                                         "archiveSha256")
        .when_interrupted("The local requirements check was interrupted."),
    command<workshop_load_order>("workshop_load_order", Run::task, "request")
        .when_interrupted("The Workshop load order could not be read."),
    command<workshop_review_playtime>("workshop_review_playtime", Run::at_once, "publicationId"),
};

}
}

extern const std::span<const commands::Command> workshop_commands;
constinit const std::span<const commands::Command> workshop_commands = workshop::rows;
