#pragma once

// A place on the screen, in physical pixels.
struct Rectangle {
    int x = 0, y = 0, width = 0, height = 0;
    int right() const { return x + width; }
    int bottom() const { return y + height; }
    bool is_empty() const { return width <= 0 || height <= 0; }
    bool operator==(const Rectangle&) const = default;
};
