#pragma once
#include "files/files.h"

namespace upscaler {

// Loads the Streamline runtime, with which a session would draw on the graphics cards that it is for. It is made for
// Windows: here that fails, and sessions draw by their own means. Nothing of the runtime is called.
Result<> bind_streamline(const files::Path& sdk_folder);

}
