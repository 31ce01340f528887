// Maximum or average of windows. Numbers at or below kOutside are a border that doesn't count.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kMethod = 0;  // 0 maximum, 1 average
layout(constant_id = 1) const int kKernelW = 1;
layout(constant_id = 2) const int kKernelH = 1;
layout(constant_id = 3) const int kStrideX = 1;
layout(constant_id = 4) const int kStrideY = 1;

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };

const float kLowest = -3.402823466e38;
#ifdef HALF
const float kOutside = -65503;  // the lowest number may be stored as the lowest half
#else
const float kOutside = -3.4e38;
#endif

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= outGroups) return;
    const ivec2 first = p.xy * ivec2(kStrideX, kStrideY);
    const ivec2 end = min(first + ivec2(kKernelW, kKernelH), ivec2(inW, inH));
    vec4 most = vec4(kLowest), sum = vec4(0), count = vec4(0);
    for (int y = first.y; y < end.y; ++y) {
        for (int x = first.x; x < end.x; ++x) {
            const vec4 v = LOAD(src, ivec3(x, y, p.z), ivec2(inW, inH));
            most = max(most, v);
            const bvec4 counts = greaterThan(v, vec4(kOutside));
            sum += mix(vec4(0), v, counts);
            count += vec4(counts);
        }
    }
    STORE(dst, p, ivec2(outW, outH), kMethod == 0 ? most : sum / max(count, vec4(1)));
}
