// Copies one input to its place among the output's channels.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 1) const int kActivation = 0;

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes {
    TENSOR(in);
    TENSOR(out);
    int offset;  // groups of channels in an image, in a buffer times their pixels
};

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= inGroups) return;
    const vec4 v = activate(LOAD(src, p, ivec2(inW, inH)), kActivation);
#ifdef IMAGE
    STORE(dst, p + ivec3(0, 0, offset), ivec2(outW, outH), v);
#else
    dst[offset + at(p, ivec2(outW, outH))] = pack(v);
#endif
}
