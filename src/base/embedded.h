#pragma once
#include <string_view>

// Files that the program carries inside itself. tools/embed.cmake makes the table of a folder.
struct Embedded {
    const char* name;                                         // below the folder; the last row has none
    const char* begin;
    const char* end;

    std::string_view text() const { return {begin, end}; }
};

// The file of that name, or nothing.
inline const Embedded* find_embedded(const Embedded* table, std::string_view name) {
    for (; table->name; ++table) if (name == table->name) return table;
    return nullptr;
}
