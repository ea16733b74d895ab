#pragma once
#include "images/image.h"

// A picture, drawn anew in the size in which the player sees it: each edge is followed in its direction, then all is
// sharpened, and graded if wanted. This is told twice, for the processor here and for graphics cards in
// `redraw_shader.cc`; the two differ by at most 4 of 255.
namespace images {

struct Look {                                                 // each from 0 to 1
    float sharpness = 0;
    float grading = 0;                                        // how much of the three that follow counts
    float local_tone = 0, structure = 0;
    float protection = 0;                                     // of skin and of lettering from them
    bool split = false;                                       // the left half stays as it was
    bool operator==(const Look&) const = default;
};

Image redrawn(const Image& picture, const Size& size, const Look& look);

// Programs in GLSL 1.30, for pictures that keep their size. The first draws `picture` along its edges into a texture
// whose first row is the upper one, the second draws that into a window. Their uniforms are named after what stands
// above.
struct Shaders { const char *triangle, *edges, *finish; };
extern const Shaders redraw_shaders;

}
