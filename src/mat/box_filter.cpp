/*
 * Turns the running sums that forBoxSums hands over for each row into window means or plain sums.
 * The subtraction wraps like the running sums do, so a prefix that has overflowed still gives the
 * right difference.
 */
#include "mat/box_filter.h"

#include "mat/box_sums.h"

namespace tov {
namespace {

void writeMeans(const uint32_t* low, const uint32_t* high, int width, uint32_t reciprocal,
                uint8_t* __restrict out) {
    for (int x = 0; x < width; ++x) {
        // At radius 1 the reciprocal is 466033, so a sum of 900 gives 100.
        out[x] = static_cast<uint8_t>(((high[x] - low[x]) * reciprocal + (1u << 21)) >> 22);
    }
}

void writeSums(const uint32_t* low, const uint32_t* high, int width, uint32_t* __restrict out) {
    for (int x = 0; x < width; ++x) out[x] = high[x] - low[x];
}

}  // namespace

Status boxFilter(QcvParallelPool* pool, Plane<const uint8_t> src, Plane<uint8_t> dst, int radius) {
    const uint32_t reciprocal = boxReciprocal(radius);
    return forBoxSums<1>(pool, src, radius, [=](int y, const uint32_t* low, const uint32_t* high) {
        writeMeans(low, high, src.width, reciprocal, dst.row(y));
    });
}

Status boxSumC3(QcvParallelPool* pool, Plane<const uint32_t> src, Plane<uint32_t> dst, int radius) {
    return forBoxSums<3>(pool, src, radius, [=](int y, const uint32_t* low, const uint32_t* high) {
        writeSums(low, high, src.width, dst.row(y));
    });
}

}  // namespace tov
