#pragma once
#include "base/digest.h"
#include "json/read.h"
#include "support/folder.h"
#include <fmt/format.h>

// Has a script record in place of the recorder that is installed there. It finds the name of what it makes in "$file".
inline void replace_recorder(const std::filesystem::path& root, std::string_view script) {
    const auto program = fmt::format("#!/bin/sh\nfor file; do :; done\n{}\n", script);
    write_text(root / "ffmpeg.exe", program);
    std::filesystem::permissions(root / "ffmpeg.exe", std::filesystem::perms::owner_all);
    auto record = json::read<json::Object>(text_in(root / "recorder.json")).value();
    record["exeSha256"] = sha256_hex(program);
    write_text(root / "recorder.json", json::indented(record));
}
