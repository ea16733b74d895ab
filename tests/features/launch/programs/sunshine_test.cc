/*
 * Checks how a profile folder is prepared from a program folder's bundled files. One case walks a
 * single pair of folders through it: each step puts right what the last refusal named or sets up
 * the next one, so the order of the steps matters. The helper folds both outcomes into one string,
 * the file name on success and the error's text on failure.
 */
#include "launch/programs/sunshine.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using namespace launch;

TEST_CASE("Sunshine's first profile keeps all files in itself, and existing ones as they are") {
    const TemporaryFolder folder;
    const Path program = folder / "program", profile = folder / "profile";
    std::filesystem::create_directories(program / "assets");
    std::filesystem::create_directory(profile);
    const auto prepare = [&](const Path& profile) {
        const auto prepared = prepare_sunshine_profile(profile, program, {{"runner"}});
        return prepared ? prepared->filename().string() : prepared.error().text;
    };
    CHECK(prepare(profile) == "Sunshine's bundled application definitions are unavailable.");
    write_text(program / "assets/apps.json", R"({"apps":{}})");
    CHECK(prepare(profile) == "Invalid bundled Sunshine application list.");
    write_text(program / "assets/apps.json", R"({"apps":[]})");
    // A plain file now stands where the directory for credentials has to go, and it must be
    // refused rather than replaced.
    write_text(profile / "credentials", "");
    CHECK(prepare(profile) == "The Sunshine certificate directory is linked or occupied.");
    std::filesystem::remove(profile / "credentials");
    write_text(profile / "apps.json", "mine");

    CHECK(prepare(profile) == "sunshine.conf");
    CHECK(text_in(profile / "apps.json") == "mine");
    const std::string text = text_in(profile / "sunshine.conf"), place = profile;
    CHECK(text == "# Managed initial profile. User changes are retained.\norigin_web_ui_allowed = pc\nupnp = disabled\n"
                  "file_apps = " + place + "/apps.json\nfile_state = " + place + "/sunshine_state.json\n"
                  "credentials_file = " + place + "/sunshine_state.json\nlog_path = " + place + "/sunshine.log\n"
                  "pkey = " + place + "/credentials/cakey.pem\ncert = " + place + "/credentials/cacert.pem\n");
    // No entry whose name starts with a dot may remain beside the finished files.
    for (auto& entry : std::filesystem::directory_iterator(profile))
        CHECK_FALSE(entry.path().filename().native().starts_with("."));

    // 1'048'576 bytes is exactly 1 MiB and still accepted; one byte more, below, is refused.
    write_text(profile / "sunshine.conf", std::string(1'048'576, 'x'));
    CHECK(prepare(profile) == "sunshine.conf");
    write_text(profile / "sunshine.conf", std::string(1'048'577, 'x'));
    CHECK(prepare(profile) == "Sunshine's configuration exceeds1MiB; review it manually.");
    std::filesystem::create_directory(folder / "a#b");
    CHECK(prepare(folder / "a#b") == "Sunshine needs a local profile path without # or control characters.");
}
