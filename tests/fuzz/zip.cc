/*
 * Feeds arbitrary bytes to the zip reader and, if they open as an archive, holds each entry to its
 * bounds, a valid UTF-8 name and its packed size.
 */
#include "archive/zip.h"
#include "base/text.h"
#include "fuzz/targets.h"

// The input is an archive.
void fuzz_zip(std::string_view input) {
    const auto zip = archive::Zip::open(archive::Input(input));
    if (!zip) return;
    for (auto& entry : zip->entries()) {
        must(entry.begin <= entry.end && entry.end <= input.size());
        must(is_valid_utf8(entry.name()));
        // Only the names are compared, which also holds if several entries share one.
        must(zip->find(entry.raw_name)->raw_name == entry.raw_name);
        auto packed = zip->read_packed(entry);
        must(!packed || archive::read_rest(*packed, input.size())->size() == entry.packed_size);
        if (auto content = zip->read(entry)) (void)archive::read_rest(*content, 1 << 20);
    }
}
