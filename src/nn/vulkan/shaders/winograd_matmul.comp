// For each place in a square: transformed weights times transformed pixels, summed over the input channels.
// An invocation makes four squares.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

#ifdef IMAGE
layout(constant_id = 0) const int inGroups = 1;
layout(constant_id = 1) const int outGroups = 1;
layout(constant_id = 3) const int tiles = 1;
READS_PLANE(0, weights);
READS(1, src);
WRITES(2, dst);
#else
READS(0, src);
WRITES(1, dst);
READS_PLANE(2, weights);
layout(push_constant) uniform Sizes { int inGroups, inSlice, quads, tiles, outGroups, outSlice; };
#endif

void main() {
    const ivec3 id = ivec3(gl_GlobalInvocationID);
#ifdef IMAGE
    const int first = id.x * 4, place = id.y % 16, outGroup = id.y / 16;
    if (id.z > 0) return;
#else
    const int first = id.y * 4, place = id.x, outGroup = id.z;
    if (place >= 16) return;
#endif
    if (first >= tiles || outGroup >= outGroups) return;
    vec4 sums[4] = vec4[4](vec4(0), vec4(0), vec4(0), vec4(0));
    for (int group = 0; group < inGroups; ++group) {
        const int w = 64 * group + 4 * place, width = 64 * inGroups;
        const mat4 u = mat4(LOAD_PLANE(weights, w, outGroup, width), LOAD_PLANE(weights, w + 1, outGroup, width),
                            LOAD_PLANE(weights, w + 2, outGroup, width), LOAD_PLANE(weights, w + 3, outGroup, width));
        for (int i = 0; i < 4; ++i) {
            const int tile = min(first + i, tiles - 1);
            sums[i] += u * LOAD(src, ivec3(tile, group * 16 + place, 0), ivec2(tiles, 0));
        }
    }
    for (int i = 0; i < 4 && first + i < tiles; ++i) {
        STORE(dst, ivec3(first + i, outGroup * 16 + place, 0), ivec2(tiles, 0), sums[i]);
    }
}
