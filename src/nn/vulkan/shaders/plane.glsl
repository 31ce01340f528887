// Sums and maxima of whole planes. The invocations of a work group that have the same group of channels share a
// plane's pixels; all of them must get here.
//
//     const vec4 sum = overPlane(false, group, groups, size);  // in the invocation (0, 0) of each
shared vec4 parts[gl_WorkGroupSize.x * gl_WorkGroupSize.y * gl_WorkGroupSize.z];

vec4 overPlane(bool maximum, int group, int groups, ivec2 size) {
    const ivec2 lanes = ivec2(gl_WorkGroupSize.xy);
    const int lane = int(gl_LocalInvocationID.y) * lanes.x + int(gl_LocalInvocationID.x);
    const int first = int(gl_LocalInvocationID.z) * lanes.x * lanes.y;
    vec4 result = vec4(maximum ? -3.402823466e38 : 0.0);
    for (int y = int(gl_LocalInvocationID.y); y < size.y && group < groups; y += lanes.y) {
        vec4 row = vec4(0);  // sums of rows lose fewer digits than one long sum
        for (int x = int(gl_LocalInvocationID.x); x < size.x; x += lanes.x) {
            const vec4 v = LOAD(src, ivec3(x, y, group), size);
            if (maximum) {
                result = max(result, v);
            } else {
                row += v;
            }
        }
        result += row;
    }
    parts[first + lane] = result;
    barrier();
    if (lane != 0) return result;
    for (int i = 1; i < lanes.x * lanes.y; ++i) {
        result = maximum ? max(result, parts[first + i]) : result + parts[first + i];
    }
    return result;
}
