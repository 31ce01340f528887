// Convolutions. A program knows its window: KERNEL_H, KERNEL_W, and so on. Borders are part of the input, except where
// the program has PAD_LEFT and PAD_TOP. Weights are (outputs, inputs of the group, rows, columns); those of single
// pixels (inputs, outputs).

#if defined(OP_conv) && KERNEL_H * KERNEL_W * STRIDE_H * STRIDE_W == 1 && UNIT_W == 4 && UNIT_H == 1 && UNIT_C == 4
// Single pixels, most of what small networks do: four of them for four channels.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     WEIGHTS(weights), VECTOR(bias), int groups, ACTIVATION, WORK) {
    const int blocks = (workC + 3) / 4, n = get_global_id(2) / blocks, c = get_global_id(2) % blocks * 4;
    const int x = get_global_id(0) * 4, y = get_global_id(1), last = workC - 1;
    float4 sums[4] = {0, 0, 0, 0};
    for (int i = 0; i < inC; ++i) {
        const float4 v = GET4(in, x, y, n * inC + i);
#ifdef IMAGE
        const float4 taps = read_imagef(weights, exactPixel, (int2)(c >> 2, i));
#else
        const float4 taps = (float4)(WEIGHT(weights, c, i), WEIGHT(weights, min(c + 1, last), i),
                                     WEIGHT(weights, min(c + 2, last), i), WEIGHT(weights, min(c + 3, last), i));
#endif
        sums[0] += v * taps.x;
        sums[1] += v * taps.y;
        sums[2] += v * taps.z;
        sums[3] += v * taps.w;
    }
    for (int k = 0; k < 4 && c + k < workC; ++k) {
        const float4 v = sums[k] + AT(bias, c + k);
        const float all[4] = {v.x, v.y, v.z, v.w};
        for (int i = 0; i < 4 && x + i < workW; i += LANES) {
            float pixel[LANES];
            for (int lane = 0; lane < LANES; ++lane) pixel[lane] = ACTIVATE(all[i + lane], c + k);
            PUT(out, x + i, y, n * workC + c + k, pixel);
        }
    }
}

#elif defined(OP_conv) || defined(OP_group_conv)

#if KERNEL_H == 1 && KERNEL_W == 1
#define TAP(c, i, dy, dx) WEIGHT(weights, c, i)
#else
#define TAP(c, i, dy, dx) WEIGHT(weights, (i) * weightsRow + (dy) * KERNEL_W + (dx), c)
#endif

__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     WEIGHTS(weights), VECTOR(bias), int groups, ACTIVATION, WORK) {
    const int blocks = (workC + UNIT_C - 1) / UNIT_C, item = get_global_id(2);
    const int n = item / blocks, firstC = item % blocks * UNIT_C;
    const int firstY = get_global_id(1) * UNIT_H, firstX = get_global_id(0) * UNIT_W;
#ifdef OP_conv
    const int maps = inC;
#else
    const int maps = inC / groups, mapsOut = workC / groups;
#endif
    // Items at the end compute what is there once more, and don't keep it.
    int ys[UNIT_H], xs[UNIT_W], cs[UNIT_C];
    for (int y = 0; y < UNIT_H; ++y) ys[y] = min(firstY + y, workH - 1) * STRIDE_H;
    for (int x = 0; x < UNIT_W; ++x) xs[x] = min(firstX + x, workW - 1) * STRIDE_W;
    for (int c = 0; c < UNIT_C; ++c) cs[c] = min(firstC + c, workC - 1);

    float sums[UNIT_C][UNIT_H][UNIT_W];
    for (int c = 0; c < UNIT_C; ++c) {
        for (int y = 0; y < UNIT_H; ++y) {
            for (int x = 0; x < UNIT_W; ++x) sums[c][y][x] = 0;
        }
    }
    for (int i = 0; i < maps; ++i) {
        for (int dy = 0; dy < KERNEL_H; ++dy) {
            for (int dx = 0; dx < KERNEL_W; ++dx) {
#ifdef OP_conv
                float taps[UNIT_C];
                for (int c = 0; c < UNIT_C; ++c) taps[c] = TAP(cs[c], i, dy, dx);
                for (int y = 0; y < UNIT_H; ++y) {
                    for (int x = 0; x < UNIT_W; ++x) {
                        const float v = GET(in, xs[x] + dx * DILATION_W, ys[y] + dy * DILATION_H, n * inC + i);
                        for (int c = 0; c < UNIT_C; ++c) sums[c][y][x] += v * taps[c];
                    }
                }
#else
                for (int c = 0; c < UNIT_C; ++c) {
                    const float tap = TAP(cs[c], i, dy, dx);
                    const int z = n * inC + cs[c] / mapsOut * maps + i;
                    for (int y = 0; y < UNIT_H; ++y) {
                        for (int x = 0; x < UNIT_W; ++x) {
                            sums[c][y][x] += tap * GET(in, xs[x] + dx * DILATION_W, ys[y] + dy * DILATION_H, z);
                        }
                    }
                }
#endif
            }
        }
    }
    for (int c = 0; c < UNIT_C && firstC + c < workC; ++c) {
        const float offset = AT(bias, firstC + c);
        for (int y = 0; y < UNIT_H && firstY + y < workH; ++y) {
            for (int x = 0; x < UNIT_W && firstX + x < workW; x += LANES) {
                float pixel[LANES];
                for (int k = 0; k < LANES; ++k) {
                    const float v = sums[c][y][x + k] + offset;
                    pixel[k] = ACTIVATE(v, firstC + c);
                }
                PUT(out, firstX + x, firstY + y, n * workC + firstC + c, pixel);
            }
        }
    }
}
#undef TAP
#endif

#ifdef OP_depthwise_conv
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     WEIGHTS(weights), VECTOR(bias), int groups, ACTIVATION, WORK) {
    EACH_ELEMENT(out, float sum = 0; for (int dy = 0; dy < KERNEL_H; ++dy) {
        const int fromY = y * STRIDE_H + dy - PAD_TOP;
        if (fromY < 0 || fromY >= inH) continue;
        for (int dx = 0; dx < KERNEL_W; ++dx) {
            const int fromX = x * STRIDE_W + dx - PAD_LEFT;
            if (fromX < 0 || fromX >= inW) continue;
            sum += GET(in, fromX, fromY, z) * WEIGHT(weights, dy * KERNEL_W + dx, c);
        }
    } sum += AT(bias, c);
                 value = ACTIVATE(sum, c);)
}
#endif

#ifdef OP_depthwise_full_conv
// A window as large as the input.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in), OUTPUT(out), PLANE_SIZES(out), PITCHES(out),
                     WEIGHTS(weights), VECTOR(bias), int groups, ACTIVATION, WORK) {
    EACH_ELEMENT(out, float sum = 0; for (int dy = 0; dy < inH; ++dy) {
        for (int dx = 0; dx < inW; ++dx) sum += GET(in, dx, dy, z) * WEIGHT(weights, dy * inW + dx, c);
    } sum += AT(bias, c);
                 value = ACTIVATE(sum, c);)
}
#endif

#ifdef OP_nchw_to_oihw
// Planes of computed weights become rows of one tensor.
__kernel void KERNEL(INPUT(in), PLANE_SIZES(in), PITCHES(in),
#ifdef IMAGE
                     __write_only image2d_t out,
#else
                     OUTPUT(out),
#endif
                     PITCHES(out), WORK) {
    const int i = get_global_id(0) * UNIT_W, o = get_global_id(1) * UNIT_H;
#ifdef IMAGE
    for (int k = 0; k < outRow; k += 4) {
        float v[4];
        for (int j = 0; j < 4; ++j) v[j] = k + j < inW * inH ? GET(in, (k + j) % inW, (k + j) / inW, o * workW + i) : 0;
        write_imagef(out, (int2)((i * outRow + k) / 4, o), (float4)(v[0], v[1], v[2], v[3]));
    }
#else
    for (int k = 0; k < inW * inH; ++k) {
        const float v = GET(in, k % inW, k / inW, o * workW + i);
        SAVE(out, o * outSlice + i * outRow + k, v);
    }
#endif
}
#endif
