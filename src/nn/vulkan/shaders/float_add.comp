// A weighted sum of two tensors of the same size.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kActivation = 0;

READS(0, a);
READS(1, b);
WRITES(2, dst);
layout(push_constant) uniform Sizes {
    TENSOR(in);
    float factorA, factorB;
};

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= inW || p.y >= inH || p.z >= inGroups) return;
    const ivec2 size = ivec2(inW, inH);
    STORE(dst, p, size, activate(factorA * LOAD(a, p, size) + factorB * LOAD(b, p, size), kActivation));
}
