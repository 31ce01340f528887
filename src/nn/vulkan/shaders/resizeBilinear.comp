// Another height and width, interpolated between the four pixels around each place.
#version 450
#extension GL_GOOGLE_include_directive : require
#include "common.glsl"

/// Whether pixels are squares whose centres have the coordinates, not points.
layout(constant_id = 0) const int kCenters = 0;

READS(0, src);
WRITES(1, dst);
layout(push_constant) uniform Sizes {
    int inW, inH, inChannels, inPlane, outW, outH, outChannels, outPlane;
    float ratioX, ratioY;
};

void main() {
    const ivec3 p = ivec3(gl_GlobalInvocationID);
    if (p.x >= outW || p.y >= outH || 4 * p.z >= outChannels) return;
    const ivec2 size = ivec2(inW, inH);
    const vec2 ratio = vec2(ratioX, ratioY), o = vec2(p.xy);
    const vec2 place = kCenters != 0 ? ratio * (o + 0.5) - 0.5 : ratio * o;
    const ivec2 below = ivec2(floor(place));
    const vec2 fraction = place - vec2(below);
    const ivec2 a = clamp(below, ivec2(0), size - 1), b = clamp(below + 1, ivec2(0), size - 1);
    const vec4 upper = mix(LOAD(src, ivec3(a.x, a.y, p.z), size), LOAD(src, ivec3(b.x, a.y, p.z), size), fraction.x);
    const vec4 lower = mix(LOAD(src, ivec3(a.x, b.y, p.z), size), LOAD(src, ivec3(b.x, b.y, p.z), size), fraction.x);
    STORE(dst, p, ivec2(outW, outH), mix(upper, lower, fraction.y));
}
