/*
 * Checks that a game's window is redrawn above itself in a given look, by comparing the screen
 * with what images::redrawn computes from the same pixels. Game opens a bare window on its own
 * connection, remembers in picture what it sent, and reads the root window back to measure the
 * largest difference. The test leads one redrawing through changes of look, stacking, size, hiding
 * and the window's end, so each step builds on the state before it. In between, has_news must be
 * called for the redrawing to follow the window.
 */
#include "platform/desktop.h"
#include "shell_gtk/programs.h"
#include <doctest/doctest.h>
#include <poll.h>
#include <X11/Xlib.h>                                         // takes names like None for itself

using namespace platform;

namespace {

// Replies from xcb are allocated with malloc and belong to the caller. A null reply is fine here,
// as unique_ptr doesn't call its deleter for it.
template <class T> auto taken(T* reply) { return std::unique_ptr<T, decltype(&std::free)>(reply, std::free); }

// A game's window with a picture in which everything occurs: soft and hard edges, every lightness, skin and lettering.
struct Game {
    // Declared first because the screen and the ids below are taken from it, and so closed last;
    // the server then removes the windows that were opened through it.
    const std::unique_ptr<xcb_connection_t, decltype(&xcb_disconnect)> x{xcb_connect(nullptr, nullptr), xcb_disconnect};
    const xcb_screen_t* const screen = xcb_setup_roots_iterator(xcb_get_setup(x.get())).data;
    const xcb_window_t window = xcb_generate_id(x.get());
    const xcb_gcontext_t pen = xcb_generate_id(x.get());
    images::Image picture;

    Game(std::int16_t left, std::int16_t top, std::uint16_t width, std::uint16_t height) {
        // The window must exist before the graphics context can be made for it, and drawing needs
        // both.
        open(window, left, top, width, height);
        xcb_create_gc(x.get(), pen, window, 0, nullptr);
        draw({width, height}, 1);
    }
    void open(xcb_window_t id, std::int16_t left, std::int16_t top, std::uint16_t width, std::uint16_t height) {
        // Override-redirect, the second value, keeps the window exactly where it is put, which the
        // comparison at fixed places on the screen relies on.
        const std::uint32_t values[] = {0x336699, true};
        xcb_create_window(x.get(), XCB_COPY_FROM_PARENT, id, screen->root, left, top, width, height, 0,
                          XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual,
                          XCB_CW_BACK_PIXEL | XCB_CW_OVERRIDE_REDIRECT, values);
        xcb_map_window(x.get(), id);
    }
    void draw(const images::Size& size, unsigned seed) {
        picture = {size, std::vector<std::uint8_t>(std::size_t(4) * size.width * size.height)};
        std::vector<std::uint8_t> sent(picture.pixels.size());
        for (std::size_t i = 0; i < picture.pixels.size(); i += 4) {
            const unsigned column = unsigned(i / 4 % size.width), row = unsigned(i / 4 / size.width);
            // Cells of 9 by 7 pixels, one in five along a row: columns 0 to 8 of the first row are
            // bright, 9 to 44 are not, and 45 begins the next one.
            const bool is_letter = (column / 9 + row / 7) % 5 == 0;
            // The unsigned product wraps around, as it is meant to, and the shift leaves the top
            // five bits, 0 to 31. The largest sums below are 199 + 31 = 230 and 179 + 31 = 210, so
            // they fit a byte.
            seed = seed * 1'664'525 + 1'013'904'223;
            const unsigned noise = seed >> 27;
            const std::array<std::uint8_t, 4> colour = {std::uint8_t(is_letter ? 250 : column % 200 + noise),
                                                        std::uint8_t(is_letter ? 250 : row % 180 + noise),
                                                        std::uint8_t(is_letter ? 250 : (column + row) / 2 % 160), 255};
            std::ranges::copy(colour, &picture.pixels[i]);
            // The server takes blue first, while picture keeps red first. The fourth byte stays
            // zero, since a depth of 24 doesn't use it.
            sent[i] = colour[2], sent[i + 1] = colour[1], sent[i + 2] = colour[0];
        }
        for (std::uint32_t row = 0; row < size.height; ++row)                  // a request takes only so much
            xcb_put_image(x.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, window, pen, std::uint16_t(size.width), 1, 0,
                          std::int16_t(row), 0, 24, size.width * 4, &sent[std::size_t(4) * size.width * row]);
        // The server answers a connection's requests in order, so this reply, thrown away unread,
        // means that the rows before it have been handled.
        taken(xcb_get_input_focus_reply(x.get(), xcb_get_input_focus(x.get()), nullptr));         // it is there now
    }
    // How far what the player sees there is from that picture at most.
    int distance(std::int16_t left, std::int16_t top, const images::Image& wanted) const {
        // Read from the root rather than from the game's window, so that the picture lying above
        // the game is what gets measured.
        const auto asked = xcb_get_image(x.get(), XCB_IMAGE_FORMAT_Z_PIXMAP, screen->root, left, top,
                                         std::uint16_t(wanted.size.width), std::uint16_t(wanted.size.height), ~0u);
        const auto image = taken(xcb_get_image_reply(x.get(), asked, nullptr));
        REQUIRE(image);
        const auto* seen = xcb_get_image_data(image.get());
        int most = 0;
        // Goes through red, green and blue and leaves out the fourth byte. The screen has them
        // reversed: part 0, red, is at i + 2.
        for (std::size_t i = 0; i < wanted.pixels.size(); i += 4)
            for (int part = 0; part < 3; ++part)
                most = std::max(most, std::abs(seen[i + 2 - part] - wanted.pixels[i + part]));
        return most;
    }
    // From the lowest on, those that show.
    std::vector<xcb_window_t> stack() const {
        const auto tree = taken(xcb_query_tree_reply(x.get(), xcb_query_tree(x.get(), screen->root), nullptr));
        const auto* first = xcb_query_tree_children(tree.get());
        std::vector<xcb_window_t> all(first, first + xcb_query_tree_children_length(tree.get()));
        // A window can vanish between the two requests, in which case its reply is null and it is
        // dropped, as are unmapped and input-only windows.
        std::erase_if(all, [&](auto one) {
            const auto state =
                taken(xcb_get_window_attributes_reply(x.get(), xcb_get_window_attributes(x.get(), one), nullptr));
            return !state || state->map_state != XCB_MAP_STATE_VIEWABLE ||
                   state->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT;
        });
        return all;
    }
};

constexpr images::Look looks[] = {
    {},
    {.sharpness = 1},
    {.sharpness = 0.75f, .grading = 1, .local_tone = 0.66f, .structure = 0.56f, .protection = 0.74f},
    {.sharpness = 0.5f, .grading = 0.58f, .local_tone = 1, .structure = 1, .split = true},
};

}

TEST_CASE("a window's picture is drawn anew above it, by OpenGL as by the processor") {
    // Xlib's default handler ends the whole program on an error, and the test destroys a window
    // that is being redrawn.
    XSetErrorHandler([](Display*, XErrorEvent*) { return 0; });       // as GTK does: games vanish at any moment
    const auto desktop = x11_desktop();
    REQUIRE(desktop->can_redraw());
    Game game(50, 40, 330, 210);
    auto redrawing = desktop->redraw(game.window, false).value();
    for (auto& look : looks) {
        REQUIRE(redrawing->draw(look));
        const auto wanted = images::redrawn(game.picture, game.picture.size, look);
        CAPTURE(&look - looks);
        // The result is ignored on purpose: the CHECK repeats the comparison so that a failure
        // reports the distance. Up to 4 of 255 levels are allowed between the two ways of drawing.
        comes([&] { return game.distance(50, 40, wanted) <= 4; });
        CHECK(game.distance(50, 40, wanted) <= 4);
    }

    // The pointer meets the game, and what lies over that lies over the picture too.
    const auto pointed = [&] {
        // The point 100, 100 lies inside the game and outside the note opened later. The reply
        // names the root's child under the pointer, which would be the picture's window if that
        // caught the pointer.
        xcb_warp_pointer(game.x.get(), 0, game.screen->root, 0, 0, 0, 0, 100, 100);
        const auto asked = xcb_query_pointer(game.x.get(), game.screen->root);
        return taken(xcb_query_pointer_reply(game.x.get(), asked, nullptr))->child;
    };
    CHECK(pointed() == game.window);
    const auto note = xcb_generate_id(game.x.get());
    game.open(note, 60, 50, 20, 20);
    CHECK(pointed() == game.window);
    const std::uint32_t above[] = {XCB_STACK_MODE_ABOVE};
    // Raising the game puts it above its own picture for a moment. The redrawing has to move back
    // between game and note, giving the order game, picture, note from third last to last.
    xcb_configure_window(game.x.get(), game.window, XCB_CONFIG_WINDOW_STACK_MODE, above);
    xcb_configure_window(game.x.get(), note, XCB_CONFIG_WINDOW_STACK_MODE, above);
    CHECK(comes([&] {
        redrawing->has_news();
        const auto stack = game.stack();
        return stack.size() >= 3 && stack.back() == note && stack[stack.size() - 3] == game.window;
    }));

    // Nothing is drawn while nothing changes.
    CHECK(comes([&] { return !redrawing->has_news() || (redrawing->draw({}), false); }));
    pollfd quiet = {redrawing->descriptor(), POLLIN, 0};
    // Zero means that the 100 milliseconds passed without the descriptor becoming readable.
    CHECK(poll(&quiet, 1, 100) == 0);

    const std::uint32_t place[] = {10, 20, 400, 260};
    // The mask 15 is 1 + 2 + 4 + 8, for x, y, width and height, in the order of the values.
    xcb_configure_window(game.x.get(), game.window, 15, place);
    game.draw({400, 260}, 2);
    // The note lies within the game's new area and would spoil the comparison.
    xcb_unmap_window(game.x.get(), note);
    const auto wanted = images::redrawn(game.picture, game.picture.size, looks[1]);
    comes([&] {
        if (redrawing->has_news()) redrawing->draw(looks[1]);
        return game.distance(10, 20, wanted) <= 4;
    });
    CHECK(game.distance(10, 20, wanted) <= 4);

    redrawing->hide();
    // With the picture hidden the game's own pixels must be back exactly, so no tolerance is
    // given.
    CHECK(comes([&] { return game.distance(10, 20, game.picture) == 0; }));
    xcb_destroy_window(game.x.get(), game.window);
    // No reply is awaited after this, so without the flush the request could stay in the buffer
    // and the window would live on.
    xcb_flush(game.x.get());
    // The end of the window arrives as news, and drawing then reports false. A new redrawing of
    // the same id is refused as well.
    CHECK(comes([&] { return redrawing->has_news() && !redrawing->draw({}); }));
    CHECK_FALSE(desktop->redraw(game.window, false));
}
