#include "workshop/held.h"
#include <doctest/doctest.h>

using namespace workshop;

TEST_CASE("what is held is told as a document, and everything else as it is") {
    const Error held = requirements_held("The pack’s \"sky\" is missing.").error();
    CHECK(held.text ==
          R"({"code":"workshop_requirements_held","message":"The pack’s \"sky\" is missing.","status":409})");
    CHECK(held_message(held) == "The pack’s \"sky\" is missing.");
    CHECK(overlap_held("Two.", {{{"a.rtz", 2}}, "ab"}).error().text ==
          R"({"code":"workshop_compatibility_held","message":"Two.",)"
          R"("overlap":{"items":[{"fileName":"a.rtz","sharedTextures":2}],"token":"ab"},"status":409})");

    for (auto text : {"The game is running.", R"({"code": "other", "message": "No."})",
                      R"({"code": "workshop_removal_held", "message": 1})", R"("workshop_removal_held")"}) {
        CHECK_FALSE(read_held(Error(text)));
        CHECK(held_message(Error(text)) == text);
    }
}
