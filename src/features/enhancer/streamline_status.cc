/*
 * Answers two questions by looking at the disk: what the launcher's Streamline folder holds, and
 * for which model families the driver's folder under ProgramData has models. The first answer
 * joins the receipt, a fixed list of plugin files and the export names read from the interposer's
 * bytes. What can't be read shows up as a false flag or a shorter list, because neither function
 * returns an error. The two JSON tables hold the spellings of the records' fields.
 */
#include "base/text.h"
#include "enhancer/module.h"
#include "enhancer/streamline.h"
#include "platform/runner.h"
#include <algorithm>

namespace enhancer {
namespace {

using files::Path, files::Kind;
using json::required;
using enum StreamlineFeature;

struct Plugin { const char* file; std::optional<StreamlineFeature> feature; };
// A row without a feature still counts as a plugin. With sl.common.dll and sl.nis.dll in the
// folder, staged_plugins gets both names and staged_features only nis. Both lists keep the order
// of these rows.
constexpr Plugin plugins[] = {
    {"sl.common.dll", {}},
    {"sl.directsr.dll", {}},
    {"sl.dlss.dll", super_resolution},
    {"sl.dlss_d.dll", ray_reconstruction},
    {"sl.dlss_g.dll", frame_generation},
    {"sl.dlss_nr.dll", neural_rendering},
    {"sl.nis.dll", nis},
    {"sl.reflex.dll", reflex},
    {"sl.pcl.dll", pcl},
    {"sl.deepdvc.dll", deep_dvc},
};

bool is_interposer_call(std::string_view name) {
    return is_one_of(name, {"slInit", "slSetTag", "slShutdown", "slSetD3DDevice", "slSetTagForFrame",
                            "slEvaluateFeature", "slGetNewFrameToken", "slIsFeatureSupported"});
}

// A file whose size can't be read is no model. The limit is exclusive: 1,024 bytes are too few,
// 1,025 are enough.
bool is_model(const std::filesystem::directory_entry& file) {
    std::error_code failure;
    const auto size = file.file_size(failure);
    return !failure && size > 1'024 && is_one_of(ascii_lower(file.path().extension().native()), {".dll", ".bin"});
}

// Searches depth first and stops at the first model. The starting folder has depth 0, so four
// levels below it are still read and a fifth is not, which bounds the recursion.
bool has_models(const Path& folder, int depth = 0) {
    if (depth > 4 || files::kind_of(folder) != Kind::folder) return false;
    std::error_code failure;
    // A folder that can't be listed, or fails halfway, ends the loop and counts as one without
    // models.
    for (std::filesystem::directory_iterator entry(folder, failure), end; !failure && entry != end;
         entry.increment(failure)) {
        const Kind kind = files::kind_of(entry->path());
        if (kind == Kind::file && is_model(*entry)) return true;
        if (kind == Kind::folder && has_models(entry->path(), depth + 1)) return true;
    }
    return false;
}

}

constinit const json::Record StreamlineStatus::table = {"StreamlineStatus", json::lenient, {
    required("sdkDir", &StreamlineStatus::sdk_dir),
    required("pinnedVersion", &StreamlineStatus::pinned_version),
    required("installedVersion", &StreamlineStatus::installed_version),
    required("receiptVerified", &StreamlineStatus::receipt_verified),
    required("installing", &StreamlineStatus::installing),
    required("interposerPresent", &StreamlineStatus::interposer_present),
    required("interposerLoaded", &StreamlineStatus::interposer_loaded),
    required("exportedSymbols", &StreamlineStatus::exported_symbols),
    required("stagedPlugins", &StreamlineStatus::staged_plugins),
    required("stagedFeatures", &StreamlineStatus::staged_features)}};

constinit const json::Record NgxStatus::table = {"NgxStatus", json::lenient, {
    required("ngxCoreReady", &NgxStatus::ngx_core_ready),
    required("ngxPath", &NgxStatus::ngx_path),
    required("driverDlls", &NgxStatus::driver_dlls),
    required("otaModelFamilies", &NgxStatus::ota_model_families)}};

StreamlineStatus streamline_status(const Path& folder, bool installing) {
    StreamlineStatus status{.sdk_dir = valid_utf8(folder.native()), .installing = installing};
    // The version comes from the receipt alone, so without a valid receipt it stays empty even
    // when the libraries are there.
    if (const auto receipt = read_streamline_receipt(folder)) status.installed_version = receipt->version;
    status.receipt_verified = status.installed_version.has_value();
    if (files::kind_of(folder) != Kind::folder) return status;
    for (auto& [file, feature] : plugins) {
        if (files::kind_of(folder / file) != Kind::file) continue;
        status.staged_plugins.push_back(file);
        if (feature) status.staged_features.push_back(*feature);
    }
    const Path interposer = folder / "sl.interposer.dll";
    status.interposer_present = files::kind_of(interposer) == Kind::file;
    if (const auto module = files::read_whole(interposer, largest_module))
        for (auto& name : exported_names(*module))
            if (is_interposer_call(name)) status.exported_symbols.push_back(std::move(name));
    const auto has = [&](const char* name) { return std::ranges::count(status.exported_symbols, name) > 0; };
    // This goes by the names in the file and loads nothing. A library with slInit but without
    // slEvaluateFeature is present, yet not reported as loaded.
    status.interposer_loaded = has("slInit") && has("slEvaluateFeature");
    return status;
}

// The driver tells its folder only to Windows itself. The models that it fetched lie where Windows programs look.
NgxStatus ngx_status() {
    NgxStatus status;
    // ProgramData is a sibling of the Windows folder, hence the step up to its parent.
    const Path models = platform::windows_folder().parent_path() / "ProgramData/NVIDIA/NGX/models";
    for (const char* family : {"dlss", "dlssd", "dlssg", "dlssnr", "dlisp"})
        if (has_models(models / family)) status.ota_model_families.push_back(family);
    return status;
}

}
