/*
 * Keeps the even columns of the even rows, through one template for both element sizes.
 */
#include "mat/variants/decimate.h"

namespace tov {
namespace {

// The destination sets the bounds: a width of 3 reads columns 0, 2 and 4, so 5 source columns are
// enough.
template <class T>
void decimate(Plane<const T> src, Plane<T> dst) {
    for (int y = 0; y < dst.height; ++y) {
        const T* const in = src.row(2 * y);
        T* __restrict const out = dst.row(y);
        for (int x = 0; x < dst.width; ++x) out[x] = in[2 * x];
    }
}

}  // namespace

void decimate2x8(Plane<const uint8_t> src, Plane<uint8_t> dst) { decimate(src, dst); }
void decimate2x16(Plane<const uint16_t> src, Plane<uint16_t> dst) { decimate(src, dst); }

}  // namespace tov
