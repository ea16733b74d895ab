#pragma once
#include "files/files.h"
#include "json/table.h"
#include <map>
#include <vector>

namespace net { class Client; }

// The launcher's own copy of the Streamline SDK: the libraries with which Windows games draw sharper pictures. Every
// caller names its folder; one installation runs at a time.
namespace enhancer {

inline constexpr std::string_view streamline_version = "2.14.16";

struct StreamlineReceipt {                                    // `streamline-receipt.json`
    std::string version, archive_sha256;
    std::map<std::string, std::string> files;                 // SHA-256 by name
    static const json::Record table;
};
// Only while every file that it lists is still as it was installed.
std::optional<StreamlineReceipt> read_streamline_receipt(const files::Path& folder);

// Whether `streamline.json` in the configuration folder names the SDK's archive by its length and digest. Without it
// nobody has reviewed one, and none is fetched.
bool is_streamline_reviewed(const files::Path& configuration_folder);
Result<> install_streamline_sdk(const files::Path& folder, net::Client& client,
                                const files::Path& configuration_folder, std::stop_token stop);
void clean_streamline_download(const files::Path& folder);    // what a broken installation left

enum class StreamlineFeature : std::uint8_t {
    super_resolution, nis, reflex, pcl, deep_dvc, frame_generation, ray_reconstruction, nv_perf, direct_sr,
    neural_rendering
};

struct StreamlineStatus {
    std::string sdk_dir;
    std::string pinned_version = std::string(streamline_version);
    std::optional<std::string> installed_version;
    bool receipt_verified = false, installing = false, interposer_present = false;
    bool interposer_loaded = false;                           // it has what a program calls
    std::vector<std::string> exported_symbols, staged_plugins;
    std::vector<StreamlineFeature> staged_features;
    static const json::Record table;
};
StreamlineStatus streamline_status(const files::Path& sdk_folder, bool installing);

// What the maker's driver brings for Windows programs.
struct NgxStatus {
    bool ngx_core_ready = false;
    std::optional<std::string> ngx_path;
    std::vector<std::string> driver_dlls, ota_model_families;
    static const json::Record table;
};
NgxStatus ngx_status();

}

template <> inline constexpr json::Spelling json::names<enhancer::StreamlineFeature>[] = {
    "dlss-super-resolution", "nis-spatial", "reflex-low-latency", "pcl-telemetry", "deep-dvc-vibrance",
    "dlss-frame-generation", "dlss-ray-reconstruction", "nv-perf", "direct-sr", "dlss5-neural-rendering"};
