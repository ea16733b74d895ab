/*
 * Joins the workshop's checks for packs with those for native files; a match in either one is
 * enough.
 */
#include "mods/own_files.h"
#include "mods/native_files.h"
#include "workshop/pack_slot.h"

namespace mods {

bool is_own_file(const files::Path& file) {
    return workshop::is_pack_or_record(file) || is_native_file_or_record(file);
}

bool is_unchanged_own_file(const files::Path& file) {
    return workshop::is_unchanged_pack_or_record(file) || is_unchanged_native_file_or_record(file);
}

}
