#include "saves/save_archive.h"
#include "fuzz/targets.h"

// The input is an archive of saves, as the service sends them. What is taken for one has at least a save in it.
void fuzz_save_archive(std::string_view input) {
    if (saves::check_cloud_save_archive(input)) must(input.size() > saves::save_head);
}
