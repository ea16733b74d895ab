/*
 * Walks a game's folder once and turns what it finds into a ScanReport with advice for the player.
 * Names, compared in lower case, reveal anti-cheat guards and other upscalers; known NVIDIA
 * libraries are also hashed and compared with the digests in the local Streamline receipt. Walk
 * writes its findings straight into the report, and scan_executable then derives counts,
 * permissions and backup figures from them. The advice comes last, because it reads those results.
 */
#include "enhancer/scan.h"
#include "base/text.h"
#include "enhancer/module.h"
#include "enhancer/originals.h"
#include "enhancer/pack.h"
#include "enhancer/streamline.h"
#include "library/game_folder.h"
#include <algorithm>
#include <fmt/format.h>
#include <fmt/ranges.h>

namespace enhancer {
namespace {

using files::Kind;

// The names are in lower case because look_at compares them with lower-cased file names; a capital
// here would never match.
struct Library { std::string_view name; const char* label; };
constexpr Library libraries[] = {
    {"nvngx_dlss.dll", "DLSS 4 Transformer Super Resolution (NGX 310.9.16)"},
    {"nvngx_dlssd.dll", "DLSS 4 Ray Reconstruction"},
    {"nvngx_dlssg.dll", "DLSS 4 Frame Generation"},
    {"nvngx_deepdvc.dll", "NVIDIA DeepDVC Dynamic Vibrance"},
    {"sl.interposer.dll", "NVIDIA Streamline v2.14.16 Interposer"},
    {"sl.common.dll", "NVIDIA Streamline Common Runtime"},
    {"sl.dlss.dll", "Streamline DLSS Super Resolution Plugin"},
    {"sl.dlss_d.dll", "Streamline DLSS Ray Reconstruction Plugin"},
    {"sl.dlss_g.dll", "Streamline DLSS Frame Generation Plugin"},
    {"sl.nis.dll", "Streamline NIS GPU Compute Plugin"},
    {"sl.reflex.dll", "Streamline Reflex Low-Latency Plugin"},
    {"sl.pcl.dll", "Streamline PCL Latency Telemetry Plugin"},
    {"sl.deepdvc.dll", "Streamline DeepDVC Plugin"},
};

// By its lower-case name, what guards a game's players against cheats.
const char* anti_cheat_of(std::string_view name) {
    // The name may be a file's or a folder's, so both "easyanticheat" and "easyanticheat_eos.exe"
    // match. The first rule that fits decides the label.
    if (name.contains("easyanticheat")) return "Easy Anti-Cheat";
    if (name.contains("battleye") || name.starts_with("beservice") ||
        is_one_of(name, {"beclient.dll", "beclient_x64.dll"}))
        return "BattlEye";
    if (name.contains("eaanticheat")) return "EA AntiCheat";
    if (name == "randgrid.sys") return "RICOCHET Anti-Cheat";
    if (name == "gameguard.des" || name.starts_with("npggnt")) return "nProtect GameGuard";
    if (is_one_of(name, {"vgk.sys", "vgc.exe"})) return "Riot Vanguard";
    return name.starts_with("equ8") ? "EQU8 Anti-Cheat" : nullptr;
}

// Goes by the name alone. The underscore matters in the last rule: "libxess_dx11.dll" matches, but
// "libxessentials.dll" does not.
const char* other_upscaler_of(std::string_view name) {
    if (is_one_of(name, {"sl.dlss_nr.dll", "nvngx_dlssnr.dll"})) return "NVIDIA DLSS 5 Neural Rendering (sl.dlss_nr)";
    if (name.starts_with("ffx_fsr3")) return "AMD FidelityFX Super Resolution 3 (FSR 3)";
    if (name.starts_with("ffx_fsr2") || name.starts_with("amd_fidelityfx"))
        return "AMD FidelityFX Super Resolution 2+ (FSR)";
    return name == "libxess.dll" || name.starts_with("libxess_") ? "Intel XeSS Temporal Super Sampling" : nullptr;
}

// Large folders that hold no programs.
bool is_skipped(std::string_view name) {
    // Compares whole names: "content" is skipped, while "contents" is entered. A skipped folder's
    // own name has by then been checked for anti-cheat.
    return is_one_of(name, {".git", "logs", "paks", "cache", "saved", "movies", "content", "shaders", "soundbanks",
                            "screenshots", "shadercache", "localization", "node_modules", "documentation",
                            "streamingassets", "crashreportclient"});
}

// Calls `visit` with each entry that counts and its name in lower case, until that answers false.
template <class F> void each_entry(const Path& folder, F&& visit) {
    // With an error code nothing is thrown: a folder that cannot be opened yields no entries, and
    // a failure midway ends the listing without telling the caller.
    std::error_code failure;
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure))
        if (!visit(entry->path(), ascii_lower(entry->path().filename().native()))) return;
}
// Links are left out so that the walk stays inside the game and cannot run in circles. Names have
// to be valid UTF-8 because they go into the report's texts.
bool counts(const Path& path, std::string_view name) {
    return !name.ends_with(".pending") && is_valid_utf8(name) && !files::is_link(path);
}

// Keeps references only, so the report, root, digests and callback must outlive it. `seen` runs on
// through the recursion, which makes its limit one for the whole game and not one per folder.
class Walk {
public:
    Walk(ScanReport& report, const Path& root, const std::map<std::string, std::string>& newest, const GoOn& go_on)
        : report(report), root(root), newest(newest), go_on(go_on) {}

    // However large the game: where such a guard lies, nothing may be changed.
    void look_for_anti_cheat(const Path& folder) {
        // Leaves `seen` alone and never stops early, so a folder with 20,000 entries is still read
        // to its end, where look_through would give up after 6,000.
        each_entry(folder, [&](const Path& path, const std::string& name) {
            const char* label = anti_cheat_of(name);
            if (label && counts(path, name)) report.anti_cheat_detected.insert(label);
            return true;
        });
    }

    // The root has depth 0, so files are looked at down to ten folders below it; a folder at depth
    // 11 counts as empty, not as a failure.
    Result<> look_through(const Path& folder, int depth = 0) {
        if (depth > 10) return {};
        Result<> outcome;
        each_entry(folder, [&](const Path& path, const std::string& name) {
            // Reaching the limit is no error: this folder's loop ends with success, and each
            // parent stops in turn at its next entry. Entries that do not count use up the limit
            // too.
            if (seen >= 6'000) return false;
            ++seen;
            if (!counts(path, name)) return true;
            if (const char* label = anti_cheat_of(name)) report.anti_cheat_detected.insert(label);
            const Kind kind = files::kind_of(path);
            if (kind == Kind::folder && !is_skipped(name)) outcome = look_through(path, depth + 1);
            if (kind == Kind::file) outcome = look_at(path, name);
            // Stopping at the first failure also keeps `outcome` from being overwritten by a later
            // entry that succeeds.
            return outcome.has_value();
        });
        return outcome;
    }

private:
    Result<> look_at(const Path& path, const std::string& name) {
        if (const char* label = other_upscaler_of(name)) report.other_upscalers.insert(label);
        const auto library = std::ranges::find(libraries, name, &Library::name);
        if (library == std::end(libraries)) return {};
        // No hash can mean that the file was unreadable or that the work was stopped. Asking
        // `go_on` once more tells them apart: a stop ends the scan with its error, while an
        // unreadable library is merely left out.
        const auto now = hash_module(path, go_on);
        TRY(go_on(0));
        if (!now) return {};
        const auto newer = newest.find(name);
        const bool is_x64 = is_x64_module(path), has_newer = newer != newest.end();
        // The path is made relative by its text alone: with root "/g", "/g/bin/nvngx_dlss.dll"
        // becomes "bin/nvngx_dlss.dll". The file name keeps its spelling on disk, although the
        // lookups use lower case.
        report.dlss_targets.push_back({.relative_path = path.lexically_relative(root),
                                       .file_name = path.filename(),
                                       .feature_label = library->label,
                                       .bytes = now->bytes,
                                       .current_sha256 = now->sha256,
                                       .is_x64 = is_x64,
                                       .sdk_replacement_available = has_newer,
                                       .already_latest = is_x64 && has_newer && newer->second == now->sha256});
        return {};
    }

    ScanReport& report;
    const Path& root;
    const std::map<std::string, std::string>& newest;         // digests by name
    const GoOn& go_on;
    int seen = 0;
};

struct Advice { const char* mode; std::string summary; };

// The first case that fits wins, so their order is the rule: a guard outweighs whatever else was
// found, and a managed game is never offered an upgrade of its files.
Advice advise(const ScanReport& report, bool is_managed) {
    const auto count = report.upgradable_count + report.already_latest_count;
    if (!report.anti_cheat_detected.empty())
        return {"Anti-Cheat Safe Window Super-Resolution",
                fmt::format("Detected {}. Folder DLL modification is locked to protect your online account—enable "
                            "Tolvu's zero-injection Window Super-Resolution below instead.",
                            joined(report.anti_cheat_detected))};
    if (count && is_managed)
        return {"Managed Package · Window Super-Resolution Ready",
                "Managed Tolvu installations keep their publisher-verified package files intact. Enable Auto-Attach "
                "Super-Resolution below for zero-injection NVIDIA Streamline sl.nis / D3D11 EASU+RCAS upscaling."};
    // With three 64-bit libraries of which two are current, one is upgradable and this case
    // applies; its text names all three. The next case is reached only when the SDK is ready and
    // nothing is left to upgrade.
    if (count && (!report.streamline_sdk_ready || report.upgradable_count))
        return {"1-Click Native NVIDIA DLSS 4 / Streamline Upgrade Available",
                fmt::format("Found {} native 64-bit NVIDIA DLSS / Streamline DLL(s) in this game folder. Upgrade them "
                            "in one click to NVIDIA's signed v{} / NGX 310.9.16 Transformer binaries with automatic "
                            "factory backup.",
                            count, streamline_version)};
    if (count)
        return {"Native NVIDIA DLSS 4 Transformer / Streamline Active",
                fmt::format("All {} detected NVIDIA NGX / Streamline x64 binary file(s) already match NVIDIA "
                            "Streamline v{} (NGX 310.9.16 Preset K Transformer).",
                            report.already_latest_count, streamline_version)};
    if (!report.other_upscalers.empty())
        return {"Zero-Injection RTX / Streamline Window Super-Resolution",
                fmt::format("Detected {} (no native nvngx_dlss.dll in folder). Enable Auto-Attach Super-Resolution "
                            "below to run Tolvu's click-through NVIDIA Streamline sl.nis GPU compute upscaler "
                            "automatically on launch.",
                            joined(report.other_upscalers))};
    return {"Universal RTX / Streamline Window Super-Resolution",
            "This executable does not ship native DLSS DLLs. Enable Auto-Attach Super-Resolution below to upscale its "
            "game window automatically via NVIDIA Streamline v2.14.16 sl.nis GPU compute (or 2-pass D3D11 EASU + RCAS) "
            "whenever you press Play."};
}

// Originals that cannot be opened count as none, so the report then shows no backup instead of
// failing.
std::uint64_t count_replaced(const Subject& game, const Path& root, const Originals::Rules& rules) {
    const auto originals = Originals::open(game, root, rules);
    return originals ? originals->size() : 0;
}

}

// A set is sorted, so the order does not depend on which file was found first. An empty set gives
// an empty text.
std::string joined(const std::set<std::string>& names) { return fmt::format("{}", fmt::join(names, ", ")); }

Result<ScanReport> scan_executable(const Subject& game, const GoOn& go_on) {
    if (!is_game_id(game.id)) return fail("Invalid game identifier.");
    const Path root = TRY(library::executable_scan_root(game.executable));
    // Without a whole SDK copy `newest` stays empty: no target then has a replacement or is the
    // latest, and each 64-bit one counts as upgradable.
    const auto sdk = read_streamline_receipt(game.sdk);
    const auto newest = sdk ? sdk->files : std::map<std::string, std::string>();
    ScanReport report{.game_id = game.id, .executable = valid_utf8(game.executable.native()),
                      .scan_root = valid_utf8(root.native())};
    report.streamline_sdk_ready = sdk.has_value();
    report.streamline_pinned_version = streamline_version;

    Walk walk(report, root, newest, go_on);
    // The program may lie deeper than the root, so its own folder is read as well. If both are the
    // same, the set absorbs the repetition.
    for (const Path& folder : {root, game.executable.parent_path()}) walk.look_for_anti_cheat(folder);
    TRY(walk.look_through(root));
    // Directory order is unspecified; sorting gives the same report for the same files.
    std::ranges::stable_sort(report.dlss_targets, {}, &DlssTarget::relative_path);
    // The condition picks which counter is raised. Of four libraries, one 32-bit and one current,
    // it counts one as latest and two as upgradable; the 32-bit one is in neither.
    for (const DlssTarget& target : report.dlss_targets)
        if (target.is_x64) ++(target.already_latest ? report.already_latest_count : report.upgradable_count);

    // Has to follow the whole walk, since look_through can still find a guard in a deeper folder.
    const bool may_change = !game.is_managed && report.anti_cheat_detected.empty();
    report.dll_upgrade_allowed = may_change && report.upgradable_count + report.already_latest_count > 0;
    report.experimental_allowed = may_change;
    report.backed_up_files = count_replaced(game, root, Originals::of_upgrade);
    report.backup_present = report.backed_up_files > 0;
    report.experimental_deployed_files = count_replaced(game, root, Originals::of_pack);
    report.experimental_active = report.experimental_deployed_files > 0;
    report.experimental_pack = load_pack_status(game.pack());
    auto [mode, summary] = advise(report, game.is_managed);
    report.recommended_mode = mode;
    report.recommended_summary = std::move(summary);
    return report;
}

}
