// Sum or mean of whole planes.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kOperation = 0;  // 0 mean, 1 sum
layout(constant_id = 1) const int kGroups = 1;

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes {
    int inW, inH;
    float perPixel;
};
#include "plane.glsl"

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    const vec4 sum = overPlane(false, p.z, kGroups, ivec2(inW, inH));
    if (p.x > 0 || p.y > 0 || p.z >= kGroups) return;
    STORE(dst, p, ivec2(1), kOperation == 0 ? sum * perPixel : sum);
}
