#pragma once
#include "images/redraw.h"

namespace platform {

// Draws pictures with OpenGL as `images::redrawn` does. Somebody has made a context current for as long as it lives.
class Painter {
public:
    Painter() = default;
    Painter(const Painter&) = delete;
    ~Painter();
    Result<> prepare();
    unsigned picture() const { return textures[0]; }          // the texture that it draws from
    void draw(const images::Size& size, bool is_upside_down, const images::Look& look);         // into the window

private:
    void make_room(const images::Size& size);

    unsigned edges = 0, finish = 0;                           // programs
    unsigned textures[2] = {}, frame = 0, corners = 0;        // the second texture is what the first program draws
    images::Size room;                                        // that it has
};

}
