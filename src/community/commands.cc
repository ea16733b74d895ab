/*
 * Ties two command names to functions that pass on to LibraryPages, and gives the table out as
 * community_commands.
 */
#include "commands/command.h"
#include "community/library_pages.h"

using namespace commands;
using namespace community;

namespace {

Result<std::optional<LibraryTarget>> take_target(LibraryPages& pages) { return pages.take(); }

Result<> open_library(LibraryPages& pages, std::optional<LibraryTarget> target) {
    // A target is checked before the pages get it; having none is allowed and skips the check.
    if (target) TRY(validate_library_target(*target));
    return pages.open(std::move(target));
}

constexpr Command rows[] = {
    command<take_target>("take_social_library_target", Run::at_once).only("main", "Open these pages in your library."),
    command<open_library>("social_open_library", Run::task, "target").when_interrupted("Opening your library was interrupted."),
};

}

// Without this declaration the const below would be private to its file.
extern const std::span<const Command> community_commands;
constinit const std::span<const Command> community_commands = rows;
