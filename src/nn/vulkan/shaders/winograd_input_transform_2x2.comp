// Squares of 4 x 4 pixels d, each 2 further than the last, as B^T d B. The result has a row for each group of
// channels and place in the square, and a column for each square.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

READS(0, src);
WRITES(1, dst);

#ifdef IMAGE
layout(constant_id = 0) const int tilesX = 1;
layout(constant_id = 1) const int inGroups = 1;
layout(constant_id = 2) const int kPadLeft = 0;
layout(constant_id = 3) const int kPadTop = 0;
layout(push_constant) uniform Sizes { int words[4], tiles; };

vec4 pixel(int x, int y, int group) {
    const ivec2 p = ivec2(x - kPadLeft, y - kPadTop), size = textureSize(src, 0).xy;
    const bool inside = all(greaterThanEqual(p, ivec2(0))) && all(lessThan(p, size));
    return inside ? texelFetch(src, ivec3(p, group), 0) : vec4(0);
}
#else
layout(push_constant) uniform Sizes { int inW, inH, inGroups, inPlane, slice, tilesX, tilesY; };

vec4 pixel(int x, int y, int group) {
    return x < inW && y < inH ? LOAD(src, ivec3(x, y, group), ivec2(inW, inH)) : vec4(0);
}
#endif

void main() {
    const ivec3 id = ivec3(gl_GlobalInvocationID);
#ifdef IMAGE
    const int tile = id.x, group = id.y, count = tiles;
    if (tile >= tiles || group >= inGroups || id.z > 0) return;
#else
    const int tile = id.y * tilesX + id.x, group = id.z, count = slice / 16;
    if (id.x >= tilesX || id.y >= tilesY || group >= inGroups) return;
#endif
    const int left = tile % tilesX * 2, top = tile / tilesX * 2;
    vec4 t[4][4];
    for (int x = 0; x < 4; ++x) {
        const vec4 a = pixel(left + x, top, group), b = pixel(left + x, top + 1, group),
                   c = pixel(left + x, top + 2, group), d = pixel(left + x, top + 3, group);
        t[0][x] = a - c;
        t[1][x] = b + c;
        t[2][x] = c - b;
        t[3][x] = b - d;
    }
    for (int y = 0; y < 4; ++y) {
        const vec4 v[4] = vec4[4](t[y][0] - t[y][2], t[y][1] + t[y][2], t[y][2] - t[y][1], t[y][1] - t[y][3]);
        for (int x = 0; x < 4; ++x) STORE(dst, ivec3(tile, group * 16 + y * 4 + x, 0), ivec2(count, 0), v[x]);
    }
}
