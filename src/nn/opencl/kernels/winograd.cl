// Tiles of 4 x 4 outputs of a 3 x 3 window by way of 36 numbers. Kernels of volumes have three planes.

#if defined(OP_winograd3d_4x4_3x3_step0) || defined(OP_winograd3d_4x4_3x3_step1) || \
    defined(OP_winograd3d_4x4_3x3_step2) || defined(OP_winograd3d_4x4_3x3_step3)
#define PLANES 3
#else
#define PLANES 1
#endif

// Transformed tensors have full precision: the way back multiplies their errors.
#ifdef IMAGE
#define FULL_INPUT INPUT
#define FULL_OUTPUT OUTPUT
#define FULL_GET GET
#define FULL_PUT PUT
#else
#define FULL_INPUT(t) __global const float* restrict t
#define FULL_OUTPUT(t) __global float* restrict t
#define FULL_GET(t, x, y, z) (t)[(z) * t##Slice + (y) * t##Row + (x)]
#define FULL_PUT(t, x, y, z, v) (t)[(z) * t##Slice + (y) * t##Row + (x)] = (v)[0]
#endif

#if defined(OP_winograd_4x4_3x3_step0) || defined(OP_winograd3d_4x4_3x3_step0)
__kernel void KERNEL(WEIGHTS(weights), int kernels, FULL_OUTPUT(out), PITCHES(out), WORK) {
    const float m[6][3] = {{0.25f, 0, 0},
                           {-1 / 6.0f, -1 / 6.0f, -1 / 6.0f},
                           {-1 / 6.0f, 1 / 6.0f, -1 / 6.0f},
                           {1 / 24.0f, 1 / 12.0f, 1 / 6.0f},
                           {1 / 24.0f, -1 / 12.0f, 1 / 6.0f},
                           {0, 0, 1}};
    const int o = get_global_id(1), first = get_global_id(0) * UNIT_W;
    for (int k = 0; k < 36; ++k) {
        for (int i = first; i < first + UNIT_W; i += LANES) {
            float pixel[LANES];
            for (int lane = 0; lane < LANES; ++lane) {
                pixel[lane] = 0;  // also for the channels that fill up a block
                for (int t = 0; t < 9 && i + lane < kernels; ++t) {
                    pixel[lane] += m[k / 6][t / 3] * m[k % 6][t % 3] * WEIGHT(weights, (i + lane) * weightsRow + t, o);
                }
            }
            FULL_PUT(out, i, o, k, pixel);
        }
    }
}
#endif

#if defined(OP_winograd_4x4_3x3_step1) || defined(OP_winograd3d_4x4_3x3_step1)
__kernel void KERNEL(INPUT(in), PITCHES(in), int channels, FULL_OUTPUT(out), PITCHES(out), WORK) {
    const float m[6][6] = {{4, 0, -5, 0, 1, 0},  {0, -4, -4, 1, 1, 0}, {0, 4, -4, -1, 1, 0},
                           {0, -2, -1, 2, 1, 0}, {0, 2, -1, -2, 1, 0}, {0, 4, 0, -5, 0, 1}};
    const int d = get_global_id(2) % workD, block = get_global_id(2) / workD;
    const int tile = get_global_id(1) * get_global_size(0) + get_global_id(0);
    float numbers[36][4];
    for (int lane = 0; lane < 4; ++lane) {
        float rows[6][6];
        const int c = block * 4 + lane;
        for (int k = 0; k < 36; ++k) {
            rows[k / 6][k % 6] = 0;
            for (int i = 0; i < 6 && c < channels; ++i) {
                if (m[k % 6][i] == 0) continue;
                rows[k / 6][k % 6] +=
                    m[k % 6][i] * GET(in, get_global_id(0) * 4 + i, get_global_id(1) * 4 + k / 6, c * workD + d);
            }
        }
        for (int k = 0; k < 36; ++k) {
            numbers[k][lane] = 0;
            for (int i = 0; i < 6; ++i) numbers[k][lane] += m[k / 6][i] * rows[i][k % 6];
        }
    }
    for (int k = 0; k < 36; ++k) {
        for (int lane = 0; lane < 4; lane += LANES) FULL_PUT(out, tile * 4 + lane, block * workD + d, k, numbers[k] + lane);
    }
}
#endif

#if defined(OP_winograd_4x4_3x3_step2) || defined(OP_winograd3d_4x4_3x3_step2)
// Joins the channels: a row of the work is a block of outputs at a depth.
__kernel void KERNEL(FULL_INPUT(in), PITCHES(in), FULL_OUTPUT(out), PITCHES(out), FULL_INPUT(weights), PITCHES(weights), int blocks,
                     int depth, WORK) {
    const int k = get_global_id(2), y = get_global_id(1), o = y / depth * 4, d = y % depth;
    for (int tile = get_global_id(0) * UNIT_W; tile < min((int)(get_global_id(0) + 1) * UNIT_W, workW); ++tile) {
        float sums[4] = {0, 0, 0, 0};
        for (int i = 0; i < blocks * PLANES * 4; ++i) {
            const int block = i / 4 / PLANES, plane = i / 4 % PLANES;
            const float v = FULL_GET(in, tile * 4 + i % 4, block * (depth + PLANES - 1) + d + plane, k);
            for (int lane = 0; lane < 4; ++lane) sums[lane] += v * FULL_GET(weights, i, o + lane, k);
        }
        for (int lane = 0; lane < 4; lane += LANES) FULL_PUT(out, tile * 4 + lane, y, k, sums + lane);
    }
}
#endif

#if defined(OP_winograd_4x4_3x3_step3) || defined(OP_winograd3d_4x4_3x3_step3)
__kernel void KERNEL(FULL_INPUT(in), PITCHES(in), OUTPUT(out), PITCHES(out), VECTOR(bias), ACTIVATION, WORK) {
    const float m[4][6] = {{1, 1, 1, 1, 1, 0}, {0, 1, -1, 2, -2, 0}, {0, 1, 1, 4, 4, 0}, {0, 1, -1, 8, -8, 1}};
    const int d = get_global_id(2) % workD, block = get_global_id(2) / workD;
    const int tile = get_global_id(1) * get_global_size(0) + get_global_id(0);
    const int x = get_global_id(0) * 4, y = get_global_id(1) * 4;
    for (int lane = 0; lane < 4 && block * 4 + lane < workC; ++lane) {
        const int c = block * 4 + lane;
        float rows[6][4];
        for (int k = 0; k < 24; ++k) {
            rows[k / 4][k % 4] = 0;
            for (int i = 0; i < 6; ++i) {
                rows[k / 4][k % 4] += m[k % 4][i] * FULL_GET(in, tile * 4 + lane, block * workD + d, k / 4 * 6 + i);
            }
        }
        for (int j = 0; j < 4 && y + j < workH; ++j) {
            float pixels[4];
            for (int i = 0; i < 4; ++i) {
                float v = AT(bias, c);
                for (int k = 0; k < 6; ++k) v += m[j][k] * rows[k][i];
                pixels[i] = ACTIVATE(v, c);
            }
            for (int i = 0; i < 4 && x + i < workW; i += LANES) PUT(out, x + i, y + j, c * workD + d, pixels + i);
        }
    }
}
#endif
#undef PLANES
#undef FULL_INPUT
#undef FULL_OUTPUT
#undef FULL_GET
#undef FULL_PUT
