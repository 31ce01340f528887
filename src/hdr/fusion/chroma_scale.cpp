/*
 * Scales the distance of U and V from grey, 128, in place when luma changes, by the ratio of
 * chromaLuma's result to the old luma. The C entry point runs the same code without a pool and
 * with one pitch for all four planes.
 */
#include "hdr/fusion/chroma_scale.h"

#include "base/numeric.h"
#include "imgproc/parallel/bands.h"
#include "tovalin/toolkit/hdr_tools.h"

namespace tov {
namespace {

/// d luma / from, rounded half away from grey.
int scaled(int d, int luma, int from) { return (2 * luma * d + (d >= 0 ? from : -from)) / (2 * from); }

}  // namespace

void adjustChroma(QcvParallelPool* pool, Plane<uint8_t> u, Plane<uint8_t> v, Plane<const uint8_t> from,
                  Plane<const uint8_t> to) {
    forEachRow(pool, u.height, [&](int y) {
        for (int x = 0; x < u.width; ++x) {
            const int old = from.row(y)[x];
            // The old luma is the divisor in `scaled`, so chroma over black stays as it is.
            if (old == 0) continue;
            const int luma = chromaLuma(old, to.row(y)[x]);
            uint8_t &pu = u.row(y)[x], &pv = v.row(y)[x];
            const int du = pu - 128, dv = pv - 128;
            int newU = scaled(du, luma, old), newV = scaled(dv, luma, old);
            // Where a nearly grey pixel gets brighter, a distance of 4 that would become 8 ends at
            // (16 + 32 + 4) >> 3 = 6.
            if (luma > old && std::abs(du) <= 7 && std::abs(dv) <= 7) {
                newU = calmChroma(du, newU);
                newV = calmChroma(dv, newV);
            }
            pu = clampU8(newU + 128);
            pv = clampU8(newV + 128);
        }
    });
}

}  // namespace tov

int32_t KME_AdjustUV(uint8_t* u, uint8_t* v, const uint8_t* oldY, const uint8_t* newY, int32_t width,
                     int32_t height, int32_t pitch) {
    using tov::Plane;
    tov::adjustChroma(nullptr, {u, width, height, pitch}, {v, width, height, pitch},
                      {oldY, width, height, pitch}, {newY, width, height, pitch});
    return TOV_OK;
}

void KME_ReduceUV() {}
