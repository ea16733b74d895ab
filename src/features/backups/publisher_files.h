#pragma once
#include "archive/zip_writer.h"
#include "base/throttle.h"
#include "core/core.h"
#include "downloads/records.h"
#include "net/client.h"
#include "storage/game_work.h"

namespace backups {

// The limit that all downloads share, while the player's settings and games let them run.
Result<Throttle*> require_download_window(Store& store);

// Fetches the packages of a game's install again, into their members of a portable backup. It waits whenever downloads
// may not run.
Result<> fetch_publisher_files(const archive::ZipWriter& archive,
                               const std::vector<archive::ZipWriter::Member*>& members, const downloads::Job& job,
                               Store& store, net::Client& client, storage::GameWork& told, const files::GoOn& go_on);

}
