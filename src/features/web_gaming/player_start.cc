/*
 * Starts this same program again as the browser player and keeps track of its process. Both ways
 * in first make sure that the game is not busy, then settle what is to be shown, then leave their
 * trace unless the session is private, and only then build the command. The target's identifier
 * goes on the command line; address, title, drawing settings and the like go through the
 * environment, where the player reads them. Whatever fails on the way ends the start before there
 * is a process.
 */
#include "web_gaming/player_start.h"
#include "base/clock.h"
#include "base/text.h"
#include "catalogue/browser_editions.h"
#include "launch/tracking.h"
#include "preferences/games.h"
#include "storage/busy.h"
#include "web_gaming/addresses.h"
#include "web_gaming/browser.h"
#include "web_gaming/player.h"
#include "web_gaming/settings.h"
#include "web_gaming/variables.h"
#include <unistd.h>

namespace web_gaming {
namespace {

// How much smaller than its window a game draws when an upscaler enlarges the picture. By QualityPreset, in per cent.
constexpr int scales[] = {100, 77, 67, 58, 50};

// Nothing when this program or the browser cannot be found.
std::optional<platform::Command> player_command(const GpuProfile& profile, std::string_view target, bool is_private) {
    platform::Command command{platform::own_program(), {"--tolvu-browser-game", std::string(target)}};
    if (command.program.empty() || !platform::is_installed(browser_program)) return std::nullopt;
    auto& environment = command.environment;
    if (const auto switches = browser_flags_for_profile(profile); !switches.empty())
        environment[variables::switches] = switches;
    const bool is_upscaled = profile.auto_attach_upscaler && profile.upscaler_tier != UpscalerTier::native_only;
    // Found by the preset's number, so the list must keep the order and length of QualityPreset:
    // balanced is 3 and gives 58.
    const int scale = scales[std::size_t(profile.quality_preset)];
    environment[variables::tier] = json::names<UpscalerTier>[std::size_t(profile.upscaler_tier)].text;
    environment[variables::preset] = json::names<QualityPreset>[std::size_t(profile.quality_preset)].text;
    environment[variables::is_upscaled] = is_upscaled ? "1" : "0";
    // Told only when the game shall really draw smaller. With an upscaler, quality gives "67",
    // while native_aa, at 100, leaves the variable out.
    if (is_upscaled && scale < 100) environment[variables::scale] = std::to_string(scale);
    environment[variables::launcher] = std::to_string(::getpid());
    if (is_private) {
        command.arguments.push_back("--private-session");
        // A private session gets no value here: the player makes a folder for it and removes that
        // at the end.
        environment[variables::site_data] = std::nullopt;
    }
    return command;
}

// Nobody else would tell the player: the browser has no page in the library, and private sessions leave no trace there.
struct WindowWatch : launch::Follower {
    // An end without an exit code is not equal to no_window either, so it leaves no time behind.
    void ended(Core& core, std::optional<int> exit_code) override {
        if (exit_code == no_window) core.web_gaming->no_window_at = now_unix_ms();
    }
};

using launch::Launch;
Result<std::uint32_t> start(Core& core, const std::string& id, const platform::Command& command, Launch::Kind kind) {
    return launch::track(core, id, TRY(platform::Process::start(command)),
                         {.kind = kind, .command = command, .followers = {std::make_shared<WindowWatch>()}});
}

}

Result<std::uint32_t> open_gaming_browser(Core& core, std::string_view url, const std::optional<std::string>& given,
                                          bool is_private) {
    const std::string id(browser_id);
    TRY(storage::ensure_game_not_busy(core, id));
    const Address address = TRY(check_web_address(url));
    // A title that does not pass is dropped and stops nothing: the variable is then left out and
    // the player falls back on a title of its own. An address that does not pass, just above, ends
    // the start before it could get into the history.
    const std::string title = check_text(given.value_or(""), longest_title).value_or("");
    if (!is_private) TRY(record_browser_visit(*core.web_gaming, address, title));
    auto command = player_command(core.web_gaming->stored->profile, id, is_private);
    if (!command) return fail("Tolvu browser unavailable.", "no_browser");
    command->environment[variables::url] = address.text();
    if (!title.empty()) command->environment[variables::title] = title;
    return start(core, id, *command, Launch::Kind::web_page);
}

Result<std::uint32_t> start_browser_game(Core& core, const std::string& id, bool is_private) {
    TRY(storage::ensure_game_not_busy(core, id));
    const PinnedGame* pinned = core.web_gaming->pinned(id);
    // Asked only for its failure: an identifier that is neither pinned nor has a browser edition
    // ends here, before it could be saved to the library.
    if (!pinned) TRY(catalogue::browser_edition(id));
    if (!is_private) TRY(preferences::save_game_to_library(*core.preferences, id));
    auto command = player_command(core.web_gaming->stored->profile, id, is_private);
    if (!command) return fail("Tolvu player unavailable.", "no_browser");
    // Only a pinned game needs these. For a browser edition the player looks up address, title and
    // paths in the catalogue by the identifier.
    if (pinned) {
        command->environment[variables::url] = pinned->url;
        command->environment[variables::title] = pinned->title;
        command->environment[variables::leads_anywhere] = pinned->allow_cross_origin ? "1" : "0";
    }
    return start(core, id, *command, is_private ? Launch::Kind::web_page : Launch::Kind::web_game);
}

}
