// Planes of floats, as the host left them, into an image.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(binding = 0) readonly buffer Planes { float planes[]; };
WRITES(1, dst);
layout(push_constant) uniform Sizes { int row, plane, width, height, channels, groups; };

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= width || p.y >= height || p.z >= groups) return;
    vec4 v = vec4(0);
    for (int i = 0; i < 4 && 4 * p.z + i < channels; ++i) v[i] = planes[(4 * p.z + i) * plane + p.y * row + p.x];
    STORE(dst, p, ivec2(width, height), v);
}
