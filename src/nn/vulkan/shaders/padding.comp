// A tensor with a border around its planes.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kMode = 0;  // 0 constant, 1 reflect, 2 symmetric, 3 replicate
layout(constant_id = 1) const float kValue = 0;

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); int padLeft, padTop; };

/// The pixel that stands at z, which may lie outside of [0, size).
int inside(int z, int size) {
    if (kMode == 3) return clamp(z, 0, size - 1);
    const int edge = kMode == 2 ? 1 : 0;
    return z < 0 ? -z - edge : z >= size ? 2 * size - 2 + edge - z : z;
}

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= inGroups) return;
    int x = p.x - padLeft, y = p.y - padTop;
    vec4 v = vec4(kValue);
    if (kMode != 0 || (x >= 0 && y >= 0 && x < inW && y < inH)) {
        v = LOAD(src, ivec3(inside(x, inW), inside(y, inH), p.z), ivec2(inW, inH));
    }
    STORE(dst, p, ivec2(outW, outH), v);
}
