#include "hdr/align/pyramid.h"

#include <algorithm>

namespace tov {

void KME_CalcDownSample(Plane<const uint8_t> src, Plane<uint8_t> dst) {
    for (int y = 0; y < dst.height; ++y) {
        const uint8_t *const above = src.row(std::max(2 * y - 1, 0)), *const middle = src.row(2 * y),
                             *const below = src.row(2 * y + 1);
        uint8_t* const out = dst.row(y);
        const auto column = [&](int x) { return above[x] + 2 * middle[x] + below[x]; };
        if (dst.width > 0) out[0] = static_cast<uint8_t>((3 * column(0) + column(1)) >> 4);
        for (int x = 1; x < dst.width; ++x) {
            out[x] = static_cast<uint8_t>((column(2 * x - 1) + 2 * column(2 * x) + column(2 * x + 1)) >> 4);
        }
    }
}

void gradients(Plane<const uint8_t> src, Plane<int8_t> dx, Plane<int8_t> dy) {
    const int last = src.width - 1;
    for (int y = 0; y < src.height; ++y) {
        const uint8_t *const above = src.row(std::max(y - 1, 0)), *const middle = src.row(y),
                             *const below = src.row(std::min(y + 1, src.height - 1));
        int8_t *const outX = dx.row(y), *const outY = dy.row(y);
        const auto pixel = [&](int left, int x, int right) {
            outX[x] = static_cast<int8_t>(((above[right] + 2 * middle[right] + below[right]) -
                                           (above[left] + 2 * middle[left] + below[left])) >>
                                          3);
            outY[x] = static_cast<int8_t>(
                ((below[left] + 2 * below[x] + below[right]) - (above[left] + 2 * above[x] + above[right])) >>
                3);
        };
        pixel(0, 0, std::min(1, last));
        for (int x = 1; x < last; ++x) pixel(x - 1, x, x + 1);
        if (last > 0) pixel(last - 1, last, last);
    }
}

Status Pyramid::build(Plane<const uint8_t> image, int levelCount) {
    count = levelCount;
    for (int l = 0; l < count; ++l) {
        ImageMat& level = levels[static_cast<size_t>(l)];
        if (!matTryCreate(level, image.height >> l, image.width >> l, kU8)) return Status::noMemory;
        if (l > 0) {
            KME_CalcDownSample((*this)[l - 1], level.plane());
        } else {
            for (int y = 0; y < image.height; ++y) std::copy_n(image.row(y), image.width, level.row(y));
        }
    }
    return Status::ok;
}

Status GradientPyramid::build(const Pyramid& pyramid) {
    for (size_t l = 0; l < static_cast<size_t>(pyramid.count); ++l) {
        const ImageMat& level = pyramid.levels[l];
        if (!matTryCreate(dx[l], level.rows, level.cols, kS8) ||
            !matTryCreate(dy[l], level.rows, level.cols, kS8)) {
            return Status::noMemory;
        }
        gradients(level.plane(), dx[l].plane<int8_t>(), dy[l].plane<int8_t>());
    }
    return Status::ok;
}

}  // namespace tov
