/*
 * Lists the Workshop commands that pages can call and ties each name to its handler. The handlers
 * live with their own subjects, such as load order, pack requests and playtime; here stand only
 * their names, their arguments and the sentences the player reads when one does not finish. The
 * playtime question runs at once, the others as tasks.
 */
#include "commands/command.h"
#include "workshop/load_order.h"
#include "workshop/pack_requests.h"
#include "workshop/playtime.h"
#include "workshop/reviewed_requirements.h"

namespace workshop {
namespace {

using commands::command, commands::Command, commands::Run;

// Shared by the four commands that change a subscription already there; installing has a sentence
// of its own.
constexpr std::string_view change_interrupted = "The Workshop change was interrupted.";

// The argument names follow the order of each handler's parameters, so moving a parameter means
// moving its name here. Several are alike in kind, such as the installed and the pending
// publication, and a swap could go unnoticed. Each task brings a sentence for its interruption;
// the load order also has one for a request that is not understood.
constexpr Command rows[] = {
    command<workshop_subscriptions>("workshop_subscriptions", Run::task).in_chat()
        .when_interrupted("The Workshop subscriptions could not be opened."),
    command<install_workshop_pack>("install_workshop_pack", Run::task, "listingId", "publicationId", "listingTitle",
                                   "overlapToken", "collectionPin", "repair", "restoreFromPublicationId").in_chat()
        .when_interrupted("The Workshop install was interrupted."),
    command<unsubscribe_workshop_pack>("unsubscribe_workshop_pack", Run::task, "listingId").in_chat()
        .when_interrupted(change_interrupted),
    command<keep_workshop_subscription>("keep_workshop_subscription", Run::task, "listingId").in_chat()
        .when_interrupted(change_interrupted),
    command<set_workshop_version_hold>("set_workshop_version_hold", Run::task, "listingId", "installedPublicationId",
                                       "held").in_chat().when_interrupted(change_interrupted),
    command<cancel_workshop_pending_install>("cancel_workshop_pending_install", Run::task, "listingId",
                                             "installedPublicationId", "pendingPublicationId").in_chat()
        .when_interrupted(change_interrupted),
    command<confirm_workshop_feedback_access>("confirm_workshop_feedback_access", Run::task, "listingId",
                                              "publicationId", "accountKey").in_chat()
        .when_interrupted("The Workshop copy check was interrupted."),
    command<check_workshop_requirements>("check_workshop_requirements", Run::task, "listingId", "publicationId",
                                         "archiveSha256").in_chat()
        .when_interrupted("The local requirements check was interrupted."),
    command<workshop_load_order>("workshop_load_order", Run::task, "request").in_chat()
        .when_unknown("Choose a current Workshop pack and order action.")
        .when_interrupted("The Workshop load order could not be read."),
    command<workshop_review_playtime>("workshop_review_playtime", Run::at_once, "publicationId").in_chat(),
};

}
}

// Stands outside the namespace, so the types and `rows` are written with their full names. The
// `extern` gives the constant a name that other source files can link to.
extern const std::span<const commands::Command> workshop_commands;
constinit const std::span<const commands::Command> workshop_commands = workshop::rows;
