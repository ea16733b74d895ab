/*
 * Runs the same pointers against a parsed tree and a view of the raw text, which must agree on the
 * number found or on finding none.
 */
#include "json/read.h"
#include <doctest/doctest.h>

TEST_CASE("a pointer selects the same in a tree as in a text") {
    constexpr std::string_view text = R"({"a/b":{"~1":[10,{"":11}]},"":12,"c":"d"})";
    const auto tree = json::read<json::Value>(text).value();
    const auto view = json::View::of(text).value();
    // In a pointer ~1 stands for a slash and ~0 for a tilde, so ~01 names the key ~1. An index is
    // plain digits, without a sign or a leading zero.
    const std::pair<std::string_view, std::optional<std::uint64_t>> cases[] = {
        {"/a~1b/~01/0", 10}, {"/a~1b/~01/1/", 11}, {"/", 12},       {"/a~1b/~01/00", {}}, {"/a~1b/~01/2", {}},
        {"/a~1b/~01/-", {}}, {"/a~1b/~01/", {}},   {"/c/0", {}},    {"c", {}},            {"/a", {}},
        {"/a~1b/~01/+1/", {}}};
    for (auto& [pointer, number] : cases) {
        CAPTURE(pointer);
        const auto* in_tree = tree.at(pointer);
        const auto in_view = view.at(pointer);
        CHECK((in_tree ? in_tree->whole() : std::nullopt) == number);
        CHECK((in_view ? in_view->whole() : std::nullopt) == number);
    }
    CHECK(tree.at("") == &tree);
    CHECK(view.at("")->find<std::string>("/c") == "d");
}
