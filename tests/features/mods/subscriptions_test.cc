/*
 * Checks that the registry of subscriptions is written to its file in an exact form, read back in
 * more than one form, and refused when it is damaged, too large or not a normal file.
 */
#include "mods/subscriptions.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace mods;

TEST_CASE("subscriptions are kept in their file, and one that cannot be read is never replaced") {
    TemporaryFolder folder;
    const auto file = folder / "source-mods-v1.json";
    // A missing file counts as an empty registry, not as a failure.
    CHECK(load_subscription_registry(folder.path)->entries.empty());
    const Registry registry{{{"sky", {.subscribed = true, .checked_at = 7}}}};
    REQUIRE(save_subscription_registry(folder.path, registry));
    CHECK(text_in(file) == R"({
  "entries": {
    "sky": {
      "subscribed": true,
      "version": null,
      "status": "queued",
      "checkedAt": 7,
      "error": null
    }
  }
})");
    // An entry may also be an array, with its values in the order in which the members are written
    // above.
    write_text(file, R"({"entries": {"sky": [true, null, "needs-attention", 0, "No."]}})");
    CHECK(load_subscription_registry(folder.path)->entries.at("sky").error == "No.");
    for (const char* damaged : {R"({"entries": {"sky": {"subscribed": true, "checkedAt": 0}}})",
                                R"({"entries": {}, "more": 1})", "{"}) {
        write_text(file, damaged);
        CHECK_FALSE(load_subscription_registry(folder.path));
    }

    Registry large = registry;
    // The error alone has 262144 characters, so the whole text is longer still.
    large.entries["sky"].error = std::string(262'144, 'x');
    const std::string before = text_in(file);
    CHECK_FALSE(save_subscription_registry(folder.path, large));
    CHECK(text_in(file) == before);

    // The link stands at the temporary name, not at the registry's own, and still stops both
    // loading and saving.
    std::filesystem::create_symlink("elsewhere", folder / "source-mods-v1.json.tmp");
    const std::string linked = "The mod subscription registry is not a normal file.";
    CHECK(load_subscription_registry(folder.path).error().text == linked);
    CHECK(save_subscription_registry(folder.path, registry).error().text == linked);
}
