/*
 * Joins the answers for packs and for native mods: a file counts as soon as either kind claims it.
 */
#include "mod_folder/own_files.h"
#include "mod_folder/native_files.h"
#include "mod_folder/pack_slot.h"

namespace mod_folder {

bool is_own_file(const files::Path& file) {
    return is_pack_or_record(file) || is_native_file_or_record(file);
}

bool is_unchanged_own_file(const files::Path& file) {
    return is_unchanged_pack_or_record(file) || is_unchanged_native_file_or_record(file);
}

}
