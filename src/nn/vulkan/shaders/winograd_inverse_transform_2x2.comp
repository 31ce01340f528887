// Products m of 4 x 4 places as A^T m A: 2 x 2 pixels of the output.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

READS(0, src);
WRITES(1, dst);
READS_ROW(2, bias);

#ifdef IMAGE
layout(constant_id = 0) const int outGroups = 1;
layout(constant_id = 1) const int tilesX = 1;
layout(constant_id = 2) const int outW = 1;
layout(constant_id = 3) const int outH = 1;
layout(constant_id = 4) const int kBias = 0;
layout(constant_id = 5) const int kActivation = 0;
layout(push_constant) uniform Sizes { int tiles; };
#else
layout(constant_id = 0) const int kBias = 0;
layout(constant_id = 1) const int kActivation = 0;
layout(push_constant) uniform Sizes { int outGroups, slice, tilesX, tilesY, outW, outH, outPlane; };
#endif

void main() {
    const ivec3 id = ivec3(gl_GlobalInvocationID);
#ifdef IMAGE
    const int tile = id.x, group = id.y, count = tiles;
    if (tile >= tiles || group >= outGroups || id.z > 0) return;
#else
    const int tile = id.y * tilesX + id.x, group = id.z, count = slice / 16;
    if (id.x >= tilesX || id.y >= tilesY || group >= outGroups) return;
#endif
    vec4 t[2][4];
    for (int x = 0; x < 4; ++x) {
        vec4 m[4];
        for (int y = 0; y < 4; ++y) m[y] = LOAD(src, ivec3(tile, group * 16 + y * 4 + x, 0), ivec2(count, 0));
        t[0][x] = m[0] + m[1] + m[2];
        t[1][x] = m[1] - m[2] - m[3];
    }
    const vec4 start = kBias != 0 ? LOAD_ROW(bias, group) : vec4(0);
    for (int y = 0; y < 2; ++y) {
        const vec4 v[2] = vec4[2](t[y][0] + t[y][1] + t[y][2], t[y][1] - t[y][2] - t[y][3]);
        for (int x = 0; x < 2; ++x) {
            const ivec3 p = ivec3(tile % tilesX * 2 + x, tile / tilesX * 2 + y, group);
            if (p.x < outW && p.y < outH) STORE(dst, p, ivec2(outW, outH), activate(v[x] + start, kActivation));
        }
    }
}
