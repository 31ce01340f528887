// The mean filter of whole YUYV images over integral images.
#include <algorithm>

#include "base/plane.h"
#include "tovalin/toolkit/filter.h"

namespace tov {
namespace {

/// The integral image of every Stride-th byte from `first` on: row 0 and column 0 are 0.
template <int Stride>
struct Integral {
    uint32_t* entries;
    int columns;  ///< in the image
    ptrdiff_t rowSize;

    void build(Plane<const uint8_t> image, int first) const {
        std::fill_n(entries, columns + 1, 0u);
        for (int y = 0; y < image.height; ++y) {
            const uint8_t* const in = image.row(y) + first;
            const uint32_t* const above = entries + y * rowSize;
            uint32_t* const out = entries + (y + 1) * rowSize;
            uint32_t sum = 0;
            out[0] = 0;
            for (int x = 0; x < columns; ++x) out[x + 1] = above[x + 1] + (sum += in[Stride * x]);
        }
    }

    /// Rounded mean of the width x height window at (x, y), whose area is 2^areaBits.
    uint8_t mean(int x, int y, int width, int height, int areaBits) const {
        const uint32_t* const top = entries + y * rowSize + x;
        const uint32_t* const bottom = top + height * rowSize;
        const uint32_t sum = bottom[width] - bottom[0] - top[width] + top[0];
        return static_cast<uint8_t>((sum + (1u << (areaBits - 1))) >> areaBits);
    }
};

}  // namespace
}  // namespace tov

using namespace tov;

int32_t qcvFilterBoxYUYV(uint8_t* image, uint32_t* integralY, uint32_t* integralU, uint32_t* integralV,
                         int32_t pitch, int32_t width, int32_t height, int32_t n) {
    // One bit less and the written pairs would lie across two of the image's; one more than 12 and a window's
    // sum would not fit.
    if (n < 2 || n > 12) return -2;
    if (!image || !integralY || !integralU || !integralV) return -1;
    if (width < 1 || height < 1) return -2;
    const int side = 1 << n, pairs = width / 2;
    const ptrdiff_t chromaRow = (pairs + 4) & ~3;
    const Plane<uint8_t> plane{image, width, height, pitch};
    const Integral<2> luma{integralY, 2 * pairs, (width + 4) & ~3};
    const Integral<4> u{integralU, pairs, chromaRow}, v{integralV, pairs, chromaRow};
    luma.build(plane, 0);
    u.build(plane, 1);
    v.build(plane, 3);

    for (int y = 0; y < height - side; ++y) {
        uint8_t* out = plane.row(y + side / 2) + side;
        for (int i = 0; i < (width - side) / 2; ++i, out += 4) {
            out[0] = luma.mean(2 * i, y, side, side, 2 * n);
            out[1] = u.mean(i, y, side / 2, side, 2 * n - 1);
            out[2] = luma.mean(2 * i + 1, y, side, side, 2 * n);
            out[3] = v.mean(i, y, side / 2, side, 2 * n - 1);
        }
    }
    return 0;
}
