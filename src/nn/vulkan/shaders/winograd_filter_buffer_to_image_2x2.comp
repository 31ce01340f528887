// Transformed weights from a buffer into the image that winograd_matmul reads.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kInGroups = 1;
layout(constant_id = 1) const int kOutGroups = 1;

BUFFER_READS(0, src);
layout(binding = 1, FORMAT) writeonly uniform image2D dst;

void main() {
    const ivec2 p = ivec2(gl_GlobalInvocationID.xy);
    if (p.x < 64 * kInGroups && p.y < kOutGroups) imageStore(dst, p, BUFFER_LOAD(src, p.y * 64 * kInGroups + p.x));
}
