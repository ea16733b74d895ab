#pragma once
#include "engines/openmw/records.h"

namespace engines::openmw {

// Makes a package of a ZIP archive that holds prepared data for the engine, without choices. Whatever fails, nothing of
// it stays, and a package that was there before is as it was.
Result<Package> import_mod_zip(const Path& storage, const Path& archive, const files::GoOn& go_on = files::always);

}
