// Two tensors element by element. One of a single pixel has a number for each channel of the other.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kOperation = 0;
layout(constant_id = 1) const int kActivation = 0;
layout(constant_id = 2) const int kChannels = 4;

READS(0, a);
READS(1, b);
WRITES(2, dst);
layout(push_constant) uniform Sizes { int axes, aW, aH, aGroups, aPlane, bW, bH, bGroups, bPlane; };

vec4 combine(vec4 x, vec4 y) {
    switch (kOperation) {
        case 1: return x + y;
        case 2: return max(x, y);
        case 4: return min(x, y);
        case 5: return x - y;
        case 6: return x / y;
        default: return x * y;
    }
}

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    const ivec2 aSize = ivec2(aW, aH), bSize = ivec2(bW, bH), size = max(aSize, bSize);
    if (p.x >= size.x || p.y >= size.y || 4 * p.z >= kChannels) return;
    const vec4 v = combine(LOAD(a, ivec3(min(p.xy, aSize - 1), p.z), aSize),
                           LOAD(b, ivec3(min(p.xy, bSize - 1), p.z), bSize));
    // A quotient of channels behind the last one isn't a number.
    const bvec4 exists = lessThan(4 * p.z + ivec4(0, 1, 2, 3), ivec4(kChannels));
    STORE(dst, p, size, mix(vec4(0), activate(v, kActivation), exists));
}
