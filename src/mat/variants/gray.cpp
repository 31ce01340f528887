/*
 * Converts colour to luma row by row; rows are independent, so the pool may take them in any
 * order.
 */
#include "mat/variants/gray.h"

#include "imgproc/parallel/bands.h"
#include "mat/colour.h"

namespace tov {

void convertBgrToGray(QcvParallelPool* pool, Plane<const Bgr> src, Plane<uint8_t> dst) {
    forEachRow(pool, src.height, [=](int y) {
        const Bgr* const in = src.row(y);
        uint8_t* __restrict const out = dst.row(y);
        for (int x = 0; x < src.width; ++x) out[x] = lumaOf(in[x]);
    });
}

}  // namespace tov
