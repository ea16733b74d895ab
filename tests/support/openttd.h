/*
 * Puts a made OpenTTD installation on disk and returns the record that describes it. The release
 * data comes from the catalogue, while the file list is computed from what is really written.
 */
#pragma once
#include "catalogue/official.h"
#include "support/installation.h"
#include "support/program.h"

// The reviewed OpenTTD with these files, as the launcher installs it; `testing` makes it the build for testing.
inline library::InstalledVersion install_openttd(const files::Path& root, std::map<std::string, std::string> files,
                                                 bool testing = false) {
    const auto release = (testing ? catalogue::reviewed_openttd_testing_release()
                                  : catalogue::reviewed_official_release("openttd")).value();
    const catalogue::ReleaseAsset& package = release.assets.front();
    library::InstalledVersion version{.root = root, .executable = root / "openttd.exe", .version = release.tag,
                                      .release_id = release.release_id, .asset_id = package.id,
                                      .asset_name = package.name, .asset_url = package.url,
                                      .digest = *package.sha256, .dependency = package.dependency,
                                      .archive_bytes = package.size};
    // Goes into the map before the loop, so the program is written and listed like the rest, and
    // replaces a file of that name from the caller.
    files["openttd.exe"] = windows_program(release.tag);
    for (auto& [name, content] : files) {
        // Hash and size come from the same content that is written, so the record agrees with the
        // folder. The digest and archive size above belong to the catalogue's package instead.
        write_file(root / name, content);
        version.files.push_back({name, sha256_hex(content), content.size()});
    }
    return version;
}
