// Exponentials that add up to 1 along an axis. Each invocation walks over the plane with those of its work group.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kAxis = 1;  // 1 channels, 2 rows, 3 columns
layout(constant_id = 1) const int kChannels = 4;

#ifdef SEPARATE_SAMPLER
layout(binding = 0) uniform texture3D image;
layout(binding = 2) uniform sampler state;
#define src sampler3D(image, state)
#else
READS(0, src);
#endif
WRITES(1, dst);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };

vec4 group(int x, int y, int z) { return LOAD(src, ivec3(x, y, z), ivec2(inW, inH)); }

vec4 alongChannels(ivec3 p) {
    float most = -3.402823466e38, sum = 0;
    for (int c = 0; c < kChannels; ++c) most = max(most, group(p.x, p.y, c / 4)[c % 4]);
    for (int c = 0; c < kChannels; ++c) sum += exp(group(p.x, p.y, c / 4)[c % 4] - most);
    // Channels behind the last one stay 0.
    const bvec4 exists = lessThan(4 * p.z + ivec4(0, 1, 2, 3), ivec4(kChannels));
    return mix(vec4(0), exp(group(p.x, p.y, p.z) - most) / sum, exists);
}

vec4 alongPlane(ivec3 p) {
    const ivec2 step = kAxis == 2 ? ivec2(0, 1) : ivec2(1, 0);
    const ivec2 start = p.xy * (1 - step);
    const int count = kAxis == 2 ? inH : inW;
    vec4 most = vec4(-3.402823466e38), sum = vec4(0);
    for (int i = 0; i < count; ++i) most = max(most, group(start.x + i * step.x, start.y + i * step.y, p.z));
    for (int i = 0; i < count; ++i) sum += exp(group(start.x + i * step.x, start.y + i * step.y, p.z) - most);
    return exp(group(p.x, p.y, p.z) - most) / sum;
}

void main() {
    const int z = int(gl_GlobalInvocationID.z);
    if (z >= outGroups) return;
    for (int y = int(gl_LocalInvocationID.y); y < outH; y += int(gl_WorkGroupSize.y)) {
        for (int x = int(gl_LocalInvocationID.x); x < outW; x += int(gl_WorkGroupSize.x)) {
            const ivec3 p = ivec3(x, y, z);
            STORE(dst, p, ivec2(outW, outH), kAxis == 1 ? alongChannels(p) : alongPlane(p));
        }
    }
}
