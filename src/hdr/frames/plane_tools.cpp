#include "hdr/frames/plane_tools.h"

#include <algorithm>

#include "engine/mat/box_sums.h"

namespace tov {
namespace {

template <class T, class Divide>
Status boxBlur(QcvParallelPool* pool, Plane<T> plane, int radius, const Divide& divide) {
    const Buf<T> copy = Buf<T>::alloc(int64_t{plane.width} * plane.height);
    if (!copy) return Status::noMemory;
    const Plane<T> src = copy.plane(plane.width, plane.height);
    for (int y = 0; y < plane.height; ++y) std::copy_n(plane.row(y), plane.width, src.row(y));
    return forBoxSums<1>(pool, Plane<const T>(src), radius,
                         [&](int y, const uint32_t* low, const uint32_t* high) {
                             T* const out = plane.row(y);
                             for (int x = 0; x < plane.width; ++x) out[x] = divide(high[x] - low[x]);
                         });
}

/// Replaces every pixel by the steps to the nearest pixel whose being set equals `goal`, at most 255. Steps
/// from the left and above first, then from the right and below: two passes find the shortest way of all.
void measureSteps(Plane<uint8_t> plane, bool goal) {
    const int width = plane.width, height = plane.height;
    const int outside = goal ? 255 : 0;  // nothing is set out there
    const auto nearest = [](int a, int b, int c) {
        return static_cast<uint8_t>(std::min({a, b + 1, c + 1}));
    };
    for (int y = 0; y < height; ++y) {
        uint8_t* const row = plane.row(y);
        int left = outside;
        for (int x = 0; x < width; ++x) {
            const int own = (row[x] != 0) == goal ? 0 : 255;
            left = row[x] = nearest(own, left, y > 0 ? plane.at(x, y - 1) : outside);
        }
    }
    for (int y = height - 1; y >= 0; --y) {
        uint8_t* const row = plane.row(y);
        int right = outside;
        for (int x = width - 1; x >= 0; --x)
            right = row[x] = nearest(row[x], right, y + 1 < height ? plane.at(x, y + 1) : outside);
    }
}

template <class Keep>
void binarize(Plane<uint8_t> plane, const Keep& keep) {
    for (int y = 0; y < plane.height; ++y) {
        uint8_t* const row = plane.row(y);
        for (int x = 0; x < plane.width; ++x) row[x] = keep(row[x]) ? 255 : 0;
    }
}

}  // namespace

Status KME_BoxBlur_Byte(QcvParallelPool* pool, Plane<uint8_t> plane, int radius, BoxGain gain) {
    const uint32_t area = (2 * static_cast<uint32_t>(radius) + 1) * (2 * static_cast<uint32_t>(radius) + 1);
    const uint32_t reciprocal = (area + 131072) / (2 * area);
    const int shift = gain == BoxGain::twice ? 15 : 16;
    return boxBlur(pool, plane, radius, [=](uint32_t sum) {
        return static_cast<uint8_t>(std::min((sum * reciprocal + (1u << (shift - 1))) >> shift, 255u));
    });
}

Status KME_BoxBlur_Int8(QcvParallelPool* pool, Plane<int8_t> plane, int radius) {
    const int area = (2 * radius + 1) * (2 * radius + 1);
    return boxBlur(pool, plane, radius,
                   [=](uint32_t sum) { return static_cast<int8_t>(static_cast<int>(sum) / area); });
}

void KME_Dilate_N(Plane<uint8_t> plane, int n) {
    if (n < 1 || n > 253) return;
    measureSteps(plane, true);
    binarize(plane, [n](int steps) { return steps <= n; });
}

void KME_Erode_N(Plane<uint8_t> plane, int n) {
    if (n < 1 || n > 253) return;
    measureSteps(plane, false);
    binarize(plane, [n](int steps) { return steps > n; });
}

void hdrFillOutsideRect(Plane<uint8_t> plane, const __tag_rect& inside) {
    if (inside.left >= inside.right || inside.top >= inside.bottom) return;
    for (int y = inside.top; y < inside.bottom; ++y) {
        uint8_t* const row = plane.row(y);
        std::fill(row, row + inside.left, row[inside.left]);
        std::fill(row + inside.right, row + plane.width, row[inside.right - 1]);
    }
    for (int y = 0; y < inside.top; ++y) std::copy_n(plane.row(inside.top), plane.width, plane.row(y));
    for (int y = inside.bottom; y < plane.height; ++y) {
        std::copy_n(plane.row(inside.bottom - 1), plane.width, plane.row(y));
    }
}

}  // namespace tov
