// An image as planes of floats for the host.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

READS(0, src);
layout(binding = 1) writeonly buffer Planes { float planes[]; };
layout(push_constant) uniform Sizes { int row, plane, width, height, channels; };

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= width || p.y >= height) return;
    const vec4 v = 4 * p.z < channels ? LOAD(src, p, ivec2(width, height)) : vec4(0);
    for (int i = 0; i < 4 && 4 * p.z + i < channels; ++i) planes[(4 * p.z + i) * plane + p.y * row + p.x] = v[i];
}
