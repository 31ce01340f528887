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
                 } value /= max(1, COUNTED(windowX, KERNEL_W, countedLeft, inW, countedRight) *
                                       COUNTED(windowY, KERNEL_H, countedTop, inH, countedBottom));)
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

#endif
