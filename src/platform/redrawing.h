#pragma once
#include "images/redraw.h"

namespace platform {

// A window of another program, drawn anew exactly above it. Clicks go through to the window, and what lies over that
// lies over the picture too: notes, menus, dialogs. Who films the window sees nothing of it.
// One thread makes it, uses it and ends it.
class Redrawing {
public:
    virtual ~Redrawing() = default;
    virtual int descriptor() const = 0;                       // can be read when something happened
    virtual bool has_news() = 0;                              // looks at that: whether there is something new to draw

    struct Sizes { images::Size window, picture; };
    // Shows what the window shows now. Nothing while the window has no picture.
    virtual std::optional<Sizes> draw(const images::Look& look) = 0;
    virtual void hide() = 0;                                  // until the next picture
};

}
