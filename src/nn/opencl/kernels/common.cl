// What all kernels share. A program begins with definitions: which operator it is, HALF for numbers of 16 bits in
// memory, IMAGE where tensors are images, and for each of its kernels UNIT_W to UNIT_N, the elements that an item
// computes along each axis.
//
// A tensor t comes as its memory, tRow and tSlice, the distances of rows and of planes; plane z of it is
// (image * channels + channel) * depth + depth index. Elements outside of its sizes hold anything.

#ifdef HALF
#define REAL half
#define LOAD(t, i) vload_half(i, t)
#define SAVE(t, i, value) vstore_half(value, i, t)
#else
#define REAL float
#define LOAD(t, i) (t)[i]
#define SAVE(t, i, value) (t)[i] = (value)
#endif

#define PITCHES(t) int t##Row, int t##Slice
#define PLANE_SIZES(t) int t##W, int t##H, int t##C
#define VOLUME_SIZES(t) int t##W, int t##H, int t##D, int t##C

#ifdef IMAGE
#pragma OPENCL EXTENSION cl_khr_3d_image_writes : enable
// Four neighbours along a row are a pixel, which is written at once.
#define LANES 4
#define INPUT(t) __read_only image3d_t t
#define OUTPUT(t) __write_only image3d_t t
#define WEIGHTS(t) __read_only image2d_t t, PITCHES(t)
__constant sampler_t exactPixel = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP_TO_EDGE | CLK_FILTER_NEAREST;
float laneOf(float4 pixel, int i) { return i == 0 ? pixel.x : i == 1 ? pixel.y : i == 2 ? pixel.z : pixel.w; }
#define GET(t, x, y, z) laneOf(read_imagef(t, exactPixel, (int4)((x) >> 2, y, z, 0)), (x) & 3)
#define PUT(t, x, y, z, v) write_imagef(t, (int4)((x) >> 2, y, z, 0), (float4)((v)[0], (v)[1], (v)[2], (v)[3]))
#define WEIGHT(t, i, o) laneOf(read_imagef(t, exactPixel, (int2)((i) >> 2, o)), (i) & 3)
#else
#define LANES 1
#define INPUT(t) __global const REAL* restrict t
#define OUTPUT(t) __global REAL* restrict t
#define WEIGHTS(t) __global const REAL* restrict t, PITCHES(t)
#define GET(t, x, y, z) LOAD(t, (z) * t##Slice + (y) * t##Row + (x))
#define PUT(t, x, y, z, v) SAVE(t, (z) * t##Slice + (y) * t##Row + (x), (v)[0])
#define WEIGHT(t, i, o) LOAD(t, (o) * t##Slice + (i))
#endif

// Four neighbours of a row, from a multiple of four on: rows have room for them.
#if defined(IMAGE)
#define GET4(t, x, y, z) read_imagef(t, exactPixel, (int4)((x) >> 2, y, z, 0))
#elif defined(HALF)
#define GET4(t, x, y, z) vload_half4(0, (t) + (z) * t##Slice + (y) * t##Row + (x))
#else
#define GET4(t, x, y, z) vload4(0, (t) + (z) * t##Slice + (y) * t##Row + (x))
#endif

// Numbers for each channel are buffers everywhere.
#define VECTOR(t) __global const REAL* restrict t, PITCHES(t)
#define AT(t, c) LOAD(t, (c) * t##Slice)

#define ACTIVATION int active, float most, VECTOR(slopes)
#define ACTIVATE(v, c) (active ? fmin((v) >= 0 ? (v) : (v) * AT(slopes, c), most) : (v))

// The last arguments of every kernel: the sizes of its work.
#define WORK int workW, int workH, int workD, int workC, int workN

// Computes an item's elements of the output t: the statements set `value` for (x, y), depth d, channel c and image n,
// whose plane in a tensor as large as the work is z.
#define EACH_ELEMENT(t, ...)                                                              \
    const int blocks = (workC + UNIT_C - 1) / UNIT_C, item = get_global_id(2);            \
    const int d = item % workD, n = item / workD / blocks;                                \
    const int firstC = item / workD % blocks * UNIT_C;                                    \
    const int firstY = get_global_id(1) * UNIT_H, firstX = get_global_id(0) * UNIT_W;     \
    for (int c = firstC; c < min(firstC + UNIT_C, workC); ++c) {                          \
        const int z = (n * workC + c) * workD + d;                                        \
        for (int y = firstY; y < min(firstY + UNIT_H, workH); ++y) {                      \
            for (int firstLane = firstX; firstLane < min(firstX + UNIT_W, workW); firstLane += LANES) { \
                float pixel[LANES];                                                       \
                for (int i = 0; i < LANES; ++i) {                                         \
                    const int x = firstLane + i;                                          \
                    float value = 0;                                                      \
                    if (x < workW) { __VA_ARGS__ }                                        \
                    pixel[i] = value;                                                     \
                }                                                                         \
                PUT(t, firstLane, y, z, pixel);                                           \
            }                                                                             \
        }                                                                                 \
    }
