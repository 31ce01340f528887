/*
 * Converts whole images row by row, each pixel on its own: luma with shared chroma to colour, or
 * colour to luma. Rows don't depend on each other, so the pool may split them freely.
 */
#include "engine/variants/colour.h"

#include <algorithm>

#include "imgproc/parallel/bands.h"
#include "mat/colour.h"

namespace tov {

void yuv420ToBgrMT(QcvParallelPool* pool, Plane<const uint8_t> luma, Plane<const uint8_t> chroma,
                   Plane<Bgr> dst) {
    constexpr uint8_t kGray = 128;
    forEachRow(pool, dst.height, [=](int y) {
        const uint8_t* const from = luma.row(y);
        // With 5 luma rows and 2 chroma rows, row 4 would ask for chroma row 2 and gets row 1.
        const uint8_t* const vu = chroma.row(std::min(y / 2, chroma.height - 1));
        Bgr* const to = dst.row(y);
        const int last = dst.width - 1;
        // Both pixels of a pair read the same two bytes: x = 4 and x = 5 take V from 4 and U from
        // 5.
        for (int x = 0; x < dst.width / 2 * 2; ++x) to[x] = yuvPixelToBgr(from[x], vu[x | 1], vu[x & ~1]);
        if (last % 2 == 0) {
            // An even last index means an odd width. For width 5, U is byte 5 if the row has it,
            // else byte 3; a single column without U gets the neutral 128.
            const uint8_t u = last + 1 < chroma.width ? vu[last + 1] : last > 0 ? vu[last - 1] : kGray;
            to[last] = yuvPixelToBgr(from[last], u, vu[last]);
        }
    });
}

void rgbToGrayMT(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> gray) {
    forEachRow(pool, gray.height, [=](int y) {
        const Bgr* const from = src.row(y);
        uint8_t* __restrict const to = gray.row(y);
        for (int x = 0; x < gray.width; ++x) to[x] = lumaOf(from[x]);
    });
}

}  // namespace tov
