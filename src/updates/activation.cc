/*
 * Installs a new program by writing it beside the old one and renaming it into place.
 */
#include "updates/activation.h"
#include "base/digest.h"
#include "platform/program_version.h"

namespace updates {

using files::Path;

namespace {

// "/opt/tolvu" gives "/opt/.tolvu.new". Sharing the folder keeps the rename within one file
// system, where it replaces the old name in one step.
Path unfinished(const Path& program) {
    return program.parent_path() / ("." + program.filename().native() + ".new");
}

bool write_program(const Path& path, std::string_view content) {
    auto file = files::create(path, true, 0755);
    return file && !file->write(bytes_of(content)) && !file->flush();
}

}

bool replace_program(const Path& program, std::string_view package, std::string_view version) {
    const Path next = unfinished(program);
    if (files::remove(next)) return false;
    // The order matters: the rename comes last, after the flush and the version check.
    if (write_program(next, package) && platform::version_of(next) == version && !files::rename(next, program)) {
        files::flush_folder(program.parent_path());
        return true;
    }
    files::remove(next);
    return false;
}

void remove_unfinished_program(const Path& program) { files::remove(unfinished(program)); }

}
