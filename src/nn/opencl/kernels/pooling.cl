// Windows over planes, and sums over planes and positions.

// A window may reach beyond its plane, or lie outside: `left` to `bottom` place it, and as much of a border counts
// towards an average as the other four say. A maximum takes the plane's nearest element there.
#define POOLING                                                                                                     \
    INPUT(in), int inW, int inH, PITCHES(in), OUTPUT(out), PITCHES(out), int countedLeft, int countedRight,         \
        int countedTop, int countedBottom, int left, int right, int top, int bottom

#if defined(OP_pooling_max)
__kernel void KERNEL(POOLING, WORK) {
    EACH_ELEMENT(out, value = -MAXFLOAT; for (int dy = 0; dy < KERNEL_H; ++dy) {
        const int fromY = clamp(y * STRIDE_H - top + dy, 0, inH - 1);
        for (int dx = 0; dx < KERNEL_W; ++dx) {
            value = fmax(value, GET(in, clamp(x * STRIDE_W - left + dx, 0, inW - 1), fromY, z));
        }
    })
}

#elif defined(OP_pooling_ave)
// Elements of a window that count.
#define COUNTED(at, kernel, begin, size, end) (min((at) + (kernel), (size) + (end)) - max(at, -(begin)))
__kernel void KERNEL(POOLING, WORK) {
    EACH_ELEMENT(out, const int windowX = x * STRIDE_W - left; const int windowY = y * STRIDE_H - top;
                 for (int fromY = max(windowY, 0); fromY < min(windowY + KERNEL_H, inH); ++fromY) {
                     for (int fromX = max(windowX, 0); fromX < min(windowX + KERNEL_W, inW); ++fromX)
                         value += GET(in, fromX, fromY, z);
                 } value /= COUNTED(windowX, KERNEL_W, countedLeft, inW, countedRight) *
                            COUNTED(windowY, KERNEL_H, countedTop, inH, countedBottom);)
}
#undef COUNTED

#elif defined(OP_pooling)
// Windows of one pixel.
__kernel void KERNEL(POOLING, int average, WORK) {
    EACH_ELEMENT(out, const int fromX = x * STRIDE_W - left; const int fromY = y * STRIDE_H - top;
                 const int nearX = clamp(fromX, 0, inW - 1); const int nearY = clamp(fromY, 0, inH - 1);
                 if (!average || (nearX == fromX && nearY == fromY)) value = GET(in, nearX, nearY, z);)
}

#elif defined(OP_global_pooling_max) || defined(OP_global_pooling_ave)
__kernel void KERNEL(POOLING, WORK) {
    const int count = (inW + min(left, countedLeft) + min(right, countedRight)) *
                      (inH + min(top, countedTop) + min(bottom, countedBottom));
#ifdef OP_global_pooling_max
#define START -MAXFLOAT
#define TAKE(v) value = fmax(value, v)
#define RESULT value
#else
#define START 0
#define TAKE(v) value += v
#define RESULT value / count
#endif
    EACH_ELEMENT(out, value = START; for (int fromY = 0; fromY < inH; ++fromY) {
        for (int fromX = 0; fromX < inW; ++fromX) TAKE(GET(in, fromX, fromY, z));
    } value = RESULT;)
}

#elif defined(OP_reduce_mean_axis_c)
__kernel void KERNEL(INPUT(in), VOLUME_SIZES(in), PITCHES(in), OUTPUT(out), VOLUME_SIZES(out), PITCHES(out),
                     float scale, WORK) {
    EACH_ELEMENT(out, for (int k = 0; k < inC; ++k) value += GET(in, x, y, (n * inC + k) * inD + d); value *= scale;)
}

#elif defined(OP_reduce_mean_axis_hw)
__kernel void KERNEL(INPUT(in), VOLUME_SIZES(in), PITCHES(in), OUTPUT(out), VOLUME_SIZES(out), PITCHES(out),
                     float scale, WORK) {
    EACH_ELEMENT(out, for (int fromY = 0; fromY < inH; ++fromY) {
        for (int fromX = 0; fromX < inW; ++fromX) value += GET(in, fromX, fromY, z);
    } value *= scale;)
}

#elif defined(OP_priorbox)
// The boxes of a cell: for each size its square, the one between it and the next size, and those of other shapes.
void LOCAL(box)(OUTPUT(out), PITCHES(out), int i, float x, float y, float w, float h, float imageW, float imageH,
                int clip, float4 variances) {
    const float corners[] = {(x - w / 2) / imageW, (y - h / 2) / imageH, (x + w / 2) / imageW, (y + h / 2) / imageH};
    const float spread[] = {variances.x, variances.y, variances.z, variances.w};
    for (int k = 0; k < 4; ++k) {
        float v[LANES] = {clip ? clamp(corners[k], 0.0f, 1.0f) : corners[k]};
        PUT(out, 0, 4 * i + k, 0, v);
        v[0] = spread[k];
        PUT(out, 0, 4 * i + k, 1, v);
    }
}

__kernel void KERNEL(__global const REAL* sizes, int sizeCount, __global const REAL* nextSizes, int nextCount,
                     __global const REAL* ratios, int ratioCount, OUTPUT(out), PLANE_SIZES(out), PITCHES(out), int mapW,
                     int mapH, int imageW, int imageH, float stepW, float stepH, float offset, int unused, int clip,
                     int boxes, float v0, float v1, float v2, float v3, WORK) {
    const float x = stepW * (offset + get_global_id(0)), y = stepH * (offset + get_global_id(1));
    const float4 variances = (float4)(v0, v1, v2, v3);
    int i = (get_global_id(1) * mapW + get_global_id(0)) * boxes;
#define BOX(w, h) LOCAL(box)(out, outRow, outSlice, i++, x, y, w, h, imageW, imageH, clip, variances)
    for (int k = 0; k < sizeCount; ++k) {
        const float size = LOAD(sizes, k);
        BOX(size, size);
        if (nextCount > 0) {
            const float between = sqrt(size * LOAD(nextSizes, k));
            BOX(between, between);
        }
        for (int r = 0; r < ratioCount; ++r) BOX(size * LOAD(ratios, r), size / LOAD(ratios, r));
    }
}
#endif
