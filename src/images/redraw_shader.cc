/*
 * The three programs run as two passes over one big triangle whose corners come from gl_VertexID
 * alone, so the vertex program reads no attributes. The edge pass weighs twelve pixels around each
 * place with a kernel stretched along the local edge, divides by the sum of the weights and clamps
 * the result to the four pixels at `f`, `g`, `j` and `k`, which keeps the kernel's negative
 * weights from leaving halos. The finishing pass reads that texture as `traced`, and `picture`
 * only for the untouched half of a split view. Reads of neighbours clamp their place, so the
 * border pixel repeats outwards.
 */
#include "images/redraw.h"

namespace images {
namespace {

// Three corners of it cover the whole picture.
constexpr const char* triangle = R"(#version 130
void main() { gl_Position = vec4(gl_VertexID == 1 ? 3 : -1, gl_VertexID == 2 ? 3 : -1, 0, 1); }
)";

// The steps are those of `enlarge` in `redraw.cc`, where both pictures have the same size.
constexpr const char* edges = R"(#version 130
uniform sampler2D picture;
uniform vec2 size;
uniform bool isUpsideDown;                                    // the picture's first row is the lower one
out vec4 result;

ivec2 here, last;
vec3 at(int right, int down) {
    ivec2 place = clamp(here + ivec2(right, down), ivec2(0), last);
    return texelFetch(picture, isUpsideDown ? ivec2(place.x, last.y - place.y) : place, 0).rgb;
}
float luma(vec3 colour) { return dot(colour, vec3(0.25, 0.5, 0.25)); }

vec2 along, across;                                           // the edge, each divided by the kernel's length there
float weights = 0.0;
vec3 sum = vec3(0.0);
void add(vec3 colour, vec2 tap) {
    float u = dot(tap, across), v = dot(tap, along), distance2 = min(4.0, u * u + v * v);
    float curve = 0.4 * distance2 - 1.0, window = 0.25 * distance2 - 1.0;
    float weight = (25.0 / 16.0 * curve * curve - 9.0 / 16.0) * window * window;
    sum += colour * weight;
    weights += weight;
}

void main() {
    here = ivec2(gl_FragCoord.xy);
    last = ivec2(size) - 1;
    vec3 b = at(0, -1), e = at(-1, 0), f = at(0, 0), g = at(1, 0), j = at(0, 1), k = at(1, 1);
    vec2 slope = vec2(luma(g) - luma(e), luma(j) - luma(b));
    float length2 = dot(slope, slope), edge = clamp(sqrt(length2) * 3.5, 0.0, 1.0);
    across = length2 > 1e-6 ? slope / sqrt(length2) : vec2(1.0, 0.0);
    along = vec2(-across.y, across.x) / mix(1.0, 1.45, edge);
    across /= mix(1.0, 0.78, edge);

    add(b, vec2(0, -1)); add(e, vec2(-1, 0)); add(f, vec2(0, 0)); add(g, vec2(1, 0)); add(j, vec2(0, 1));
    add(k, vec2(1, 1)); add(at(1, -1), vec2(1, -1)); add(at(-1, 1), vec2(-1, 1)); add(at(2, 0), vec2(2, 0));
    add(at(2, 1), vec2(2, 1)); add(at(0, 2), vec2(0, 2)); add(at(1, 2), vec2(1, 2));
    vec3 colour = weights > 1e-5 ? sum / weights : f;
    result = vec4(clamp(colour, min(min(f, g), min(j, k)), max(max(f, g), max(j, k))), 1.0);
}
)";

// The steps are those of `compare` and `finish` in `redraw.cc`.
constexpr const char* finish = R"(#version 130
uniform sampler2D picture, traced;
uniform vec2 size;
uniform bool isUpsideDown, split;
uniform float sharpness, grading, localTone, structure, protection;
out vec4 result;

ivec2 here, last;
vec3 at(int right, int down) { return texelFetch(traced, clamp(here + ivec2(right, down), ivec2(0), last), 0).rgb; }
float luma(vec3 colour) { return dot(colour, vec3(0.25, 0.5, 0.25)); }
float saturate(float value) { return clamp(value, 0.0, 1.0); }
vec3 saturate(vec3 colour) { return clamp(colour, 0.0, 1.0); }

float protectedShare(vec3 colour, float contrast) {
    float high = max(colour.r, max(colour.g, colour.b)), low = min(colour.r, min(colour.g, colour.b));
    float saturation = high > 1e-4 ? (high - low) / high : 0.0;
    float warmth = saturate((colour.r - colour.g) * 6.0) * saturate((colour.g - colour.b) * 6.0);
    float skin = warmth * smoothstep(0.08, 0.22, saturation) * (1.0 - smoothstep(0.55, 0.78, saturation));
    return max(skin, smoothstep(0.48, 0.75, contrast));
}

vec3 tone(vec3 colour, float lightAround, float amount, float safe) {
    float shadow = (1.0 - smoothstep(0.04, 0.48, max(lightAround, 0.04))) * smoothstep(0.005, 0.10, luma(colour))
                 * amount;
    vec3 toned = colour + colour * (shadow * 0.34) + shadow * 0.035;
    float light = luma(toned), middle = smoothstep(0.28, 0.65, light) * amount * 0.22 * (1.0 - 0.5 * safe);
    toned *= mix(light, smoothstep(0.0, 1.0, light), middle) / max(light, 1e-4);
    return saturate(mix(vec3(luma(toned)), toned, 1.0 + amount * 0.16 * (1.0 - 0.65 * safe)));
}

void main() {
    here = ivec2(gl_FragCoord.x, size.y - gl_FragCoord.y);                    // a window's first row is the lower one
    last = ivec2(size) - 1;
    float fromMiddle = float(here.x) + 0.5 - size.x * 0.5;
    if (split && abs(fromMiddle) < 1.0) { result = vec4(0x21, 0xd2, 0xed, 255) / 255.0; return; }
    if (split && fromMiddle < 0.0) {
        result = vec4(texelFetch(picture, isUpsideDown ? ivec2(here.x, last.y - here.y) : here, 0).rgb, 1.0);
        return;
    }
    vec3 colour = at(0, 0);
    bool isGraded = grading > 0.001 && (localTone > 0.001 || structure > 0.001);
    if (sharpness <= 0.001 && !isGraded) { result = vec4(colour, 1.0); return; }

    vec3 up = at(0, -1), down = at(0, 1), left = at(-1, 0), right = at(1, 0);
    vec4 near = vec4(luma(up), luma(down), luma(left), luma(right));
    float darkest = min(min(near.x, near.y), min(near.z, near.w));
    float lightest = max(max(near.x, near.y), max(near.z, near.w));
    if (sharpness > 0.001) {
        float light = luma(colour);
        float toBlack = min(darkest, light) / max(4.0 * lightest, 1e-4);
        float toWhite = (1.0 - max(lightest, light)) / clamp(4.0 * darkest - 4.0, -4.0, -1e-4);
        float weight = max(-mix(0.02, 0.22, sharpness), min(0.0, max(-toBlack, toWhite)));
        colour = saturate((weight * (up + down + left + right) + colour) / (4.0 * weight + 1.0));
    }
    if (isGraded) {
        vec3 mean = (up + down + left + right) / 4.0, far = (at(0, -3) + at(0, 3) + at(-3, 0) + at(3, 0)) / 4.0;
        float safe = saturate(protectedShare(colour, lightest - darkest) * protection);
        vec3 graded = colour;
        if (structure > 0.001)
            graded = saturate(graded + (graded - mean) * (structure * 0.62 * (1.0 - 0.75 * safe))
                                     + (mean - far) * (structure * 0.28 * (1.0 - 0.6 * safe)));
        if (localTone > 0.001) graded = tone(graded, luma(far), localTone, safe);
        colour = saturate(mix(colour, graded, grading));
    }
    result = vec4(colour, 1.0);
}
)";

}

// The order must match the fields of Shaders: all three are plain strings, so a swap would still
// compile. On a full edge, a tap two pixels along counts as 2 / 1.45 = 1.38 away and keeps some
// weight, while one two pixels across counts as 2.56, is cut to 2 and weighs nothing. With
// sharpness up to 1 the neighbours weigh no less than -0.22, so the divisor 4 * weight + 1 stays
// at 0.12 or more. A split picture 100 wide gets its line on columns 49 and 50, one 101 wide on
// column 50 alone.
const Shaders redraw_shaders = {triangle, edges, finish};

}
