/*
 * Loads, checks and edits the stored web gaming settings: the graphics profile, the pinned games
 * and the browser history. Loading refuses a link, checks what it read and wraps it in a `State`
 * together with that same check. Editors prepare and validate their values first, then pass a
 * small edit of the next settings to `change`, the one way in which this code writes. Browser
 * switches are derived from the profile on request and are not stored.
 */
#include "web_gaming/settings.h"
#include "base/clock.h"
#include "base/digest.h"
#include "base/text.h"
#include "store/state_files.h"
#include "web_gaming/addresses.h"
#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace web_gaming {
namespace {

constexpr std::size_t most_pinned = 250, most_visits = 50;

// The rules that a settings file has to meet. They repeat what `pin_web_game` and
// `record_browser_visit` ensure for new entries, because the file can also be edited by hand.
Result<> check(const Settings& settings) {
    if (settings.version != 1) return fail("Unsupported web gaming settings version.");
    if (settings.pinned_games.size() > most_pinned) return fail("Too many pinned web games.");
    for (auto& [id, game] : settings.pinned_games) {
        // The identifier is stored twice, as the map's key and in the game. `State::pinned`
        // searches by key while callers get the game's own copy, so the two must agree.
        if (id != game.id || !is_pinned_id(id)) return fail("Invalid pinned web game identifier.");
        if (TRY(check_text(game.title, longest_title)).empty()) return fail("Pinned web game is missing a title.");
        // The origin is derived from the URL but stored beside it; a file in which they differ
        // fails as a whole.
        if (TRY(check_web_address(game.url)).origin() != game.origin)
            return fail("Pinned web game origin does not match its URL.");
        TRY(check_web_game_category(game.category));
    }
    if (settings.history.size() > most_visits) return fail("Web browser history exceeded its bound.");
    for (auto& visit : settings.history) {
        if (TRY(check_web_address(visit.url)).origin() != visit.origin)
            return fail("Web browser history origin mismatch.");
        TRY(check_text(visit.title, longest_title));
    }
    return {};
}

// The given title, or the address's host, which can be longer than a title may be.
Result<std::string> title_for(const Address& address, std::string_view given) {
    std::string title = TRY(check_text(given, longest_title));
    // The host is cut to 120 characters since `check` holds stored titles to that same length.
    return title.empty() ? std::string(first_characters(address.host, longest_title)) : title;
}

template <class F> Result<> change(State& state, F&& edit) {
    // Asked again at each change, since the link check in `load_web_gaming_settings` covers only
    // the moment of loading.
    if (state.stored.is_redirected()) return fail("Web gaming settings could not be saved safely.");
    return state.stored.change(edit);
}

}

bool is_pinned_id(std::string_view id) { return id.starts_with("web-game-") && is_game_id(id); }

// The pointer leads into the stored map, so do not keep it across a change, which may erase or
// replace the game. An unknown id gives null.
const PinnedGame* State::pinned(std::string_view id) const {
    const auto found = stored->pinned_games.find(id);
    return found == stored->pinned_games.end() ? nullptr : &found->second;
}

Result<Owned<State>> load_web_gaming_settings(const files::Path& data_folder) {
    const auto& [name, limit] = store::web_gaming_file;
    const files::Path path = data_folder / name;
    if (files::is_link(path)) return fail("Web gaming settings cannot be a symbolic link.");
    auto settings = TRY(store::load_state_file<Settings>(path, limit));
    // Settings that break a rule make the load fail; they are not repaired or replaced by defaults
    // here.
    TRY(check(settings));
    return Owned<State>::make(State{{path, limit, check, std::move(settings)}});
}

Result<> replace_web_gaming_profile(State& state, GpuProfile profile) {
    // The list holds pointers, so the loop changes `profile` itself, which is the caller's copy. A
    // sharpness of 180 becomes 100.
    for (auto* value : {&profile.sharpness, &profile.neural_intensity, &profile.neural_local_tone,
                        &profile.neural_structure, &profile.neural_skin_hud_protect})
        *value = std::min<std::uint8_t>(*value, 100);
    return change(state, [&](Settings& next) { next.profile = profile; });
}

Result<> clear_web_gaming_history(State& state) {
    return change(state, [](Settings& next) { next.history.clear(); });
}

Result<PinnedGame> pin_web_game(State& state, const Pin& pin) {
    const Address address = TRY(check_web_address(pin.url));
    // The URL is kept as the parsed address writes it, not as the player typed it. The identifier
    // below is a digest of that text.
    PinnedGame game{.url = address.text(), .origin = address.origin(), .allow_cross_origin = pin.allow_cross_origin,
                    .added_at = now_unix_ms()};
    game.title = TRY(title_for(address, pin.title));
    game.category = TRY(check_web_game_category(pin.category));
    // Without an id the identifier follows from the URL: the prefix and the first 16 hex digits of
    // its digest. Pinning the same address twice therefore finds the first pin and updates it.
    // With an id, the URL may change while the identifier stays.
    game.id = pin.id ? *pin.id : "web-game-" + sha256_hex(game.url).substr(0, 16);
    // A game already there keeps its time of pinning, and so its place in the newest-first list,
    // and it skips the limit: with 250 pinned, one can still be edited. A given id that is not
    // found fails, so that an edit cannot bring back a removed game.
    if (const PinnedGame* old = state.pinned(game.id)) game.added_at = old->added_at;
    else if (pin.id) return fail("That pinned web game is no longer in your library.");
    else if (state.stored->pinned_games.size() >= most_pinned)
        return fail("You have reached the 250 pinned web game limit.");
    TRY(change(state, [&](Settings& next) { next.pinned_games[game.id] = game; }));
    return game;
}

Result<> ensure_pinned(const State& state, std::string_view id) {
    if (!state.pinned(id)) return fail("That pinned web game is not in your library.");
    return {};
}

Result<> remove_pinned_web_game(State& state, std::string_view id) {
    // Without this, erasing an unknown id would pass for success.
    TRY(ensure_pinned(state, id));
    return change(state, [&](Settings& next) { next.pinned_games.erase(std::string(id)); });
}

Result<> record_browser_visit(State& state, const Address& address, std::string_view given) {
    std::string title = TRY(title_for(address, given));
    Visit visit{address.text(), address.origin(), std::move(title), now_unix_ms()};
    return change(state, [&](Settings& next) {
        // An address appears once: a repeated visit moves to the front with its new title and
        // time. This must come before the insertion, which moves `visit` away, and with it the URL
        // compared here.
        std::erase_if(next.history, [&](const Visit& old) { return old.url == visit.url; });
        next.history.insert(next.history.begin(), std::move(visit));
        // The newest stands first, so cutting the end drops the oldest: with 50 kept, a new
        // address makes 51 and the last one goes.
        if (next.history.size() > most_visits) next.history.resize(most_visits);
    });
}

std::string browser_flags_for_profile(const GpuProfile& profile) {
    // Features are gathered apart from the switches because Chromium expects them as one
    // comma-separated list in a single switch.
    std::vector<std::string> switches, features;
    const auto add = [](std::vector<std::string>& to, bool wanted, std::initializer_list<const char*> words) {
        if (wanted) to.insert(to.end(), words.begin(), words.end());
    };
    add(switches, profile.high_performance_gpu,
        {"--force_high_performance_gpu", "--enable-gpu-rasterization", "--enable-zero-copy"});
    // The profile's flag alone is not enough; the native-only tier keeps this feature out.
    add(features, profile.rtx_vsr && profile.upscaler_tier != UpscalerTier::native_only, {"NvidiaVpSuperResolution"});
    add(switches, profile.webgpu_enabled, {"--enable-unsafe-webgpu"});
    add(features, profile.webgpu_enabled, {"CanvasOopRasterization", "UiGpuRasterization"});
    add(switches, profile.unlock_frame_rate, {"--disable-frame-rate-limit", "--disable-gpu-vsync"});
    add(features, profile.background_throttle, {"CalculateNativeWinOcclusion", "IntensiveWakeUpThrottling"});
    // With only `webgpu_enabled` set, the result is "--enable-unsafe-webgpu
    // --enable-features=CanvasOopRasterization,UiGpuRasterization". With nothing set it is an
    // empty string.
    if (!features.empty()) switches.push_back(fmt::format("--enable-features={}", fmt::join(features, ",")));
    return fmt::format("{}", fmt::join(switches, " "));
}

}
