#pragma once

namespace windows {

// The launcher's icon in the desktop's tray.
struct Tray {
    bool is_shown = false;                                    // not every desktop has a place for it
};

}
