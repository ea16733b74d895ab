/*
 * Moves, closes and reopens one "chat" window on a test desktop and compares its place with what
 * KeptPlace wrote to a JSON file. Each opening builds a new KeptPlace on the same path, so the
 * file alone carries the place across, as over a restart. Texts written by hand then show which
 * files are heeded.
 */
#include "windows/kept_place.h"
#include "support/desktop.h"
#include "support/folder.h"
#include <doctest/doctest.h>

using shell::Rectangle, shell::WindowState, windows::KeptPlace;

namespace {

// Where a window opens that was left as the file tells.
struct Windows : Desktop {
    Rectangle open(const std::filesystem::path& file) {
        KeptPlace kept(file);
        REQUIRE(shell->open_window({.label = "chat", .title = "Chat", .width = 560, .height = 760, .visible = false}));
        kept.restore(*shell, "chat");
        const auto place = shell->window("chat")->place;
        shell->destroy("chat");
        return place;
    }
};

}

TEST_CASE("a window opens where the player left it, also after a restart") {
    TemporaryFolder folder;
    Windows desktop;
    const auto file = folder / "chat-window.json";
    const Rectangle unmoved{0, 0, 560, 760}, left{1200, 100, 500, 600};
    CHECK(desktop.open(file) == unmoved);
    CHECK_FALSE(std::filesystem::exists(file));
    {
        KeptPlace kept(file);
        // Just this first move counts. The later ones are maximised, minimised, one pixel under
        // 420 wide, and not visible, so the file must still hold `left`.
        kept.moved({.visible = true, .place = left});
        kept.moved({.visible = true, .maximised = true, .place = {0, 0, 1920, 1080}});
        kept.moved({.visible = true, .minimised = true, .place = {9, 9, 500, 600}});
        kept.moved({.visible = true, .place = {0, 0, 419, 600}});
        kept.moved({.place = {9, 9, 500, 600}});
        kept.closed();
    }
    CHECK(text_in(file) == "{\n  \"x\": 1200,\n  \"y\": 100,\n  \"width\": 500,\n  \"height\": 600\n}");
    CHECK(desktop.open(file) == left);

    // The bare array is read as x, y, width, height. An extra key or a missing height discards the
    // whole text, and reading does not rewrite the file.
    for (auto [text, place] : {std::pair("[10,20,500,600]", Rectangle{10, 20, 500, 600}),
                               {R"({"x":1500,"y":0,"width":500,"height":600})", unmoved},         // its monitor is gone
                               {R"({"x":0,"y":0,"width":500,"height":600,"z":0})", unmoved},
                               {R"({"x":0,"y":0,"width":500})", unmoved}}) {
        write_text(file, text);
        CHECK(desktop.open(file) == place);
        CHECK(text_in(file) == text);
    }

    const auto elsewhere = folder / "elsewhere.json";
    std::filesystem::rename(file, elsewhere);
    std::filesystem::create_symlink(elsewhere, file);
    write_text(elsewhere, "[10,20,500,600]");
    // A link is neither read through nor written through.
    CHECK(desktop.open(file) == unmoved);
    KeptPlace(file).moved({.visible = true, .place = left});
    CHECK(text_in(elsewhere) == "[10,20,500,600]");
}
