// Fills a part of an image's planes.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

layout(constant_id = 0) const float kValue = 0;

WRITES(0, dst);
layout(push_constant) uniform Part { int left, top, width, height, channels; };

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x < width && p.y < height && 4 * p.z < channels) {
        STORE(dst, p + ivec3(left, top, 0), ivec2(0), vec4(kValue));
    }
}
