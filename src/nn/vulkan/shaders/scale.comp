// Each channel times a factor, plus an offset.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const int kActivation = 0;
layout(constant_id = 1) const int kOffsets = 1;

READS(0, src);
WRITES(1, dst);
READS_ROW(2, factors);
READS_ROW(3, offsets);
layout(push_constant) uniform Sizes { int inW, inH, inGroups, inPlane, outW, outH, outGroups, outPlane; };

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || p.z >= outGroups) return;
    const vec4 offset = kOffsets != 0 ? LOAD_ROW(offsets, p.z) : vec4(0);
    const vec4 v = LOAD(src, p, ivec2(inW, inH)) * LOAD_ROW(factors, p.z) + offset;
    STORE(dst, p, ivec2(outW, outH), activate(v, kActivation));
}
