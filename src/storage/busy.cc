#include "storage/busy.h"
#include "core/core.h"
#include "downloads/queue.h"

namespace storage {

Result<> ensure_game_not_busy(const Core& core, std::string_view game) {
    if (downloads::has_active_download(*core.downloads, game)) return fail("Finish or cancel this game's download first.");
    return {};
}

}
