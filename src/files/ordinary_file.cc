/*
 * Checks the path for links and the kind of what is there before opening it, so that a link, a
 * missing file and a folder are told apart in the message.
 */
#include "files/ordinary_file.h"

namespace files {

Result<File> open_ordinary_file(const Path& path) {
    if (leads_through_link(path)) return fail("Choose an ordinary local file, not a link.");
    const Kind kind = kind_of(path);
    if (kind == Kind::missing || kind == Kind::unreadable) return fail("The selected file is unavailable.");
    if (kind != Kind::file) return fail("Choose an ordinary file.");
    auto file = open(path);
    if (!file) return fail("The selected file is unavailable.");
    return std::move(*file);
}

}
