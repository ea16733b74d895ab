/*
 * Resizes a picture of four bytes per pixel by weighing old pixels with a cubic curve, first down
 * the columns and then along the line. The weights for both directions are worked out once, before
 * the parallel part, and are only read there. Each new row gathers its old rows into a line of its
 * own and writes only its own stretch of the result, so the rows need no lock between them.
 */
#include "base/parallel.h"
#include "images/image.h"
#include <algorithm>
#include <array>
#include <cmath>

namespace images {
namespace {

// Which pixels of an old line count for a new one, and how much.
struct Reach { std::size_t first = 0; std::vector<float> weights; };

// It is 1 at distance 0, and 0 at 1 and from 2 on, so a new pixel that falls exactly on an old one
// takes its value when enlarging. Between 1 and 2 it is negative, -0.0625 at 1.5, which is why
// sums can leave the range of a byte.
double weight(double distance) {                              // Catmull and Rom's cubic curve
    const double x = std::abs(distance);
    return x < 1 ? (1.5 * x - 2.5) * x * x + 1 : x < 2 ? ((2.5 - 0.5 * x) * x - 4) * x + 2 : 0;
}

// When shrinking, the curve is widened by the step so that no old pixel is skipped; when enlarging
// it keeps its width of 1. From 4 pixels to 2 the step is 2, the first centre lies at 0.5 and its
// reach of -3.5 to 4.5 is cut to pixels 0 to 3.
std::vector<Reach> reaches(std::uint32_t from, std::uint32_t to) {
    const double step = double(from) / to, width = std::max(step, 1.0);
    std::vector<Reach> all(to);
    for (std::uint32_t i = 0; i < to; ++i) {
        // Pixels are measured at their middles; without the two halves the picture would shift.
        const double centre = (i + 0.5) * step - 0.5;
        const double first = std::max(0.0, std::ceil(centre - 2 * width)),
                     last = std::min(from - 1.0, std::floor(centre + 2 * width));
        // Dividing by the sum makes the weights add up to 1, also where the border cuts the curve
        // off, so borders don't turn darker or more transparent.
        double sum = 0;
        for (double pixel = first; pixel <= last; ++pixel) sum += weight((pixel - centre) / width);
        all[i].first = std::size_t(first);
        for (double pixel = first; pixel <= last; ++pixel)
            all[i].weights.push_back(float(weight((pixel - centre) / width) / sum));
    }
    return all;
}

// Colours are added up by their opacity: what cannot be seen must not shine through at the edges.
using Sum = std::array<float, 4>;

// The clamp comes first because converting a float outside the range of a byte is undefined. 255
// becomes 255.5 and is cut back to 255.
std::uint8_t rounded(float value) { return std::uint8_t(std::clamp(value, 0.0f, 255.0f) + 0.5f); }

}

// The tighter side decides: 1920 by 1080 in a box of 400 by 400 gives 400 by 225. Smaller pictures
// grow to the box, and a very thin one keeps at least one pixel.
Size fitted(const Size& size, const Size& box) {
    const double factor = std::min(double(box.width) / size.width, double(box.height) / size.height);
    const auto side = [&](std::uint32_t old) { return std::uint32_t(std::max(1.0, std::round(old * factor))); };
    return {side(size.width), side(size.height)};
}

Image scaled(const Image& image, const Size& size) {
    if (size == image.size) return image;
    const auto columns = reaches(image.size.width, size.width), rows = reaches(image.size.height, size.height);
    Image smaller{size, std::vector<std::uint8_t>(std::size_t(4) * size.width * size.height)};
    (void)in_parallel(size.height, [&](std::size_t y) -> Result<> {
        std::vector<Sum> line(image.size.width);
        // The pointer runs on from one old row into the next, which works because a reach is
        // unbroken and rows have no padding.
        const std::uint8_t* from = &image.pixels[rows[y].first * image.size.width * 4];
        for (const float share : rows[y].weights)
            for (Sum& sum : line) {
                const float opacity = from[3] * share;
                for (int colour = 0; colour < 3; ++colour) sum[colour] += from[colour] * opacity;
                sum[3] += opacity;
                from += 4;
            }
        std::uint8_t* to = &smaller.pixels[y * size.width * 4];
        for (const Reach& column : columns) {
            Sum sum{};
            for (std::size_t i = 0; i < column.weights.size(); ++i)
                for (int part = 0; part < 4; ++part) sum[part] += line[column.first + i][part] * column.weights[i];
            // Dividing by the summed opacity undoes the weighting from above. Negative weights can
            // bring that sum to zero or below, and then the colour is black.
            for (int colour = 0; colour < 3; ++colour) *to++ = sum[3] > 0 ? rounded(sum[colour] / sum[3]) : 0;
            *to++ = rounded(sum[3]);
        }
        return {};
    });
    return smaller;
}

}
