/*
 * Defines the line samplers for each layout by wrapping raw plane pointers in FramePlanes and
 * handing them to Sampler. Output comes in groups of four columns, 16 elements apart, so 10
 * columns step through three groups.
 */
#include "hdr/merge/sample.h"

#include "hdr/many/context.h"
#include "tovalin/hdr_merge_kernels.h"

using namespace tov;

#define PLANES_PLANAR                                    \
    FramePlanes {                                        \
        {srcY, {srcU, srcV}}, pitchY, { pitchU, pitchV } \
    }
#define PLANES_PAIRS                                      \
    FramePlanes {                                         \
        {srcY, {srcC, srcC + 1}}, pitch, { pitch, pitch } \
    }
#define PLANES_PACKED                                      \
    FramePlanes {                                          \
        {src, {src + 1, src + 3}}, pitch, { pitch, pitch } \
    }
// Only the reference's luma is read. Its chroma pointers repeat the luma pointer with pitch 0, so
// that the row arithmetic has something valid to work on.
#define REFERENCE_PLANAR                 \
    FramePlanes {                        \
        {refY, {refY, refY}}, pitchY, {} \
    }
#define REFERENCE_PAIRS                 \
    FramePlanes {                       \
        {refY, {refY, refY}}, pitch, {} \
    }
#define REFERENCE_PACKED             \
    FramePlanes {                    \
        {ref, {ref, ref}}, pitch, {} \
    }

// The shift rounds down, so -1 stays -1 rather than becoming 0. Sampler keeps a reference to the
// planes, which are a temporary here: build and use it in one expression.
#define WHOLE_PIXELS(name, layout, rows)                                                                    \
    KME_SAMPLER(name, x0, rows, rows) {                                                                     \
        const int shift = context->blendConstants[5];                                                       \
        Sampler<layout>{PLANES_##rows, {limitX, limitY}}.wholePixels(dispX >> shift, dispY >> shift, x0, y, \
                                                                     x1, REFERENCE_##rows, out);            \
    }
// No reference is passed on: beyond the edges, positions are clamped into the frame instead.
#define SUB_PIXELS(name, layout, rows)                                                 \
    KME_SAMPLER(name, x, rows, UNREAD_##rows) {                                        \
        Sampler<layout>{PLANES_##rows, {limitX, limitY}}.subPixels(                    \
            {dispX, dispY, stepX, stepY}, context->blendConstants[4], x0, y, x1, out); \
    }

WHOLE_PIXELS(YUVI420P, I420, PLANAR)
WHOLE_PIXELS(YUVI422H, I422H, PLANAR)
WHOLE_PIXELS(NV21NV12, NV21NV12, PAIRS)
WHOLE_PIXELS(LPI422H, LPI422H, PAIRS)
WHOLE_PIXELS(YUYV422, YUYV422, PACKED)
SUB_PIXELS(YUVI420P, I420, PLANAR)
SUB_PIXELS(YUVI422H, I422H, PLANAR)
SUB_PIXELS(NV21NV12, NV21NV12, PAIRS)
SUB_PIXELS(LPI422H, LPI422H, PAIRS)
SUB_PIXELS(YUYV422, YUYV422, PACKED)
