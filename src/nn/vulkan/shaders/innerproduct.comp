// Every output is a weighted sum of the whole input: a convolution whose kernel is as large as a plane.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 6) const int kBias = 0;
layout(constant_id = 7) const int kActivation = 0;

READS(0, src);
WRITES(1, dst);
READS(2, weights);
READS_ROW(3, bias);
layout(push_constant) uniform Sizes { TENSOR(in); TENSOR(out); };

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= outGroups) return;
    const ivec2 size = ivec2(inW, inH), weightSize = ivec2(4 * inGroups, outGroups);
    vec4 sum = kBias != 0 ? LOAD_ROW(bias, p.z) : vec4(0);
    for (int group = 0; group < inGroups; ++group) {
        for (int y = 0; y < inH; ++y) {
            for (int x = 0; x < inW; ++x) {
                const vec4 v = LOAD(src, ivec3(x, y, group), size);
                for (int i = 0; i < 4; ++i) {
                    sum += v[i] * LOAD(weights, ivec3(4 * group + i, p.z, y * inW + x), weightSize);
                }
            }
        }
    }
    STORE(dst, p, ivec2(outW, outH), activate(sum, kActivation));
}
