/*
 * Installs the launcher's copy of the Streamline SDK on demand and clears up its download folder
 * at construction.
 */
#include "enhancer/sdk.h"
#include "enhancer/streamline.h"

namespace enhancer {

OwnSdk::OwnSdk(const files::Path& data_folder, files::Path configuration_folder, net::Client& client)
    : place(data_folder / "streamline-sdk-v2"), configuration_folder(std::move(configuration_folder)), client(client) {
    clean_streamline_download(place);
}

Result<> OwnSdk::ensure(std::stop_token stop) {
    // Whoever waited here finds the other's receipt and installs nothing.
    const std::lock_guard one(installing);
    if (read_streamline_receipt(place)) return {};
    return install_streamline_sdk(place, client, configuration_folder, std::move(stop));
}

}
