#include "files/guards.h"
#include "fuzz/targets.h"
#include "mod_formats/tes3_plugin.h"

// The input is a plugin. The masters that it names are plain file names.
void fuzz_tes3_plugin(std::string_view input) {
    const auto masters = mod_formats::read_plugin_masters(archive::Input(input));
    if (!masters) return must(!masters.error().text.empty());
    must(masters->size() <= 256);
    for (auto& master : *masters) must(files::check_archive_name(master) && !master.contains('/'));
}
