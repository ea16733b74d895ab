/*
 * Enlarges a picture and then sharpens and grades it, on the processor and row by row on many
 * threads. `redrawn` turns the bytes into colours from 0 to 1, fills a second plane through
 * `enlarge`, and only then runs `finish` over it, which reads neighbours up to three pixels away.
 * `finish` sharpens first and grades the sharpened colour, and each stage is skipped when its
 * strength is close to 0. For a split view, `compare` puts the plainly enlarged old picture to the
 * left of a line and the finished one to the right.
 */
#include "images/redraw.h"
#include "base/parallel.h"
#include <algorithm>
#include <array>
#include <cmath>

namespace images {
namespace {

using Colour = float __attribute__((vector_size(16)));        // red, green and blue; the fourth takes no part

Colour all(float value) { return Colour{value, value, value, value}; }
// On vectors the comparison and the choice are made for each channel by itself.
Colour lowest(Colour a, Colour b) { return a < b ? a : b; }
Colour highest(Colour a, Colour b) { return a > b ? a : b; }
Colour saturate(Colour colour) { return highest(all(0), lowest(all(1), colour)); }
float saturate(float value) { return std::clamp(value, 0.0f, 1.0f); }
float smoothstep(float from, float to, float value) {
    // Goes from 0 to 1 with a level start and end: halfway gives 0.5, a quarter of the way 0.0625
    // * 2.5 = 0.156.
    const float t = saturate((value - from) / (to - from));
    return t * t * (3 - 2 * t);
}
template <class T> T mix(T a, T b, float share) { return a + (b - a) * share; }
float luma(Colour colour) { return 0.25f * colour[0] + 0.5f * colour[1] + 0.25f * colour[2]; }

struct Plane {
    int width, height;
    std::vector<Colour> pixels;

    explicit Plane(const Size& size)
        : width(int(size.width)), height(int(size.height)), pixels(std::size_t(width) * height) {}
    explicit Plane(const Image& image) : Plane(image.size) {
        const std::uint8_t* from = image.pixels.data();
        // The opacity is skipped, and `from` moves on by a whole pixel each time.
        for (Colour& pixel : pixels) pixel = Colour{float(from[0]), float(from[1]), float(from[2]), 0} / 255, from += 4;
    }
    Colour at(int x, int y) const {                           // its edges go on for ever
        return pixels[std::size_t(std::clamp(y, 0, height - 1)) * width + std::clamp(x, 0, width - 1)];
    }
};

// Where a pixel of the new picture lies in the old one, from the middle of the first pixel.
struct Place {
    int x, y;                                                 // the pixel at its upper left
    float right, down;                                        // from there

    Place(const Plane& from, const Plane& to, int column, int row) {
        // Middles of pixels are matched, not corners. From 100 to 200 columns, column 0 lies at
        // 0.5 * 0.5 - 0.5 = -0.25, so `x` is -1 and `right` 0.75; `Plane::at` then repeats the
        // edge.
        const float across = (column + 0.5f) * (float(from.width) / to.width) - 0.5f;
        const float along = (row + 0.5f) * (float(from.height) / to.height) - 0.5f;
        x = int(std::floor(across)), y = int(std::floor(along));
        right = across - x, down = along - y;
    }
};

Colour between(const Plane& from, const Place& at) {
    const Colour above = mix(from.at(at.x, at.y), from.at(at.x + 1, at.y), at.right);
    return mix(above, mix(from.at(at.x, at.y + 1), from.at(at.x + 1, at.y + 1), at.right), at.down);
}

// A Lanczos kernel that is stretched along the edge it lies on and squeezed across it. No result lies outside the four
// nearest pixels, or edges would ring.
Colour enlarge(const Plane& from, const Place& at) {
    struct Tap { int x, y; };
    // The 4 x 4 pixels around the place without their corners. The names below follow the same
    // order, which makes f, g, j and k the four nearest.
    constexpr Tap taps[] = {{0, -1}, {1, -1}, {-1, 0}, {0, 0}, {1, 0}, {2, 0},
                            {-1, 1}, {0, 1},  {1, 1},  {2, 1}, {0, 2}, {1, 2}};
    enum { b, c, e, f, g, h, i, j, k, l, n, o };
    std::array<Colour, std::size(taps)> colour;
    std::array<float, std::size(taps)> light;
    for (std::size_t t = 0; t < std::size(taps); ++t) {
        colour[t] = from.at(at.x + taps[t].x, at.y + taps[t].y);
        light[t] = luma(colour[t]);
    }
    const float right = at.right, down = at.down, left = 1 - right, up = 1 - down;
    // How the light rises to the right, and below downwards: the difference between both
    // neighbours of each of the four nearest pixels, weighted by how close that pixel is.
    const float across = (light[g] - light[e]) * left * up + (light[h] - light[f]) * right * up +
                         (light[k] - light[i]) * left * down + (light[l] - light[j]) * right * down;
    const float along = (light[j] - light[b]) * left * up + (light[k] - light[c]) * right * up +
                        (light[n] - light[f]) * left * down + (light[o] - light[g]) * right * down;
    const float length2 = across * across + along * along, length = std::sqrt(length2);
    // In an even area there is no direction to divide out, so any will do; the edge is then close
    // to 0 and the kernel round.
    const bool has_direction = length2 > 1e-6f;
    const float x = has_direction ? across / length : 1, y = has_direction ? along / length : 0;
    // From a slope of 1 / 3.5 = 0.29 on, an edge has full strength. Dividing by 0.78 makes
    // distances across it count for more, and dividing by 1.45 makes those along it count for
    // less.
    const float edge = saturate(length * 3.5f), stretch = mix(1.0f, 1.45f, edge), squeeze = mix(1.0f, 0.78f, edge);

    Colour sum{};
    float weights = 0;
    for (std::size_t t = 0; t < std::size(taps); ++t) {
        const float dx = taps[t].x - right, dy = taps[t].y - down;
        // Turns the distance so that `u` runs up the slope, across the edge, and `v` runs along
        // the edge.
        const float u = (dx * x + dy * y) / squeeze, v = (dy * x - dx * y) / stretch;
        const float distance2 = std::min(4.0f, u * u + v * v);
        const float curve = 0.4f * distance2 - 1, window = 0.25f * distance2 - 1;
        // Replaces the sines of the kernel by a polynomial: 1 at distance 0, 0 at distance 1,
        // below 0 from there, and 0 again at 2. Without the cap of 4 on the square, the weight
        // would grow again further out.
        const float weight = (25.0f / 16 * curve * curve - 9.0f / 16) * window * window;
        sum += colour[t] * weight;
        weights += weight;
    }
    const Colour result = weights > 1e-5f ? sum / weights : between(from, at);
    return highest(lowest(lowest(colour[f], colour[g]), lowest(colour[j], colour[k])),
                   lowest(highest(highest(colour[f], colour[g]), highest(colour[j], colour[k])), result));
}

struct Around { Colour up, down, left, right; Colour mean() const { return (up + down + left + right) / 4; } };

Around around(const Plane& from, int x, int y, int distance) {
    return {from.at(x, y - distance), from.at(x, y + distance), from.at(x - distance, y), from.at(x + distance, y)};
}

// As much as the neighbours allow: nothing gets darker than black or lighter than white.
Colour sharpen(Colour colour, const Around& near, float darkest, float lightest, float sharpness) {
    const float light = luma(colour);
    // The neighbours are subtracted, and these two bounds say how strongly. With neighbours from
    // 0.4 to 0.6 and a light of 0.5, they are 0.4 / 2.4 = 0.167 and 0.4 / -2.4 = -0.167.
    const float to_black = std::min(darkest, light) / std::max(4 * lightest, 1e-4f);
    // Between white neighbours the last divisor would be 0.
    const float to_white = (1 - std::max(lightest, light)) / std::clamp(4 * darkest - 4, -4.0f, -1e-4f);
    const float most = -mix(0.02f, 0.22f, sharpness);
    // The bound nearest to 0 wins. As the weight is never below -0.22, the divisor in the next
    // line stays at 0.12 or more.
    const float weight = std::max(most, std::min(0.0f, std::max(-to_black, to_white)));
    return saturate((weight * (near.up + near.down + near.left + near.right) + colour) / (4 * weight + 1));
}

// How much of a pixel is skin, or an edge as strong as lettering has.
float protected_share(Colour colour, float contrast) {
    const float high = std::max({colour[0], colour[1], colour[2]}), low = std::min({colour[0], colour[1], colour[2]});
    const float saturation = high > 1e-4f ? (high - low) / high : 0;
    // Both factors need red above green and green above blue, as in warm colours; the saturation
    // then leaves out what is nearly grey or very strong.
    const float warmth = saturate((colour[0] - colour[1]) * 6) * saturate((colour[1] - colour[2]) * 6);
    const float skin =
        warmth * smoothstep(0.08f, 0.22f, saturation) * (1 - smoothstep(0.55f, 0.78f, saturation));
    return std::max(skin, smoothstep(0.48f, 0.75f, contrast));
}

// Lifts what lies in the shadow, and gives the middle more contrast and colour.
Colour tone(Colour colour, float light_around, float amount, float protection) {
    // The second factor is 0 for black, so black is not lifted by the constant added below.
    const float shadow = (1 - smoothstep(0.04f, 0.48f, std::max(light_around, 0.04f))) *
                         smoothstep(0.005f, 0.10f, luma(colour)) * amount;
    Colour toned = colour + colour * (shadow * 0.34f) + shadow * 0.035f;
    const float light = luma(toned);
    const float middle = smoothstep(0.28f, 0.65f, light) * amount * 0.22f * (1 - 0.5f * protection);
    // All channels are multiplied by the new light over the old, which keeps their proportions.
    // The curve takes 0.75 towards 0.84 and 0.25 towards 0.16, and leaves 0.5 where it is.
    toned = toned * mix(light, smoothstep(0, 1, light), middle) / std::max(light, 1e-4f);
    // A share above 1 goes beyond the colour, away from its own grey, and so makes it stronger.
    return saturate(mix(all(luma(toned)), toned, 1 + amount * 0.16f * (1 - 0.65f * protection)));
}

Colour grade(Colour sharp, Colour near, Colour far, float contrast, const Look& look) {
    const float protection = saturate(protected_share(sharp, contrast) * look.protection);
    Colour graded = sharp;
    if (look.structure > 0.001f) {
        const float fine = look.structure * 0.62f * (1 - 0.75f * protection);
        const float coarse = look.structure * 0.28f * (1 - 0.6f * protection);
        // Adds the difference from the nearest pixels as fine detail, and that between the near
        // and far surroundings as coarse detail. Protected pixels get less of both.
        graded = saturate(graded + (graded - near) * fine + (near - far) * coarse);
    }
    if (look.local_tone > 0.001f) graded = tone(graded, luma(far), look.local_tone, protection);
    return saturate(mix(sharp, graded, look.grading));
}

Colour finish(const Plane& picture, int x, int y, const Look& look) {
    const Colour here = picture.at(x, y);
    // Grading with neither tone nor structure would change nothing, so it counts as off.
    const bool is_graded = look.grading > 0.001f && (look.local_tone > 0.001f || look.structure > 0.001f);
    if (look.sharpness <= 0.001f && !is_graded) return here;
    const Around near = around(picture, x, y, 1);
    // Given a list, `minmax` returns values, not references to the temporaries in it.
    const auto [darkest, lightest] = std::minmax({luma(near.up), luma(near.down), luma(near.left), luma(near.right)});
    const Colour sharp =
        look.sharpness > 0.001f ? sharpen(here, near, darkest, lightest, look.sharpness) : here;
    if (!is_graded) return sharp;
    return grade(sharp, near.mean(), around(picture, x, y, 3).mean(), lightest - darkest, look);
}

Colour compare(const Plane& before, const Plane& after, int x, int y, const Look& look) {
    constexpr Colour line = {0x21 / 255.0f, 0xd2 / 255.0f, 0xed / 255.0f, 0};
    const float from_middle = x + 0.5f - after.width * 0.5f;
    // An even width gives a line of two columns, an odd one of a single column: at 100 these are
    // 49 and 50, at 101 only 50.
    if (std::abs(from_middle) < 1) return line;
    return from_middle < 0 ? between(before, Place(before, after, x, y)) : finish(after, x, y, look);
}

std::array<std::uint8_t, 3> bytes_of(Colour colour) {
    // The conversion below cuts off the fraction, so adding a half rounds. White gives 255.5 and
    // still fits into the byte.
    const Colour rounded = colour * 255 + 0.5f;
    return {std::uint8_t(rounded[0]), std::uint8_t(rounded[1]), std::uint8_t(rounded[2])};
}

void each_row(const Plane& plane, const std::function<void(int)>& draw) {
    (void)in_parallel(std::size_t(plane.height), [&](std::size_t row) { return draw(int(row)), Result<>(); });
}

}

Image redrawn(const Image& picture, const Size& size, const Look& look) {
    const Plane before(picture);
    Plane after(size);
    each_row(after, [&](int y) {
        for (int x = 0; x < after.width; ++x) {
            after.pixels[std::size_t(y) * after.width + x] = enlarge(before, Place(before, after, x, y));
        }
    });
    Image result{size, std::vector<std::uint8_t>(std::size_t(4) * size.width * size.height)};
    // A second pass, since `finish` needs the rows around its own complete. It writes to `result`
    // and leaves `after` as it is, so the order of the rows does not matter.
    each_row(after, [&](int y) {
        std::uint8_t* to = &result.pixels[std::size_t(4) * y * size.width];
        for (int x = 0; x < after.width; ++x, to += 4) {
            const Colour seen = look.split ? compare(before, after, x, y, look) : finish(after, x, y, look);
            std::ranges::copy(bytes_of(seen), to);
            to[3] = 255;
        }
    });
    return result;
}

}
