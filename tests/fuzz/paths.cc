#include "base/text.h"
#include "files/guards.h"
#include "fuzz/targets.h"
#include <algorithm>

// The input is the name of an archive's member, and what a player typed as launch arguments.
void fuzz_paths(std::string_view input) {
    if (auto path = files::archive_entry_path(input)) {
        must(path->is_relative() && !path->empty());
        for (auto& part : *path) must(!part.empty() && part != "." && part != ".." && !part.native().ends_with(' '));
        must(is_valid_utf8(path->native()) && path->native().find_first_of("\\:") == std::string::npos);
        must(files::archive_entry_path(path->native()).value() == *path);
        must(files::rebase_relocated_path({{"/old", "/new"}}, "/old" / *path) == "/new" / *path);
    }
    if (auto words = files::parse_launch_arguments(input)) {
        must(words->size() <= 32);
        std::string quoted;                                   // comes back as the same words
        for (auto& word : *words) {
            quoted += '\'';
            for (char c : word) quoted += c == '\'' ? std::string("'\\''") : std::string(1, c);
            quoted += "' ";
        }
        must(quoted.size() > 4096 || files::parse_launch_arguments(quoted).value() == *words);
    }
}
