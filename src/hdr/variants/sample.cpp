/*
 * Defines exported row samplers for five pixel layouts, each in a form for whole-pixel and one for
 * sub-pixel displacements. The two function macros supply the bodies, and the plane macros pack
 * the raw pointers and pitches into FramePlanes. They use the parameter names that KME_SAMPLER
 * declares, so both must agree. Each call builds a Sampler with the picture's limits, lets it
 * write columns x0 to x1 of row y to out, and keeps no state.
 */
#include "hdr/merge/sample.h"

#include "tovalin/toolkit/hdr_merge_kernels.h"

using namespace tov;

#define PLANES_PLANAR                                    \
    FramePlanes {                                        \
        {srcY, {srcU, srcV}}, pitchY, { pitchU, pitchV } \
    }
// The two chroma values alternate byte by byte, so the second plane begins one byte after the
// first.
#define PLANES_PAIRS                                      \
    FramePlanes {                                         \
        {srcY, {srcC, srcC + 1}}, pitch, { pitch, pitch } \
    }
// Four bytes hold two pixels: luma at 0 and 2, the chroma values at 1 and 3.
#define PLANES_PACKED                                      \
    FramePlanes {                                          \
        {src, {src + 1, src + 3}}, pitch, { pitch, pitch } \
    }
// The reference supplies luma only. The chroma slots just repeat its pointer with a pitch of 0 and
// must not be used as chroma.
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

// The shift drops the fraction and rounds down, so a displacement of -1 becomes -1 and not 0.
#define WHOLE_PIXELS(name, layout, rows)                                                                    \
    KME_SAMPLER(name, x0, rows, rows) {                                                                     \
        constexpr int shift = Displacement::kPixelShift;                                                    \
        Sampler<layout>{PLANES_##rows, {limitX, limitY}}.wholePixels(dispX >> shift, dispY >> shift, x0, y, \
                                                                     x1, REFERENCE_##rows, out);            \
    }
// Displacement and step are passed on unshifted, as the fraction is needed here. The reference
// parameters stay in the signature but are not read.
#define SUB_PIXELS(name, layout, rows)                                                                      \
    KME_SAMPLER(name, x, rows, UNREAD_##rows) {                                                             \
        Sampler<layout>{PLANES_##rows, {limitX, limitY}}.subPixels({dispX, dispY, stepX, stepY}, x0, y, x1, \
                                                                   out);                                    \
    }

WHOLE_PIXELS(KME_BlendingImageYUVI420PInterleave_Line_256_x0, I420, PLANAR)
WHOLE_PIXELS(KME_BlendingImageYUVI422HInterleave_Line_256_x0, I422H, PLANAR)
WHOLE_PIXELS(KME_BlendingImageNV21NV12Interleave_Line_256_x0, NV21NV12, PAIRS)
WHOLE_PIXELS(KME_BlendingImageLPI422HInterleave_Line_256_x0, LPI422H, PAIRS)
WHOLE_PIXELS(KME_BlendingImageYUYV422Interleave_Line_256_x0, YUYV422, PACKED)
SUB_PIXELS(KME_BlendingImageYUVI420PInterleave_Line_256_x, I420, PLANAR)
SUB_PIXELS(KME_BlendingImageYUVI422HInterleave_Line_256_x, I422H, PLANAR)
SUB_PIXELS(KME_BlendingImageNV21NV12Interleave_Line_256_x, NV21NV12, PAIRS)
SUB_PIXELS(KME_BlendingImageLPI422HInterleave_Line_256_x, LPI422H, PAIRS)
SUB_PIXELS(KME_BlendingImageYUYV422Interleave_Line_256_x, YUYV422, PACKED)
