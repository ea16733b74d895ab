#pragma once
#include "archive/zip_writer.h"
#include "core/core.h"
#include "downloads/records.h"
#include "net/client.h"

namespace backups {

// The player's limit in KiB a second, 0 for none, while his settings and games let downloads run.
Result<std::uint32_t> require_download_window(Store& store);

// Fetches the packages of a game's install again, into a portable backup, at the player's pace and hours.
Result<> add_publisher_files(archive::ZipWriter& archive, const downloads::Job& job, Store& store, net::Client& client,
                             std::stop_token stop, const files::GoOn& go_on);

}
