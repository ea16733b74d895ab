#include "commands/command.h"

// Commands whose features do not exist yet: they read their arguments, check the calling window and then say so.
// Whoever builds a feature takes its rows from here and writes the real ones in the feature's `commands.cc`.
using namespace commands;
using enum Run;

namespace {

using Text = std::string;
using json::Value;                                            // also in place of records that do not exist yet
template <class T> using Maybe = std::optional<T>;

template <class... Arguments, class... Keys> consteval Command upcoming(std::string_view name, Run run, Keys... keys) {
    return command<not_yet<Arguments...>>(name, run, keys...);
}

constexpr Command rows[] = {
    // marketplace
    upcoming<Value>("choose_marketplace_zip", task, "target").in_chat(),
    upcoming<Text, Text, Maybe<Value>>("marketplace_edit_local", task, "lease", "operation", "snapshot").in_chat(),
    upcoming<Text, Text, Maybe<Text>>("marketplace_editor_context", task, "accountKey", "spaceId", "listingId")
        .in_chat(),
    upcoming<Text, Maybe<Text>, Text>("marketplace_recover", task, "operation", "requestKey", "accountKey").in_chat(),
    upcoming<Text, bool>("release_marketplace_zip", at_once, "selectionId", "keepSelection").in_chat(),
    upcoming<Value, Text, Text>("upload_marketplace_zip", task, "target", "buildId", "selectionId").in_chat(),
    // updates
    upcoming<>("launcher_update_restart", task).in_chat().with(Needs::nothing),
};

}

extern const std::span<const Command> upcoming_commands;
constinit const std::span<const Command> upcoming_commands = rows;
