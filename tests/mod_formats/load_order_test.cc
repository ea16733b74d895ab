/*
 * Adds chosen content files to a LoadOrder and compares the resulting names, or the first refusal,
 * with a text. Each file maps to the masters it needs, which are brought in before it even if
 * nobody chose them. Missing masters, circles and chains that are too long leave no order.
 */
#include "mod_formats/load_order.h"
#include <doctest/doctest.h>
#include <fmt/format.h>

using mod_formats::LoadOrder, mod_formats::ContentFiles;

namespace {

// The order, or what is wrong with it.
std::string order_of(const ContentFiles& files, const std::vector<std::string>& candidates) {
    LoadOrder order(files);
    for (auto& candidate : candidates)
        if (auto added = order.add(candidate); !added) return added.error().text;
    return fmt::format("{}", fmt::join(order.names(), " "));
}

ContentFiles chain_of(int length) {
    ContentFiles files;
    for (int i = 0; i < length; ++i) files[fmt::to_string(i)] = {fmt::to_string(i + 1)};
    // The loop gave the last file a master that does not exist, so this ends the chain. The length
    // must be at least 1.
    files[fmt::to_string(length - 1)].clear();
    return files;
}

}

TEST_CASE("content files load after their masters, and otherwise as they were chosen") {
    CHECK(order_of({{"A", {}}, {"B", {"A"}}}, {"B", "A"}) == "A B");
    // Names match without regard to case and come out as the files spell them: B.esp is printed as
    // b.esp.
    CHECK(order_of({{"Morrowind.esm", {}}, {"a.esp", {"morrowind.ESM"}}, {"b.esp", {"Morrowind.esm"}}},
                   {"B.esp", "a.esp"}) == "Morrowind.esm b.esp a.esp");
    // Of two spellings the first in the map is used; the other would fail for want of x.
    CHECK(order_of({{"A.esp", {}}, {"a.esp", {"x"}}}, {"a.esp"}) == "A.esp");
}

TEST_CASE("content files that need what is not there, or each other, have no order") {
    CHECK(order_of({{"a", {"Tribunal.esm"}}}, {"a"}) == "Missing required plugin: Tribunal.esm");
    CHECK(order_of({{"a", {"b"}}, {"b", {"a"}}}, {"a"}) == "The content plugins have a circular dependency.");
    CHECK(order_of({{"a", {"A"}}}, {"a"}) == "The content plugins have a circular dependency.");
    // File 0 needs 1, which needs 2, and so on, so the deepest, 255, loads first.
    CHECK(order_of(chain_of(256), {"0"}).starts_with("255 254 "));
    CHECK(order_of(chain_of(257), {"0"}) == "The content plugin master chain exceeds the 256-level limit.");
}
