#include "commands/command.h"
#include "workshop/reviewed_requirements.h"

namespace workshop {
namespace {

using commands::command, commands::Command, commands::Run;

constexpr Command rows[] = {
    command<check_workshop_requirements>("check_workshop_requirements", Run::task, "listingId", "publicationId",
                                         "archiveSha256")
        .when_interrupted("The local requirements check was interrupted."),
};

}
}

extern const std::span<const commands::Command> workshop_commands;
constinit const std::span<const commands::Command> workshop_commands = workshop::rows;
