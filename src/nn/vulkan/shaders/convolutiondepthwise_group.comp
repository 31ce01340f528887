// Convolution in several groups, each with inputs and outputs of its own.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kKernelW = 1;
layout(constant_id = 1) const int kKernelH = 1;
layout(constant_id = 2) const int kDilationX = 1;
layout(constant_id = 3) const int kDilationY = 1;
layout(constant_id = 4) const int kStrideX = 1;
layout(constant_id = 5) const int kStrideY = 1;
layout(constant_id = 6) const int kPadLeft = 0;
layout(constant_id = 7) const int kPadTop = 0;
layout(constant_id = 8) const int kBias = 0;
layout(constant_id = 10) const int kActivation = 0;
/// Channels of one group.
layout(constant_id = 11) const int kInputs = 1;
layout(constant_id = 12) const int kOutputs = 1;

READS(0, src);
WRITES(1, dst);
READS(2, weights);
READS_ROW(3, bias);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };

vec4 pixel(int x, int y, int group) {
#ifdef IMAGE
    x -= kPadLeft;
    y -= kPadTop;
    if (x < 0 || y < 0 || x >= inW || y >= inH) return vec4(0);
#endif
    return LOAD(src, ivec3(x, y, group), ivec2(inW, inH));
}

/// What input i of their group is for each of four outputs.
vec4 inputs(int x, int y, int outGroup, int i) {
    if (kInputs == 1 && kOutputs == 1) return pixel(x, y, outGroup);
    vec4 v;
    for (int j = 0; j < 4; ++j) {
        const int c = (4 * outGroup + j) / kOutputs * kInputs + i;
        v[j] = c < 4 * inGroups ? pixel(x, y, c / 4)[c % 4] : 0;
    }
    return v;
}

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= outGroups) return;
    vec4 sum = kBias != 0 ? LOAD_ROW(bias, p.z) : vec4(0);
    for (int ky = 0; ky < kKernelH; ++ky) {
        for (int kx = 0; kx < kKernelW; ++kx) {
            const int x = p.x * kStrideX + kx * kDilationX, y = p.y * kStrideY + ky * kDilationY;
            for (int i = 0; i < kInputs; ++i) {
                const vec4 tap = LOAD(weights, ivec3(i, p.z, ky * kKernelW + kx), ivec2(kInputs, outGroups));
                sum += tap * inputs(x, y, p.z, i);
            }
        }
    }
    STORE(dst, p, ivec2(outW, outH), activate(sum, kActivation));
}
