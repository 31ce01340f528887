// Maximum or average of whole planes.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kMethod = 0;  // 0 maximum, 1 average

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };
#include "plane.glsl"

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    const vec4 v = overPlane(kMethod == 0, p.z, inGroups, ivec2(inW, inH));
    if (p.x > 0 || p.y > 0 || p.z >= outGroups) return;
    STORE(dst, p, ivec2(1), kMethod == 0 ? v : v / float(inW * inH));
}
