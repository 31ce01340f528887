// Elements at other places, and pictures as cameras give them.

#if defined(OP_reshape_chw)
// Planes follow each other, so an element's number tells its plane.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, const int i = (z * workH + y) * workW + x;
                 value = GET(in, i % inW, i / inW % inH, i / inW / inH);)
}

#elif defined(OP_reshape_hwc)
// The same with channels next to each other.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, const int i = ((n * workH + y) * workW + x) * workC + c; const int pixel = i / inC;
                 value = GET(in, pixel % inW, pixel / inW % inH, pixel / inW / inH * inC + i % inC);)
}

#elif defined(OP_permute)
// Axis i of the output is axis order_i of the input.
__kernel void KERNEL(INPUT(in), int inW, int inH, PITCHES(in), OUTPUT(out), int outW, int outH, PITCHES(out), int inN,
                     int inC, int strideH, int strideW, int outStrideN, int outStrideC, int outStrideH, int outStrideW,
                     int order0, int order1, int order2, int order3, int axes, WORK) {
    EACH_ELEMENT(out, int from[4]; from[order0] = n; from[order1] = c; from[order2] = y; from[order3] = x;
                 value = GET(in, from[3], from[2], from[0] * (inN / inC) + from[1]);)
}

#elif defined(OP_transpose)
__kernel void KERNEL(INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), int unused0, int unused1, WORK) {
    EACH_ELEMENT(out, value = GET(in, y, x, z);)
}

#elif defined(OP_shuffle_channel)
// Sections of channels, in each of which the groups take turns.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out), int section,
                     int groups, int perGroup, WORK) {
    EACH_ELEMENT(out, const int i = c % section; const int from = c - i + i % groups * perGroup + i / groups;
                 value = GET(in, x, y, (n * workC + from) * workD + d);)
}

#elif defined(OP_depth2space)
// The four pixels of a block are neighbouring channels, or the same one of four groups.
__kernel void KERNEL(INPUT(in), int inC, PITCHES(in), OUTPUT(out), int outC, PITCHES(out), int neighbours, WORK) {
    EACH_ELEMENT(out, const int k = y % 2 * 2 + x % 2; const int from = neighbours ? 4 * c + k : k * outC + c;
                 value = GET(in, x / 2, y / 2, (n * inC + from) * workD + d);)
}

#elif defined(OP_space2depth)
__kernel void KERNEL(INPUT(in), int inC, PITCHES(in), OUTPUT(out), int outC, PITCHES(out), int neighbours, WORK) {
    EACH_ELEMENT(out, const int k = neighbours ? c % 4 : c / inC; const int from = neighbours ? c / 4 : c % inC;
                 value = GET(in, 2 * x + k % 2, 2 * y + k / 2, (n * inC + from) * workD + d);)
}

#elif defined(OP_constexpand_axis_c)
__kernel void KERNEL(INPUT(in), VOLUME_SIZES(in), PITCHES(in), OUTPUT(out), VOLUME_SIZES(out), PITCHES(out),
                     float added, WORK) {
    EACH_ELEMENT(out, value = c < inC ? GET(in, x, y, (n * inC + c) * workD + d) : added;)
}

#elif defined(OP_tile_axis_hw)
__kernel void KERNEL(INPUT(in), int inD, int inC, PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, value = GET(in, 0, 0, z);)
}

#elif defined(OP_tile_axis_c)
__kernel void KERNEL(INPUT(in), int inD, int inC, PITCHES(in), OUTPUT(out), PITCHES(out), WORK) {
    EACH_ELEMENT(out, value = GET(in, x, y, (n * inC + c % inC) * inD + d);)
}

#elif defined(OP_nv21_to_rgb)
// Chroma is in a plane of its own, or in the rows below luma. Where sides are odd, the last pixels take the chroma
// before them: callers' rows end with a whole pair, and planes of chroma with a row for two of luma.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out), int redFirst,
                     int uFirst, WORK) {
    const int row = inC > 1 ? 0 : (workH + 1) / 2 * 2, plane = inC > 1;
    const int lastPair = max(workW / 2 - 1, 0), lastRow = max((workH + 1 - plane) / 2 - 1, 0);
    for (int y = get_global_id(1) * UNIT_H; y < min((int)(get_global_id(1) + 1) * UNIT_H, workH); ++y) {
        for (int x = get_global_id(0) * UNIT_W; x < min((int)(get_global_id(0) + 1) * UNIT_W, workW); x += LANES) {
            float r[LANES], g[LANES], b[LANES];
            for (int i = 0; i < LANES; ++i) {
                const int pair = min((x + i) / 2, lastPair) * 2, pairY = row + min(y / 2, lastRow);
                const float luma = GET(in, x + i, y, 0);
                const float first = GET(in, pair, pairY, plane) - 128;
                const float second = GET(in, pair + 1, pairY, plane) - 128;
                const float u = uFirst ? first : second, v = uFirst ? second : first;
                r[i] = luma + 1.402f * v;
                g[i] = luma - 0.34414f * u - 0.71414f * v;
                b[i] = luma + 1.772f * u;
            }
            PUT(out, x, y, redFirst ? 0 : 2, r);
            PUT(out, x, y, 1, g);
            PUT(out, x, y, redFirst ? 2 : 0, b);
        }
    }
}

#elif defined(OP_rgb_to_nv21)
// An item has two rows of four pixels: whole pairs of chroma, of the last pixel that shares them.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out), int redFirst,
                     int uFirst, WORK) {
    const int row = outC > 1 ? 0 : (workH + 1) / 2 * 2, plane = outC > 1;
    const int firstX = get_global_id(0) * 4, firstY = get_global_id(1) * 2;
    for (int y = firstY; y < firstY + 3; ++y) {
        const int chroma = y == firstY + 2, fromY = chroma ? min(firstY + 1, workH - 1) : y;
        if (fromY >= workH) continue;
        for (int x = firstX; x < min(firstX + 4, workW + workW % 2 * chroma); x += LANES) {
            float v[LANES];
            for (int i = 0; i < LANES; ++i) {
                const int fromX = min(chroma ? (x + i) / 2 * 2 + 1 : x + i, workW - 1);
                const float r = GET(in, fromX, fromY, redFirst ? 0 : 2), g = GET(in, fromX, fromY, 1);
                const float b = GET(in, fromX, fromY, redFirst ? 2 : 0);
                const int isU = (x + i) % 2 == 0 ? uFirst : !uFirst;
                const float sum = !chroma ? 0.299f * r + 0.587f * g + 0.114f * b
                                  : isU   ? -0.1687f * r - 0.3313f * g + 0.5f * b + 128
                                          : 0.5f * r - 0.4187f * g - 0.0813f * b + 128;
                v[i] = trunc(clamp(sum, 0.0f, 255.0f));
            }
            PUT(out, x, chroma ? row + firstY / 2 : y, chroma ? plane : 0, v);
        }
    }
}
#endif
