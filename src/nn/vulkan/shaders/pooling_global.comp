// Maximum or average of whole planes.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kMethod = 0;  // 0 maximum, 1 average

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= outGroups) return;
    vec4 most = vec4(-3.402823466e38), sum = vec4(0);
    for (int y = 0; y < inH; ++y) {
        vec4 row = vec4(0);  // sums of rows lose fewer digits than one long sum
        for (int x = 0; x < inW; ++x) {
            const vec4 v = LOAD(src, ivec3(x, y, p.z), ivec2(inW, inH));
            most = max(most, v);
            row += v;
        }
        sum += row;
    }
    STORE(dst, p, ivec2(outW, outH), kMethod == 0 ? most : sum / float(inW * inH));
}
