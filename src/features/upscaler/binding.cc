/*
 * Checks the SDK's receipt and then that the library is a plain file before the loader opens it,
 * since loading can already run code in it. The handle is not kept, so the library stays loaded
 * until the process ends.
 */
#include "upscaler/binding.h"
#include "enhancer/streamline.h"
#include <dlfcn.h>

namespace upscaler {

Result<> bind_streamline(const files::Path& sdk_folder) {
    if (!enhancer::read_streamline_receipt(sdk_folder))
        return fail("Streamline SDK receipt is missing or failed SHA-256 verification.");
    const files::Path interposer = sdk_folder / "sl.interposer.dll";
    if (files::kind_of(interposer) != files::Kind::file) return fail("Streamline sl.interposer.dll is not installed.");
    if (::dlopen(interposer.c_str(), RTLD_NOW | RTLD_LOCAL)) return {};
    return fail(std::string("Could not load verified sl.interposer.dll: ") + ::dlerror());
}

}
