// Convolution in one group. An invocation makes TILE_W x TILE_H pixels of four channels.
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
layout(constant_id = 9) const int kActivation = 0;

READS(0, src);
WRITES(1, dst);
READS(2, weights);
READS_ROW(3, bias);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };

/// Buffers come with their border.
vec4 pixel(int x, int y, int group) {
#ifdef IMAGE
    x -= kPadLeft;
    y -= kPadTop;
    if (x < 0 || y < 0 || x >= inW || y >= inH) return vec4(0);
#else
    // Only pixels that nobody stores lie outside.
    x = min(x, inW - 1);
    y = min(y, inH - 1);
#endif
    return LOAD(src, ivec3(x, y, group), ivec2(inW, inH));
}

void main() {
    const ivec3 first = ivec3(gl_GlobalInvocationID) * ivec3(TILE_W, TILE_H, 1);
    if (first.x >= outW || first.y >= outH || first.z >= outGroups) return;
    vec4 sums[TILE_H][TILE_W];
    const vec4 start = kBias != 0 ? LOAD_ROW(bias, first.z) : vec4(0);
    for (int j = 0; j < TILE_H; ++j) {
        for (int i = 0; i < TILE_W; ++i) sums[j][i] = start;
    }
    const ivec2 weightSize = ivec2(4 * inGroups, outGroups);
    for (int group = 0; group < inGroups; ++group) {
        for (int ky = 0; ky < kKernelH; ++ky) {
            for (int kx = 0; kx < kKernelW; ++kx) {
                const ivec3 w = ivec3(4 * group, first.z, ky * kKernelW + kx);
                const mat4 taps = mat4(LOAD(weights, w, weightSize), LOAD(weights, w + ivec3(1, 0, 0), weightSize),
                                       LOAD(weights, w + ivec3(2, 0, 0), weightSize),
                                       LOAD(weights, w + ivec3(3, 0, 0), weightSize));
                for (int j = 0; j < TILE_H; ++j) {
                    for (int i = 0; i < TILE_W; ++i) {
                        sums[j][i] += taps * pixel((first.x + i) * kStrideX + kx * kDilationX,
                                                   (first.y + j) * kStrideY + ky * kDilationY, group);
                    }
                }
            }
        }
    }
    for (int j = 0; j < TILE_H; ++j) {
        for (int i = 0; i < TILE_W; ++i) {
            const ivec3 p = first + ivec3(i, j, 0);
            if (p.x < outW && p.y < outH) STORE(dst, p, ivec2(outW, outH), activate(sums[j][i], kActivation));
        }
    }
}
