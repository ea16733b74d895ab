/*
 * Replaces the program in two steps: the new one is written under a hidden name in the same folder
 * and asked for its version, then renamed over the old.
 */
#include "self_update/activation.h"
#include "base/digest.h"
#include "platform/program_version.h"

namespace self_update {

using files::Path;

namespace {

Path next_to(const Path& program) {
    return program.parent_path() / ("." + program.filename().native() + ".new");
}

bool write_program(const Path& path, std::string_view content) {
    auto file = files::create(path, true, 0755);
    return file && !file->write(bytes_of(content)) && !file->flush();
}

}

bool try_next_program(const Path& program, std::string_view package, std::string_view version) {
    const Path next = next_to(program);
    // An answer from `remove` or `rename` means failure.
    if (files::remove(next)) return false;
    if (write_program(next, package) && platform::version_of(next) == version) return true;
    files::remove(next);
    return false;
}

bool switch_to_next_program(const Path& program) {
    if (files::rename(next_to(program), program)) return remove_next_program(program), false;
    // The rename itself must reach the disk, or a power cut could undo it.
    files::flush_folder(program.parent_path());
    return true;
}

void remove_next_program(const Path& program) { files::remove(next_to(program)); }

}
