/*
 * Compares the whole JSON text that a page gets when an install is held, with and without a list
 * of overlaps.
 */
#include "commands/command.h"
#include "workshop/held.h"
#include <doctest/doctest.h>

using namespace workshop;

TEST_CASE("pages are told what is held, and what overlaps, as a document") {
    const auto told = [](std::unexpected<Error> held) { return commands::detail::told(std::move(held.error())).text; };
    CHECK(told(requirements_held("The pack’s \"sky\" is missing.")) ==
          R"({"code":"workshop_requirements_held","message":"The pack’s \"sky\" is missing.","status":409})");
    // The overlap becomes a field beside code and message, and the keys stay in alphabetical
    // order.
    CHECK(told(overlap_held("Two.", {{{"a.rtz", 2}}, "ab"})) ==
          R"({"code":"workshop_compatibility_held","message":"Two.",)"
          R"("overlap":{"items":[{"fileName":"a.rtz","sharedTextures":2}],"token":"ab"},"status":409})");
}
